/*
 * Drives the preferences panes the way a person would: a test finds a widget by its text, clicks,
 * types or tabs, and then compares the widget, the stored setting and the dialogs that came up.
 * Answers to dialogs are queued before the act that raises them, and results that arrive through
 * the event loop are awaited with the QTRY macros. Settings, database, cloud folder and login item
 * are shared by the whole process, so a test sets the values it starts from, and scope guards undo
 * closed databases and blocked folders even after a failed check.
 */
#include "Common/Views/PlaceholderTextView.h"
#include "Common/Views/ProgressIndicators.h"
#include "Core/Data/AppDatabase.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/Notifications.h"
#include "Core/LuaAPI/PluginWork.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginManager.h"
#include "Features/Preferences/CloudStorage.h"
#include "Features/Preferences/Controllers/PreferencesAdvancedViewController.h"
#include "Features/Preferences/Controllers/PreferencesDataViewController.h"
#include "Features/Preferences/Controllers/PreferencesDiagnosticsViewController.h"
#include "Features/Preferences/Controllers/PreferencesGeneralViewController.h"
#include "Features/Preferences/Controllers/PreferencesPermissionsViewController.h"
#include "Features/Preferences/LastBackup.h"
#include "Platform/Base/DateText.h"
#include "Platform/Base/Files/Archive.h"
#include "Platform/Base/Files/CloudFolder.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Session/LoginItem.h"
#include "Platform/Desktop/Look/RichText.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"
#include "Tests/Support/Background.h"
#include "Tests/Support/InstalledPlugin.h"
#include "Tests/Support/ManualClock.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/PluginSource.h"
#include "Tests/Support/RecordingShell.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "Tests/Support/ScriptedDesktopServices.h"
#include "Tests/Support/ScriptedPanels.h"
#include "Tests/Support/ScriptedPrivacy.h"
#include "Tests/Support/Substitute.h"
#include "Tests/Support/TestContainer.h"
#include "Tests/Support/UserActs.h"

#include <QCheckBox>
#include <QComboBox>
#include <QPushButton>
#include <QTest>
#include <QTextBlock>
#include <SQLiteCpp/SQLiteCpp.h>

using namespace std::chrono_literals;
using namespace UserActs;

namespace {

// Matches the whole title, so a changed wording ends the search without a result. The reference
// belongs to the pane and must not outlive it.
QCheckBox& checkBox(ViewController& pane, const QString& title)
{
    for (auto* box : pane.view()->findChildren<QCheckBox*>()) {
        if (box->text() == title)
            return *box;
    }
    // There is no box to return a reference to, so this ends the whole run and not just the one
    // test.
    qFatal("No check box \"%s\"", qUtf8Printable(title));
}

// Compares whole labels, not parts of them. Hidden labels are found too, and the pane need not be
// on the screen, so a match says what a label holds and not that it can be seen.
bool shows(ViewController& pane, const QString& text)
{
    const auto labels = pane.view()->findChildren<Label*>();
    // Long names hold places to break.
    return std::ranges::any_of(
        labels, [&](const Label* label) { return label->text().remove(QChar(0x200b)) == text; });
}

/// Whoever doesn't see a state comes to it by Tab.
bool isSaid(ViewController& pane, const QString& text)
{
    // The text is looked up in the accessible name, not in what the label displays.
    const auto labels = pane.view()->findChildren<Label*>();
    // Both must hold for the same label: one with the right name that Tab doesn't reach doesn't
    // count.
    return std::ranges::any_of(labels, [&](const Label* label) {
        return label->focusPolicy() & Qt::TabFocus && label->accessibleName() == text;
    });
}

// Lets the rows of clicks() name only a title. The general pane is kept if it has such a box,
// otherwise the advanced one is returned unchecked, and checkBox() stops the run if the title is
// missing there too.
std::unique_ptr<PreferencesPane> paneWith(const QString& title)
{
    std::unique_ptr<PreferencesPane> pane = std::make_unique<PreferencesGeneralViewController>();
    const auto boxes = pane->view()->findChildren<QCheckBox*>();
    const bool isThere
        = std::ranges::any_of(boxes, [&](const QCheckBox* box) { return box->text() == title; });
    // The pointer is declared with the base type above so that both branches convert to it. A
    // general pane without the box is destroyed on return.
    return isThere ? std::move(pane) : std::make_unique<PreferencesAdvancedViewController>();
}

// Stands for the end of a restore: the tests change a setting behind the pane's back and call this
// to make the pane read it again.
void restored() { NotificationCenter::shared().post(Notifications::settingDidRestore); }

/// On a disk that takes its time to wake up.
class SleepingFolder : public CloudFolder {
public:
    QString path() const override { return "/sleeping"; }
    // Blocks whoever looks until the test gives the answer, which keeps the folder in the state
    // between there and missing.
    bool isThere() const override { return isAwake.wait(); }

    // Given once by the test, with false for a disk that woke up without the folder.
    const Answer<bool> isAwake;
};

// Keeps the path and presence of the real folder and differs only in the right to write.
class ReadOnlyFolder : public CloudFolder {
public:
    // Root may write anywhere.
    bool canWrite() const override { return false; }

private:
    // Takes the place of the shared folder for as long as this object lives. As a member it is set
    // up after the base class and gone before it, so the shared folder never refers to a half-made
    // object.
    Substitute<CloudFolder> m_substitute { *this };
};

}

// One object serves all tests, which run in the order of their declaration. The container and the
// scripted services below therefore carry their state from one test to the next, and a test that
// changes them has to put back what later ones count on.
class PreferencesPanesTest : public QObject {
    Q_OBJECT

    TestContainer m_container;
    // Answers are used up in the order they were queued. One that no dialog takes stays behind for
    // a later dialog, so the number queued has to fit the number of dialogs.
    ScriptedAlerts m_alerts;
    // Accessibility counts as granted at the start of a test. Those that withdraw it grant it
    // again.
    ScriptedPrivacy m_privacy;
    RecordingShell m_shell;

private Q_SLOTS:
    // Runs once before the tests, so the variable is in place before a pane asks for the login
    // item.
    void initTestCase()
    {
        // The login item lies there.
        qputenv("XDG_CONFIG_HOME", m_container.path("config").toLocal8Bit());
    }

