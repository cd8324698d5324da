#include "Features/PluginManager/Controllers/PluginDetailViewController.h"

#include "Common/Views/BadgeView.h"
#include "Common/Views/EmptyStateView.h"
#include "Common/Views/Label.h"
#include "Common/Views/SegmentedControl.h"
#include "Common/Views/SeparatorLine.h"
#include "Core/Data/IconLoader.h"
#include "Core/LuaAPI/SystemPermissionChecker.h"
#include "Core/PluginHost/PluginFailures.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Core/Plugins/PluginTitleLocalizer.h"
#include "Features/PluginManager/Controllers/PluginIconView.h"
#include "Features/PluginManager/Controllers/PluginSettingsWindow.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Desktop/Look/ControlShapes.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Look/SymbolIcon.h"
#include "Platform/Desktop/Panel/StatusIcon.h"
#include "Platform/Desktop/Windows/KeptKeys.h"

#include <algorithm>
#include <QAccessible>
#include <QCheckBox>
#include <QGridLayout>
#include <QListWidget>
#include <QPainter>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QShortcut>
#include <QStackedWidget>
#include <QWindow>

namespace {

constexpr int inset = 12;
constexpr int iconSize = 48;
constexpr int menuIconSize = 24;
constexpr qsizetype longestObstacle = 1'000;
constexpr qsizetype longestChangelog = 10'000;
/// Each line is a label, and the window stands still while they are made.
constexpr qsizetype mostChangelogLines = 100;

void removeAll(QLayout& layout)
{
    while (auto* item = layout.takeAt(0)) {
        delete item->widget();
        delete item;
    }
}

/// The entries that a plugin brings.
class MenuList : public QListWidget {
public:
    MenuList()
    {
        setAlternatingRowColors(true);
        setIconSize({ menuIconSize, menuIconSize });
        setAccessibleName(localized("菜单"));
        // Then its frame is that of a field.
        viewport()->setAutoFillBackground(false);
        setViewportMargins(3, 3, 3, 3);
    }
};

Label* makeWrappingLabel(double size, QFont::Weight weight = QFont::Normal)
{
    auto* label = new Label({}, size, weight);
    label->setWordWrap(true);
    label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    return label;
}

bool asksForAny(const PluginDetails& details, const QSet<QString>& permissions)
{
    return std::ranges::any_of(
        details.permissionDetails, [&](const PluginPermissionDef& permission) {
            return permissions.contains(permission.name);
        });
}

/// Nothing on it shows that it has the keys.
class Page : public QScrollArea {
public:
    Page()
    {
        setFrameShape(NoFrame);
        setViewportMargins(ring, ring, ring, ring);
    }

protected:
    bool event(QEvent* event) override
    {
        const auto isHandled = QScrollArea::event(event);
        if (event->type() == QEvent::FocusIn || event->type() == QEvent::FocusOut)
            update();
        if (event->type() == QEvent::Paint && hasFocus()) {
            QPainter painter(this);
            ControlShapes::box(painter, rect(), Qt::NoBrush, QPen(palette().highlight(), ring));
        }
        return isHandled;
    }

private:
    static constexpr int ring = 2;
};

/// To scroll, and so that screen readers say what stands on the page.
void takeKeysIfNeeded(QScrollArea& page)
{
    const auto isNeeded = page.verticalScrollBar()->maximum() > 0 || QAccessible::isActive();
    page.setFocusPolicy(isNeeded ? Qt::StrongFocus : Qt::NoFocus);
}

QScrollArea* scrolling(QWidget* contents, const QString& name)
{
    auto* area = new Page;
    area->setAccessibleName(name);
    area->setWidget(contents);
    area->setWidgetResizable(true);
    area->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    takeKeysIfNeeded(*area);
    QObject::connect(area->verticalScrollBar(), &QScrollBar::rangeChanged, area,
        [area] { takeKeysIfNeeded(*area); });
    return area;
}

}

QWidget* PluginDetailViewController::makeView()
{
    m_states = new QStackedWidget;
    return m_states;
}

void PluginDetailViewController::viewDidLoad()
{
    setupUI();
    setupBindings();
}

