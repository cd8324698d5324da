/*
 * Builds the library pane, in which templates are searched, picked and deleted. loadTemplates()
 * hands a list to the view model, and whenever that sends shouldReload, the tree model reloads for
 * the current menu type, the tree is expanded and the empty-state label is settled. What the user
 * does goes the other way, as values sent to the view model's subjects, so adding a template
 * doesn't touch the menu from here. Deleting goes to the shared store and then loads the list
 * again. The widgets exist once viewDidLoad() has run, which creates them before it binds them.
 */
#include "Features/MenuEditor/Controllers/MenuTemplateViewController.h"

#include "Common/Views/ExpandCollapseButton.h"
#include "Common/Views/Label.h"
#include "Common/Views/OutlineView.h"
#include "Common/Views/SearchField.h"
#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginConfigCache.h"
#include "Features/MenuEditor/Views/Designer/MenuTemplateModel.h"
#include "Features/MenuEditor/Views/Designer/OutlineCell.h"
#include "Features/PluginManager/Controllers/PluginSettingsWindow.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Look/ScreenReader.h"

#include <QMenu>
#include <QPushButton>
#include <QShortcut>
#include <QVBoxLayout>

using namespace std::chrono_literals;

namespace {

using Templates = MenuTemplateManager::Templates;

// Both conditions must hold, since the delete command depends on this: a built-in template or one
// that a plugin brought can't be deleted from here.
bool isUserMade(const std::shared_ptr<MenuTemplate>& menuTemplate)
{
    return !menuTemplate->builtin && !menuTemplate->pluginId;
}

}

MenuTemplateViewController::MenuTemplateViewController(Clock& clock)
    : m_clock(clock)
{
}

// May run before the view is loaded, hence the check for the search field. A search in progress is
// applied again at once, without the delay that typing has.
void MenuTemplateViewController::loadTemplates(const Templates& templates)
{
    m_viewModel.loadTemplates(templates);
    // It then has all of them again.
    if (m_searchField && !m_searchField->text().isEmpty())
        m_viewModel.searchKeywordInput.send(m_searchField->text());
}

void MenuTemplateViewController::setMenuType(MenuDisplayType menuType)
{
    if (menuType == m_menuType)
        return;
    m_menuType = menuType;
    // Needs the widgets from setupUI(), so a type other than the initial ContextMenu can be set
    // only after the view has been loaded.
    reloadAndExpandAll();
    Log::info("[MenuTemplateViewController] Menu type changed to: ",
        menuType == MenuDisplayType::ContextMenu ? "Context Menu" : "Status Bar Menu");
}

void MenuTemplateViewController::search() { m_searchField->start(); }

void MenuTemplateViewController::viewDidLoad()
{
    setupUI();
    setupBindings();
}

void MenuTemplateViewController::setupUI()
{
    m_model = new MenuTemplateModel(this);
    m_searchField = new SearchField(localized("搜索菜单..."));
    m_searchField->setAccessibleDescription(localized("模板库"));

    m_outline = new OutlineView;
    m_outline->setModel(m_model);
    m_outline->setItemDelegate(new OutlineCellDelegate(m_outline));
    m_outline->setIndentation(16);
    m_outline->setDragDropMode(QAbstractItemView::DragOnly);
    m_outline->setAccessibleName(localized("模板库"));
    m_searchField->setList(*m_outline);

    m_emptyStateLabel
        = new Label(localized("没有匹配的菜单"), 13, QFont::Normal, SystemColor::SecondaryLabel);
    m_emptyStateLabel->setAlignment(Qt::AlignCenter);
    m_emptyStateLabel->setWordWrap(true);
    m_emptyStateLabel->setProperty(searchMessageProperty, true);
    // A layout on the outline itself puts the label over the rows instead of beside them, so
    // showing it doesn't move the rest of the pane.
    auto* overlay = new QVBoxLayout(m_outline);
    overlay->setContentsMargins(16, 40, 16, 0);
    overlay->addWidget(m_emptyStateLabel, 0, Qt::AlignTop);

    m_refreshButton = new QPushButton(localized("刷新"));

    auto* search = new QHBoxLayout;
    search->setContentsMargins(8, 8, 8, 8);
    search->setSpacing(6);
    search->addWidget(m_searchField);
    m_expandButton = new ExpandCollapseButton(*m_outline);
    search->addWidget(m_expandButton);
    auto* toolbar = new QHBoxLayout;
    toolbar->setContentsMargins(16, 12, 16, 12);
    toolbar->addWidget(m_refreshButton);
    toolbar->addStretch();

    auto* layout = new QVBoxLayout(view());
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addLayout(search);
    layout->addWidget(m_outline);
    layout->addLayout(toolbar);
    // The search field is still empty here, so this hides the label until a search finds nothing.
    updateEmptyState();
}

