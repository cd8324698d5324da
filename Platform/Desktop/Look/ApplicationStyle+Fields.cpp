/*
 * Paints fields, frames, combo boxes, spin boxes, sliders, scroll bars and progress bars.
 * drawField() gives the common look of everything that can be typed into, and editable combo
 * boxes, framed spin boxes and some scrolling views go through it. Parts such as arrows and
 * handles are placed by subControlRect(), so that the picture lies where the mouse finds the part.
 * The scroll bar's geometry is worked out here in scrollBarRect(), and a progress bar without a
 * range takes its movement from the clock.
 */
#include "Platform/Desktop/Look/ApplicationStyle.h"
#include "Platform/Desktop/Look/ControlShapes.h"

#include <QAbstractScrollArea>
#include <QDateTime>
#include <QGroupBox>
#include <QPlainTextEdit>
#include <QTextEdit>

using namespace ControlShapes;

void ApplicationStyle::drawField(const QStyleOption& option, QPainter& painter) const
{
    // A disabled field shows no focus, even if the option still reports it.
    const auto hasFocus = isEnabled(option) && option.state & State_HasFocus;
    const auto pen = hasFocus ? QPen(option.palette.highlight(), 2) : QPen(outline(option), 1);
    box(painter, option.rect, option.palette.base(), pen);
}

void ApplicationStyle::drawFrame(
    const QStyleOption& option, QPainter& painter, const QWidget* widget) const
{
    // A view that leaves its ground to its frame looks like all other fields.
    const auto* area = qobject_cast<const QAbstractScrollArea*>(widget);
    // drawField() also fills the ground, which is right only where the viewport leaves it
    // unpainted. Other views get just the outline below.
    if (area && !area->viewport()->autoFillBackground() && area->frameShape() != QFrame::NoFrame)
        return drawField(option, painter);
    // Only views for text show the focus at their frame; other views that come this far keep the
    // plain outline.
    const auto isText
        = qobject_cast<const QTextEdit*>(widget) || qobject_cast<const QPlainTextEdit*>(widget);
    const auto hasFocus = isText && option.state & State_HasFocus;
    const QPen pen(hasFocus ? option.palette.color(QPalette::Highlight) : outline(option), 1);
    box(painter, option.rect, Qt::NoBrush, pen, 0);
}

void ApplicationStyle::drawGroupFrame(
    const QStyleOption& option, QPainter& painter, const QWidget* widget) const
{
    auto rect = option.rect;
    // The title stands above the frame.
    if (const auto* group = qobject_cast<const QGroupBox*>(widget);
        group && !group->title().isEmpty())
        rect.setTop(rect.top() + group->fontMetrics().height() + 5);
    box(painter, rect, tint(option, 0.025), QPen(tint(option, 0.12), 1), 6);
}

void ApplicationStyle::drawComboBox(
    const QStyleOptionComplex& option, QPainter& painter, const QWidget* widget) const
{
    const auto* combo = qstyleoption_cast<const QStyleOptionComboBox*>(&option);
    if (!combo)
        return;
    // An editable box looks like a field and a fixed one like a button. With neither a frame nor
    // editing only the arrow is drawn.
    if (combo->editable) {
        drawField(option, painter);
    } else if (combo->frame) {
        box(painter, option.rect, option.palette.button(), QPen(outline(option), 1));
        if (option.state & (State_Sunken | State_On))
            box(painter, option.rect, tint(option, 0.1), Qt::NoPen);
        else if (isHovered(option))
            box(painter, option.rect, tint(option, 0.05), Qt::NoPen);
        // Typed letters change the choice, as in a field.
        if (option.state & State_HasFocus)
            box(painter, option.rect, Qt::NoBrush, QPen(option.palette.highlight(), 2));
    }
    const auto arrow = subControlRect(CC_ComboBox, &option, SC_ComboBoxArrow, widget);
    chevron(painter, QRectF(arrow).center(), 3.5, tint(option, isEnabled(option) ? 0.7 : 0.3), 0);
}