void PluginDetailViewController::setupUI()
{
    auto* empty = new EmptyStateView;
    empty->setMessage("puzzlepiece.extension", localized("选择一个插件查看详情"));

    m_tabs = new SegmentedControl({ localized("概览"), localized("权限"), localized("菜单") });
    auto* pages = new QStackedWidget;
    pages->addWidget(scrolling(makeOverview(), localized("概览")));
    pages->addWidget(scrolling(makePermissions(), localized("权限")));
    pages->addWidget(makeMenus());
    connect(m_tabs, &SegmentedControl::currentChanged, pages, &QStackedWidget::setCurrentIndex);

    auto* contents = new QWidget;
    auto* layout = new QVBoxLayout(contents);
    layout->setContentsMargins(0, 8, 0, 0);
    layout->setSpacing(0);
    auto* tabs = new QHBoxLayout;
    tabs->setContentsMargins(inset, 0, inset, 8);
    tabs->addWidget(m_tabs);
    layout->addLayout(tabs);
    layout->addWidget(pages, 1);
    layout->addWidget(new SeparatorLine);
    layout->addWidget(makeActionBar());
    m_states->addWidget(empty);
    m_states->addWidget(contents);
}

QWidget* PluginDetailViewController::makeOverview()
{
    m_icon = new PluginIconView(iconSize, 8);
    m_icon->setFixedSize(iconSize, iconSize);
    m_name = makeWrappingLabel(14, QFont::Bold);
    auto* header = new QHBoxLayout;
    header->setSpacing(8);
    header->addWidget(m_icon);
    header->addWidget(m_name, 1);

    auto* facts = new QGridLayout;
    facts->setHorizontalSpacing(6);
    facts->setVerticalSpacing(4);
    facts->setColumnStretch(1, 1);
    const auto addFact = [&](const QString& title, QWidget* badge = nullptr) {
        const Fact fact { new Label(title, 11, QFont::Normal, SystemColor::SecondaryLabel),
            new Label({}, 11) };
        fact.title->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
        fact.value->setElided(true);
        const int row = facts->rowCount();
        facts->addWidget(fact.title, row, 0);
        auto* values = new QHBoxLayout;
        values->setSpacing(6);
        values->addWidget(fact.value, badge ? 0 : 1);
        if (badge) {
            values->addWidget(badge);
            values->addStretch(1);
        }
        facts->addLayout(values, row, 1);
        return fact;
    };
    m_residentBadge = new BadgeView;
    m_residentBadge->setText(localized("常驻"));
    m_residentBadge->setTintColor(SystemColor::Blue);
    m_version = addFact(localized("版本:"), m_residentBadge);
    m_author = addFact(localized("作者:"));
    m_identifier = addFact(localized("标识:"));
    m_signature = addFact(localized("签名:"));
    m_installedAt = addFact(localized("安装:"));
    m_updatedAt = addFact(localized("更新:"));

    m_description = makeWrappingLabel(12);
    m_obstacles = makeWrappingLabel(11);
    m_obstacles->setTextColor(SystemColor::Orange);
    m_changelogTitle = makeWrappingLabel(12, QFont::Bold);
    m_changelogTitle->setTextColor(SystemColor::Orange);
    m_changelog = new QVBoxLayout;
    m_changelog->setSpacing(5);

    auto* view = new QWidget;
    auto* layout = new QVBoxLayout(view);
    layout->setContentsMargins(inset, inset, inset, inset);
    layout->setSpacing(10);
    layout->addLayout(header);
    layout->addLayout(facts);
    layout->addWidget(m_description);
    layout->addWidget(m_obstacles);
    layout->addWidget(m_changelogTitle);
    layout->addLayout(m_changelog);
    layout->addStretch();
    return view;
}

QWidget* PluginDetailViewController::makeMenus()
{
    m_menus = new MenuList;
    auto* view = new QWidget;
    auto* layout = new QVBoxLayout(view);
    layout->setContentsMargins(inset, inset, inset, inset);
    layout->addWidget(m_menus);
    return view;
}

