/*
 * Paints a still picture of a display and, around the pointer, a round lens that enlarges its
 * pixels and names the colour of the middle one. Mouse moves set m_position in logical pixels;
 * painting and clicking both turn it into a pixel of the picture through pixelAt, so the colour
 * shown is the one answered. The window only reports a choice or a cancel, and leaves closing to
 * others.
 */
#include "Platform/Desktop/Dialogs/ColorSamplerWindow.h"

#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <algorithm>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>

namespace {

/// Odd, so that one pixel is in the middle.
constexpr int pixelsAcross = 15;
constexpr int pixelSize = 10;
constexpr int lensSize = pixelsAcross * pixelSize;

}

ColorSamplerWindow::ColorSamplerWindow(QImage picture, Completion completion)
    : m_picture(std::move(picture))
    , m_completion(std::move(completion))
{
    // Without the window manager it also covers panels, and appears at once.
    setWindowFlags(Qt::FramelessWindowHint | Qt::X11BypassWindowManagerHint);
    setAttribute(Qt::WA_OpaquePaintEvent);
    setMouseTracking(true);
    setCursor(Qt::BlankCursor);
}

void ColorSamplerWindow::moveMagnifier(const QPointF& position)
{
    m_position = position;
    update();
}

QPoint ColorSamplerWindow::pixelAt(const QPointF& position) const
{
    // At a scale of 2 the position 50.5 is pixel 101. The right edge of a window 1920 wide would
    // be 3840, one too many, and becomes 3839.
    const auto scale = m_picture.devicePixelRatio();
    return { std::clamp(qRound(position.x() * scale), 0, m_picture.width() - 1),
        std::clamp(qRound(position.y() * scale), 0, m_picture.height() - 1) };
}

QPointF ColorSamplerWindow::pointerPosition(const QMouseEvent& event) const
{
    // The event's own position is rounded to logical pixels, and some real ones are never reached.
    const auto display = XDisplay::ofApplication();
    const auto pointer = display ? display->pointer() : nullptr;
    if (!pointer)
        return event.position();
    // At a ratio of 2, a pointer at 2021 over a window that begins at 1920 gives 101 / 2 = 50.5.
    // The half is kept, and pixelAt makes 101 of it again.
    return QPointF(QPoint(pointer->root_x, pointer->root_y) - geometry().topLeft())
        / m_picture.devicePixelRatio();
}

void ColorSamplerWindow::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.drawImage(QPointF(), m_picture);
    if (m_position)
        drawMagnifier(painter);
}

void ColorSamplerWindow::drawMagnifier(QPainter& painter) const
{
    const QRectF lens(
        m_position->x() - lensSize / 2.0, m_position->y() - lensSize / 2.0, lensSize, lensSize);
    QPainterPath circle;
    circle.addEllipse(lens);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.save();
    painter.setClipPath(circle);
    // The one pixel grows by 7 on each side to 15. Near an edge this reaches beyond the picture,
    // and what lies there looks black on the ground filled below.
    auto part = m_picture.copy(QRect(pixelAt(*m_position), QSize(1, 1))
                                   .adjusted(-(pixelsAcross / 2), -(pixelsAcross / 2),
                                       pixelsAcross / 2, pixelsAcross / 2));
    part.setDevicePixelRatio(1);
    painter.fillRect(lens, Qt::black);
    painter.drawImage(lens, part);
    // Ends the clipping, which would cut off the outer half of the outline.
    painter.restore();

    // One of the two shows on any ground.
    const auto outline = [&](const auto& draw) {
        painter.setBrush(Qt::NoBrush);
        painter.setPen(QPen(QColor(0, 0, 0, 160), 4));
        draw();
        painter.setPen(QPen(Qt::white, 2));
        draw();
    };
    outline([&] { painter.drawEllipse(lens); });
    const QRectF middle(
        lens.center() - QPointF(pixelSize, pixelSize) / 2, QSizeF(pixelSize, pixelSize));
    outline([&] { painter.drawRect(middle); });
    drawName(painter, lens);
}

void ColorSamplerWindow::drawName(QPainter& painter, const QRectF& lens) const
{
    constexpr int gap = 8;
    QRectF label(0, 0, 84, 24);
    label.moveCenter({ lens.center().x(), lens.bottom() + gap + label.height() / 2 });
    // With a height of 1080 and the pointer at 980 the lens ends at 1055 and the label would end
    // at 1087, so it goes above the lens and ends at 897.
    if (label.bottom() > height())
        label.moveBottom(lens.top() - gap);
    // The inner max is for a window narrower than the label: clamp needs an upper bound that isn't
    // below the lower one.
    label.moveLeft(std::clamp(label.left(), 0.0, std::max(0.0, width() - label.width())));
    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor(0, 0, 0, 200));
    painter.drawRoundedRect(label, 6, 6);
    painter.setPen(Qt::white);
    painter.setFont(Appearance::monospacedFont());
    painter.drawText(
        label, Qt::AlignCenter, QColor(m_picture.pixel(pixelAt(*m_position))).name().toUpper());
}

void ColorSamplerWindow::mouseMoveEvent(QMouseEvent* event)
{
    moveMagnifier(pointerPosition(*event));
}

void ColorSamplerWindow::mousePressEvent(QMouseEvent* event)
{
    if (event->button() == Qt::LeftButton)
        m_completion(QColor(m_picture.pixel(pixelAt(m_position.value_or(event->position())))));
    else if (event->button() == Qt::RightButton)
        m_completion(std::nullopt);
}

void ColorSamplerWindow::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_Escape)
        m_completion(std::nullopt);
}

// Without this a lens would stay behind when the pointer goes on to another display.
void ColorSamplerWindow::leaveEvent(QEvent*)
{
    m_position.reset();
    update();
}