    // An empty answer stands for a click that raises no question. "开机时自动启动", for example, asks
    // when it is switched off, and "保持开启" leaves it at true while "关闭" makes it false; switching
    // it on asks nothing.
    void clicks_data()
    {
        QTest::addColumn<QString>("title");
        QTest::addColumn<QString>("key");
        QTest::addColumn<bool>("before");
        QTest::addColumn<QString>("answer");
        QTest::addColumn<bool>("after");

        // The row's name joins title and answer, because one title has up to three rows and the
        // answer tells them apart.
        const auto row = [](const char* title, const char* key, bool before, const char* answer,
                             bool after) {
            QTest::addRow("%s %s", title, answer) << title << key << before << answer << after;
        };
        row("启用文件管理器右键菜单", "finder.syncEnabled", true, "", false);
        row("在外接磁盘上启用", "devices.external.enabled", false, "", true);
        row("开机时自动启动", "app.launchAtLogin", true, "保持开启", true);
        row("开机时自动启动", "app.launchAtLogin", true, "关闭", false);
        row("开机时自动启动", "app.launchAtLogin", false, "", true);
        row("在状态栏显示图标", "app.showStatusBarIcon", true, "取消", true);
        row("在状态栏显示图标", "app.showStatusBarIcon", true, "继续", false);
        row("启用鼠标中键菜单", "accessibility.middleButton.enabled", false, "", true);
        row("覆盖系统右键菜单", "accessibility.rightClick.override", true, "", false);
        // Here the question comes when switching on: "取消" keeps it at false, "允许" makes it true.
        // Switching off asks nothing as long as no unsigned plugin is at work.
        row("允许安装未签名的插件", "allow_unsigned_plugins", false, "取消", false);
        row("允许安装未签名的插件", "allow_unsigned_plugins", false, "允许", true);
        row("允许安装未签名的插件", "allow_unsigned_plugins", true, "", false);
    }
    void clicks()
    {
        QFETCH(QString, title);
        QFETCH(QString, key);
        QFETCH(bool, before);
        QFETCH(QString, answer);
        QFETCH(bool, after);
        // Built from the key in the row, so the check reads what is stored under that key and not
        // what the pane believes.
        const Preference<bool> preference { key, false };
        // Set before the row's own value, so that the row has the last word should both be the
        // same setting.
        Preferences::finderSyncEnabled.setValue(true);
        preference.setValue(before);
        // Made only after the value is stored, since the first check expects the box to show it
        // from the start.
        const auto pane = paneWith(title);
        auto& box = checkBox(*pane, title);
        QCOMPARE(box.isChecked(), before);
        // Queued only if the row expects a question; a spare answer would go to the dialog of a
        // later test.
        if (!answer.isEmpty())
            m_alerts.answerNext(answer);
        box.click();
        QTRY_COMPARE(preference.value(), after);
        // The click flips the box at once, and a refusal has to flip it back. With true, "取消" and
        // true the box goes from checked to unchecked and back to checked.
        QTRY_COMPARE(box.isChecked(), after);

        // A restored backup shows in the pane, and writes nothing.
        preference.setValue(!after);
        // The pane follows within this call, so the next checks don't wait.
        restored();
        QCOMPARE(box.isChecked(), !after);
        QCOMPARE(preference.value(), !after);
    }

    // Withdrawing the permission would stop an unsigned plugin that is at work, so the pane asks
    // first. Refusing has to leave both the setting and the work alone, and agreeing has to end
    // both.
    void asksBeforeAnUnsignedPluginLosesItsWork()
    {
        const auto& isAllowed = Preferences::allowUnsignedPlugins;
        isAllowed.setValue(true);
        // The handler returns at once, but the progress panel it keeps in self.panel leaves the
        // plugin at work.
        const InstalledPlugin installed("com.example.unsigned", R"(
            self:registerHandler("begin", function()
                self.panel = app.progress.create { title = "Photos" }
            end))");
        const auto& id = installed.plugin.id;
        auto& host = LuaPluginManager::shared();
        inBackground([&] { host.executePlugin(id, "begin", {}, {}, "user"); });
        PreferencesAdvancedViewController pane;
        auto& box = checkBox(pane, "允许安装未签名的插件");
        m_alerts.answerNext("取消");
        box.click();
        // The click has already unchecked the box, so a checked one means that the refusal has
        // arrived and the next line may look at the rest.
        QTRY_VERIFY(box.isChecked());
        QVERIFY(isAllowed.value() && host.isAtWork(id));
        m_alerts.answerNext("禁用");
        box.click();
        QTRY_VERIFY(!isAllowed.value() && !host.isAtWork(id));
    }

    // With the database closed the setting can't be written. The pane has to say so and take the
    // box back to what is stored.
    void tellsWhatWasNotStored()
    {
        Preferences::externalDevicesEnabled.setValue(false);
        PreferencesGeneralViewController pane;
        pane.view()->show();
        auto& box = checkBox(pane, "在外接磁盘上启用");
        AppDatabase::shared().close();
        // A failing check returns from the test early, and the later tests need the open database.
        // Declared after the pane, the guard also runs before the pane is destroyed.
        const auto reopen = qScopeGuard([] { AppDatabase::shared().open(); });
        m_alerts.answerNext("好");
        box.click();
        QTRY_COMPARE(m_alerts.lastMessage(), "设置没能保存");
        QTRY_VERIFY(!box.isChecked());
    }