QWidget* PluginDetailViewController::makeActionBar()
{
    m_settingsButton = new QPushButton(localized("设置..."));
    m_installButton = new QPushButton;
    m_uninstallButton = new QPushButton(localized("卸载"));
    m_updateButton = new QPushButton(localized("更新"));
    m_enableSwitch = new QCheckBox(localized("启用"));
    m_settingsButton->setMinimumWidth(70);
    m_installButton->setMinimumWidth(80);
    m_uninstallButton->setMinimumWidth(70);

    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(8);
    for (auto* button : { m_settingsButton, m_uninstallButton })
        buttons->addWidget(button);
    buttons->addStretch();
    auto* state = new QHBoxLayout;
    state->addWidget(m_enableSwitch);
    state->addStretch();
    // Where nothing else appears afterwards: a second click would disable or uninstall the plugin.
    state->addWidget(m_installButton);
    state->addWidget(m_updateButton);
    auto* bar = new QWidget;
    auto* layout = new QVBoxLayout(bar);
    layout->setContentsMargins(inset, 10, inset, 10);
    layout->setSpacing(8);
    layout->addLayout(buttons);
    layout->addLayout(state);
    return bar;
}

void PluginDetailViewController::setupBindings()
{
    const auto send = [this](const Subject<std::monostate>& subject) {
        return [&subject] { subject.send({}); };
    };
    connect(m_settingsButton, &QPushButton::clicked, this, send(m_viewModel.settingsTapped));
    connect(m_installButton, &QPushButton::clicked, this, send(m_viewModel.installTapped));
    connect(m_uninstallButton, &QPushButton::clicked, this, send(m_viewModel.uninstallTapped));
    connect(m_updateButton, &QPushButton::clicked, this, send(m_viewModel.updateTapped));
    connect(m_enableSwitch, &QCheckBox::clicked, this, send(m_viewModel.toggleEnabledTapped));
    m_installKeys = new QShortcut(view());
    m_installKeys->setKeys({ Qt::Key_Return, Qt::Key_Enter });
    m_installKeys->setContext(Qt::WidgetWithChildrenShortcut);
    connect(m_installKeys, &QShortcut::activated, this, send(m_viewModel.installTapped));

    m_viewModel.details()
        .bind([this](const PluginDetails& details) { show(details); })
        .disposedBy(m_disposeBag);
    const auto refreshObstacles
        = [this](auto) { showObstacles(PluginDetails(m_viewModel.displayItem.value())); };
    StatusIcon::shared().hasPanel().bind(refreshObstacles).disposedBy(m_disposeBag);
    PluginFailures::shared().bind(refreshObstacles).disposedBy(m_disposeBag);
    m_viewModel.settingsRequested
        .subscribe([this](const Plugin& plugin) { PluginSettingsWindow::show(plugin, view()); })
        .disposedBy(m_disposeBag);
    connect(qApp, &QGuiApplication::focusWindowChanged, this,
        &PluginDetailViewController::refreshConsentStates);
}

void PluginDetailViewController::show(const PluginDetails& details)
{
    m_pluginId = details.pluginId;
    for (auto* page : view()->findChildren<QScrollArea*>())
        takeKeysIfNeeded(*page);
    m_states->setCurrentIndex(details.showEmptyState ? 0 : 1);
    showOverview(details);
    showInstallation(details);
    showChangelog();
    showPermissions(details);
    showMenus(details);
    showActions(details);
    verifySignature();
}

void PluginDetailViewController::showOverview(const PluginDetails& details)
{
    const auto item = m_viewModel.displayItem.value();
    m_icon->setIcon(details.localIconPath, details.remoteIconURL);
    m_name->setText(PlainText::wrapping(details.pluginName));
    m_version.value->setText(details.pluginVersion);
    m_author.value->setText(details.pluginAuthor);
    m_identifier.value->setText(details.pluginId);
    for (const auto& fact : { m_version, m_author, m_identifier })
        fact.value->setToolTip(PlainText::toolTip(fact.value->text()));
    m_residentBadge->setVisible(item && item->isResident());
    m_description->setText(PlainText::wrapping(details.pluginDescription));
    showObstacles(details);
}

void PluginDetailViewController::showObstacles(const PluginDetails& details)
{
    const bool hasPanelMenu = std::ranges::any_of(details.contributedMenus,
        [](const auto& menu) { return menu->showInStatusBar && !menu->showInContextMenu; });
    QStringList obstacles;
    if (!details.obstacle.isEmpty())
        obstacles << PlainText::wrapping(PlainText::shortened(details.obstacle, longestObstacle));
    if ((hasPanelMenu || asksForAny(details, { "statusbar" }))
        && !StatusIcon::shared().hasPanel().value())
        obstacles << localized("这个桌面的面板不显示图标，也就看不到这个插件放在那里的内容。");
    if (asksForAny(details, { "window", "keyboard", "mouse", "hotkey" })
        && !SystemPermissionChecker::isAuthorized(SystemCapability::Accessibility))
        obstacles << SystemPermissionChecker::obstacle(SystemCapability::Accessibility);
    m_obstacles->setText(obstacles.join("\n\n"));
    m_obstacles->setHidden(obstacles.isEmpty());
}

