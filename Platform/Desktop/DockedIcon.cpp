/*
 * Puts a small window with an icon into a panel by the system tray protocol of X11. Docking first
 * reads from the panel's properties whether its background can show through, then sends it a
 * message with the window's number. When painting, a mask takes the colour that the panel gives
 * for its texts, and other icons are drawn as they are. Releasing the left or right button calls
 * the handler.
 */
#include "Platform/Desktop/DockedIcon.h"

#include "Platform/Desktop/XDisplay.h"

#include <QMouseEvent>
#include <QPainter>
#include <QRgba64>
#include <span>

namespace {

constexpr int usualSize = 22;

/// The number of bits with which the panel draws; with 32 its background shows through.
int depthOfPanel(const XDisplay& display, xcb_window_t panel)
{
    // Without the property this is 0, which no visual has. The search then ends with a depth of 0,
    // and the window stays opaque.
    const auto visual = display.property(panel, "_NET_SYSTEM_TRAY_VISUAL").value(0);
    const auto* screen = xcb_setup_roots_iterator(xcb_get_setup(display.connection())).data;
    for (auto depth = xcb_screen_allowed_depths_iterator(screen); depth.rem;
         xcb_depth_next(&depth)) {
        auto visuals = xcb_depth_visuals_iterator(depth.data);
        for (; visuals.rem; xcb_visualtype_next(&visuals)) {
            if (visuals.data->visual_id == visual)
                return depth.data->depth;
        }
    }
    return 0;
}

// Brightness becomes opacity: an opaque pixel with a grey of 128 gets the alpha 255 * 128 / 255 =
// 128, white stays opaque and black vanishes. The format has to be one without premultiplied
// alpha, as qRgba writes the plain colour.
QImage tinted(QImage image, const QColor& color)
{
    image.convertTo(QImage::Format_ARGB32);
    for (int y = 0; y < image.height(); ++y) {
        auto* line = reinterpret_cast<QRgb*>(image.scanLine(y));
        for (auto& pixel : std::span(line, size_t(image.width()))) {
            pixel = qRgba(
                color.red(), color.green(), color.blue(), qAlpha(pixel) * qGray(pixel) / 255);
        }
    }
    return image;
}

}

DockedIcon::DockedIcon(const QIcon& icon, std::function<void(StatusIcon::Button)> clicked)
    : QWidget(nullptr, Qt::FramelessWindowHint | Qt::BypassWindowManagerHint)
    , m_icon(icon)
    , m_clicked(std::move(clicked))
{
    setAttribute(Qt::WA_AlwaysShowToolTips);
    // Qt doesn't count this window when it decides whether the last one has been closed.
    setAttribute(Qt::WA_QuitOnClose, false);
    // A panel that finds no least size when it takes the window in keeps it hidden.
    setMinimumSize(usualSize, usualSize);
    resize(usualSize, usualSize);
}

void DockedIcon::dock(xcb_window_t panel)
{
    m_panel = panel;
    const auto display = XDisplay::ofApplication();
    if (!display)
        return;
    constexpr auto withTransparency = 32;
    // Has to come before winId, which creates the native window: its depth is fixed from then on.
    setAttribute(Qt::WA_TranslucentBackground, depthOfPanel(*display, panel) == withTransparency);

    constexpr quint32 requestDock = 0;
    xcb_client_message_event_t request = {};
    request.response_type = XCB_CLIENT_MESSAGE;
    request.format = 32;
    request.window = panel;
    request.type = display->atom("_NET_SYSTEM_TRAY_OPCODE");
    request.data.data32[0] = XCB_CURRENT_TIME;
    request.data.data32[1] = requestDock;
    request.data.data32[2] = quint32(winId());
    xcb_send_event(display->connection(), false, panel, XCB_EVENT_MASK_NO_EVENT,
        reinterpret_cast<const char*>(&request));
    // Sends the message now; it might otherwise stay in the connection's buffer.
    xcb_flush(display->connection());
}

void DockedIcon::setIcon(const QIcon& icon)
{
    m_icon = icon;
    update();
}

std::optional<QColor> DockedIcon::textColor() const
{
    const auto display = XDisplay::ofApplication();
    // Four colours of three numbers each; that of texts comes first.
    const auto colors
        = display ? display->property(m_panel, "_NET_SYSTEM_TRAY_COLORS") : QList<quint32>();
    // Only the first colour is needed, so three numbers are enough. A panel without the property
    // gives none.
    if (colors.size() < 3)
        return std::nullopt;
    // Each number is a channel of 16 bits, from 0 to 65535.
    return QColor(
        QRgba64::fromRgba64(quint16(colors[0]), quint16(colors[1]), quint16(colors[2]), 0xffff));
}

void DockedIcon::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    // Asked each time: the panel may have changed its look.
    const auto color = m_icon.isMask() ? textColor() : std::nullopt;
    if (color)
        painter.drawImage(
            rect(), tinted(m_icon.pixmap(size(), devicePixelRatioF()).toImage(), *color));
    else
        m_icon.paint(&painter, rect());
}

void DockedIcon::mouseReleaseEvent(QMouseEvent* event)
{
    if (event->button() == Qt::LeftButton)
        m_clicked(StatusIcon::Button::Left);
    else if (event->button() == Qt::RightButton)
        m_clicked(StatusIcon::Button::Right);
}
