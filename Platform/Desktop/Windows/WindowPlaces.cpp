#include "Platform/Desktop/Windows/WindowPlaces.h"

#include <algorithm>
#include <QApplication>
#include <QCursor>
#include <QDialog>
#include <QScreen>
#include <QWindow>

namespace {

/// Where the user is at work.
const QScreen& currentScreen()
{
    const auto* active = QGuiApplication::focusWindow();
    const auto* screen = active ? active->screen() : QGuiApplication::screenAt(QCursor::pos());
    return screen ? *screen : *QGuiApplication::primaryScreen();
}

void moveToCenter(QWidget& window)
{
    QRect geometry({}, window.frameGeometry().size());
    geometry.moveCenter(currentScreen().availableGeometry().center());
    window.move(geometry.topLeft());
}

}

QSize WindowPlaces::roomOn(const QScreen& screen)
{
    constexpr QSize frame(12, 40);
    return screen.availableSize() - frame;
}

void WindowPlaces::center(QWidget& window)
{
    // Xfce's window manager makes a maximised one small that moves.
    if (window.testAttribute(Qt::WA_Moved) || window.isMaximized())
        return;
    // Where the contents alone decide, they may be new.
    if (!window.testAttribute(Qt::WA_Resized) || window.minimumSize() == window.maximumSize())
        window.adjustSize();
    moveToCenter(window);
}

void WindowPlaces::keepSize(QDialog& dialog, const QString& kind)
{
    static QHash<QString, QSize> sizes;
    if (const auto last = sizes.constFind(kind); last != sizes.cend())
        dialog.resize(*last);
    QObject::connect(
        &dialog, &QDialog::finished, &dialog, [&dialog, kind] { sizes[kind] = dialog.size(); });
}

void WindowPlaces::fitOntoScreen(QWidget& window)
{
    const auto fitting = window.size().boundedTo(roomOn(*window.screen()));
    // One without a size of its own gets that of its contents.
    if (window.testAttribute(Qt::WA_Resized) && fitting != window.size())
        window.resize(fitting);
}

void WindowPlaces::bringBack(QWidget& window)
{
    // Window managers leave an edge of it in sight, by which nobody can take it.
    constexpr QSize handle(100, 10);
    const QRect title(window.pos(), QSize(window.width(), handle.height()));
    const auto canBeTaken = [&](const QScreen* screen) {
        return screen->geometry().intersected(title).width()
            >= std::min(handle.width(), title.width());
    };
    if (!window.isMaximized() && std::ranges::none_of(QGuiApplication::screens(), canBeTaken))
        moveToCenter(window);
}

void WindowPlaces::stepAside(QDialog& dialog)
{
    if (!dialog.testAttribute(Qt::WA_Resized))
        dialog.adjustSize();
    // Window managers put every small window in the middle of the screen, where it hides others
    // that aren't bigger: a copy that is under way, or an earlier failure.
    constexpr QPoint step(30, 30);
    const auto isCovered = [&](const QDialog& other) {
        const auto excess = other.size() - dialog.size();
        return excess.width() < step.x() && excess.height() < step.y();
    };
    const auto& screen = currentScreen();
    const QDialog* last = nullptr;
    for (const auto* widget : QApplication::topLevelWidgets()) {
        const auto* other = qobject_cast<const QDialog*>(widget);
        if (other && other != &dialog && other->isVisible() && other->screen() == &screen
            && isCovered(*other) && (!last || last->y() < other->y()))
            last = other;
    }
    if (!last)
        return;
    const auto frame = last->frameGeometry().size() - last->size();
    QRect place(last->pos() + step, dialog.size() + frame);
    // A wide one stays in the middle: the other's title bar is enough to find it.
    place.translate((last->width() - dialog.width()) / 2, 0);
    if (screen.availableGeometry().contains(place))
        dialog.move(place.topLeft());
}

void WindowPlaces::moveBeside(QWindow& window, const QWindow& other)
{
    const auto place = window.frameGeometry();
    const auto taken = other.frameGeometry();
    const auto areaOf = [](const QRect& part) { return part.width() * part.height(); };
    const auto commonPart = [&](const QPoint& corner) {
        return areaOf(taken.intersected({ corner, place.size() }));
    };
    if (2 * commonPart(place.topLeft()) < std::min(areaOf(place), areaOf(taken)))
        return;
    const auto area = other.screen()->availableGeometry();
    const int below = std::min(taken.bottom(), area.bottom() - place.height()) + 1;
    const int above = std::max(taken.top() - place.height(), area.top());
    const int right = std::min(taken.right(), area.right() - place.width()) + 1;
    const int left = std::max(taken.left() - place.width(), area.left());
    const QPoint places[]
        = { { place.x(), below }, { place.x(), above }, { right, place.y() }, { left, place.y() } };
    // The other one's close button counts for more than the rest.
    const QRect closeButton(taken.right() - 59, taken.top(), 60, 40);
    const auto loss = [&](const QPoint& corner) {
        return commonPart(corner) + 10 * areaOf(closeButton.intersected({ corner, place.size() }));
    };
    const auto best = std::ranges::min(places, {}, loss);
    // Beside one that fills the screen there is no better place.
    if (commonPart(best) < commonPart(place.topLeft()))
        window.setFramePosition(best);
}
