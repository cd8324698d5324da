#include "Features/MenuEditor/Controllers/MenuEditorSplitViewController.h"

#include "Common/Views/PaneSplitter.h"
#include "Core/Data/AppDatabase.h"
#include "Core/Data/Notifications.h"
#include "Core/Data/Preferences.h"
#include "Core/Plugins/PluginTitleLocalizer.h"
#include "Core/UI/ApplicationShell.h"
#include "Core/UI/FileManagerMenu.h"
#include "Features/MenuEditor/Controllers/OnboardingGuide.h"
#include "Features/MenuEditor/ViewModels/MenuDataSource.h"
#include "Features/MenuEditor/Views/Designer/MenuDesignerView.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Desktop/Dialogs/Alert.h"

#include <algorithm>
#include <QShortcut>
#include <QVBoxLayout>

namespace {

constexpr PaneWidths minimumWidths { 250, 400, 280 };

}

MenuEditorSplitViewController::MenuEditorSplitViewController(MenuDisplayType menuType, Clock& clock)
    : m_menuType(menuType)
    , m_templates(clock)
    , m_designer(menuType, clock)
    , m_inspector(clock)
{
}

MenuEditorSplitViewController::~MenuEditorSplitViewController() = default;

QWidget* MenuEditorSplitViewController::makeView()
{
    m_splitter = new PaneSplitter("MenuEditorSplitView." + menuLocation(m_menuType), minimumWidths);
    // A splitter would take the mask of the tour for one more pane.
    auto* view = new QWidget;
    auto* layout = new QVBoxLayout(view);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(m_splitter);
    return view;
}

void MenuEditorSplitViewController::viewDidLoad()
{
    m_splitter->addPanes({ m_templates.view(), m_designer.view(), m_inspector.view() });
    // It has the keys when no field shall have them.
    m_splitter->setAccessibleName(m_menuType == MenuDisplayType::ContextMenu
            ? localized("右键菜单")
            : localized("状态栏菜单"));
    connect(new QShortcut(QKeySequence::Find, view()), &QShortcut::activated, this,
        &MenuEditorSplitViewController::search);
    setupBindings();
    m_templates.setMenuType(m_menuType);
    reloadMenuTemplates();

    MainQueue::post([self = QPointer(this)] {
        if (!self)
            return;
        self->leaveFields();
        const auto hasShown = UserDefaults::standard().value(OnboardingGuide::hasShownKey);
        if (!hasShown || !hasShown->boolean().value_or(false))
            self->showOnboardingIfNeeded(true);
        // After a new installation it knows the settings, but the open file manager not its menu.
        else if (self->m_menuType == MenuDisplayType::ContextMenu
            && Preferences::finderSyncEnabled.value())
            FileManagerMenu::offerNeededRestart(self->view());
    });
}

// Something inside the view, which gets the focus back when the tab is shown again.
void MenuEditorSplitViewController::leaveFields() { m_splitter->setFocus(); }

void MenuEditorSplitViewController::leaveForm()
{
    if (m_inspector.view()->isAncestorOf(view()->window()->focusWidget()))
        leaveFields();
}

void MenuEditorSplitViewController::search()
{
    // The tour covers both fields.
    if (m_onboardingGuide)
        return;
    if (m_templates.view()->isAncestorOf(view()->window()->focusWidget()))
        m_templates.search();
    else
        m_designer.designerView().search();
}

void MenuEditorSplitViewController::viewWillAppear()
{
    if (!std::exchange(m_hasWidths, true))
        m_splitter->restoreWidths();
}

void MenuEditorSplitViewController::viewWillDisappear()
{
    leaveForm();
    // Qt would choose the first field when the tab is back.
    if (!view()->window()->focusWidget())
        leaveFields();
    commitPendingEdits();
}

void MenuEditorSplitViewController::commitPendingEdits()
{
    if (isViewLoaded())
        m_inspector.commitPendingEdits();
}