    // These two settings act outside the database as well, on the icon and on the login item. If
    // storing fails, that effect has to be taken back too, or the computer would behave
    // differently from what the settings say.
    void whatWasNotStoredDoesNotHold()
    {
        Preferences::showStatusBarIcon.setValue(true);
        Preferences::launchAtLogin.setValue(true);
        // Waits until the login item is there, so that the pane finds setting and login item in
        // agreement.
        LoginItem::setEnabled(true).value();
        m_shell.hasStatusBarIcon = true;
        // Guards run in reverse order: the database is opened again first, then the pane goes, and
        // the login item is removed last.
        const auto removal = qScopeGuard([] { LoginItem::setEnabled(false); });
        PreferencesGeneralViewController pane;
        pane.view()->show();
        AppDatabase::shared().close();
        const auto reopen = qScopeGuard([] { AppDatabase::shared().open(); });
        for (const auto& [title, answer] :
            { std::pair("在状态栏显示图标", "继续"), std::pair("开机时自动启动", "关闭") }) {
            auto& box = checkBox(pane, title);
            // Two dialogs follow one click, first the question whether to switch off and then the
            // report of the failure, so the answers are queued in that order.
            m_alerts.answerNext(answer);
            m_alerts.answerNext("好");
            box.click();
            QTRY_COMPARE(m_alerts.lastMessage(), "设置没能保存");
            QTRY_VERIFY(box.isChecked());
        }
        // The icon and the login item are looked at themselves, since checked boxes alone wouldn't
        // prove that they are back.
        QVERIFY(m_shell.hasStatusBarIcon);
        QVERIFY(LoginItem::isEnabled());
    }

    // A failed store must not cost what was typed: the text stays in the editor, and a second
    // commit stores it once the database is open.
    void storesTypedTextWhenThereIsRoomAgain()
    {
        PreferencesAdvancedViewController pane;
        pane.view()->show();
        auto* environment = pane.view()->findChild<QTextEdit*>();
        environment->setPlainText("TOOLS=/opt/tools");
        AppDatabase::shared().close();
        // Not const, because it is dismissed below. It only serves the case that a check fails
        // before the database is opened by hand.
        auto reopen = qScopeGuard([] { AppDatabase::shared().open(); });
        m_alerts.answerNext("好");
        pane.commitPendingEdits();
        QTRY_COMPARE(m_alerts.lastMessage(), "设置没能保存");
        // One turn of the event loop lets work queued by the failure run, so that a late reset of
        // the text would show in the next check.
        QTest::qWait(0);
        QCOMPARE(environment->toPlainText(), "TOOLS=/opt/tools");
        // Without this the guard would open the database a second time at the end of the test.
        reopen.dismiss();
        AppDatabase::shared().open();
        pane.commitPendingEdits();
        QCOMPARE(Preferences::shellEnvironment.value(), "TOOLS=/opt/tools");
        // The shared store outlives the test, and the text would turn up in the editor of a later
        // pane.
        PreferencesManager::shared().remove(Preferences::shellEnvironment.key);
    }

    // The choice of folder is kept in the Preferences folder and not in the database, so a
    // different obstacle is needed: a file that takes that folder's name.
    void tellsWhichFolderWasNotStored()
    {
        CloudStorage::shared().setAutoBackupEnabled(false);
        PreferencesDataViewController pane;
        pane.view()->show();
        const auto settings = m_container.path("Preferences");
        const auto aside = m_container.path("aside");
        // The folder has to give up its name before the file can take it, and bringBack undoes the
        // two steps in the opposite order.
        Files::move(settings, aside);
        Files::replaceContents(settings, "in the way");
        const auto bringBack = qScopeGuard([&] {
            Files::remove(settings);
            Files::move(aside, settings);
        });
        ScriptedFilePanels panels;
        panels.chooseNext({ m_container.path("cloud") });
        m_alerts.answerNext("好");
        QVERIFY(press(*pane.view(), "选择文件夹..."));
        QTRY_COMPARE(m_alerts.lastMessage(), "设置没能保存");
    }

    // The setting and the login item succeed or fail together. If the entry for the login can't be
    // written, the box and the stored setting both stay off.
    void tellsWhenTheLoginCantStartIt()
    {
        Preferences::launchAtLogin.setValue(false);
        PreferencesGeneralViewController pane;
        pane.view()->show();
        const auto folder = m_container.path("config/autostart");
        // Earlier tests may have left the autostart folder there, and a file can't take its name
        // until it is gone.
        if (Files::isTaken(folder))
            Files::remove(folder);
        Files::replaceContents(folder, "in the way");
        const auto bringBack = qScopeGuard([&] { Files::remove(folder); });
        auto& box = checkBox(pane, "开机时自动启动");
        m_alerts.answerNext("好");
        box.click();
        QTRY_COMPARE(m_alerts.lastMessage(), "设置没能保存");
        QTRY_VERIFY(!box.isChecked());
        QVERIFY(!Preferences::launchAtLogin.value());
    }

    // An autostart entry with Hidden=true counts as absent, and that is how a desktop's own
    // settings may switch it off. The pane has to show this although its stored setting still says
    // true.
    void theLoginFollowsTheDesktopsSettings()
    {
        Preferences::launchAtLogin.setValue(true);
        LoginItem::setEnabled(true).value();
        const auto removal = qScopeGuard([] { LoginItem::setEnabled(false); });
        PreferencesGeneralViewController pane;
        pane.view()->show();
        const auto& box = checkBox(pane, "开机时自动启动");
        QVERIFY(box.isChecked());
        // The pane looks again when it is shown, so it is hidden while the entry is changed and
        // then shown anew.
        pane.view()->hide();
        const auto folder = m_container.path("config/autostart/");
        // Takes the name of the first entry in the folder instead of spelling it out, and replaces
        // its whole contents.
        Files::replaceContents(
            folder + Files::list(folder).value(0), "[Desktop Entry]\nHidden=true\n");
        pane.view()->show();
        QVERIFY(!box.isChecked());
    }