void MenuTemplateViewController::setupBindings()
{
    m_searchField->keywords(300ms, m_clock)
        .subscribe([this](const QString& keyword) {
            m_viewModel.searchKeywordInput.send(keyword);
            // A new keyword starts at the top, wherever the former list had been scrolled to.
            m_outline->scrollToTop();
        })
        .disposedBy(m_disposeBag);
    m_viewModel.shouldReload.subscribe([this](auto) { reloadAndExpandAll(); })
        .disposedBy(m_disposeBag);

    connect(m_refreshButton, &QPushButton::clicked, this,
        [this] { m_viewModel.refreshTapped.send({}); });
    // Shared by the double click and the Return keys. Rows without a template add nothing, and if
    // no template is left, nothing is sent.
    const auto addSelection = [this] {
        if (const auto templates = selectedTemplates(); !templates.isEmpty())
            m_viewModel.addTemplatesToEditor.send(templates);
    };
    connect(m_outline, &OutlineView::rowDoubleClicked, this, addSelection);
    auto* addKeys = new QShortcut(m_outline);
    addKeys->setKeys({ Qt::Key_Return, Qt::Key_Enter });
    // The keys count only while the outline itself has the focus, so Return in the search field
    // doesn't add anything.
    addKeys->setContext(Qt::WidgetShortcut);
    // Holding the key down adds the selection once, not again and again.
    addKeys->setAutoRepeat(false);
    connect(addKeys, &QShortcut::activated, this, addSelection);
    connect(m_outline, &OutlineView::menuRequested, this, [this](const QPoint& position) {
        // After release() the unique_ptr no longer owns the menu; what remains is its Qt parent,
        // the outline.
        m_outline->popUp(makeContextMenu().release(), position);
    });
}

// The order matters: expanding works on the rows that the model has just got, and the empty state
// is read from its row count.
void MenuTemplateViewController::reloadAndExpandAll()
{
    m_model->reload(m_viewModel, m_menuType);
    m_expandButton->expandAll();
    updateEmptyState();
}

// The label needs both a search and an empty model. With 0 rows but no keyword it stays hidden,
// and a keyword of blanks counts as none because the text is trimmed.
void MenuTemplateViewController::updateEmptyState()
{
    const bool isSearching = !m_searchField->text().trimmed().isEmpty();
    m_emptyStateLabel->setVisible(isSearching && m_model->rowCount() == 0);
}