void ApplicationStyle::drawSpinBox(
    const QStyleOptionComplex& option, QPainter& painter, const QWidget* widget) const
{
    const auto* spin = qstyleoption_cast<const QStyleOptionSpinBox*>(&option);
    if (!spin)
        return;
    if (spin->frame)
        drawField(option, painter);
    // Without buttons the field is all there is to draw.
    if (spin->buttonSymbols == QAbstractSpinBox::NoButtons)
        return;

    const auto drawStep
        = [&](SubControl part, QAbstractSpinBox::StepEnabledFlag enabled, int degrees) {
              const QRectF rect = subControlRect(CC_SpinBox, &option, part, widget);
              // Each arrow follows its own direction: at the maximum the upper one is faded and
              // doesn't light up under the mouse, while the lower one still does.
              const auto canStep = isEnabled(option) && spin->stepEnabled & enabled;
              if (canStep && option.activeSubControls == part)
                  box(painter, rect.adjusted(1, 1, -1, -1),
                      tint(option, option.state & State_Sunken ? 0.16 : 0.08), Qt::NoPen, 3);
              chevron(painter, rect.center(), 2.6, tint(option, canStep ? 0.7 : 0.3), degrees);
          };
    drawStep(SC_SpinBoxUp, QAbstractSpinBox::StepUpEnabled, 180);
    drawStep(SC_SpinBoxDown, QAbstractSpinBox::StepDownEnabled, 0);
}

void ApplicationStyle::drawSlider(
    const QStyleOptionComplex& option, QPainter& painter, const QWidget* widget) const
{
    const auto* slider = qstyleoption_cast<const QStyleOptionSlider*>(&option);
    if (!slider)
        return;
    // Fusion draws the tick marks. The copy asks for nothing else, or its groove and handle would
    // appear under ours.
    if (slider->subControls & SC_SliderTickmarks) {
        auto marks = *slider;
        marks.subControls = SC_SliderTickmarks;
        QProxyStyle::drawComplexControl(CC_Slider, &marks, &painter, widget);
    }

    const QRectF handle = subControlRect(CC_Slider, &option, SC_SliderHandle, widget);
    const auto isHorizontal = slider->orientation == Qt::Horizontal;
    QRectF groove = option.rect;
    // The groove is 4 pixels thick and runs through the middle of the handle, not of the widget,
    // as tick marks can push the handle to one side.
    if (isHorizontal)
        groove = { groove.left() + 2, handle.center().y() - 2, groove.width() - 4, 4 };
    else
        groove = { handle.center().x() - 2, groove.top() + 2, 4, groove.height() - 4 };
    box(painter, groove, tint(option, 0.18), Qt::NoPen, 2);

    // The filled part reaches from the end of the minimum to the handle. Where upsideDown is set,
    // the minimum lies at the right or at the bottom, so the left or upper edge is moved to the
    // handle instead of the opposite one.
    auto filled = groove;
    if (isHorizontal && slider->upsideDown)
        filled.setLeft(handle.center().x());
    else if (isHorizontal)
        filled.setRight(handle.center().x());
    else if (slider->upsideDown)
        filled.setTop(handle.center().y());
    else
        filled.setBottom(handle.center().y());
    box(painter, filled,
        isEnabled(option) ? option.palette.color(QPalette::Highlight) : tint(option, 0.2),
        Qt::NoPen, 2);

    QRectF knob(0, 0, 16, 16);
    knob.moveCenter(handle.center());
    const auto isActive = isEnabled(option) && slider->activeSubControls & SC_SliderHandle;
    box(painter, knob,
        isEnabled(option) ? QColor(Qt::white) : option.palette.color(QPalette::Window),
        QPen(isActive || showsFocus(option) ? option.palette.color(QPalette::Highlight)
                                            : outline(option),
            isActive || showsFocus(option) ? 2 : 1),
        8);
}