    // A mouse button held by another program can't be used for the menu. The box goes back and
    // nothing is stored, while the override for the right button stays on.
    void aTakenButtonLeavesTheOtherOne()
    {
        Preferences::middleButtonMenu.setValue(false);
        Preferences::overrideRightClick.setValue(true);
        m_shell.contextMenu.isMiddleButtonTaken = true;
        // The shell is shared by the tests, so the button has to be free again even if a check
        // fails.
        const auto free = qScopeGuard([this] { m_shell.contextMenu.isMiddleButtonTaken = false; });
        PreferencesAdvancedViewController pane;
        auto& box = checkBox(pane, "启用鼠标中键菜单");
        m_alerts.answerNext("确定");
        box.click();
        QTRY_COMPARE(m_alerts.lastMessage(), "另一个程序占用了这个鼠标按键");
        QVERIFY(!box.isChecked());
        QVERIFY(!Preferences::middleButtonMenu.value());
        QVERIFY(Preferences::overrideRightClick.value());
    }

    // Without the permission the click is refused and nothing is stored. The label follows the
    // permission while the pane exists, without it being built again.
    void triggersNeedThePermission()
    {
        Preferences::middleButtonMenu.setValue(false);
        PreferencesAdvancedViewController pane;
        QVERIFY(isSaid(pane, "辅助功能: ✓ 权限已授予"));
        m_privacy.isAccessible.setValue(false);
        QTRY_VERIFY(isSaid(pane, "辅助功能: ✗ 需要权限"));
        m_alerts.answerNext("确定");
        auto& box = checkBox(pane, "启用鼠标中键菜单");
        box.click();
        QVERIFY(!box.isChecked());
        QVERIFY(!Preferences::middleButtonMenu.value());
        m_privacy.isAccessible.setValue(true);
    }

    // Typing is stored 500 ms after the last key, measured on a clock that the test moves by hand.
    // The steps go through a store, a restore during and after the wait, a store that fails, and
    // an emptied field.
    void environmentIsStoredAfterTyping()
    {
        auto& preferences = PreferencesManager::shared();
        preferences.remove("shell.environment");
        ManualClock clock;
        PreferencesAdvancedViewController pane(clock);
        auto* editor = pane.view()->findChild<PlaceholderTextView*>();
        QTest::keyClicks(editor, "  PATH=/a ");
        // One millisecond short of the delay: 499 ms store nothing, and the 1 ms further down
        // completes the 500.
        clock.advance(499ms);
        QVERIFY(!preferences.getString("shell.environment"));
        // It survives a restore that comes before it is stored.
        restored();
        clock.advance(1ms);
        // The spaces typed around the text are cut off before it is stored.
        QCOMPARE(preferences.getString("shell.environment"), "PATH=/a");
        preferences.setString("shell.environment", "B=1");
        // Nothing typed is waiting now, so this time the restore replaces the text in the editor.
        restored();
        // Long enough for a leftover store to run; B=1 must not be overwritten by the earlier
        // PATH=/a.
        clock.advance(1s);
        QCOMPARE(editor->toPlainText(), "B=1");
        editor->selectAll();
        QTest::keyClick(editor, Qt::Key_Delete);
        // Closed while the emptied text still waits to be stored, so the store fails when the
        // clock moves on.
        AppDatabase::shared().close();
        m_alerts.answerNext("好");
        pane.view()->show();
        clock.advance(1s);
        QTRY_COMPARE(m_alerts.lastMessage(), "设置没能保存");
        AppDatabase::shared().open();
        // What was deleted could not be stored, so the stored B=1 comes back into the editor.
        QTRY_COMPARE(editor->toPlainText(), "B=1");
        editor->clear();
        clock.advance(1s);
        // An emptied field leaves no value at all rather than an empty one.
        QVERIFY(!preferences.getString("shell.environment"));
    }

    // A file manager that is already running may lack the menu. Switching the menu off needs no
    // restart, so the first click asks nothing and the count stays 0; switching it on again offers
    // one.
    void offersToRestartAFileManagerWithoutTheMenu()
    {
        ScriptedDesktop desktop;
        desktop.isOutdated = true;
        PreferencesGeneralViewController pane;
        auto& isInFileManager = checkBox(pane, "启用文件管理器右键菜单");
        isInFileManager.click();
        QCOMPARE(desktop.restarts, 0);
        m_alerts.answerNext("重新启动");
        isInFileManager.click();
        QTRY_COMPARE(desktop.restarts, 1);
    }

    // Where the file manager has no menu of its own, the description of the box names another way:
    // the override of the right click if accessibility is granted, otherwise X11.
    void tellsTheWayToTheMenuInAnotherFileManager()
    {
        ScriptedDesktop desktop;
        desktop.hasMenu = false;
        // Builds a new pane for each question, so the description reflects the permission as it is
        // at that moment.
        const auto leadsTo = [](const QString& option) {
            PreferencesGeneralViewController pane;
            return checkBox(pane, "启用文件管理器右键菜单")
                .accessibleDescription()
                .contains(option);
        };
        QVERIFY(leadsTo("覆盖系统右键菜单"));
        m_privacy.isAccessible.setValue(false);
        const auto grant = qScopeGuard([&] { m_privacy.isAccessible.setValue(true); });
        QVERIFY(!leadsTo("覆盖系统右键菜单"));
        QVERIFY(leadsTo("X11"));
    }

    // The reason has to reach those who read the label and those who hear the box described, so
    // both texts must be the same, and both must change with the desktop.
    void tellsWhetherThePanelShowsIcons()
    {
        ScriptedDesktop desktop;
        desktop.panelShowsIcons.setValue(false);
        PreferencesGeneralViewController pane;
        const auto isTold = [&](const QString& text) {
            return shows(pane, text)
                && checkBox(pane, "在状态栏显示图标").accessibleDescription() == text;
        };
        QVERIFY(isTold("这个桌面的面板不显示图标。从应用程序菜单可以重新打开主窗口。"));
        desktop.panelShowsIcons.setValue(true);
        QVERIFY(isTold("关闭后状态栏菜单将不可用。从应用程序菜单可以重新打开主窗口。"));
    }

