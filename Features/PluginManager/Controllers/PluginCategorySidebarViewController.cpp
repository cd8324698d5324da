#include "Features/PluginManager/Controllers/PluginCategorySidebarViewController.h"

#include "Common/Views/SeparatorLine.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Look/SymbolIcon.h"

#include <QListWidget>
#include <QStyledItemDelegate>

namespace {

constexpr int rowHeight = 28;

constexpr int inset = 8;

/// Leaves room beside the symbol, as the search field next to it does. The marking has none.
class RowDelegate : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    void paint(QPainter* painter, const QStyleOptionViewItem& option,
        const QModelIndex& index) const override
    {
        constexpr int ownInset = 3;
        option.widget->style()->drawPrimitive(
            QStyle::PE_PanelItemViewItem, &option, painter, option.widget);
        auto inner = option;
        inner.rect.adjust(inset - ownInset, 0, 0, 0);
        QStyledItemDelegate::paint(painter, inner, index);
    }
};

QWidget* makeSeparator()
{
    auto* row = new QWidget;
    auto* layout = new QVBoxLayout(row);
    layout->setContentsMargins(inset, 0, inset, 0);
    layout->addWidget(new SeparatorLine);
    return row;
}

}

PluginCategorySidebarViewController::PluginCategorySidebarViewController(
    PluginListViewModel& viewModel)
    : m_viewModel(viewModel)
{
}

QWidget* PluginCategorySidebarViewController::makeView()
{
    m_list = new QListWidget;
    m_list->setFrameShape(QFrame::NoFrame);
    m_list->setIconSize({ 16, 16 });
    m_list->setItemDelegate(new RowDelegate(m_list));
    m_list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_list->setAccessibleName(localized("插件分类"));
    return m_list;
}

void PluginCategorySidebarViewController::viewDidLoad()
{
    for (const auto category : PluginDisplayCategory::allCases()) {
        auto* row = new QListWidgetItem(symbolIcon(category.symbol()), {}, m_list);
        row->setSizeHint({ 0, rowHeight });
        if (category.isSeparator()) {
            row->setFlags(Qt::NoItemFlags);
            m_list->setItemWidget(row, makeSeparator());
        }
    }
    showCounts();
    m_viewModel.reloadCategories.subscribe([this](auto) { showCounts(); }).disposedBy(m_disposeBag);
    connect(m_list, &QListWidget::currentRowChanged, this, [this](int row) {
        const auto& categories = PluginDisplayCategory::allCases();
        if (row >= 0 && !categories[row].isSeparator())
            m_viewModel.categorySelected.send(categories[row]);
    });
    // A click beside the rows changes nothing.
    connect(m_list, &QListWidget::itemSelectionChanged, this, [this] {
        if (m_list->selectedItems().isEmpty())
            m_list->setCurrentRow(m_list->currentRow());
    });
}

void PluginCategorySidebarViewController::showCounts()
{
    for (int row = 0; row < m_list->count(); ++row) {
        const auto category = PluginDisplayCategory::allCases()[row];
        if (category.isSeparator())
            continue;
        const auto count = m_viewModel.itemCount(category);
        const auto title = QStringLiteral("%1 (%2)").arg(category.displayName()).arg(count);
        auto* item = m_list->item(row);
        item->setText(count > 0 ? title : category.displayName());
        // Who can't see the empty list beside it hears of it here.
        item->setData(Qt::AccessibleTextRole, title);
    }
}

void PluginCategorySidebarViewController::selectCategory(PluginDisplayCategory category)
{
    m_list->setCurrentRow(int(PluginDisplayCategory::allCases().indexOf(category)));
}
