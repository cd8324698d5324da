/*
 * Keeps a copy of the screens' places and scales that other threads can read, and converts points
 * between the server's pixels and scaled ones. Signals on the main thread renew the copy as a
 * whole, under a mutex. Both conversions first find the point's screen, then measure from that
 * screen's corner, which is the same in both systems.
 */
#include "Platform/Desktop/Windows/ScreenPlaces.h"

#include "Platform/Base/Queues/MainQueue.h"

#include <mutex>
#include <QGuiApplication>
#include <QScreen>

namespace {

using Screen = ScreenPlaces::Screen;

/// Renewed by the main thread, to which the screens belong.
class KnownScreens {
public:
    KnownScreens()
    {
        // Whoever asks first gets a list at once. The main thread reads again after connecting,
        // which catches changes in between.
        read();
        MainQueue::post([this] {
            QObject::connect(qGuiApp, &QGuiApplication::screenAdded, qGuiApp, [this](auto* screen) {
                follow(screen);
                read();
            });
            QObject::connect(qGuiApp, &QGuiApplication::screenRemoved, qGuiApp, [this] { read(); });
            QObject::connect(
                qGuiApp, &QGuiApplication::primaryScreenChanged, qGuiApp, [this] { read(); });
            for (auto* screen : QGuiApplication::screens())
                follow(screen);
            read();
        });
    }

    QList<Screen> all() const
    {
        std::scoped_lock lock(m_mutex);
        return m_screens;
    }

private:
    void follow(QScreen* screen)
    {
        QObject::connect(screen, &QScreen::geometryChanged, screen, [this] { read(); });
        QObject::connect(screen, &QScreen::logicalDotsPerInchChanged, screen, [this] { read(); });
    }

    void read()
    {
        // Qt has the primary one first.
        QList<Screen> screens;
        for (const auto* screen : QGuiApplication::screens())
            screens.append(ScreenPlaces::of(*screen));
        std::scoped_lock lock(m_mutex);
        m_screens = screens;
    }

    mutable std::mutex m_mutex;
    QList<Screen> m_screens;
};

/// The screen for which this holds, else the primary one.
template <class Predicate> Screen screenWhere(const QList<Screen>& screens, Predicate predicate)
{
    for (const auto& screen : screens) {
        if (predicate(screen))
            return screen;
    }
    // Without any screen this is a default one with scale 1, so that dividing by the scale stays
    // possible.
    return screens.value(0);
}

Screen screenAt(const QPointF& pixel)
{
    return screenWhere(ScreenPlaces::all(),
        [&](const Screen& screen) { return QRectF(screen.pixels).contains(pixel); });
}

}

QList<Screen> ScreenPlaces::all()
{
    // Never deleted, as the signals keep using it.
    static const auto* screens = new KnownScreens;
    return screens->all();
}

Screen ScreenPlaces::of(const QScreen& screen)
{
    const auto geometry = screen.geometry();
    const auto scale = screen.devicePixelRatio();
    // Qt scales the size but not the corner: 1920 x 1080 at (3840, 0) with scale 2 is 3840 x 2160
    // pixels, still at (3840, 0).
    return { QRect(geometry.topLeft(), geometry.size() * scale), scale };
}

QPointF ScreenPlaces::scaled(const QPointF& pixel)
{
    const QPointF origin = all().value(0).pixels.topLeft();
    const auto screen = screenAt(pixel);
    const QPointF corner = screen.pixels.topLeft();
    // With the primary screen at (0, 0) and this one at (3840, 0) with scale 2, pixel (4040, 100)
    // lies (200, 100) from the corner and becomes (100, 50) + (3840, 0) = (3940, 50).
    return (pixel - corner) / screen.scale + corner - origin;
}

QPointF ScreenPlaces::pixel(const QPointF& scaled)
{
    const auto screens = all();
    const auto point = scaled + screens.value(0).pixels.topLeft();
    // Here the screens count with their scaled sizes: (3940, 50) is found in the 1920 x 1080 from
    // (3840, 0), and goes back to (4040, 100).
    const auto screen = screenWhere(screens, [&](const Screen& screen) {
        return QRectF(screen.pixels.topLeft(), QSizeF(screen.pixels.size()) / screen.scale)
            .contains(point);
    });
    const QPointF corner = screen.pixels.topLeft();
    return (point - corner) * screen.scale + corner;
}

double ScreenPlaces::scaleAt(const QPointF& pixel) { return screenAt(pixel).scale; }