    void permissionsFollowTheDesktop()
    {
        PreferencesPermissionsViewController pane;
        // Uses isHidden() because the pane is never shown: isVisible() would be false for all its
        // buttons, while isHidden() tells which ones were hidden on purpose.
        const auto openButtons = [&] {
            const auto buttons = pane.view()->findChildren<QPushButton*>();
            return std::ranges::count_if(
                buttons, [](const QPushButton* button) { return !button->isHidden(); });
        };
        QCOMPARE(openButtons(), 3);
        m_privacy.isRecorded.setValue(true);
        // Bluetooth that is switched off doesn't lack a permission. Together with the granted
        // recording this takes two of the three buttons away.
        m_privacy.radio.setValue(BluetoothState::PoweredOff);
        QTRY_COMPARE(openButtons(), 1);
        QVERIFY(isSaid(pane, "辅助功能: ✓ 权限已授予"));
        m_privacy.isAccessible.setValue(false);
        QTRY_COMPARE(openButtons(), 2);
        QVERIFY(isSaid(pane, "辅助功能: ✗ 需要权限"));
        // No settings of the desktop grant this one.
        const auto press = [&](const QString& capability) {
            m_alerts.answerNext("确定");
            for (auto* button : pane.view()->findChildren<QPushButton*>()) {
                if (button->accessibleName() == "了解原因: " + capability)
                    button->click();
            }
            return m_alerts.asked().last();
        };
        QCOMPARE(press("辅助功能").message, "需要辅助功能权限");
        m_privacy.place.setValue(LocationAuthorization::Restricted);
        QCOMPARE(press("位置服务").detail, "这个桌面没有位置服务。");
        m_privacy.isAccessible.setValue(true);

        // The variable holds for the whole process and would change what later panes say.
        const auto end = qScopeGuard([] { qunsetenv("WAYLAND_DISPLAY"); });
        QVERIFY(isSaid(pane, "屏幕录制: ✓ 权限已授予"));
        qputenv("WAYLAND_DISPLAY", "wayland-0");
        // The recording is still marked as granted, yet under Wayland a pane made now reports it
        // as missing.
        PreferencesPermissionsViewController paneUnderWayland;
        QVERIFY(isSaid(paneUnderWayland, "屏幕录制: ✗ 需要权限"));
    }

    // Zero seconds stand for no backup at all, and a negative number for a date in the future. %1
    // is the place of the date.
    void dataPaneTellsHowItStands_data()
    {
        QTest::addColumn<bool>("isAutomatic");
        QTest::addColumn<int>("secondsAgo");
        QTest::addColumn<QString>("text");
        QTest::newRow("never") << false << 0 << "现有的配置还没有备份到云端";
        QTest::newRow("never, though on") << true << 0 << "自动备份已开启，但还没有成功备份过";
        // Three days are 259200 s, and this row and the next lie 10 s to either side. The margin
        // also covers the time that the test itself takes: a date 259190 s old doesn't become late
        // while the pane is built.
        QTest::newRow("fresh") << true << 259190 << "上次备份：%1";
        QTest::newRow("late") << true << 259210 << "自动备份似乎没有成功，上次备份：%1";
        // A date ahead of the clock can't be trusted to be recent, so it is reported like a late
        // one.
        QTest::newRow("before the clock was set back")
            << true << -259210 << "自动备份似乎没有成功，上次备份：%1";
        QTest::newRow("late by hand") << false << 259210 << "上次备份：%1";
        // There may be a later one.
        QTest::newRow("restored") << false << 60 << "恢复自备份：%1";
    }
    void dataPaneTellsHowItStands()
    {
        QFETCH(bool, isAutomatic);
        QFETCH(int, secondsAgo);
        QFETCH(QString, text);
        // Until then it isn't missing.
        CloudFolder::shared().look();
        // Until the folder has been looked at, the pane could tell of the waiting instead.
        QTRY_VERIFY(CloudFolder::shared().isKnown().value());
        auto& storage = CloudStorage::shared();
        // The sign is turned round: 60 gives a minute ago, and -259210 gives three days and 10 s
        // ahead.
        const auto date = QDateTime::currentDateTime().addSecs(-secondsAgo);
        storage.setAutoBackupEnabled(isAutomatic);
        storage.setLastBackupAt(secondsAgo ? std::optional(date) : std::nullopt);
        // A foreign identity marks the backup as made elsewhere. Its date is read back from the
        // storage so that both records hold the same value.
        if (text.startsWith("恢复"))
            LastBackup { .identity = "theirs", .madeAt = storage.lastBackupAt() }.store();
        PreferencesDataViewController pane;
        // The texts for "never" have no place for a date, and arg() would complain about that.
        const auto expected = secondsAgo ? text.arg(dateText(date)) : text;
        QVERIFY2(shows(pane, expected), qUtf8Printable(expected));
        // Clears the record, or the next row would be taken for restored as well.
        LastBackup().store();
    }

