#include "Features/MenuEditor/Views/Designer/MenuDesignerView.h"

#include "Common/Views/OutlineView.h"
#include "Features/MenuEditor/ViewModels/MenuDataSource.h"
#include "Features/MenuEditor/Views/Designer/MenuDesignerModel.h"
#include "Platform/Base/Localized.h"

#include <QKeyEvent>
#include <QLineEdit>
#include <QPushButton>
#include <QScrollBar>
#include <QVBoxLayout>

MenuDesignerView::MenuDesignerView(MenuDisplayType menuType, QWidget* parent)
    : BaseView(parent)
    , m_menuType(menuType)
    , m_model(new MenuDesignerModel(this))
    , m_outline(new OutlineView)
    , m_searchField(makeTextField(localized("搜索菜单..."), 13))
    , m_restoreDefaultsButton(makeButton(localized("恢复默认"), Bezel::Rounded, 13))
{
    setupUI();
    setupBindings();
}

void MenuDesignerView::setupUI()
{
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 8, 0, 12);
    layout->setSpacing(8);
    m_outline->setModel(m_model);
    layout->addWidget(m_searchField);
    layout->addWidget(m_outline);
    layout->addWidget(m_restoreDefaultsButton, 0, Qt::AlignRight);
}

void MenuDesignerView::setupBindings()
{
    m_viewModel.reload.subscribe([this](auto) { reloadAndExpandAll(); }).disposedBy(disposeBag);
    connect(m_restoreDefaultsButton, &QPushButton::clicked, this,
        [this] { m_viewModel.restoreDefaultsTapped.send({}); });
    connect(m_searchField, &QLineEdit::textChanged, this,
        [this](const QString& text) { m_viewModel.searchTextInput.send(text); });
    connect(m_outline->selectionModel(), &QItemSelectionModel::selectionChanged, this, [this] {
        const auto items = selectedMenuItems();
        m_viewModel.itemSelected.send(
            items.size() == 1 ? std::optional(items.first()) : std::nullopt);
    });
    connect(m_outline, &QTreeView::expanded, this, [this](const QModelIndex& row) {
        if (m_model->rowCount(row) > 0)
            m_expandedIds.insert(row.internalId());
    });
    connect(m_outline, &QTreeView::collapsed, this,
        [this](const QModelIndex& row) { m_expandedIds.remove(row.internalId()); });
}

void MenuDesignerView::setDataSource(std::shared_ptr<MenuDataSource> dataSource)
{
    m_model->setDataSource(dataSource);
    m_viewModel.setDataSource(std::move(dataSource));
    reloadAndExpandAll();
}

std::optional<MenuItem> MenuDesignerView::selectedMenuItem() const
{
    const auto row = m_outline->currentIndex();
    return m_outline->isSelected(row) ? m_model->menuItem(row) : std::nullopt;
}

QList<MenuItem> MenuDesignerView::selectedMenuItems() const
{
    QList<MenuItem> items;
    for (const auto& row : m_outline->selectedRows()) {
        if (const auto item = m_model->menuItem(row))
            items.append(*item);
    }
    return items;
}

void MenuDesignerView::selectAndReveal(const MenuItem& item)
{
    const auto row = m_model->row(item.id.value_or(0));
    if (m_outline->visualRect(row).isEmpty())
        return;
    m_outline->setCurrentIndex(row);
    m_outline->scrollTo(row);
}

void MenuDesignerView::reloadAndExpandAll()
{
    m_model->reload();
    m_outline->expandAll();
}

void MenuDesignerView::reloadRestoringExpansion()
{
    m_model->reload();
    restoreExpansion();
}

void MenuDesignerView::reloadItem(const MenuItem& item) { m_model->showRecord(item); }

void MenuDesignerView::reloadDataSource()
{
    if (dataSource())
        dataSource()->loadAllMenus();
    reloadAndExpandAll();
}

void MenuDesignerView::reloadPreservingSelection()
{
    if (!dataSource())
        return;
    const auto selected = selectedMenuItem();
    const auto position = m_outline->verticalScrollBar()->value();
    dataSource()->loadAllMenus();
    reloadRestoringExpansion();
    if (selected)
        selectAndReveal(*selected);
    m_outline->verticalScrollBar()->setValue(position);
}

void MenuDesignerView::keyPressEvent(QKeyEvent* event)
{
    const auto items = selectedMenuItems();
    if ((event->key() == Qt::Key_Delete || event->key() == Qt::Key_Backspace) && !items.isEmpty())
        m_viewModel.removeMenuItems.send(items);
    else
        BaseView::keyPressEvent(event);
}

void MenuDesignerView::restoreExpansion()
{
    for (const auto id : QSet(m_expandedIds))
        m_outline->expand(m_model->row(id));
}