void PluginDetailViewController::showInstallation(const PluginDetails& details)
{
    for (const auto& fact : { m_signature, m_installedAt, m_updatedAt }) {
        fact.title->setVisible(details.showInstalledContent);
        fact.value->setVisible(details.showInstalledContent);
    }
    m_installedAt.value->setText(details.installedAt.value_or("-"));
    m_updatedAt.value->setText(details.updatedAt.value_or("-"));
    if (const auto item = m_viewModel.displayItem.value()) {
        m_signature.value->setText(
            item->signatureStatusSymbol() + ' ' + item->signatureStatusText());
        m_signature.value->setTextColor(item->signatureStatusColor());
        m_signature.value->setToolTip(PlainText::toolTip(item->signatureResult.description()));
    }
}

void PluginDetailViewController::showChangelog()
{
    const auto item = m_viewModel.displayItem.value();
    const auto text = item && item->hasUpdate()
        ? item->updateInfo->changelog.value_or(QString()).trimmed()
        : QString();
    removeAll(*m_changelog);
    m_changelogTitle->setVisible(!text.isEmpty());
    if (text.isEmpty())
        return;
    m_changelogTitle->setText(
        PlainText::wrapping(localized("%@ 更新内容", item->updateInfo->latestVersion)));
    auto lines = PlainText::shortened(text, longestChangelog).split('\n');
    if (lines.size() > mostChangelogLines)
        lines = lines.first(mostChangelogLines) << QStringLiteral("…");
    for (const auto& line : lines) {
        auto* label = makeWrappingLabel(11);
        label->setText(PlainText::wrapping(line.trimmed()));
        m_changelog->addWidget(label);
    }
}

void PluginDetailViewController::showMenus(const PluginDetails& details)
{
    m_menus->clear();
    m_menus->setVisible(details.showInstalledContent);
    for (const auto& menu : details.contributedMenus) {
        const auto image = IconLoader::loadIcon(*menu, menuIconSize);
        auto* row = new QListWidgetItem(
            image ? QIcon(QPixmap::fromImage(*image)) : symbolIcon("gearshape"),
            PluginTitleLocalizer::localizedTitle(menu->title, menu->pluginId, menu->id), m_menus);
        row->setSizeHint({ 0, 30 });
    }
}

void PluginDetailViewController::showActions(const PluginDetails& details)
{
    m_settingsButton->setVisible(details.showInstalledContent);
    m_settingsButton->setEnabled(details.settingsButtonEnabled);
    m_uninstallButton->setVisible(details.showInstalledContent);
    m_installButton->setVisible(details.showNotInstalledContent);
    setEnabledKeepingKeys(*m_installButton, details.installButtonEnabled);
    m_installButton->setText(details.installButtonTitle);
    // They would keep Return from the buttons of an installed plugin.
    m_installKeys->setEnabled(details.showNotInstalledContent);
    m_updateButton->setVisible(details.canUpdate);
    m_enableSwitch->setVisible(details.showInstalledContent);
    m_enableSwitch->setChecked(details.isEnabled);
    m_enableSwitch->setEnabled(details.canToggleEnabled);
    m_enableSwitch->setToolTip(details.enableSwitchTooltip);
}

void PluginDetailViewController::verifySignature()
{
    const auto item = m_viewModel.displayItem.value();
    if (!item || !item->isInstalled()
        || item->signatureResult.kind != PluginSignatureResult::Pending)
        return;
    inBackground(
        this,
        [folder = item->installedPlugin->installPath] {
            return PluginSignatureVerifier::shared().verifyForLoading(folder);
        },
        [this, item](const auto& result) {
            item->signatureResult = result.value();
            if (m_viewModel.displayItem.value() == item)
                m_viewModel.displayItem.setValue(item);
        });
}