std::unique_ptr<QMenu> MenuTemplateViewController::makeContextMenu()
{
    auto menu = std::make_unique<QMenu>(m_outline);
    const auto row = m_outline->clickedRow();
    // Kept in a local variable because get_if() returns a pointer into it.
    const auto record = m_model->record(row);
    if (const auto* plugin = std::get_if<PluginSubGroup>(&record)) {
        addPluginSettings(*menu, plugin->pluginId);
        return menu;
    }

    const auto templates = targets();
    // The templates are captured while the menu is built, so the command keeps to them even if the
    // selection changes before it is chosen. An empty list can't get here, as the action is then
    // disabled.
    auto* add = menu->addAction(localized("添加到菜单"), this, [this, templates] {
        if (templates.size() == 1)
            m_viewModel.addToEditorTapped.send(templates.first());
        else
            m_viewModel.addTemplatesToEditor.send(templates);
    });
    add->setEnabled(!templates.isEmpty());
    // all_of() is true for an empty list, hence the check before it. A single built-in or plugin
    // template among the targets is enough to leave the command out.
    if (!templates.isEmpty() && std::ranges::all_of(templates, isUserMade)) {
        menu->addSeparator();
        menu->addAction(localized("删除菜单"), this,
            [this, clicked = m_model->menuTemplate(row)] { confirmDeletion(clicked); });
    }
    // A set, so that several templates of one plugin count once: the ids a, a, a give size 1 and
    // the settings command appears, while a, b give 2 and it doesn't, as it couldn't tell whose
    // settings are meant.
    QSet<QString> pluginIds;
    for (const auto& menuTemplate : templates) {
        if (menuTemplate->pluginId)
            pluginIds.insert(*menuTemplate->pluginId);
    }
    if (pluginIds.size() == 1) {
        menu->addSeparator();
        addPluginSettings(*menu, *pluginIds.begin());
    }
    return menu;
}

// The plugin is looked up when the command is chosen, not when the menu is built. If it isn't
// found by then, a log entry is all that happens.
void MenuTemplateViewController::addPluginSettings(QMenu& menu, const QString& pluginId)
{
    auto* settings = menu.addAction(localized("插件设置..."), this, [this, pluginId] {
        if (const auto plugin = Plugin::installed(pluginId))
            PluginSettingsWindow::show(*plugin, view());
        else
            Log::error("[MenuTemplateViewController] Plugin not found: ", pluginId);
    });
    settings->setEnabled(PluginConfigCache::shared().hasSettings(pluginId));
}

// A click outside the selection concerns that row alone: with rows 1 and 2 selected, a click on
// row 5 gives just row 5. A clicked row without a template gives an empty list.
Templates MenuTemplateViewController::targets() const
{
    const auto row = m_outline->clickedRow();
    if (m_outline->isSelected(row))
        return selectedTemplates();
    const auto clicked = m_model->menuTemplate(row);
    return clicked ? Templates { clicked } : Templates();
}

Templates MenuTemplateViewController::selectedTemplates() const
{
    Templates templates;
    for (const auto& row : m_outline->selectedRows()) {
        if (const auto menuTemplate = m_model->menuTemplate(row))
            templates.append(menuTemplate);
    }
    return templates;
}

void MenuTemplateViewController::confirmDeletion(const std::shared_ptr<MenuTemplate>& menuTemplate)
{
    const Alert question {
        .message = localized("删除菜单模板"),
        .detail = localized("确定要删除「%@」吗？此操作无法撤销。", menuTemplate->title),
        .style = Alert::Style::Warning,
        .buttons = { localized("删除"), localized("取消") },
        .warnsOfLoss = true,
    };
    // The shared pointer keeps the template alive until the answer comes. Buttons count from 0 in
    // the order given above, so 0 is the deletion. The id is checked here because remove() reads
    // it unchecked.
    question.ask(view(), [this, menuTemplate](int button) {
        if (button == 0 && menuTemplate->id)
            remove(*menuTemplate);
    });
}

// The template must have an id. If the store throws, the list stays as it was and the user is told
// why; after a success it is fetched anew, and loadTemplates() applies the current search to it.
void MenuTemplateViewController::remove(const MenuTemplate& menuTemplate)
{
    auto& store = MenuTemplateManager::shared();
    try {
        store.remove(*menuTemplate.id);
    } catch (const std::exception& error) {
        Log::error("[MenuTemplateViewController] Failed to delete template: ", error);
        const Alert message {
            .message = localized("删除失败"),
            .detail = localized("删除菜单模板失败：%@", errorText(error)),
            .style = Alert::Style::Critical,
        };
        message.ask(view());
        return;
    }
    Log::info("[MenuTemplateViewController] Deleted template: ", menuTemplate.title);
    loadTemplates(store.fetchAll());
}