    // One long story in which each stage builds on the folder, the backups and the settings that
    // the stage before has left: connecting, backing up, restoring, a missing folder, a foreign
    // backup, no backup, and automatic backups that are due. A stage can't be moved or left out on
    // its own.
    void backupFromThePane()
    {
        CloudStorage::shared().setAutoBackupEnabled(false);
        RecordingNotifications notifications;
        PreferencesDataViewController pane;
        QVERIFY(shows(pane, "尚未连接。请选择一个由同步软件保持更新的文件夹。"));
        // The button is there, but without a folder it can't be pressed, and press() answers
        // false.
        QVERIFY(!press(*pane.view(), "备份到云端"));

        const auto cloud = m_container.path("cloud");
        Files::makeFolder(cloud);
        ScriptedFilePanels panels;
        panels.chooseNext({ cloud });
        QVERIFY(press(*pane.view(), "选择文件夹..."));
        QTRY_VERIFY(shows(pane, "云端文件夹已连接：" + cloud));
        {
            // Lives only in this block, so the real folder is back before the first backup is
            // made.
            ReadOnlyFolder readOnly;
            readOnly.look();
            QTRY_VERIFY(readOnly.isAvailable().value());
            // Catches the notices of this block, as the outer recorder has to hold exactly one at
            // the end.
            const RecordingNotifications reminders;
            auto& storage = CloudStorage::shared();
            storage.setAutoBackupEnabled(true);
            storage.autoBackupIfNeeded(CloudStorage::AutoBackup::Now);
            QTRY_VERIFY(storage.autoBackupObstacle());
            // A new pane, since the obstacle arose after the first one was built.
            PreferencesDataViewController other;
            QVERIFY(shows(other, "云端文件夹不可写入，请检查它的权限。"));
            // Why is said already.
            QVERIFY(shows(other, "自动备份需要您处理"));
            storage.setAutoBackupEnabled(false);
        }

        pane.view()->show();
        m_alerts.answerNext("确定");
        auto* backup = pane.view()->focusWidget();
        // Walks to the button by Tab, which proves that it can be reached without a mouse. The
        // text is read as a property because the widgets on the way need not be buttons.
        while (!backup || backup->property("text") != "备份到云端") {
            QTest::keyClick(backup ? backup : pane.view(), Qt::Key_Tab);
            backup = pane.view()->focusWidget();
        }
        // The second time nothing else is pressed.
        for (int time = 0; time < 2; ++time)
            QTest::keyClick(pane.view()->focusWidget(), Qt::Key_Space);
        // Had the focus jumped to this box when the button became busy, the second Space would
        // have checked it.
        QVERIFY(!checkBox(pane, "自动备份到云端").isChecked());
        QVERIFY(!press(*pane.view(), "从云端恢复"));
        const auto widgets = pane.view()->findChildren<QWidget*>();
        // A progress view may exist without being seen, so the visible region is what counts.
        QTRY_VERIFY(std::ranges::any_of(widgets, [](const QWidget* widget) {
            return dynamic_cast<const SpinningProgressView*>(widget)
                && !widget->visibleRegion().isEmpty();
        }));
        QTRY_COMPARE(m_alerts.lastMessage(), "备份成功");
        // Whoever works with the keyboard finds the focus where it was before the backup.
        QCOMPARE(pane.view()->focusWidget(), backup);

        auto& storage = CloudStorage::shared();
        const auto lastBackup = "上次备份：" + dateText(*storage.lastBackupAt());
        QVERIFY(shows(pane, lastBackup));
        const auto backups = cloud + "/iCloud.net.brenlow.Tevolta.pro";
        Files::move(backups, m_container.path("aside"));
        // Some sync programs leave the folders.
        Files::makeFolder(backups + "/Backups/" + LastBackup::stored().identity + "/Resources");
        // The empty folders with this computer's identity don't pass for a backup. Nothing is
        // pressed here: the pane notices the change by itself.
        QTRY_VERIFY(shows(pane, lastBackup + "，它已经不在云端文件夹里"));
        // The leftover folders hold the name that the real backups need back.
        Files::remove(backups);
        Files::move(m_container.path("aside"), backups);
        QTRY_VERIFY(shows(pane, lastBackup));
        m_alerts.answerNext("恢复");
        m_alerts.answerNext("确定");
        QVERIFY(press(*pane.view(), "从云端恢复"));
        QTRY_COMPARE(m_alerts.lastMessage(), "无需恢复");

        // As if another computer had made it.
        storage.setLastBackupAt(std::nullopt);
        LastBackup().store();
        auto& automatic = checkBox(pane, "自动备份到云端");
        automatic.click();
        // Switching it on makes a backup right away: the date was cleared above and is set again
        // here.
        QTRY_VERIFY(storage.lastBackupAt());
        QVERIFY(automatic.isChecked());
        // The one after a restore would back up what is changed here.
        storage.setAutoBackupEnabled(false);

        // Queues the answer before pressing. A failing QVERIFY in here leaves only the lambda, so
        // the failure is recorded but the test goes on.
        const auto restore
            = [&](const QString& answer, const std::function<void(QWidget&)>& fill = {}) {
                  m_alerts.answerNext(answer, fill);
                  QVERIFY(press(*pane.view(), "从云端恢复"));
              };
        const auto link = AppPaths::pluginDataDirectory() + "/link";
        Files::makeLink(link, cloud);
        Files::createFile(AppPaths::pluginDataDirectory() + "/letter", "");
        m_alerts.answerNext("确定");
        QVERIFY(press(*pane.view(), "备份到云端"));
        QTRY_COMPARE(m_alerts.lastMessage(), "备份成功");
        // The link now exists only in the backup, so the message after the restore can name it
        // only from there.
        Files::remove(link);
        // Stays until the end of the test, so the restores below take place while a plugin is at
        // work, and the question has to mention it.
        const PluginWork work(std::make_shared<AwaitedDialogs>());
        // The other computer's is proposed.
        m_alerts.answerNext(
            "恢复", [](QWidget& choice) { static_cast<QComboBox&>(choice).setCurrentIndex(1); });
        m_alerts.answerNext("确定");
        QVERIFY(press(*pane.view(), "从云端恢复"));
        QTRY_COMPARE(m_alerts.lastMessage(), "恢复成功");
        // The last dialog is the report of success, so the question stands one before it: of five
        // dialogs asked, the report has index 4 and the question index 3.
        const auto question = m_alerts.asked().at(m_alerts.asked().size() - 2);
        QVERIFY(question.detail.contains("有插件正在工作"));
        QVERIFY(m_alerts.asked().last().detail.contains("它们在：PluginData/link。"));

        // Not all of it has arrived.
        const auto container = cloud + "/iCloud.net.brenlow.Tevolta.pro";
        Files::remove(container + "/Backups");
        Files::remove(container + "/Documents/PluginData/letter");
        // Made after the backup, so the restore puts it away with what it replaces. It turns up
        // again once that is restored further down.
        Files::createFile(AppPaths::pluginDataDirectory() + "/new", "");
        for (const auto* answer : { "恢复", "仍然恢复", "确定" })
            m_alerts.answerNext(answer);
        QVERIFY(press(*pane.view(), "从云端恢复"));
        QTRY_VERIFY(m_alerts.asked().last().detail.contains("请再恢复一次。"));

        // What the restore has replaced lies on this computer.
        storage.setAutoBackupEnabled(true);
        Files::move(cloud, m_container.path("unplugged"));
        QTRY_VERIFY(
            shows(pane, "找不到文件夹「" + cloud + "」。请重新连接它，或选择另一个文件夹。"));
        QVERIFY(!press(*pane.view(), "备份到云端"));
        // Switching off works without the folder, but after that the box is disabled, as there is
        // nothing to switch on. The next line but two therefore goes through the storage.
        automatic.click();
        QVERIFY(!storage.autoBackupEnabled());
        QVERIFY(!automatic.isEnabled());
        storage.setAutoBackupEnabled(true);
        // With the folder gone the restore draws on what was replaced earlier, and the file "new"
        // proves it.
        m_alerts.answerNext("恢复");
        m_alerts.answerNext("确定");
        QVERIFY(press(*pane.view(), "从云端恢复"));
        QTRY_VERIFY(m_alerts.asked().last().detail.endsWith("设置已恢复。"));
        QVERIFY(m_alerts.asked().at(m_alerts.asked().size() - 2).detail.contains("找不到文件夹"));
        QVERIFY(Files::exists(AppPaths::pluginDataDirectory() + "/new"));
        QVERIFY(storage.lastBackupAt());
        Files::move(m_container.path("unplugged"), cloud);
        QTRY_VERIFY(shows(pane, "云端文件夹已连接：" + cloud));
        // Put away before the choice below, whose entries are counted.
        Files::remove(m_container.path("Replaced"));
        Files::remove(container + "/Earlier");

        // Another computer has backed up at the same time.
        Files::makeFolder(container + "/Backups/other");
        QFile unusable(container + "/Backups/other/Tevolta.db");
        // A real database whose table has only the column x, so it can be chosen but not restored.
        SQLite::Database(
            unusable.fileName().toStdString(), SQLite::OPEN_READWRITE | SQLite::OPEN_CREATE)
            .exec("CREATE TABLE menu_items (x)");
        // setFileTime() works only on an open file.
        QVERIFY(unusable.open(QIODevice::ReadWrite));
        unusable.setFileTime(QDateTime::fromSecsSinceEpoch(0), QFileDevice::FileModificationTime);
        restore("恢复", [](QWidget& choice) {
            QCOMPARE(static_cast<QComboBox&>(choice).count(), 2);
            static_cast<QComboBox&>(choice).setCurrentIndex(0);
        });
        m_alerts.answerNext("确定");
        QTRY_COMPARE(m_alerts.lastMessage(), "恢复失败");

        Files::remove(container + "/Backups");
        // With the separate backups gone as well, nothing is left that a restore could use.
        Files::remove(container + "/Documents/Tevolta.db");
        restore("确定");
        QTRY_VERIFY(m_alerts.asked().last().detail.startsWith("云端没有可用的备份"));
        QTRY_VERIFY(shows(pane, "云端文件夹已连接：" + cloud));
        QVERIFY(press(*pane.view(), "从云端恢复"));
        // With the pane out of sight the failure comes as a notification instead of a dialog, so
        // no answer is queued for it.
        pane.view()->hide();
        QTRY_COMPARE(notifications.posted().size(), 1);
        QCOMPARE(notifications.posted().first().title, "从云端恢复失败");
        const RecordingShell shell;
        // Clicking the notification has to lead back to this pane.
        QVERIFY(comesTrue([&] {
            notifications.click(notifications.posted().first().identifier);
            return shell.shown.contains("data");
        }));

        // The first automatic backup is being made.
        storage.setLastBackupAt(std::nullopt);
        PreferencesDataViewController paneBefore;
        QVERIFY(shows(paneBefore, "现有的配置还没有备份到云端"));

        // The computer was off. The next automatic backup is about to be made.
        const auto longAgo = QDateTime::currentDateTime().addDays(-4);
        storage.setLastBackupAt(longAgo);
        PreferencesDataViewController paneAfterwards;
        // Four days are past the limit, yet the plain date is shown and not the warning of the
        // "late" row.
        QVERIFY(shows(paneAfterwards, "上次备份：" + dateText(longAgo)));

        // It has waited for the folder.
        Files::move(cloud, m_container.path("unplugged"));
        pane.view()->show();
        QTRY_VERIFY(!storage.isAvailable());
        Files::move(m_container.path("unplugged"), cloud);
        // Nothing is pressed: the return of the folder is enough for the overdue backup to be
        // made.
        QTRY_VERIFY(!storage.isAutoBackupLate());
    }

