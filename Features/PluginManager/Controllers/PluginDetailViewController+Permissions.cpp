#include "Features/PluginManager/Controllers/PluginDetailViewController.h"

#include "Common/Views/BadgeView.h"
#include "Common/Views/FlowStackView.h"
#include "Common/Views/Label.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/Plugins/PluginConsentManager.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Look/PlainText.h"

#include <QCheckBox>
#include <QPushButton>

namespace {

constexpr int inset = 12;
constexpr int tagsWidth = 216;

bool isAllowed(const QString& pluginId, const QString& permission)
{
    return PluginConsentManager::shared().consent(pluginId, permission).value_or(false);
}

QWidget* makeTag(const PluginPermissionDef& permission)
{
    auto* tag = new BadgeView;
    tag->setText(permission.localizedName());
    tag->setTintColor(color(permission.level));
    tag->setTintAlpha(0.15);
    tag->setToolTip(PlainText::toolTip(permission.localizedDescription()));
    return tag;
}

/// The layout alone would show it after the rest of the page. GNOME may miss such a late change.
void addAtOnce(QBoxLayout& layout, QWidget* view)
{
    layout.addWidget(view);
    view->show();
}

void tellStillStored(QWidget* owner)
{
    Alert::tell(owner, localized("撤回授权没能保存"),
        localized("磁盘可能已满。下次启动后，授权会重新生效。"), Alert::Style::Warning);
}

}

QWidget* PluginDetailViewController::makePermissions()
{
    m_permissionSummary = new Label({}, 11, QFont::Normal, SystemColor::SecondaryLabel);
    m_tags = new QVBoxLayout;
    m_consents = new QVBoxLayout;
    m_consents->setSpacing(6);
    m_resetButton = new QPushButton(localized("重置所有授权"));
    connect(m_resetButton, &QPushButton::clicked, this, [this] {
        if (!PluginConsentManager::shared().revokeAll(m_pluginId))
            tellStillStored(view());
        refreshConsentStates();
        LuaPluginManager::shared().restartPluginWhenFree(m_pluginId);
    });

    m_consentSection = new QWidget;
    auto* section = new QVBoxLayout(m_consentSection);
    section->setContentsMargins(0, 10, 0, 0);
    section->setSpacing(6);
    section->addWidget(
        new Label(localized("权限授权"), 12, QFont::Bold, SystemColor::SecondaryLabel));
    section->addLayout(m_consents);
    section->addSpacing(4);
    section->addWidget(m_resetButton, 0, Qt::AlignLeft);

    auto* view = new QWidget;
    auto* layout = new QVBoxLayout(view);
    layout->setContentsMargins(inset, inset, inset, inset);
    layout->setSpacing(6);
    layout->addWidget(m_permissionSummary);
    layout->addLayout(m_tags);
    layout->addWidget(m_consentSection);
    layout->addStretch();
    return view;
}

void PluginDetailViewController::showPermissions(const PluginDetails& details)
{
    m_permissionSummary->setText(details.permissionSummary);
    m_permissionSummary->setTextColor(details.permissionLevelColor);
    showTags(details.permissionDetails);
    showConsents(details.permissionDetails);
}

void PluginDetailViewController::showTags(const QList<PluginPermissionDef>& permissions)
{
    if (auto* old = m_tags->takeAt(0)) {
        delete old->widget();
        delete old;
    }
    QList<QWidget*> tags;
    for (const auto& permission : permissions)
        tags.append(makeTag(permission));
    auto* flow = new FlowStackView(tags);
    flow->interitemSpacing = 4;
    flow->lineSpacing = 4;
    flow->setFixedWidth(tagsWidth);
    addAtOnce(*m_tags, flow);
}

void PluginDetailViewController::showConsents(const QList<PluginPermissionDef>& permissions)
{
    QStringList shown { m_pluginId };
    for (const auto& permission : permissions)
        shown.append(permission.name);
    // One of them may have the keys while another plugin is installed.
    if (std::exchange(m_shownConsents, shown) == shown)
        return refreshConsentStates();
    qDeleteAll(m_consentBoxes);
    m_consentBoxes.clear();
    // Single functions ask for some that no manifest has to list.
    auto possible = permissions;
    std::ranges::copy_if(PluginPermissionRegistry::all(), std::back_inserter(possible),
        [](const auto& permission) { return permission.modulePath.isEmpty(); });
    QWidget* last = nullptr;
    for (qsizetype index = 0; index < possible.size(); ++index) {
        const auto& permission = possible[index];
        if (permission.level < PluginPermissionLevel::Sensitive
            || m_consentBoxes.contains(permission.name))
            continue;
        auto* box = new QCheckBox(PlainText::buttonTitle(permission.localizedName()));
        box->setToolTip(PlainText::toolTip(permission.localizedDescription()));
        box->setChecked(isAllowed(m_pluginId, permission.name));
        connect(box, &QCheckBox::clicked, this,
            [this, name = permission.name](bool isOn) { setConsent(name, isOn); });
        addAtOnce(*m_consents, box);
        // refreshConsentStates() shows the others once the user has answered.
        box->setVisible(index < permissions.size());
        m_consentBoxes.insert(permission.name, box);
        last = box;
    }
    // Tab comes to new widgets last, but these buttons lie below them.
    for (auto* next : std::initializer_list<QWidget*> { m_resetButton, m_settingsButton,
             m_installButton, m_uninstallButton, m_enableSwitch, m_updateButton }) {
        QWidget::setTabOrder(last, next);
        last = next;
    }
    refreshConsentStates();
}

void PluginDetailViewController::setConsent(const QString& permission, bool isAllowed)
{
    // Without an answer the plugin asks again.
    if (isAllowed)
        PluginConsentManager::shared().setConsent(m_pluginId, permission, true);
    else if (!PluginConsentManager::shared().revoke(m_pluginId, permission))
        tellStillStored(view());
    LuaPluginManager::shared().restartPluginWhenFree(m_pluginId);
}

void PluginDetailViewController::refreshConsentStates()
{
    for (auto box = m_consentBoxes.begin(); box != m_consentBoxes.end(); ++box) {
        (*box)->setChecked(isAllowed(m_pluginId, box.key()));
        auto& consents = PluginConsentManager::shared();
        if (consents.consent(m_pluginId, box.key())
            || consents.isWithdrawn(m_pluginId, box.key()))
            (*box)->show();
    }
    m_consentSection->setVisible(std::ranges::any_of(
        m_consentBoxes, [](const QCheckBox* box) { return !box->isHidden(); }));
}
