#include "Core/UI/CheckList.h"

#include "Platform/Desktop/PlainText.h"

#include <QKeyEvent>

namespace {

constexpr int rowHeight = 24;

}

CheckList::CheckList(const QStringList& items, const QList<int>& checked)
{
    setTextElideMode(Qt::ElideMiddle);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setUniformItemSizes(true);
    for (const auto& title : items) {
        auto* item = new QListWidgetItem(title, this);
        item->setToolTip(PlainText::toolTip(title));
        item->setSizeHint({ 0, rowHeight });
        // The list itself changes the mark, wherever the row is clicked.
        item->setFlags(Qt::ItemIsEnabled | Qt::ItemIsSelectable);
        item->setCheckState(checked.contains(row(item)) ? Qt::Checked : Qt::Unchecked);
    }
    setCurrentRow(0);
    connect(this, &QListWidget::itemClicked, this,
        [this](const QListWidgetItem* item) { toggle(row(item)); });
}

void CheckList::toggle(int position)
{
    auto& item = *this->item(position);
    item.setCheckState(item.checkState() == Qt::Checked ? Qt::Unchecked : Qt::Checked);
    QList<int> checked;
    for (int index = 0; index < count(); ++index) {
        if (this->item(index)->checkState() == Qt::Checked)
            checked.append(index);
    }
    if (onChange)
        onChange(checked);
}

int CheckList::heightFor(int greatest) const
{
    return std::min(greatest, rowHeight * count() + 2 * frameWidth() + 6);
}

void CheckList::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_Space && currentRow() >= 0)
        toggle(currentRow());
    else
        QListWidget::keyPressEvent(event);
}
