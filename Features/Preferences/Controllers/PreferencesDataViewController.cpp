#include "Features/Preferences/Controllers/PreferencesDataViewController.h"

#include "Common/Views/ProgressIndicators.h"
#include "Core/LuaAPI/PluginWork.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/Plugins/PluginAvailabilityChecker.h"
#include "Core/UI/FormControls.h"
#include "Core/UI/FormDialogController.h"
#include "Core/UI/WebPages.h"
#include "Features/Preferences/LastBackup.h"
#include "Features/Preferences/ReplacedConfigurations.h"
#include "Platform/Base/DateText.h"
#include "Platform/Base/Files/CloudFolder.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Dialogs/FilePanel.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Windows/KeptKeys.h"

#include <QCheckBox>
#include <QFileInfo>
#include <QPointer>
#include <QPushButton>

using namespace std::chrono_literals;

namespace {

constexpr auto timeBetweenLooks = 2s;
/// An automatic backup that is older than a day needs an explanation.
constexpr qint64 longestPause = 86400;

/// Which plugins that have come with a backup don't run on this computer, and why.
QString refusedPluginsText(const CloudStorage::Restored& restored)
{
    QStringList incomplete;
    QStringList tooNew;
    QStringList others;
    QStringList switchedOff;
    for (const auto& plugin : PluginManager::shared().getInstalledPlugins()) {
        const bool isSwitchedOff = restored.switchedOffPlugins.contains(plugin.id);
        if (!plugin.enabled && !isSwitchedOff)
            continue;
        const auto name = plugin.localizedName();
        const bool mayRun = PluginAvailabilityChecker::mayRun(plugin);
        // The signature of a plugin without some of its files isn't valid either.
        if ((isSwitchedOff || !mayRun)
            && restored.incompletePlugins.contains(QFileInfo(plugin.installPath).fileName())) {
            incomplete.append(name);
            continue;
        }
        if (isSwitchedOff)
            switchedOff.append(name);
        const auto metadata = plugin.metadata();
        if (!mayRun)
            others.append(name);
        else if (metadata && LuaPluginManager::isTooNew(*metadata))
            tooNew.append(name);
    }
    QString text;
    if (!incomplete.isEmpty())
        text += "\n\n"
            + localized("这些插件不完整，暂时无法运行：%@。", incomplete.join(localized("、")));
    if (!tooNew.isEmpty())
        text += "\n\n"
            + localized("这些插件需要更新版本的 Tevolta Pro：%@。请在这台电脑上更新应用。",
                tooNew.join(localized("、")));
    if (!others.isEmpty())
        text += "\n\n"
            + localized("这台电脑不运行没有有效签名的插件：%@。如果信任它们，可以在「设置 → "
                        "高级」中允许。",
                others.join(localized("、")));
    if (!switchedOff.isEmpty())
        text += "\n\n"
            + localized(
                "这些插件没有有效签名，已被禁用：%@。如果信任它们，可以在插件管理器中启用。",
                switchedOff.join(localized("、")));
    return text;
}

QString missingFolderText()
{
    const auto folder = CloudFolder::shared().path();
    return folder.isEmpty()
        ? localized("iCloud 未连接。请在系统设置中登录 iCloud。")
        : localized("找不到文件夹「%@」。请重新连接它，或选择另一个文件夹。", folder);
}

QString noBackupText() { return localized("云端没有可用的备份，请先在原来那台 Mac 上备份一次"); }

/// People think that a new computer goes on as the one before, whose menus it has got.
QString missingAutoBackupText()
{
    const auto& storage = CloudStorage::shared();
    if (!storage.isAvailable() || storage.autoBackupEnabled()
        || !LastBackup::stored().own.isEmpty())
        return {};
    return "\n\n"
        + localized("这台电脑上以后的改动不会自动备份。如果需要，请勾选「自动备份到云端」。");
}

/// Long names in it break into lines, which a screen reader needn't hear of.
void show(Label& label, const QString& text)
{
    label.setText(PlainText::wrapping(text));
    label.setAccessibleName(text);
}

/// A disk may be connected again. The next attempt is up to an hour away, and until then the page
/// would go on asking for it.
void resumeAutoBackup()
{
    auto& storage = CloudStorage::shared();
    if (storage.isAvailable() && storage.isAutoBackupLate())
        GlobalQueue::post(
            [&storage] { storage.autoBackupIfNeeded(CloudStorage::AutoBackup::WhenDue); });
}

/// Keeps the identity of the chosen one. Empty, none is chosen yet.
QComboBox* makeList(
    const QList<RestoreChoice::Item>& items, const std::shared_ptr<QString>& identity)
{
    auto* list = new ChoiceBox;
    list->setSizeAdjustPolicy(QComboBox::AdjustToContentsOnFirstShow);
    for (const auto& item : items)
        list->addItem(item.text);
    list->setPlaceholderText(localized("请选择"));
    list->setCurrentIndex(identity->isEmpty() ? -1 : 0);
    QObject::connect(list, &QComboBox::currentIndexChanged, list,
        [=](int index) { *identity = items.at(index).identity; });
    return list;
}

}

