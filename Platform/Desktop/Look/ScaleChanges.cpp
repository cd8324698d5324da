#include "Platform/Desktop/Look/ScaleChanges.h"

#include "Platform/Desktop/Windows/WindowPlaces.h"

#include <algorithm>
#include <QApplication>
#include <QBackingStore>
#include <QDialog>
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

/// Otherwise the buttons of a dialog could lie beyond the edge.
void keepOnScreen(QDialog& dialog)
{
    const auto room = WindowPlaces::roomOn(*dialog.screen());
    const auto fitting = dialog.size().boundedTo(room);
    const auto* layout = dialog.layout();
    const bool isAsLargeAsContents = layout && layout->sizeConstraint() == QLayout::SetFixedSize;
    if (fitting != dialog.size() && !isAsLargeAsContents) {
        if (dialog.minimumSize() == dialog.maximumSize())
            dialog.setFixedSize(fitting);
        else
            dialog.resize(fitting);
    }
    const auto corner = dialog.screen()->availableGeometry().topLeft();
    const auto place = dialog.pos() - corner;
    const auto spare = room - dialog.size();
    const QPoint inSight(std::max(0, std::min(place.x(), spare.width())),
        std::max(0, std::min(place.y(), spare.height())));
    if (inSight != place)
        dialog.move(corner + inSight);
}

void follow(const QScreen* screen)
{
    static auto* soon = [] {
        auto* timer = new QTimer(qApp);
        timer->setSingleShot(true);
        QObject::connect(timer, &QTimer::timeout, [] {
            for (auto* widget : QApplication::topLevelWidgets()) {
                if (!widget->windowHandle())
                    continue;
                fitToScale(*widget);
                if (auto* dialog = qobject_cast<QDialog*>(widget); dialog && dialog->isVisible())
                    keepOnScreen(*dialog);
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
