/*
 * Adapts open windows when the scale of a screen changes. Each screen, also one that is added
 * later, starts the same timer, which then goes through all top-level windows once. Each is first
 * fitted to the new scale; those that the user can place are then shrunk and moved to stay on the
 * screen. The application object has to exist before, as the timer belongs to it.
 */
#include "Platform/Desktop/Look/ScaleChanges.h"

#include "Platform/Desktop/Windows/WindowPlaces.h"

#include <algorithm>
#include <QApplication>
#include <QBackingStore>
#include <QLayout>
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
    // Setting the same limits again would change nothing, so they are lifted for a moment and then
    // put back.
    window->setMinimumSize({});
    window->setMaximumSize({ QWIDGETSIZE_MAX, QWIDGETSIZE_MAX });
    window->setMinimumSize(smallest);
    window->setMaximumSize(largest);

    // Here the window keeps its size and the widget has to take it over. Otherwise the widget's
    // size holds and the window follows: 800 units wide take 1000 pixels at 1.25.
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

bool isPlacedByUser(const QWidget& widget)
{
    const bool isWindow = widget.windowType() == Qt::Window || widget.windowType() == Qt::Dialog;
    const bool hasFrame = isWindow && !(widget.windowFlags() & Qt::FramelessWindowHint);
    return hasFrame && widget.isVisible() && !widget.isMaximized() && !widget.isFullScreen();
}

/// Otherwise the buttons of a dialog could lie beyond the edge.
void keepOnScreen(QWidget& window)
{
    const auto room = WindowPlaces::roomOn(*window.screen());
    const auto fitting = window.size().boundedTo(room);
    const auto* layout = window.layout();
    // Such a layout sets the window's size itself, so shrinking it here would not last.
    const bool isAsLargeAsContents = layout && layout->sizeConstraint() == QLayout::SetFixedSize;
    if (fitting != window.size() && !isAsLargeAsContents) {
        // A plain resize can't leave the limits, so a window of fixed size gets new ones.
        if (window.minimumSize() == window.maximumSize())
            window.setFixedSize(fitting);
        else
            window.resize(fitting);
    }
    const auto corner = window.screen()->availableGeometry().topLeft();
    const auto place = window.pos() - corner;
    const auto spare = room - window.size();
    // With room for 1000 and a width of 800, a window at 300 moves to 200. One larger than the
    // room has negative spare space and goes to the corner, so that its top left stays in sight.
    const QPoint inSight(std::max(0, std::min(place.x(), spare.width())),
        std::max(0, std::min(place.y(), spare.height())));
    if (inSight != place)
        window.move(corner + inSight);
}

void follow(const QScreen* screen)
{
    // Shared by all screens. Starting it again while it waits only restarts it, so several changes
    // in a row lead to one pass.
    static auto* soon = [] {
        auto* timer = new QTimer(qApp);
        timer->setSingleShot(true);
        QObject::connect(timer, &QTimer::timeout, [] {
            for (auto* widget : QApplication::topLevelWidgets()) {
                // Widgets that were never shown may have no window yet, and the steps below rely
                // on one.
                if (!widget->windowHandle())
                    continue;
                fitToScale(*widget);
                if (isPlacedByUser(*widget))
                    keepOnScreen(*widget);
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