void PreferencesDataViewController::setupUI()
{
    m_chooseFolder = makeButton(localized("选择文件夹..."));
    connect(
        m_chooseFolder, &QPushButton::clicked, this, &PreferencesDataViewController::chooseFolder);
    addRow(20, 0, { makeTitle(localized("iCloud 同步")), nullptr, m_chooseFolder });
    addText(6, localized("将菜单配置和设置备份到 iCloud，方便在多台 Mac 之间同步。"));
    addText(4, localized("在插件设置里输入的密码只留在这台电脑上，不会备份。"));

    m_backup = makeButton(localized("备份到 iCloud"));
    connect(m_backup, &QPushButton::clicked, this, &PreferencesDataViewController::backupClicked);
    m_restore = makeButton(localized("从 iCloud 恢复"));
    connect(m_restore, &QPushButton::clicked, this, &PreferencesDataViewController::restoreClicked);
    for (auto* button : { m_backup, m_restore })
        button->setMinimumWidth(120);
    m_spinner = new SpinningProgressView({ 16, 16 });
    m_spinner->setFixedSize(m_spinner->size());
    m_spinner->setDisplayedWhenStopped(false);
    Appearance::shared()
        .schemes()
        .subscribe([this](ColorScheme) {
            m_spinner->setColor(SystemColor(SystemColor::SecondaryLabel).color());
        })
        .disposedBy(disposeBag);
    addRow(16, 15, { m_backup, m_restore, m_spinner });

    m_status = addText(10, {});
    m_lastBackup = addText(4, {});
    m_autoBackup = addCheckBox(16, localized("自动备份到 iCloud"),
        localized(
            "开启后每天自动备份一次。恢复始终需要你手动确认，不会自动覆盖这台 Mac 上的配置。"));
    connect(
        m_autoBackup, &QCheckBox::clicked, this, &PreferencesDataViewController::autoBackupClicked);

    auto& cloud = CloudFolder::shared();
    for (const auto& state : { cloud.isAvailable(), cloud.isWritable(), cloud.isKnown() })
        state.asObservable()
            .skip(1)
            .bind([this](bool) {
                refreshControls();
                resumeAutoBackup();
            })
            .disposedBy(disposeBag);
    connect(&m_nextLook, &QTimer::timeout, this, [this] {
        CloudFolder::shared().look();
        // An automatic backup tells nobody else.
        updateLastBackup();
        describeState();
        lookForLastBackup();
    });
}

void PreferencesDataViewController::viewWillAppear()
{
    refreshControls();
    resumeAutoBackup();
    CloudFolder::shared().look();
    lookForLastBackup();
    m_nextLook.start(timeBetweenLooks);
}

void PreferencesDataViewController::viewWillDisappear() { m_nextLook.stop(); }

void PreferencesDataViewController::chooseFolder()
{
    FilePanel {
        .kind = FilePanel::Kind::ChooseFolder,
        .directory = CloudFolder::shared().path(),
    }
        .choose(view(), [this](const QStringList& paths) {
            if (paths.isEmpty() || paths.first() == CloudFolder::shared().path())
                return;
            if (store([&] { CloudStorage::shared().changeFolder(paths.first()); }))
                refreshControls();
        });
}

