/*
 * Takes a picture of each display, covers each with a window that shows it, and answers the colour
 * that the user clicks. A Sampling owns these windows and keeps itself alive through m_self until
 * close(). A choice and the disposable both reach close() by way of the main queue, but of these
 * two only the choice calls the completion.
 */
#include "Platform/Desktop/Dialogs/ColorSampler.h"

#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Dialogs/ColorSamplerWindow.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <QCursor>
#include <QGuiApplication>
#include <QPixmap>
#include <QScreen>

namespace {

/// One choice of the user, over all displays.
class Sampling : public std::enable_shared_from_this<Sampling> {
public:
    explicit Sampling(ColorSampler::Completion completion)
        : m_completion(std::move(completion))
    {
    }

    bool start()
    {
        // The windows refer to it only weakly, so without this it would end as soon as nobody
        // keeps the answer of show().
        m_self = shared_from_this();
        // All are taken before a window covers the first one.
        std::vector<std::pair<QScreen*, QImage>> pictures;
        for (auto* screen : QGuiApplication::screens())
            pictures.emplace_back(screen, screen->grabWindow(0).toImage());
        for (auto& [screen, picture] : pictures) {
            // The caller closes the windows that are open by now.
            if (picture.isNull())
                return false;
            auto window = std::make_unique<ColorSamplerWindow>(
                std::move(picture), [weak = weak_from_this()](const std::optional<QColor>& color) {
                    // The window still runs the event that has chosen.
                    MainQueue::post([weak, color] {
                        if (const auto sampling = weak.lock())
                            sampling->finish(color);
                    });
                });
            window->setGeometry(screen->geometry());
            window->show();
            const auto pointer = QCursor::pos(screen);
            // Only the display under the pointer begins with a magnifier, and its window takes the
            // keys, so that Escape arrives.
            if (screen->geometry().contains(pointer)) {
                window->moveMagnifier(window->mapFromGlobal(pointer));
                window->grabKeyboard();
            }
            m_windows.push_back(std::move(window));
        }
        return !m_windows.empty();
    }

    void close()
    {
        // This reference has to outlast the clearing, as m_self may have been the last one.
        const auto self = std::exchange(m_self, nullptr);
        m_windows.clear();
    }

private:
    void finish(const std::optional<QColor>& color)
    {
        const auto self = shared_from_this();
        // Two clicks may be queued before the first closes the windows. The second then finds none
        // and isn't answered.
        if (m_windows.empty())
            return;
        close();
        m_completion(color);
    }

    const ColorSampler::Completion m_completion;
    std::vector<std::unique_ptr<ColorSamplerWindow>> m_windows;
    /// While the windows are open.
    std::shared_ptr<Sampling> m_self;
};

class ScreenColorSampler : public ColorSampler {
public:
    Disposable show(Completion completion) override
    {
        const auto sampling = std::make_shared<Sampling>(completion);
        if (!XDisplay::hasAllWindows() || !sampling->start()) {
            sampling->close();
            completion(std::nullopt);
            return {};
        }
        return Disposable([sampling] { MainQueue::post([sampling] { sampling->close(); }); });
    }
};

}

ColorSampler& ColorSampler::real()
{
    static auto* sampler = new ScreenColorSampler;
    return *sampler;
}