void MenuEditorSplitViewController::setupBindings()
{
    m_dataSource = m_designer.dataSource();
    m_inspector.viewModel().setDataSource(m_dataSource);
    followDesigner();
    followInspector();
    followTemplates();
    followOutsideChanges();
}

void MenuEditorSplitViewController::followDesigner()
{
    auto& designer = m_designer.viewModel();
    designer.itemSelected.subscribe([this](const auto& item) { show(item); })
        .disposedBy(m_disposeBag);
    designer.nameWanted
        .subscribe([this](qint64 id) {
            // The form is on its way.
            MainQueue::post(QPointer<const QObject>(this), [this, id] {
                if (m_shownItemId == id)
                    m_inspector.editTitle();
            });
        })
        .disposedBy(m_disposeBag);
    designer.clearInspectorForDeletion.subscribe([this](auto) { clearInspector(); })
        .disposedBy(m_disposeBag);
    designer.restoreDefaultsConfirmation.subscribe([this](auto) { confirmRestoreDefaults(); })
        .disposedBy(m_disposeBag);
    designer.didResetMenuItem
        .subscribe([this](const MenuItem& item) {
            m_designer.selectMenuItem(*item.id);
            show(item);
        })
        .disposedBy(m_disposeBag);
}

void MenuEditorSplitViewController::followInspector()
{
    auto& inspector = m_inspector.viewModel();
    inspector.menuItemChanged
        .subscribe([this](const MenuItem& item) {
            if (item.id == m_shownItemId)
                m_designer.designerView().reloadItem(item);
            Log::debug("[MenuEditorSplitVC] Menu item saved: ", item.title);
        })
        .disposedBy(m_disposeBag);
    m_dataSource->leftItemChanged
        .subscribe([this](const MenuItem& item) {
            m_designer.designerView().reloadItem(item);
            if (item.id != m_shownItemId)
                return;
            // The user has come back, and may be typing. The new form doesn't know the change.
            auto typing = m_inspector.typing();
            show(item);
            // Else the next letters would go into the field that has changed.
            typing.texts = m_inspector.typing().texts;
            m_inspector.goOnTyping(typing);
        })
        .disposedBy(m_disposeBag);
    inspector.menuItemPreview
        .subscribe([this](const MenuItem& item) { m_designer.designerView().reloadItem(item); })
        .disposedBy(m_disposeBag);
    inspector.showPluginInManager
        .subscribe([](const QString& pluginId) {
            if (auto* shell = ApplicationShell::current())
                shell->showPluginManagerWindow(pluginId);
        })
        .disposedBy(m_disposeBag);
}

void MenuEditorSplitViewController::followTemplates()
{
    auto& library = m_templates.viewModel();
    library.addToEditorTapped
        .subscribe([this](const auto& menuTemplate) { addTemplatesIfAllowed({ menuTemplate }); })
        .disposedBy(m_disposeBag);
    library.addTemplatesToEditor
        .subscribe([this](const auto& templates) { addTemplatesIfAllowed(templates); })
        .disposedBy(m_disposeBag);
    library.refreshTapped.subscribe([this](auto) { reloadMenuTemplates(); })
        .disposedBy(m_disposeBag);
}

void MenuEditorSplitViewController::followOutsideChanges()
{
    notificationStream(Notifications::settingDidRestore)
        .bind([this](const Notification&) { settingDidRestore(); })
        .disposedBy(m_disposeBag);
    notificationStream(Notifications::pluginDidChanged)
        .bind([this](const Notification& news) { pluginDidChange(PluginChange::in(news)); })
        .disposedBy(m_disposeBag);
}

void MenuEditorSplitViewController::reloadMenuTemplates()
{
    const auto templates = MenuTemplateManager::shared().fetchAll();
    m_templates.loadTemplates(templates);
    Log::info("[MenuEditorSplitViewController] Loaded ", templates.size(), " menu templates");
}

void MenuEditorSplitViewController::addTemplatesIfAllowed(
    const MenuTemplateManager::Templates& templates)
{
    MenuTemplateManager::Templates allowed;
    for (const auto& menuTemplate : templates) {
        if (fits(*menuTemplate, m_menuType))
            allowed.append(menuTemplate);
        else
            refuse(*menuTemplate);
    }
    if (!allowed.isEmpty())
        m_designer.addTemplates(allowed);
}

