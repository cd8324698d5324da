#include "Common/Views/SegmentedControl.h"

#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/ControlShapes.h"
#include "Platform/Desktop/Look/PlainText.h"

#include <QWheelEvent>

using namespace ControlShapes;

namespace {

constexpr int segmentHeight = 28;
/// On both sides of a title together.
constexpr int titleSpace = 20;

}

SegmentedControl::SegmentedControl(const QStringList& titles, QWidget* parent)
    : QTabBar(parent)
{
    setFont(Appearance::font(12));
    setDrawBase(false);
    setExpanding(true);
    setUsesScrollButtons(false);
    setFocusPolicy(Qt::TabFocus);
    setTitles(titles);
}

void SegmentedControl::setTitles(const QStringList& titles)
{
    while (count() > 0)
        removeTab(count() - 1);
    for (const auto& title : titles)
        addTab(PlainText::buttonTitle(title));
}

QSize SegmentedControl::tabSizeHint(int) const
{
    int width = 0;
    for (int index = 0; index < count(); ++index)
        width = std::max(
            width, fontMetrics().size(Qt::TextShowMnemonic, tabText(index)).width() + titleSpace);
    return { width, segmentHeight };
}

QSize SegmentedControl::minimumTabSizeHint(int) const { return { titleSpace, segmentHeight }; }

void SegmentedControl::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    QStyleOption option;
    option.initFrom(this);
    box(painter, rect(), tint(option, 0.06), QPen(tint(option, 0.1), 1));
    for (int index = 0; index < count(); ++index)
        paintSegment(painter, index);
}

void SegmentedControl::paintSegment(QPainter& painter, int index) const
{
    QStyleOptionTab option;
    initStyleOption(&option, index);
    const QRectF segment = QRectF(tabRect(index)).adjusted(2, 2, -2, -2);
    const auto isSelected = index == currentIndex();
    if (isSelected)
        box(painter, segment, option.palette.button(), QPen(outline(option), 1), 4);
    else if (isHovered(option))
        box(painter, segment, tint(option, 0.06), Qt::NoPen, 4);
    if (isSelected && showsFocus(option))
        box(painter, segment, Qt::NoBrush, QPen(option.palette.highlight(), 2), 4);

    const auto title
        = fontMetrics().elidedText(option.text, Qt::ElideRight, int(segment.width()) - 4);
    painter.setPen(option.palette.color(QPalette::WindowText));
    painter.drawText(segment, Qt::AlignCenter | Qt::TextHideMnemonic, title);
}

// The page below scrolls.
void SegmentedControl::wheelEvent(QWheelEvent* event) { event->ignore(); }
