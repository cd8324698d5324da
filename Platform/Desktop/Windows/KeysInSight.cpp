/*
 * Scrolls pages so that a control that gets the keys is seen with its whole row. A filter on the
 * application watches for focus events and lets them all pass. Each scroll area around the control
 * is then moved, from the inside out.
 */
#include "Platform/Desktop/Windows/KeysInSight.h"

#include <QApplication>
#include <QFocusEvent>
#include <QScrollArea>

namespace {

/// A caption may stand above the row.
constexpr int margin = 24;

// The control must lie below the page's widget, or the climb to its row would run out of parents;
// bringIntoSight checks this.
void show(QWidget& control, QScrollArea& page)
{
    const auto* row = &control;
    while (row->parentWidget() != page.widget())
        row = row->parentWidget();
    const auto place = row->geometry();
    // A row of 30 pixels needs a view of 30 + 2 * 24 = 78. In a lower one the control alone is
    // shown.
    if (place.height() + 2 * margin > page.viewport()->height())
        return page.ensureWidgetVisible(&control);
    // For a row of 30 the margin around its middle is 15 + 24 = 39, which covers it and 24 pixels
    // above and below. The left edge is asked for last, so it wins.
    const auto left = control.mapTo(page.widget(), QPoint()).x();
    // Of one that is wider than the page the beginning counts.
    for (const auto x : { left + control.width(), left })
        page.ensureVisible(x, place.center().y(), 0, place.height() / 2 + margin);
}

class KeysInSight : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject* watched, QEvent* event) override
    {
        if (event->type() != QEvent::FocusIn || !watched->isWidgetType())
            return false;
        auto& control = static_cast<QWidget&>(*watched);
        // Some keep the keys for another one.
        if (control.focusPolicy() != Qt::NoFocus
            && isMove(static_cast<QFocusEvent*>(event)->reason()))
            bringIntoSight(control);
        return false;
    }

private:
    static bool isMove(Qt::FocusReason reason)
    {
        return reason == Qt::TabFocusReason || reason == Qt::BacktabFocusReason
            || reason == Qt::ShortcutFocusReason || reason == Qt::OtherFocusReason;
    }
};

}

void keepKeysInSight() { qApp->installEventFilter(new KeysInSight(qApp)); }

void bringIntoSight(QWidget& control)
{
    // A page may lie in another one.
    for (auto* around = control.parentWidget(); around; around = around->parentWidget()) {
        auto* page = qobject_cast<QScrollArea*>(around);
        const auto* contents = page ? page->widget() : nullptr;
        if (contents && contents != &control && contents->isAncestorOf(&control))
            show(control, *page);
    }
}