void PreferencesDataViewController::refreshControls()
{
    const auto& storage = CloudStorage::shared();
    const bool isAvailable = storage.isAvailable();
    setEnabledKeepingKeys(*m_backup, isAvailable && !m_isTransferring);
    // Who can wait for the folder is offered the backups in it, too.
    const bool isMissing = !isAvailable && CloudFolder::shared().isKnown().value();
    setEnabledKeepingKeys(*m_restore,
        (isAvailable || (isMissing && ReplacedConfigurations::exist())) && !m_isTransferring);
    setEnabledKeepingKeys(*m_chooseFolder, !m_isTransferring);
    m_chooseFolder->setToolTip(PlainText::toolTip(CloudFolder::shared().path()));
    // Whoever has given up the folder can end the reminders.
    setEnabledKeepingKeys(*m_autoBackup, isAvailable || storage.autoBackupEnabled());
    m_autoBackup->setChecked(storage.autoBackupEnabled());
    updateStatus();
    updateLastBackup();
    describeState();
}

void PreferencesDataViewController::describeState()
{
    const auto state = m_status->accessibleName() + '\n' + m_lastBackup->accessibleName();
    m_chooseFolder->setAccessibleDescription(state + '\n' + CloudFolder::shared().path());
    m_backup->setAccessibleDescription(state);
}

void PreferencesDataViewController::updateStatus()
{
    const auto& cloud = CloudFolder::shared();
    const bool isAvailable = CloudStorage::shared().isAvailable();
    // A server that stops answering in the middle is given some minutes.
    const bool isAwaited
        = m_isTransferring ? m_hadFolder : !cloud.isKnown().value() && !cloud.path().isEmpty();
    if (!isAvailable && isAwaited) {
        show(*m_status, localized("正在等待磁盘响应…"));
        m_status->setTextColor(SystemColor::SecondaryLabel);
        return;
    }
    if (m_isTransferring) {
        show(*m_status,
            m_transferStatus.isEmpty() ? localized("正在与 iCloud 同步，请稍候…")
                                       : m_transferStatus);
        m_status->setTextColor(SystemColor::SecondaryLabel);
        return;
    }
    const bool isWritable = cloud.isWritable().value();
    if (!isAvailable)
        show(*m_status, missingFolderText());
    else
        show(*m_status,
            isWritable ? localized("iCloud 已连接：%@", cloud.path())
                       : localized("云端文件夹不可写入，请检查它的权限。"));
    m_status->setTextColor(isAvailable && isWritable ? SystemColor::Green : SystemColor::Orange);
}

void PreferencesDataViewController::updateLastBackup()
{
    // What this computer remembers is being exchanged.
    if (m_isTransferring)
        return;
    const auto last = CloudStorage::shared().lastBackupAt();
    const bool isAutomatic = CloudStorage::shared().autoBackupEnabled();
    if (const auto obstacle = CloudStorage::shared().autoBackupObstacle();
        obstacle && isAutomatic) {
        const bool isSaidAbove = m_status->accessibleName() == *obstacle;
        show(*m_lastBackup,
            localized("自动备份需要您处理") + (isSaidAbove ? QString() : '\n' + *obstacle));
        m_lastBackup->setTextColor(SystemColor::Orange);
        return;
    }
    const auto check = CloudStorage::shared().lastCheckAt();
    const bool isFailing = isAutomatic && CloudStorage::shared().isAutoBackupFailing();
    if (!last)
        show(*m_lastBackup,
            isFailing ? localized("自动备份已开启，但还没有成功备份过")
                      : localized("还没有备份过"));
    else if (isFailing)
        show(*m_lastBackup, localized("自动备份似乎没有成功，上次备份：%@", dateText(*last)));
    else if (CloudStorage::shared().isLastBackupRestored())
        show(*m_lastBackup, localized("恢复自备份：%@", dateText(*last)));
    else if (m_isLastBackupGone)
        show(*m_lastBackup, localized("上次备份：%@，它已经不在云端文件夹里", dateText(*last)));
    else if (isAutomatic && last->secsTo(*check) > longestPause)
        show(*m_lastBackup,
            localized("上次备份：%@，到 %@ 为止没有新改动", dateText(*last), dateText(*check)));
    else
        show(*m_lastBackup, localized("上次备份：%@", dateText(*last)));
    m_lastBackup->setTextColor(isFailing ? SystemColor::Orange : SystemColor::SecondaryLabel);
}