// Gives the place of a part of the scroll bar. The groove takes the full length, and the pages
// before and after the handle fill what the handle leaves of it. Other parts, such as the buttons
// at the ends, get an empty rectangle. With a length of 300, a range of 0 to 900 and a page of
// 300, the handle is 300 * 300 / 1200 = 75 long; at position 300 it starts at 75, and the page
// after it runs from 150 to 300.
QRect ApplicationStyle::scrollBarRect(const QStyleOptionComplex& option, SubControl part) const
{
    const auto* bar = qstyleoption_cast<const QStyleOptionSlider*>(&option);
    if (!bar)
        return {};
    const auto isHorizontal = bar->orientation == Qt::Horizontal;
    const auto length = isHorizontal ? bar->rect.width() : bar->rect.height();
    const auto breadth = isHorizontal ? bar->rect.height() : bar->rect.width();

    // Without a range there is nothing to scroll, and the handle takes the full length.
    auto handleLength = length;
    if (bar->maximum != bar->minimum) {
        // Counted in 64 bits, since the range and the product of page and length can be too large
        // for an int.
        const auto range = qint64(bar->maximum) - bar->minimum;
        handleLength = int(qint64(bar->pageStep) * length / (range + bar->pageStep));
        const auto shortest = pixelMetric(PM_ScrollBarSliderMin, &option, nullptr);
        // A long document would make the handle too small to grab, so it has a least length. That
        // is itself limited to the bar, because clamp() needs a lower bound that isn't above the
        // upper one.
        handleLength = std::clamp(handleLength, std::min(shortest, length), length);
    }
    const auto start = sliderPositionFromValue(
        bar->minimum, bar->maximum, bar->sliderPosition, length - handleLength, bar->upsideDown);

    // Turns a stretch along the bar into a rectangle for either orientation. It is moved to the
    // bar's own corner before visualRect() mirrors it within the bar for languages written from
    // right to left.
    const auto along = [&](int from, int extent) {
        const auto rect
            = isHorizontal ? QRect(from, 0, extent, breadth) : QRect(0, from, breadth, extent);
        return visualRect(bar->direction, bar->rect, rect.translated(bar->rect.topLeft()));
    };
    switch (part) {
    case SC_ScrollBarGroove: return along(0, length);
    case SC_ScrollBarSlider: return along(start, handleLength);
    case SC_ScrollBarSubPage: return along(0, start);
    case SC_ScrollBarAddPage: return along(start + handleLength, length - start - handleLength);
    default: return {};
    }
}

void ApplicationStyle::drawScrollBar(
    const QStyleOptionComplex& option, QPainter& painter, const QWidget* widget) const
{
    const auto* bar = qstyleoption_cast<const QStyleOptionSlider*>(&option);
    if (!bar)
        return;
    // It continues the ground of the view that it scrolls, or of what lies behind that.
    const auto* container = widget ? widget->parentWidget() : nullptr;
    // A scroll area puts its bars into a container, so the view is the parent's parent. If that is
    // something else, the bar counts as standing alone and gets the base colour.
    const auto* view
        = container ? qobject_cast<const QAbstractScrollArea*>(container->parentWidget()) : nullptr;
    if (!view || view->viewport()->autoFillBackground())
        painter.fillRect(option.rect,
            option.palette.brush(view ? view->viewport()->backgroundRole() : QPalette::Base));
    // The ground is already painted; without a range there is no handle on it.
    if (bar->minimum == bar->maximum)
        return;
    // The handle grows and darkens while it is pointed at or dragged: in a bar 12 wide it is 8
    // thick instead of 6.
    const auto isGrabbed = bar->activeSubControls & SC_ScrollBarSlider
        && option.state & (State_Sunken | State_MouseOver);
    const auto inset = isGrabbed ? 2 : 3;
    const auto handle
        = QRectF(scrollBarRect(option, SC_ScrollBarSlider)).adjusted(inset, inset, -inset, -inset);
    // Half of the shorter side as radius makes the ends round in both orientations.
    box(painter, handle, tint(option, isGrabbed ? 0.45 : 0.25), Qt::NoPen,
        std::min(handle.width(), handle.height()) / 2);
}