    // As long as the disk hasn't answered, the pane speaks of waiting and offers no restore. Only
    // a clear no makes the folder missing, and then what was replaced on this computer can be
    // restored.
    void aSleepingDiskIsNotMissing()
    {
        // The look at it ends later.
        static SleepingFolder folder;
        const Substitute<CloudFolder> substitute(folder);
        const auto replaced = m_container.path("Replaced");
        // Gives the restore something to work with when there is no folder.
        Files::makeFolder(replaced + "/menus");
        PreferencesDataViewController pane;
        pane.view()->show();
        const auto canRestore = [&] {
            return std::ranges::any_of(pane.view()->findChildren<QPushButton*>(),
                [](auto* button) { return button->text() == "从云端恢复" && button->isEnabled(); });
        };
        QVERIFY(shows(pane, "正在等待磁盘响应…"));
        QVERIFY(!canRestore());
        // The disk is awake, but the folder isn't on it.
        folder.isAwake.give(false);
        QTRY_VERIFY(shows(pane, "找不到文件夹「/sleeping」。请重新连接它，或选择另一个文件夹。"));
        QVERIFY(canRestore());
        Files::remove(replaced);
    }

    // Three plugins come back from a backup, each with a different reason not to run: a file is
    // missing, the signature is missing, or a newer program is needed. The restore still succeeds,
    // and its message names each plugin with its reason.
    void aRestoredPartSaysWhyPluginsDontRun()
    {
        for (const auto* name : { "Half", "Unsigned", "Newer" }) {
            PluginSource source("com.example." + QString(name));
            source.set("name", name);
            inBackground([&] { PluginManager::shared().installPlugin(source.folder()); });
        }
        // Taken away after the installation, so the plugin is installed normally and only its copy
        // in the backup is unsigned.
        Files::remove(AppPaths::pluginsDirectory() + "/com.example.Unsigned/plugin.sig");
        // It comes from a computer with a newer version of the program.
        PluginSource newer("com.example.Newer");
        newer.set("name", "Newer");
        newer.set("minEngineVersion", "99");
        const auto installed = AppPaths::pluginsDirectory() + "/com.example.Newer";
        // The installed folder is swapped for the newer one directly, without going through the
        // installer.
        Files::remove(installed);
        Files::copy(newer.folder(), installed);
        PreferencesDataViewController pane;
        pane.view()->show();
        m_alerts.answerNext("确定");
        // The button can't be pressed until the folder is known, so the press is repeated until it
        // takes. It succeeds once, which fits the one answer queued.
        QTRY_VERIFY(press(*pane.view(), "备份到云端"));
        QTRY_COMPARE(m_alerts.lastMessage(), "备份成功");

        const auto container = CloudFolder::shared().path() + "/iCloud.net.brenlow.Tevolta.pro";
        // Leaves the copy under Documents as the only source, which the next line makes
        // incomplete.
        Files::remove(container + "/Backups");
        Files::remove(container + "/Documents/Plugins/com.example.Half/main.lua");
        // It would be taken from here.
        Files::remove(AppPaths::pluginsDirectory() + "/com.example.Half/main.lua");
        Files::createFile(AppPaths::pluginDataDirectory() + "/newer", "");
        for (const auto* answer : { "恢复", "仍然恢复", "确定" })
            m_alerts.answerNext(answer);
        QVERIFY(press(*pane.view(), "从云端恢复"));
        QTRY_COMPARE(m_alerts.lastMessage(), "恢复成功");
        const auto text = m_alerts.asked().last().detail;
        // Prints the whole message on failure, as the three reasons stand in one text.
        QVERIFY2(text.contains("这些插件不完整，暂时无法运行：Half。"), qUtf8Printable(text));
        QVERIFY2(text.contains("没有有效签名的插件：Unsigned。"), qUtf8Printable(text));
        QVERIFY2(text.contains("需要更新版本的 Tevolta Pro：Newer。"), qUtf8Printable(text));
    }