void MenuEditorSplitViewController::refuse(const MenuTemplate& menuTemplate)
{
    const bool isContextMenu = m_menuType == MenuDisplayType::ContextMenu;
    const auto title = PluginTitleLocalizer::localizedTitle(
        menuTemplate.title, menuTemplate.pluginId, menuTemplate.id);
    const Alert message {
        .message
        = isContextMenu ? localized("无法添加到右键菜单") : localized("无法添加到状态栏菜单"),
        .detail = isContextMenu
            ? localized("\"%@\" 是常驻插件菜单，只能添加到状态栏菜单。", title)
            : localized("\"%@\" 需要文件上下文才能运行，不适合添加到状态栏菜单。\n\n"
                        "状态栏菜单适合添加：打开文件夹、全局脚本等不需要选中文件的功能。",
                title),
        .style = Alert::Style::Warning,
    };
    message.ask(view());
}

void MenuEditorSplitViewController::confirmRestoreDefaults()
{
    const Alert question {
        .message = localized("将菜单恢复为默认？"),
        .detail = localized(
            "右键菜单和状态栏菜单都会还原，此操作无法撤销。内置菜单和插件菜单里被删掉的会恢复，"
            "改过的（改名、排序、设置）会还原。「打开方式」只放这台电脑上装了的应用，「脚本」只放"
            "常用的几个，其余的都留在模板库里。\n\n"
            "您自己新建的菜单、脚本和分组会保留，但放在内置分组里的会移到顶层，需要您重新拖回去。"),
        .style = Alert::Style::Warning,
        .buttons = { localized("恢复默认"), localized("取消") },
        .warnsOfLoss = true,
    };
    question.ask(view(), [this](int button) {
        if (button == 0)
            restoreDefaults();
    });
}

void MenuEditorSplitViewController::restoreDefaults()
{
    try {
        AppDatabase::shared().initializeDefaultMenuItems();
    } catch (const std::exception& error) {
        Log::error("[MenuEditorSplitViewController] Failed to restore defaults: ", error);
        const Alert message {
            .message = localized("恢复失败"),
            .detail = errorText(error),
            .style = Alert::Style::Critical,
        };
        message.ask(view());
        return;
    }
    // Both menus are new, so the other editor has to know, too.
    NotificationCenter::shared().post(Notifications::settingDidRestore);
    DistributedNotificationCenter::shared().post(Notifications::settingDidChanged);
    Log::info("[MenuEditorSplitViewController] Menu defaults restored");
}

void MenuEditorSplitViewController::settingDidRestore()
{
    m_dataSource->resetUndoHistory();
    m_inspector.viewModel().clearInspector();
    m_designer.reloadAndExpandAll();
    reloadMenuTemplates();
    Log::info(
        "[MenuEditorSplitViewController] Reloaded after menu data changed outside the editor");
}

void MenuEditorSplitViewController::pluginDidChange(const PluginChange& change)
{
    const auto& [action, id] = change;
    const auto shownItem
        = [this] { return m_shownItemId ? m_dataSource->menuItem(*m_shownItemId) : std::nullopt; };
    const auto shownBefore = shownItem();
    if (action == PluginNotification::enable || action == PluginNotification::disable) {
        if (id)
            m_dataSource->pluginWasSwitched(*id, action == PluginNotification::enable);
    } else {
        // An earlier state may hold items of a plugin that has gone.
        const bool mayBeGone = !id || action == PluginNotification::uninstall;
        if (m_dataSource->loadAllMenus() || mayBeGone)
            m_dataSource->resetUndoHistory();
        reloadMenuTemplates();
    }
    m_designer.reloadDataSources();
    const auto shown = shownItem();
    const bool isOfPlugin = shown && shown->pluginId && (!id || shown->pluginId == id);
    // Somebody may be typing, and a new form would take the keys away.
    if (shown
        && (shown != shownBefore || (isOfPlugin && !m_inspector.viewModel().isPluginUnchanged())))
        show(shown);
    Log::info("[MenuEditorSplitViewController] Refreshed after plugin ", action);
}