void ApplicationStyle::drawProgressGroove(const QStyleOption& option, QPainter& painter) const
{
    QRectF groove(option.rect);
    const auto* bar = qstyleoption_cast<const QStyleOptionProgressBar*>(&option);
    // A horizontal groove is 6 pixels high in the middle of its place; a vertical one fills all of
    // it.
    if (bar && bar->state & State_Horizontal)
        groove = { groove.left(), groove.center().y() - 3, groove.width(), 6 };
    box(painter, groove, tint(option, 0.14), Qt::NoPen, 3);
}

bool ApplicationStyle::drawProgress(const QStyleOption& option, QPainter& painter) const
{
    const auto* bar = qstyleoption_cast<const QStyleOptionProgressBar*>(&option);
    // False means that nothing was drawn, so the caller has to have the bar drawn in another way.
    // An empty bar further down gives true, as there drawing nothing is the right picture.
    if (!bar || !(bar->state & State_Horizontal))
        return false;
    // Fusion asks for new pictures of a bar without a range, and ends that when it gets one. What
    // it draws itself isn't needed.
    QImage unseen(1, 1, QImage::Format_ARGB32_Premultiplied);
    QPainter unseenPainter(&unseen);
    QProxyStyle::drawControl(CE_ProgressBarContents, &option, &unseenPainter);
    if (bar->minimum == bar->maximum) {
        drawMovingProgress(option, painter);
        return true;
    }
    // The share of the way from minimum to maximum: 30 between 10 and 50 is 20 / 40 = 0.5. The
    // differences are taken in 64 bits so that far ends can't overflow, and the case of equal ends
    // has been dealt with above, so nothing is divided by 0.
    const auto share
        = double(qint64(bar->progress) - bar->minimum) / (qint64(bar->maximum) - bar->minimum);
    if (share <= 0)
        return true;
    QRectF filled(option.rect);
    // At least 6 wide, as high as it is, so that the round ends have room: 1 percent of 200 would
    // be only 2. A progress beyond the maximum stops at the full width.
    filled = { filled.left(), filled.center().y() - 3,
        std::max(6.0, filled.width() * std::min(share, 1.0)), 6 };
    // Either an inverted bar or a language from right to left makes it grow from the right; both
    // together cancel out. right() of a QRect is the last pixel within, so the edge lies 1
    // further.
    if (bar->invertedAppearance != (bar->direction == Qt::RightToLeft))
        filled.moveRight(option.rect.right() + 1);
    box(painter, filled, option.palette.highlight(), Qt::NoPen, 3);
    return true;
}

// The place follows from the time alone, so no state is kept between two paintings, and the speed
// doesn't depend on how often the bar is painted.
void ApplicationStyle::drawMovingProgress(const QStyleOption& option, QPainter& painter) const
{
    constexpr auto roundTime = 1800;
    constexpr auto share = 0.3;
    const auto phase = double(QDateTime::currentMSecsSinceEpoch() % roundTime) / roundTime;
    const QRectF groove(
        option.rect.left(), QRectF(option.rect).center().y() - 3, option.rect.width(), 6);
    QRectF piece = groove;
    piece.setWidth(groove.width() * share);
    // A round starts with the piece just outside the left end, at -0.3 of the width, and ends with
    // it just outside the right, at 1. After 900 of the 1800 milliseconds it covers 0.35 to 0.65,
    // the middle. What sticks out of the groove is cut off below.
    piece.moveLeft(groove.left() + groove.width() * ((1 + share) * phase - share));
    box(painter, piece & groove, option.palette.highlight(), Qt::NoPen, 3);
}