    void logsAreExported()
    {
        RecordingWorkspace workspace;
        ScriptedFilePanels panels;
        PreferencesDiagnosticsViewController pane;
        auto& levels = *pane.view()->findChild<QComboBox*>();
        QCOMPARE(levels.currentText(), "INFO");
        levels.setCurrentIndex(1);
        // setCurrentIndex() doesn't emit activated(), which belongs to a choice by the user, so
        // the signal is sent by hand.
        Q_EMIT levels.activated(1);
        QCOMPARE(Log::levels(), int(Log::Error));

        // Makes opening the folder fail, which has to end in a message that names it.
        workspace.startsApplications = false;
        m_alerts.answerNext("确定");
        QVERIFY(press(*pane.view(), "打开日志文件夹"));
        QCOMPARE(m_alerts.lastMessage(), "无法打开「Logs」");

        const auto archive = m_container.path("logs.zip");
        panels.chooseNext({ archive });
        QVERIFY(press(*pane.view(), "导出诊断日志"));
        QTRY_COMPARE(workspace.lastCall(), "reveal " + archive);
        QVERIFY(Archive::list(archive).contains("Logs/system-info.txt"));

        // The folder "missing" doesn't exist, so the archive can't be written there.
        panels.chooseNext({ m_container.path("missing/logs.zip") });
        m_alerts.answerNext("好");
        QVERIFY(press(*pane.view(), "导出诊断日志"));
        QTRY_COMPARE(m_alerts.lastMessage(), "导出失败");
    }

    // Reads a small document that mixes groups without text, character styles, line breaks and
    // escapes, then one that isn't rich text at all.
    void richText()
    {
        QTextDocument document;
        QVERIFY(
            RichText::read("{\\rtf1\\ansi{\\fonttbl{\\f0 Arial;}}{\\*\\generator x;}"
                           "{\\b Bold\\b0  plain}\\tab\\i t\\i0\\ul u\\ulnone\\line {\\fs40 big}"
                           "\\par \\'e9\\u20013?\\{\\}}",
                document));
        QCOMPARE(document.toPlainText(), "Bold plain\ttu\nbig\né中{}");
        // The format at a position is that of the character before it. In "Bold plain", a tab and
        // "tu", the t has index 11 and the u index 12, so they are asked for at 12 and 13.
        const auto formatAt = [&](int position) {
            QTextCursor cursor(&document);
            cursor.setPosition(position);
            return cursor.charFormat();
        };
        QCOMPARE(formatAt(2).fontWeight(), int(QFont::Bold));
        QCOMPARE(formatAt(8).fontWeight(), int(QFont::Normal));
        QVERIFY(formatAt(12).fontItalic());
        QVERIFY(formatAt(13).fontUnderline());
        QVERIFY(!RichText::read("no rich text", document));
        // The document still held the first text, so a failed read has to empty it.
        QVERIFY(document.isEmpty());
    }
};

// Makes the application object that the widgets need and runs the tests. The include after it is
// required because a class with Q_OBJECT is declared in a source file.
QTEST_MAIN(PreferencesPanesTest)
#include "PreferencesPanesTest.moc"
