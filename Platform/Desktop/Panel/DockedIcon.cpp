/*
 * Puts a widget into a panel and keeps it legible there. `dock()` makes the native window, writes
 * its least size and sends the request; later drawings renew size, tool tip and picture. Painting
 * starts a timer, whose rounds compare the text colour that the panel tells with a pixel of the
 * panel on the screen, and fit the window to the room it got. A panel that can't be read is
 * followed until it moves, which starts the rounds anew. The X server counts in its own pixels, so
 * Qt's sizes are multiplied by the pixel ratio.
 */
#include "Platform/Desktop/Panel/DockedIcon.h"

#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Panel/PanelWatcher.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <array>
#include <cstring>
#include <QMouseEvent>
#include <QPainter>
#include <QRgba64>
#include <QtMath>

using namespace std::chrono_literals;

namespace {

constexpr auto untilThePanelIsDrawn = 1s;
constexpr auto untilABusyPanelIsDrawn = 8s;

/// The number of bits with which the panel draws; with 32 its background shows through.
int depthOfPanel(const XDisplay& display, xcb_window_t panel)
{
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
    // Without the property, or with a visual that this screen lacks, the answer is 0 and the
    // window stays opaque.
    return 0;
}

}

DockedIcon::DockedIcon(PanelDrawing drawing, StatusIcon::ClickHandler clicked)
    : QWidget(nullptr, Qt::FramelessWindowHint | Qt::BypassWindowManagerHint)
    , m_drawing(std::move(drawing))
    , m_clicked(std::move(clicked))
{
    setAttribute(Qt::WA_AlwaysShowToolTips);
    setAttribute(Qt::WA_QuitOnClose, false);
    // A panel that finds no least size when it takes the window in keeps it hidden.
    setMinimumSize(PanelDrawing::usualSize, PanelDrawing::usualSize);
    resize(minimumSize());

    m_comparison.setSingleShot(true);
    connect(&m_comparison, &QTimer::timeout, this, [this] {
        compareColors();
        fitIntoPanel();
        // Pauses of 1, 2, 4 and 8 seconds, then an end: the looks come 1, 3, 7 and 15 seconds
        // after the start, for panels that draw late.
        if (const auto pause = m_comparison.intervalAsDuration(); pause < untilABusyPanelIsDrawn)
            m_comparison.start(2 * pause);
    });
    connect(&PanelWatcher::shared(), &PanelWatcher::colorsChanged, this, [this] {
        update();
        m_comparison.start(untilThePanelIsDrawn);
    });
    connect(&PanelWatcher::shared(), &PanelWatcher::moved, this, [this](quint32 window) {
        if (window == m_hiddenPanel)
            m_comparison.start(untilThePanelIsDrawn);
    });
}

void DockedIcon::dock(xcb_window_t panel)
{
    m_panel = panel;
    const auto display = XDisplay::ofApplication();
    if (!display)
        return;
    display->follow(panel);
    constexpr auto withTransparency = 32;
    // Has to be set before `winId()` makes the native window, whose depth can't change afterwards.
    setAttribute(Qt::WA_TranslucentBackground, depthOfPanel(*display, panel) == withTransparency);

    constexpr quint32 requestDock = 0;
    const auto window = quint32(winId());
    // Needs the window, and comes before the request so that the panel finds the size when it
    // takes the window in.
    askForWidth();
    display->tell(panel, "_NET_SYSTEM_TRAY_OPCODE", { XCB_CURRENT_TIME, requestDock, window });
}

void DockedIcon::setDrawing(const PanelDrawing& drawing)
{
    m_drawing = drawing;
    askForWidth();
    updateToolTip();
    update();
}

void DockedIcon::setDescription(const QString& text)
{
    m_description = text;
    updateToolTip();
}

void DockedIcon::updateToolTip()
{
    QStringList lines;
    // An empty title counts as shown, so it adds no blank line.
    if (!m_drawing.showsTitle(size()))
        lines.append(m_drawing.title);
    if (!m_description.isEmpty())
        lines.append(m_description);
    setToolTip(PlainText::toolTip(lines.join('\n')));
}

std::optional<QColor> DockedIcon::toldTextColor() const
{
    const auto display = XDisplay::ofApplication();
    const auto colors
        = display ? display->property(m_panel, PanelWatcher::colorsProperty) : QList<quint32>();
    if (colors.size() < 3)
        return std::nullopt;
    return QColor(
        QRgba64::fromRgba64(quint16(colors[0]), quint16(colors[1]), quint16(colors[2]), 0xffff));
}

std::optional<QColor> DockedIcon::textColor() const
{
    const auto told = toldTextColor();
    if (!told || !m_isUnreadable)
        return told;
    constexpr int middle = 128;
    // A light colour that can't be read means a light panel, so dark letters are taken, and the
    // other way round: #dfdfdf has a grey of 223 and gives #222222.
    return qGray(told->rgb()) < middle ? QColor("#eeeeee") : QColor("#222222");
}

std::optional<QPoint> DockedIcon::placeOfCorner() const
{
    const auto display = XDisplay::ofApplication();
    if (!display || !internalWinId())
        return std::nullopt;
    auto* connection = display->connection();
    const OwnedReply<xcb_translate_coordinates_reply_t> place(
        xcb_translate_coordinates_reply(connection,
            xcb_translate_coordinates(connection, quint32(internalWinId()), display->root(), 0, 0),
            nullptr));
    return place ? std::optional(QPoint(place->dst_x, place->dst_y)) : std::nullopt;
}

