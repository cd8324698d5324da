#include "Features/MenuEditor/Controllers/MenuDesignerViewController.h"

#include "Common/Views/Label.h"
#include "Common/Views/TintedBackgroundView.h"
#include "Core/Data/Notifications.h"
#include "Core/Data/Preferences.h"
#include "Core/UI/ApplicationShell.h"
#include "Features/MenuEditor/ViewModels/MenuDataSource.h"
#include "Features/MenuEditor/Views/Designer/MenuDesignerView.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Panel/StatusIcon.h"

#include <QPushButton>
#include <QVBoxLayout>

namespace {

const char* name(MenuDisplayType menu)
{
    return menu == MenuDisplayType::ContextMenu ? "contextMenu" : "statusBarMenu";
}

}

MenuDesignerViewController::MenuDesignerViewController(MenuDisplayType menuType, Clock& clock)
    : m_menuType(menuType)
    , m_clock(clock)
{
}

MenuDesignerView& MenuDesignerViewController::designerView()
{
    view();
    return *m_designerView;
}

MenuDesignerViewModel& MenuDesignerViewController::viewModel()
{
    return designerView().viewModel();
}

const std::shared_ptr<MenuDataSource>& MenuDesignerViewController::dataSource()
{
    return designerView().dataSource();
}

void MenuDesignerViewController::viewDidLoad()
{
    setupUI();
    setupDataSource();
}

void MenuDesignerViewController::setupUI()
{
    m_hintBar = new TintedBackgroundView;
    m_hintBar->setFixedHeight(28);
    m_hintLabel = new Label({}, 12, QFont::Normal, SystemColor::SecondaryLabel);
    m_hintLabel->setElided(true);
    m_hintButton = new QPushButton(localized("去开启"));
    m_hintButton->setFlat(true);
    m_hintButton->setFont(Appearance::font(11));
    connect(m_hintButton, &QPushButton::clicked, this, [] {
        if (auto* shell = ApplicationShell::current())
            shell->showPreferencesWindow();
    });
    auto* hint = new QHBoxLayout(m_hintBar);
    hint->setContentsMargins(12, 0, 12, 0);
    hint->setSpacing(8);
    hint->addWidget(m_hintLabel, 1);
    hint->addWidget(m_hintButton);

    m_designerView = new MenuDesignerView(m_menuType, m_clock);
    auto* layout = new QVBoxLayout(view());
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(m_hintBar);
    layout->addWidget(m_designerView, 1);

    distributedNotificationStream(Notifications::settingDidChanged)
        .bind([this](const Notification&) { updateDisabledHint(); })
        .disposedBy(m_disposeBag);
    StatusIcon::shared()
        .hasPanel()
        .bind([this](bool) { updateDisabledHint(); })
        .disposedBy(m_disposeBag);
}

void MenuDesignerViewController::setupDataSource()
{
    const auto dataSource = std::make_shared<MenuDataSource>(menuLocation(m_menuType));
    dataSource->setWriteFailureHandler(
        std::bind_front(&MenuDesignerViewController::showSaveFailure, this));
    m_designerView->setDataSource(dataSource);
}

void MenuDesignerViewController::updateDisabledHint()
{
    const bool isContextMenu = m_menuType == MenuDisplayType::ContextMenu;
    const bool isPossible = isContextMenu || StatusIcon::shared().hasPanel().value();
    const bool isOn = isContextMenu ? Preferences::finderSyncEnabled.value()
                                    : Preferences::showStatusBarIcon.value();
    if (isContextMenu)
        m_hintLabel->setText(localized("Finder 右键菜单已关闭，这里的改动暂时不会生效。"));
    else if (isPossible)
        m_hintLabel->setText(localized("状态栏图标已隐藏，这些菜单暂时没有入口。"));
    else
        m_hintLabel->setText(localized("这个桌面的面板不显示图标，这些菜单暂时没有入口。"));
    m_hintButton->setVisible(isPossible);
    m_hintBar->setHidden(isPossible && isOn);
}

void MenuDesignerViewController::addTemplates(const MenuTemplateManager::Templates& templates)
{
    const auto selected = designerView().selectedMenuItem();
    QList<MenuItem> items;
    for (const auto& menuTemplate : templates)
        items.append(menuTemplate->makeMenuItem());
    const auto added = !selected || selected->isSubmenu()
        ? dataSource()->addMenuItems(items, selected)
        : dataSource()->insertMenuItemsAfter(items, *selected);
    if (added.isEmpty())
        return;
    m_designerView->showAdded(added);
    Log::info("[MenuDesignerViewController] Added ", added.size(), " template(s) to ",
        name(m_menuType), " menu");
}

void MenuDesignerViewController::selectMenuItem(qint64 id)
{
    if (const auto item = dataSource()->menuItem(id))
        m_designerView->selectAndReveal(*item);
}

void MenuDesignerViewController::reloadDataSources()
{
    designerView().reloadPreservingSelection();
    Log::info("[MenuDesignerViewController] Data source reloaded for ", name(m_menuType));
}

void MenuDesignerViewController::reloadAndExpandAll()
{
    designerView().reloadDataSource();
    Log::info("[MenuDesignerViewController] Data source reloaded and expanded all for ",
        name(m_menuType));
}

void MenuDesignerViewController::showSaveFailure(
    const QString& actionName, const std::exception_ptr& error)
{
    // A form tries again when it is left, and would say the same a second time.
    if (std::exchange(m_showsSaveFailure, true))
        return;
    const Alert message {
        .message = localized("菜单没能保存"),
        .detail = localized("「%@」时出错：%@", actionName, errorText(error)),
        .style = Alert::Style::Warning,
    };
    message.ask(view(), [this](int) { m_showsSaveFailure = false; });
}
