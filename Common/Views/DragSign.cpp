/*
 * Keeps a small red label next to the pointer while something is dragged. The drag's signal
 * records whether the drop is refused, and a timer polls the pointer, asks for the word and then
 * hides the label or moves it. Only a reference to the drag is held, so the label must not outlive
 * it.
 */
#include "Common/Views/DragSign.h"

#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/SystemColor.h"

#include <QDrag>
#include <QScreen>

using namespace std::chrono_literals;

DragSign::DragSign(const QDrag& drag, std::function<QString(const QPoint& position)> word)
    : QLabel(nullptr,
        Qt::ToolTip | Qt::FramelessWindowHint | Qt::BypassWindowManagerHint
            | Qt::WindowTransparentForInput)
    , m_drag(drag)
    , m_word(std::move(word))
    , m_place(QPoint(0, int(drag.pixmap().deviceIndependentSize().height())) - drag.hotSpot())
{
    setAttribute(Qt::WA_ShowWithoutActivating);
    setFont(Appearance::font(11, QFont::Bold));
    setMargin(4);
    auto colors = palette();
    colors.setColor(QPalette::Window, SystemColor(SystemColor::Red).color());
    colors.setColor(QPalette::WindowText, Qt::white);
    setPalette(colors);

    connect(&drag, &QDrag::actionChanged, this,
        [this](Qt::DropAction action) { m_isRefused = action == Qt::IgnoreAction; });
    // The drag keeps the moves of the pointer to itself.
    connect(&m_timer, &QTimer::timeout, this, &DragSign::follow);
    m_timer.start(20ms);
}

void DragSign::follow()
{
    const auto pointer = QCursor::pos();
    // Under Wayland other programs seem to take what they can't read.
    const bool isTaken = !m_isRefused && m_drag.target();
    const auto word = isTaken ? QString() : m_word(pointer);
    setText(word);
    setVisible(!word.isEmpty());
    if (word.isEmpty())
        return;
    // The size must fit the new word before the edges of the screen are compared with it.
    adjustSize();
    // At the right or lower edge the offset is mirrored at the pointer. With a picture 60 high,
    // held at (20, 10), it is (-20, 50), so the label then ends 20 right of the pointer, or 50
    // above it.
    const auto room = screen()->geometry();
    auto place = pointer + m_place;
    if (place.x() + width() > room.right())
        place.setX(pointer.x() - m_place.x() - width());
    if (place.y() + height() > room.bottom())
        place.setY(pointer.y() - m_place.y() - height());
    move(place);
}