void MenuEditorSplitViewController::show(const std::optional<MenuItem>& item)
{
    m_shownItemId = item ? item->id : std::nullopt;
    m_inspector.showMenuItem(item);
    m_inspector.showSelectedCount(int(m_designer.designerView().selectedMenuItems().size()));
}

void MenuEditorSplitViewController::clearInspector()
{
    m_shownItemId.reset();
    m_inspector.viewModel().clearInspector();
}

void MenuEditorSplitViewController::removeMenuItem(const MenuItem& item)
{
    // Another item may be in the middle of a change.
    commitPendingEdits();
    m_designer.viewModel().removeMenuItem.send(item);
}

std::optional<EditCommandTarget::State> MenuEditorSplitViewController::editCommandState(
    EditCommand command) const
{
    if (!m_dataSource || (command != EditCommand::Undo && command != EditCommand::Redo))
        return std::nullopt;
    const auto& manager = m_dataSource->undoManager();
    if (command == EditCommand::Undo) {
        const auto change = m_inspector.viewModel().hasUnsavedEdits() ? localized("修改菜单项")
                                                                      : manager.undoActionName();
        return State { manager.canUndo() || m_inspector.isTyping(),
            change.isEmpty() ? localized("撤销") : localized("撤销 %@", change) };
    }
    return State { manager.canRedo(),
        manager.canRedo() ? localized("重做 %@", manager.redoActionName()) : localized("重做") };
}

void MenuEditorSplitViewController::performEditCommand(EditCommand command)
{
    auto& undoManager = m_dataSource->undoManager();
    const auto shownBefore = m_shownItemId;
    const auto typing = m_inspector.typing();
    const auto changes = undoManager.undoCount();
    const bool wasInForm = m_inspector.view()->isAncestorOf(view()->window()->focusWidget());
    // The form goes, and its keys would go on to the tabs of the window.
    leaveForm();
    commitPendingEdits();
    // A field that was emptied may have got its text back, and that was all there was to undo.
    const bool isDone = undoManager.undoCount() == changes && m_inspector.hasChangedSince(typing);
    // The next form would be without what couldn't be stored.
    if (isDone || m_inspector.viewModel().hasUnsavedEdits())
        return m_inspector.goOnTyping(typing);
    clearInspector();
    const auto itemsBefore = m_dataSource->allMenuItems();
    if (command == EditCommand::Undo)
        undoManager.undo();
    else
        undoManager.redo();
    m_designer.designerView().uncoverChange(itemsBefore);
    m_designer.reloadDataSources();
    m_designer.designerView().showChange(itemsBefore);
    if (!m_shownItemId) {
        const auto selected = m_designer.designerView().selectedMenuItems();
        show(selected.size() == 1 ? std::optional(selected.first()) : std::nullopt);
    }
    if (m_shownItemId == shownBefore)
        m_inspector.goOnTyping(typing);
    // A new item has gone. Where something is selected, the next key might remove it.
    else if (wasInForm && m_designer.designerView().selectedMenuItems().isEmpty())
        m_designer.designerView().takeKeys();
    const auto before = std::ranges::find(itemsBefore, m_shownItemId, &MenuItem::id);
    if (before != itemsBefore.end())
        m_inspector.showChangeSince(*before, typing);
}

void MenuEditorSplitViewController::showOnboardingIfNeeded(bool allowGetStarted)
{
    if (m_onboardingGuide)
        return;
    m_onboardingGuide = std::make_unique<OnboardingGuide>();
    m_onboardingGuide->start(view(), { m_templates.view(), m_designer.view(), m_inspector.view() },
        m_menuType, allowGetStarted, [self = QPointer(this)] {
            UserDefaults::standard().setValue(OnboardingGuide::hasShownKey, true);
            if (!self)
                return;
            self->leaveFields();
            self->m_onboardingGuide.reset();
        });
}