void PreferencesDataViewController::lookForLastBackup()
{
    if (std::exchange(m_isLooking, true))
        return;
    inBackground(
        this, [] { return CloudStorage::shared().isLastBackupGone(); },
        [this](const Outcome<bool>& isGone) {
            m_isLooking = false;
            m_isLastBackupGone = isGone && isGone.value() && !m_isTransferring;
            updateLastBackup();
            describeState();
        });
}

void PreferencesDataViewController::backupClicked()
{
    if (m_isTransferring)
        return;
    setTransferring(true);
    CloudStorage::shared().backup(
        CloudStorage::Upload::Awaited,
        [self = QPointer(this)](const QString& status) {
            if (self)
                self->setTransferStatus(status);
        },
        [self = QPointer(this)](const Outcome<void>& outcome) {
            if (self)
                self->finish(outcome,
                    { localized("备份成功"), localized("已成功备份到 iCloud"),
                        localized("备份成功") },
                    { localized("备份失败"), {}, localized("iCloud 备份失败") });
        });
}

void PreferencesDataViewController::restoreClicked()
{
    if (m_isTransferring)
        return;
    setTransferring(true);
    const auto look = CloudStorage::shared().isAvailable() ? RestoreChoice::present
                                                           : RestoreChoice::withoutCloud;
    inBackground(this, look, [this](const Outcome<RestoreChoice>& choice) {
        setTransferring(false);
        if (choice && !choice.value().items.isEmpty())
            return askBeforeRestoring(choice.value(), localized("确认恢复"));
        const auto nothing = [&] {
            return AppError("CloudStorage", 1,
                choice.value().hasCloudFolder ? noBackupText() : missingFolderText());
        };
        finish(choice ? Outcome<void>::failure(nothing()) : choice.error(), {},
            { localized("恢复失败"), {}, localized("从 iCloud 恢复失败") });
    });
}

void PreferencesDataViewController::askBeforeRestoring(
    const RestoreChoice& choice, const QString& message)
{
    const auto& items = choice.items;
    Alert question {
        .message = message,
        .detail = localized("从 iCloud 恢复将覆盖当前的菜单配置。确定要继续吗？") + "\n\n"
            + localized("如果反悔，可以再次点「恢复」，取回现有的配置。"),
        .style = Alert::Style::Warning,
        .buttons = { localized("恢复"), localized("取消") },
        .warnsOfLoss = true,
    };
    if (PluginWork::exists())
        question.detail += "\n\n" + localized("有插件正在工作，它的工作会停在一半。");
    if (FormDialogController::isAnyFilledIn())
        question.detail += "\n\n" + localized("有表单还没有提交，已经填写的内容会丢失。");
    if (WebPages::shared().isAnyKeptOpen())
        question.detail += "\n\n" + localized("有插件的网页还开着，已经填写的内容会丢失。");
    if (!choice.hasCloudFolder)
        question.detail
            += "\n\n" + (choice.failure.isEmpty() ? missingFolderText() : choice.failure);
    else if (!choice.failure.isEmpty())
        question.detail += "\n\n" + choice.failure;
    else if (!choice.hasBackup)
        question.detail += "\n\n" + noBackupText();
    const auto identity = std::make_shared<QString>(choice.proposed());
    if (items.size() == 1 && !identity->isEmpty()) {
        question.detail += "\n\n" + localized("要恢复的是：%@。", items.first().text);
    } else {
        question.detail += "\n\n" + localized("请选择要恢复的一份：");
        question.accessory = [=] { return makeList(items, identity); };
    }
    question.ask(view(), [this, identity, choice](int button) {
        if (button != 0 || m_isTransferring)
            return;
        if (identity->isEmpty())
            return askBeforeRestoring(choice, localized("还没有选择要恢复哪一份"));
        restore(*identity, CloudStorage::Missing::Refused);
    });
}

void PreferencesDataViewController::restore(const QString& identity, CloudStorage::Missing missing)
{
    setTransferring(true);
    CloudStorage::shared().restore(
        [self = QPointer(this)](const QString& status) {
            if (self)
                self->setTransferStatus(status);
        },
        [self = QPointer(this), identity](const Outcome<CloudStorage::Restored>& restored) {
            if (!self)
                return;
            const auto error = errorAs<CloudStorageError>(restored.error());
            if (error && error->reason == CloudStorageError::Incomplete
                && self->view()->window()->isVisible())
                return self->askForPartOfBackup(identity, restored.errorText());
            // Reads all files of the plugins.
            const auto look = [restored] {
                return refusedPluginsText(restored ? restored.value() : CloudStorage::Restored());
            };
            inBackground(self.get(), look, [self, restored](const Outcome<QString>& refused) {
                self->finishRestore(restored, refused ? refused.value() : QString());
            });
        },
        missing, identity);
}

