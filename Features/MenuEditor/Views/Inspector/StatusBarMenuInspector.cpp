#include "Features/MenuEditor/Views/Inspector/StatusBarMenuInspector.h"

#include "Common/Views/ShortcutRecorderField.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Dialogs/Alert.h"

#include <QTimer>

StatusBarMenuInspector::StatusBarMenuInspector(
    std::shared_ptr<StatusBarMenuInspectorViewModel> viewModel, QWidget* parent)
    : BaseInspectorView(viewModel, parent)
    , m_viewModel(std::move(viewModel))
{
    StatusBarMenuInspector::setupUI();
}

void StatusBarMenuInspector::setupUI()
{
    auto& general = addTab(localized("基本"));
    addGeneralRows(general);
    // Submenus and separators do nothing that keys could start.
    if (m_viewModel->showsExecutionTab())
        addShortcutRows(general);
    if (m_viewModel->needsTargetPath())
        addTargetFolderRows(general);
    if (m_viewModel->isPlugin())
        addPluginRows(general);
    if (m_viewModel->isScript())
        addScriptPage();
    if (m_viewModel->showsExecutionTab())
        addExecutionPage();
    finishTabs();
}

void StatusBarMenuInspector::addShortcutRows(InspectorPage& page)
{
    page.addHeading(localized("界面配置"));
    m_recorder = new ShortcutRecorderField;
    page.follow(&MenuItem::shortcutKey, [this](const std::optional<QString>& text) {
        // A key without a name is stored, but can't be read back.
        if (const auto& shown = m_recorder->shortcut(); !shown || shown->displayString() != text)
            m_recorder->setShortcutString(text);
    });
    page.addCaptioned(localized("快捷键"), m_recorder,
        localized("状态栏菜单打开时，按下它就会执行这一项。"
                  "需要同时按住 Ctrl、Alt 或 Super。几项相同时，只执行第一项。"));
    // The recording ends first.
    m_recorder->onShortcutChanged = [this](const std::optional<KeyboardShortcut>& shortcut) {
        QTimer::singleShot(0, this, [this, shortcut] { storeShortcut(shortcut); });
    };
}

void StatusBarMenuInspector::storeShortcut(const std::optional<KeyboardShortcut>& shortcut)
{
    const auto store = [this, shortcut] {
        m_viewModel->updateAndSave(&MenuItem::shortcutKey,
            shortcut ? std::optional(shortcut->displayString()) : std::nullopt);
    };
    if (!hidesAdministratorEntry(shortcut))
        return store();

    const Alert question {
        .message = localized("这个快捷键会占用「以管理员身份」"),
        .detail = localized("按住 ⌥ 能在状态栏菜单里显示「以管理员身份」执行这一项。快捷键里也用了 "
                            "⌥，两者无法区分，这一项将不再有管理员选项。\n\n仍可在「执行」标签页把"
                            "权限设为「管理员」"
                            "或「每次询问」。"),
        .style = Alert::Style::Warning,
        .buttons = { localized("仍要使用"), localized("取消") },
    };
    question.ask(this, [this, store](int button) {
        if (button == 0)
            store();
        else
            m_recorder->setShortcutString(m_viewModel->formData.value().shortcutKey);
    });
}

/// Holding Alt offers to run the item as administrator, but not in submenus.
bool StatusBarMenuInspector::hidesAdministratorEntry(
    const std::optional<KeyboardShortcut>& shortcut) const
{
    const auto item = m_viewModel->formData.value();
    return shortcut && shortcut->keyEquivalentModifierMask() & KeyCodes::Option
        && MenuItem::supportsExecPrivilege(item.actionType, item.actionTarget)
        && item.execPrivilege != ExecPrivilege::root && !item.parentMenuId;
}
