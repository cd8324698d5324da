/*
 * Wraps its child views into lines, as words in a text. `linesFor` only calculates, so it can
 * answer what height a width would need, and `layOut` applies the same result to the present
 * width. That happens after each resize and whenever a view inside asks for another size.
 */
#include "Common/Views/FlowStackView.h"

#include <QEvent>

FlowStackView::FlowStackView(const QList<QWidget*>& views, QWidget* parent)
    : QWidget(parent)
    , m_managedViews(views)
{
    QSizePolicy policy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    policy.setHeightForWidth(true);
    setSizePolicy(policy);
    for (auto* view : m_managedViews)
        view->setParent(this);
}

QSize FlowStackView::sizeHint() const { return { 0, heightForWidth(width()) }; }

QSize FlowStackView::minimumSizeHint() const { return sizeHint(); }

int FlowStackView::heightForWidth(int width) const { return linesFor(width).height; }

bool FlowStackView::event(QEvent* event)
{
    // A view inside wants another size.
    if (event->type() == QEvent::LayoutRequest)
        layOut();
    return QWidget::event(event);
}

void FlowStackView::resizeEvent(QResizeEvent*) { layOut(); }

FlowStackView::Lines FlowStackView::linesFor(int width) const
{
    Lines lines;
    int x = 0;
    int y = 0;
    int lineHeight = 0;
    for (const auto* view : m_managedViews) {
        const auto size
            = view->sizeHint().expandedTo(view->minimumSize()).boundedTo(view->maximumSize());
        // In a width of 200, views of 90, 90 and 50 start at 0, 98 and 196; the third would end at
        // 246 and wraps. The first view of a line never does, so one that is too wide gets a line
        // of its own.
        if (x > 0 && x + size.width() > width) {
            y += lineHeight + lineSpacing;
            x = 0;
            lineHeight = 0;
        }
        lines.frames << QRect({ x, y }, size);
        lineHeight = std::max(lineHeight, size.height());
        x += size.width() + interitemSpacing;
    }
    lines.height = y + lineHeight;
    return lines;
}

void FlowStackView::layOut()
{
    const auto lines = linesFor(width());
    for (qsizetype index = 0; index < m_managedViews.size(); ++index)
        m_managedViews[index]->setGeometry(lines.frames[index]);
    // Layouts above are told only of a new height. Otherwise each pass could call for the next
    // one.
    if (lines.height != m_computedHeight) {
        m_computedHeight = lines.height;
        updateGeometry();
    }
}
