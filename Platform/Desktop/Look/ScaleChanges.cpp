#include "Platform/Desktop/Look/ScaleChanges.h"

#include <QApplication>
#include <QBackingStore>
#include <QResizeEvent>
#include <QScreen>
#include <QTimer>
#include <QWindow>

namespace {

/// Qt paints at the new scale from then on, but leaves the window and its canvas as large as they
/// were.
void fitToScale(QWidget& widget)
{
    auto* window = widget.windowHandle();
    // Only a change sends the limits to the window manager.
    const auto smallest = window->minimumSize();
    const auto largest = window->maximumSize();
    window->setMinimumSize({});
    window->setMaximumSize({ QWIDGETSIZE_MAX, QWIDGETSIZE_MAX });
    window->setMinimumSize(smallest);
    window->setMaximumSize(largest);

    if (widget.isMaximized() || widget.isFullScreen()) {
        QResizeEvent resize(window->size(), widget.size());
        QCoreApplication::sendEvent(window, &resize);
    } else {
        window->resize(widget.size());
    }
    if (auto* canvas = widget.backingStore())
        canvas->resize(widget.size());
    widget.update();
    for (auto* part : widget.findChildren<QWidget*>())
        part->update();
}

void follow(const QScreen* screen)
{
    static auto* soon = [] {
        auto* timer = new QTimer(qApp);
        timer->setSingleShot(true);
        QObject::connect(timer, &QTimer::timeout, [] {
            for (auto* widget : QApplication::topLevelWidgets()) {
                if (widget->windowHandle())
                    fitToScale(*widget);
            }
        });
        return timer;
    }();
    // Qt tells it before its windows know.
    QObject::connect(
        screen, &QScreen::logicalDotsPerInchChanged, soon, qOverload<>(&QTimer::start));
}

}

void followScaleChanges()
{
    for (const auto* screen : QGuiApplication::screens())
        follow(screen);
    QObject::connect(qApp, &QGuiApplication::screenAdded, qApp, follow);
}
