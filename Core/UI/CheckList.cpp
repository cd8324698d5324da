/*
 * Shows rows with check marks that the list changes itself instead of leaving it to Qt's items.
 * Clicks and Space both end in `toggle`, which flips one mark, renews what screen readers are told
 * and hands all checked positions to `onChange`. Filling the list in the constructor doesn't go
 * through `toggle` and so reports nothing.
 */
#include "Core/UI/CheckList.h"

#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Look/ControlShapes.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Look/ScreenReader.h"

#include <QKeyEvent>
#include <QStyledItemDelegate>

namespace {

constexpr int rowHeight = 24;
constexpr int margin = 3;

/// Screen readers say by themselves when an item is checked, but not when it isn't.
void describeMark(QListWidgetItem& item)
{
    item.setData(Qt::AccessibleDescriptionRole,
        item.checkState() == Qt::Checked ? QString() : localized("未勾选"));
}

/// Marks the row of the keys only lightly: in full colour it would look like a choice.
class RowDelegate : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    void paint(QPainter* painter, const QStyleOptionViewItem& option,
        const QModelIndex& index) const override
    {
        if (option.state & QStyle::State_Selected)
            ControlShapes::box(
                *painter, option.rect, ControlShapes::tint(option, 0.1), Qt::NoPen, 4);
        // Without these states the base class doesn't paint its own selection or hover over the
        // light tint.
        auto unselected = option;
        unselected.state &= ~(QStyle::State_Selected | QStyle::State_MouseOver);
        QStyledItemDelegate::paint(painter, unselected, index);
    }
};

}

CheckList::CheckList(const QStringList& items, const QList<int>& checked)
{
    setTextElideMode(Qt::ElideMiddle);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setUniformItemSizes(true);
    setItemDelegate(new RowDelegate(this));
    // Then its frame is that of a field.
    viewport()->setAutoFillBackground(false);
    setViewportMargins(margin, margin, margin, margin);
    for (const auto& title : items) {
        auto* item = new QListWidgetItem(title, this);
        item->setToolTip(PlainText::toolTip(title));
        item->setSizeHint({ 0, rowHeight });
        // The list itself changes the mark, wherever the row is clicked.
        item->setFlags(Qt::ItemIsEnabled | Qt::ItemIsSelectable);
        // The item has been in the list since its construction, so `row` already knows its place.
        item->setCheckState(checked.contains(row(item)) ? Qt::Checked : Qt::Unchecked);
        describeMark(*item);
    }
    // Starts at the first of the given positions, or at row 0 when none is given.
    setCurrentRow(checked.value(0));
    connect(this, &QListWidget::itemClicked, this,
        [this](const QListWidgetItem* item) { toggle(row(item)); });
}

void CheckList::toggle(int position)
{
    auto& item = *this->item(position);
    item.setCheckState(item.checkState() == Qt::Checked ? Qt::Unchecked : Qt::Checked);
    // Reads the mark, so it has to come after the change.
    describeMark(item);
    sayChangedRow(*this, indexFromItem(&item));
    QList<int> checked;
    for (int index = 0; index < count(); ++index) {
        if (this->item(index)->checkState() == Qt::Checked)
            checked.append(index);
    }
    // With rows 0 and 2 checked, a click on row 1 reports 0, 1 and 2.
    if (onChange)
        onChange(checked);
}

int CheckList::heightFor(int greatest) const
{
    // Five rows with a frame of 1 need 24 * 5 + 2 * (1 + 3) = 128 pixels; with a `greatest` of 100
    // it stays at 100.
    return std::min(greatest, rowHeight * count() + 2 * (frameWidth() + margin));
}

void CheckList::keyPressEvent(QKeyEvent* event)
{
    // Without a current row, which is -1, Space goes to the base class.
    if (event->key() == Qt::Key_Space && currentRow() >= 0)
        toggle(currentRow());
    else
        QListWidget::keyPressEvent(event);
}