std::optional<QColor> DockedIcon::panelColor() const
{
    const auto place = placeOfCorner();
    if (!place)
        return std::nullopt;
    const auto display = XDisplay::ofApplication();
    auto* connection = display->connection();
    // One pixel of the root window, so of what is on the screen. The server refuses a place beyond
    // its edge, and the missing reply lets `compareColors()` wait for the panel.
    const OwnedReply<xcb_get_image_reply_t> corner(xcb_get_image_reply(connection,
        xcb_get_image(connection, XCB_IMAGE_FORMAT_Z_PIXMAP, display->root(), place->x(),
            place->y(), 1, 1, ~0U),
        nullptr));
    if (!corner || xcb_get_image_data_length(corner.get()) < int(sizeof(QRgb)))
        return std::nullopt;
    QRgb color;
    memcpy(&color, xcb_get_image_data(corner.get()), sizeof color);
    return QColor(color);
}

void DockedIcon::compareColors()
{
    const auto ground = panelColor();
    if (!ground) {
        awaitPanel();
        return;
    }
    m_hiddenPanel = XCB_WINDOW_NONE;
    // Xfce's panel tells the colour that fits its theme, whatever background the user has chosen
    // for it.
    constexpr int leastDifference = 60;
    // The told colour is compared, not the one in use. Otherwise a replacement would pass the test
    // and bring the unreadable colour back at the next look. A grey of 223 on a ground of 255
    // differs by 32, less than 60, so it is replaced.
    const auto text = toldTextColor();
    const bool isUnreadable
        = text && std::abs(qGray(text->rgb()) - qGray(ground->rgb())) < leastDifference;
    if (std::exchange(m_isUnreadable, isUnreadable) != isUnreadable)
        update();
}

void DockedIcon::awaitPanel()
{
    const auto display = XDisplay::ofApplication();
    if (!display || !internalWinId())
        return;
    m_hiddenPanel = display->frame(quint32(internalWinId()));
    display->follow(m_hiddenPanel);
}

void DockedIcon::paintEvent(QPaintEvent*)
{
    // A running timer is left alone, or frequent painting would put the comparison off for ever.
    if (!m_comparison.isActive())
        m_comparison.start(untilThePanelIsDrawn);
    QPainter painter(this);
    // The panel has to be seen where `panelColor()` looks, or letters there are compared with
    // themselves.
    painter.setClipRegion(QRegion(rect()) - QRegion(0, 0, 1, 1));
    painter.drawImage(rect(), m_drawing.image(size(), devicePixelRatioF(), textColor()));
}

void DockedIcon::askForWidth()
{
    const auto display = XDisplay::ofApplication();
    if (!display || !internalWinId())
        return;
    // The property is a WM_SIZE_HINTS of 18 numbers: the flags come first, the least width and
    // height are at 5 and 6. The rest stays 0 and doesn't count, as its flags are unset. A needed
    // width of 100 at a ratio of 1.25 is written as 125.
    constexpr quint32 hasLeastSize = 1 << 4;
    std::array<quint32, 18> hints = { hasLeastSize };
    hints[5] = quint32(qCeil(m_drawing.neededWidth() * devicePixelRatioF()));
    hints[6] = quint32(qCeil(PanelDrawing::usualSize * devicePixelRatioF()));
    xcb_change_property(display->connection(), XCB_PROP_MODE_REPLACE, quint32(internalWinId()),
        XCB_ATOM_WM_NORMAL_HINTS, XCB_ATOM_WM_SIZE_HINTS, 32, hints.size(), hints.data());
    xcb_flush(display->connection());
}

void DockedIcon::fitIntoPanel()
{
    const auto display = XDisplay::ofApplication();
    if (!display || !isVisible())
        return;
    auto* connection = display->connection();
    const auto window = quint32(internalWinId());
    const OwnedReply<xcb_query_tree_reply_t> tree(
        xcb_query_tree_reply(connection, xcb_query_tree(connection, window), nullptr));
    // Still a child of the root, so no panel has taken it in; it would get the size of the whole
    // screen.
    if (!tree || tree->parent == display->root())
        return;
    const OwnedReply<xcb_get_geometry_reply_t> room(
        xcb_get_geometry_reply(connection, xcb_get_geometry(connection, tree->parent), nullptr));
    if (!room)
        return;
    const std::array<quint32, 2> size { room->width, room->height };
    // Sent past Qt, as the room is already in the server's pixels.
    xcb_configure_window(
        connection, window, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, size.data());
    xcb_flush(connection);
}

void DockedIcon::showEvent(QShowEvent*)
{
    // Qt writes the widget's own least size when it shows the window, after this event.
    MainQueue::post(this, [this] { askForWidth(); });
}

void DockedIcon::resizeEvent(QResizeEvent*) { updateToolTip(); }

// A corner at 1900, 4 and a click at 10, 8 with a ratio of 2 give 1920, 20. Without a corner the
// place is counted from 0, 0. Buttons other than left and right are passed over.
void DockedIcon::mouseReleaseEvent(QMouseEvent* event)
{
    // Under Wayland the server knows where the pointer is only above windows of its own, and GNOME
    // passes the click on from a picture of this one.
    const auto place
        = placeOfCorner().value_or(QPoint()) + (event->position() * devicePixelRatioF()).toPoint();
    if (event->button() == Qt::LeftButton)
        m_clicked(StatusIcon::Button::Left, place);
    else if (event->button() == Qt::RightButton)
        m_clicked(StatusIcon::Button::Right, place);
}
