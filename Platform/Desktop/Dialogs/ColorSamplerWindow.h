#pragma once

#include <functional>
#include <optional>
#include <QWidget>

/// Covers a display with its own picture, in which a magnifier follows the pointer.
class ColorSamplerWindow : public QWidget {
public:
    using Completion = std::function<void(const std::optional<QColor>& color)>;

    /// The picture has the display's real pixels.
    ColorSamplerWindow(QImage picture, Completion completion);

    /// Shows the magnifier there, in logical pixels.
    void moveMagnifier(const QPointF& position);

protected:
    void paintEvent(QPaintEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void leaveEvent(QEvent* event) override;

private:
    QPoint pixelAt(const QPointF& position) const;
    QPointF pointerPosition(const QMouseEvent& event) const;
    void drawMagnifier(QPainter& painter) const;
    void drawName(QPainter& painter, const QRectF& lens) const;

    const QImage m_picture;
    const Completion m_completion;
    std::optional<QPointF> m_position;
};