void PreferencesDataViewController::finishRestore(
    const Outcome<CloudStorage::Restored>& restored, const QString& refusedPlugins)
{
    if (restored && restored.value().wasPresent)
        return finish({},
            { localized("无需恢复"), localized("这就是这台电脑现有的配置，没有改动。"),
                localized("无需恢复") },
            {});
    const bool isPart = restored && restored.value().isPart;
    auto text = isPart ? localized("已恢复备份中已同步的部分。等同步软件完成后，请再恢复一次。")
                       : localized("已成功从 iCloud 恢复") + missingAutoBackupText();
    text += refusedPlugins;
    if (restored && !restored.value().leftOutLinks.isEmpty())
        text += "\n\n"
            + localized("没有恢复指向别处的链接，它们在：%@。", restored.value().leftOutLinks);
    if (restored && restored.value().hadOtherVariables)
        text += "\n\n"
            + localized("没有恢复另一位用户的「脚本环境」。如果需要，请在「设置 → 高级」中填写。");
    if (restored && !restored.value().newItemsAsRoot.isEmpty())
        text += "\n\n"
            + localized(
                "这些会以管理员身份运行：%@。如果不是您设置的，请先在编辑器和「设置」中检查。",
                restored.value().newItemsAsRoot.join(localized("、")));
    if (restored && !restored.value().newScriptsForOtherFolders.isEmpty())
        text += "\n\n"
            + localized(
                "这些脚本中写有原来那台电脑的文件夹，它们在这里的位置不同：%@。请在编辑器中检查。",
                restored.value().newScriptsForOtherFolders.join(localized("、")));
    if (restored && !restored.value().unreadableFiles.isEmpty())
        text += "\n\n"
            + localized("没有恢复您无权读取的文件，它们在：%@。", restored.value().unreadableFiles);
    finish(restored.error(), { localized("恢复成功"), text, localized("恢复成功") },
        { localized("恢复失败"), {}, localized("从 iCloud 恢复失败") });
}

void PreferencesDataViewController::askForPartOfBackup(const QString& identity, const QString& text)
{
    setTransferring(false);
    const Alert question {
        .message = localized("备份还不完整"),
        .detail = text + "\n\n"
            + localized("可以等同步软件完成后再恢复。也可以现在就恢复，但不包含缺少的部分。"),
        .style = Alert::Style::Warning,
        .buttons = { localized("仍然恢复"), localized("取消") },
        .warnsOfLoss = true,
    };
    question.ask(view(), [this, identity](int button) {
        if (button == 0 && !m_isTransferring)
            restore(identity, CloudStorage::Missing::LeftOut);
    });
}

void PreferencesDataViewController::autoBackupClicked(bool isOn)
{
    if (!store([&] { CloudStorage::shared().setAutoBackupEnabled(isOn); }))
        return;
    Log::info("[Preferences] iCloud auto backup: ", isOn);
    refreshControls();
    if (isOn)
        GlobalQueue::post(
            [] { CloudStorage::shared().autoBackupIfNeeded(CloudStorage::AutoBackup::Now); });
}

void PreferencesDataViewController::setTransferring(bool isTransferring)
{
    m_isTransferring = isTransferring;
    m_hadFolder = CloudStorage::shared().isAvailable();
    m_transferStatus.clear();
    if (isTransferring)
        m_spinner->startAnimation();
    else
        m_spinner->stopAnimation();
    refreshControls();
}

void PreferencesDataViewController::setTransferStatus(const QString& status)
{
    m_transferStatus = status;
    updateStatus();
}

void PreferencesDataViewController::finish(
    const Outcome<void>& outcome, const Texts& success, const Texts& failure)
{
    setTransferring(false);
    const auto result = outcome
        ? success
        : Texts { failure.title, outcome.errorText(), failure.notificationTitle };
    if (view()->window()->isVisible())
        return Alert::tell(view(), result.title, result.message,
            outcome ? Alert::Style::Information : Alert::Style::Warning);
    CloudStorage::notify(result.notificationTitle, result.message);
}
