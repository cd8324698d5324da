#include "Platform/Desktop/Devices/Displays.h"

#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/ScreenPlaces.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <QGuiApplication>
#include <QPixmap>
#include <QScreen>

namespace {

using Description = Displays::Description;

/// FNV-1a.
quint32 numberOf(const QString& connector)
{
    quint32 hash = 2166136261;
    for (const auto byte : connector.toUtf8())
        hash = (hash ^ quint8(byte)) * 16777619;
    return hash;
}

Description describe(const QScreen& screen)
{
    const auto connector = screen.name();
    const auto product = QString(screen.manufacturer() + ' ' + screen.model()).simplified();
    const auto isBuiltIn = [&](const char* kind) { return connector.startsWith(kind); };
    return {
        .id = numberOf(connector),
        .name = product.isEmpty() ? connector : product,
        .size = screen.size(),
        .scale = screen.devicePixelRatio(),
        .isBuiltIn = isBuiltIn("eDP") || isBuiltIn("LVDS") || isBuiltIn("DSI"),
    };
}

QScreen* screenOfActiveWindow()
{
    auto& desktop = DesktopWindows::shared();
    const auto active = desktop.activeWindow();
    const auto windows = desktop.visibleWindows().value_or(QList<DesktopWindows::Window>());
    const auto window = std::ranges::find_if(
        windows, [&](const DesktopWindows::Window& window) { return window.id == active; });
    if (window == windows.end())
        return nullptr;
    for (auto* screen : QGuiApplication::screens()) {
        if (ScreenPlaces::of(*screen).pixels.contains(window->bounds.center()))
            return screen;
    }
    return nullptr;
}

class DesktopDisplays : public Displays {
public:
    DesktopDisplays()
    {
        // Not waited for: the main thread may be asking for this object, too.
        MainQueue::post([this] {
            QObject::connect(qGuiApp, &QGuiApplication::screenAdded, qGuiApp, [this](auto* screen) {
                follow(screen);
                compareSoon();
            });
            QObject::connect(
                qGuiApp, &QGuiApplication::screenRemoved, qGuiApp, [this] { compareSoon(); });
            for (auto* screen : QGuiApplication::screens())
                follow(screen);
            m_last = descriptions();
        });
    }

    QList<Description> all() override
    {
        return MainQueue::sync([] { return descriptions(); });
    }

    std::optional<Description> main() override
    {
        return MainQueue::sync([]() -> std::optional<Description> {
            auto* screen = screenOfActiveWindow();
            if (!screen)
                screen = QGuiApplication::primaryScreen();
            return screen ? std::optional(describe(*screen)) : std::nullopt;
        });
    }

    QImage picture(std::optional<quint32> id, const QRect& part) override
    {
        if (!XDisplay::hasAllWindows())
            return {};
        DesktopWindows::awaitScreenBehindClosed();
        return MainQueue::sync([&]() -> QImage {
            for (auto* screen : QGuiApplication::screens()) {
                const bool isWanted = id ? numberOf(screen->name()) == *id
                                         : screen == QGuiApplication::primaryScreen();
                if (!isWanted)
                    continue;
                const auto area = part.isNull() ? QRect(0, 0, -1, -1) : part;
                return screen->grabWindow(0, area.x(), area.y(), area.width(), area.height())
                    .toImage();
            }
            return {};
        });
    }

    Observable<QList<Description>> changes() override { return m_changes.asObservable(); }

private:
    static QList<Description> descriptions()
    {
        QList<Description> displays;
        for (const auto* screen : QGuiApplication::screens())
            displays.append(describe(*screen));
        return displays;
    }

    void follow(QScreen* screen)
    {
        QObject::connect(screen, &QScreen::geometryChanged, screen, [this] { compareSoon(); });
        QObject::connect(
            screen, &QScreen::logicalDotsPerInchChanged, screen, [this] { compareSoon(); });
    }

    void compareSoon()
    {
        // One change arrives in several parts.
        constexpr auto pause = std::chrono::milliseconds(100);
        m_comparison.dispose();
        m_comparison = MainQueue::postAfter(pause, [this] {
            const auto now = descriptions();
            if (std::exchange(m_last, now) != now)
                m_changes.send(now);
        });
    }

    QList<Description> m_last;
    Disposable m_comparison;
    Subject<QList<Description>> m_changes;
};

}

Displays& Displays::real()
{
    static auto* displays = new DesktopDisplays;
    return *displays;
}
