/*
 * Checks what follows when an action ends: the notification, the sound, the dialog, the log entry
 * and the outcome given to the caller. Most tests hand a made-up result straight to
 * finishExecution, so no real action has to succeed or fail; the last two run whole items, with
 * the questions before them. An ActionRunner collects alerts, notifications, sounds and workspace
 * calls, and gives the answers that a test has put in beforehand, in their order. Dialogs after a
 * failure may come later than the outcome and are awaited.
 */
#include "Core/Actions/MenuActionError.h"
#include "Core/Actions/MenuActionExecutor.h"
#include "Core/Data/AppDatabase.h"
#include "Core/Data/MenuManager.h"
#include "Core/Data/MenuTemplateManager.h"
#include "Core/IPC/HelperInstaller.h"
#include "Core/Logging/PluginLogger.h"
#include "Core/PluginHost/PluginLoadError.h"
#include "Platform/Desktop/Windows/UserRequest.h"
#include "Tests/Support/ActionRunner.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/RecordingShell.h"

#include <QTest>

using namespace std::chrono_literals;

/// What the user sees, hears and finds in the log when an action has ended.
class ActionOutcomeTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    // The sound and the notification are independent of each other. A notifyType that isn't known
    // counts like "none" and is no error.
    void successIsToldAsTheItemWants_data()
    {
        QTest::addColumn<QString>("notifyType");
        QTest::addColumn<bool>("playsSound");
        QTest::addColumn<int>("notifications");
        QTest::newRow("quiet") << "none" << false << 0;
        QTest::newRow("sound alone") << "none" << true << 0;
        QTest::newRow("notification") << "notification" << false << 1;
        QTest::newRow("result dialog notifies too") << "result_dialog" << true << 1;
        QTest::newRow("unknown text") << "loud" << false << 0;
    }

    void successIsToldAsTheItemWants()
    {
        QFETCH(QString, notifyType);
        QFETCH(bool, playsSound);
        ActionRunner actions;
        MenuItem item("Item", ActionType::builtin);
        item.notifyType = notifyType;
        item.playSound = playsSound;
        bool isReported = false;
        // The empty second argument means success. The callback sets isReported from the outcome
        // itself, so a reported failure would be noticed as well.
        MenuActionExecutor::shared().finishExecution(
            item, {}, [&](const Outcome<void>& outcome) { isReported = bool(outcome); });
        QVERIFY(isReported);
        QTEST(int(actions.notifications.posted().size()), "notifications");
        QCOMPARE(int(actions.sounds.played.size()), playsSound ? 1 : 0);
    }

    // A notification stays in the list if the user has waited long for it: after one second it
    // doesn't, after 60 it does. The limit lies somewhere between the two.
    void onlyLateNewsStaysInTheList()
    {
        ActionRunner actions;
        for (const auto waited : { 1s, 60s }) {
            // Moves the user's last request into the past, so that the test needn't wait itself.
            UserRequest::note(UserRequest::Clock::now() - waited);
            MenuItem item("Item", ActionType::script);
            item.notifyType = NotifyType::notification;
            MenuActionExecutor::shared().finishExecution(item, {}, {});
        }
        const auto news = actions.notifications.posted();
        QVERIFY(!news.value(0).staysInList && news.value(1).staysInList);
    }

    // A cancellation that brings a text says how far the work came, and this is told even though
    // the item asks for no notification. Without a text it stays silent, as in the first row
    // below.
    void whatWasStoppedHalfwayIsTold()
    {
        ActionRunner actions;
        MenuActionExecutor::shared().finishExecution(MenuItem("Item", ActionType::copyTo),
            Outcome<void>::failure(MenuActionError(MenuActionError::Cancelled, "1 of 3")), {});
        QCOMPARE(actions.notifications.posted().value(0).body, "1 of 3");
    }

    // An empty alert means that no dialog may come. The answer is the button that closes the
    // expected one.
    void failuresFindTheirDialog_data()
    {
        QTest::addColumn<QString>("actionType");
        QTest::addColumn<std::exception_ptr>("error");
        QTest::addColumn<QString>("alert");
        QTest::addColumn<QString>("answer");
        QTest::addColumn<bool>("isSuccess");

        // The detail "Editor" is what the message for a missing application names.
        const auto action = [](MenuActionError::Reason reason) {
            return std::make_exception_ptr(MenuActionError(reason, "Editor"));
        };
        using InstallError = HelperInstaller::InstallError;
        // clang-format off
        QTest::newRow("cancelled") << "builtin" << std::make_exception_ptr(MenuActionError(MenuActionError::Cancelled)) << "" << "" << true;
        // Just an item that opens with an application has this dialog, with the choice to keep or
        // remove it. The next row has the same error in another type and gets the general one.
        QTest::newRow("application missing") << "open_with" << action(MenuActionError::ApplicationNotFound) << "未找到应用：Editor" << "保留" << false;
        QTest::newRow("the same elsewhere") << "builtin" << action(MenuActionError::ApplicationNotFound) << "「Item」执行失败" << "好" << false;
        // Is a failure for the caller and the log, but a second dialog on top of the installer's
        // would be one too many.
        QTest::newRow("shown by the installer") << "builtin" << std::make_exception_ptr(InstallError(InstallError::Failed, "No")) << "" << "" << false;
        // The three plugin rows differ in the error alone, and each kind has its own title.
        QTest::newRow("permission of a plugin") << "plugin" << std::make_exception_ptr(LuaError::permissionDenied("a.b", "shell")) << "插件权限不足" << "好" << false;
        QTest::newRow("plugin without memory") << "plugin" << std::make_exception_ptr(LuaError::memoryFull("x")) << "插件已停止" << "好" << false;
        QTest::newRow("plugin that doesn't load") << "plugin" << std::make_exception_ptr(PluginLoadError("a.b", PluginLoadError::ScriptFailed, "x")) << "无法加载插件「a.b」" << "好" << false;
        QTest::newRow("anything else") << "builtin" << std::make_exception_ptr(std::runtime_error("x")) << "「Item」执行失败" << "好" << false;
        // clang-format on
    }

    void failuresFindTheirDialog()
    {
        QFETCH(QString, actionType);
        QFETCH(std::exception_ptr, error);
        QFETCH(QString, alert);
        QFETCH(QString, answer);
        QFETCH(bool, isSuccess);
        ActionRunner actions;
        actions.alerts.answerAll(answer);
        MenuItem item("Item", actionType);
        // Failures must stay without the sound of success, which would go unnoticed if the item
        // didn't want one.
        item.playSound = true;
        std::optional<Outcome<void>> reported;
        MenuActionExecutor::shared().finishExecution(
            item, error, [&](const Outcome<void>& outcome) { reported = outcome; });
        // A cancellation is reported as success. The value is read right after the call, so the
        // callback has to come before finishExecution returns, without waiting for the dialog.
        QCOMPARE(bool(*reported), isSuccess);
        // Each failure leaves one line in the log, also where no dialog is shown.
        QCOMPARE(actions.actionLog().size(), isSuccess ? 0 : 1);
        QTRY_COMPARE(actions.alerts.asked().size(), alert.isEmpty() ? 0 : 1);
        QCOMPARE(actions.alerts.lastMessage(), alert);
        QVERIFY(actions.sounds.played.isEmpty() && actions.notifications.posted().isEmpty());
    }

    void aFailedPluginOffersItsLog()
    {
        ActionRunner actions;
        // Gives the plugin a log before it fails.
        PluginLogger::shared().info("com.example.log", "started");
        MenuItem item("Item", ActionType::plugin);
        item.pluginId = "com.example.log";
        actions.alerts.answerNext("查看日志");
        const auto error = std::make_exception_ptr(std::runtime_error("x"));
        MenuActionExecutor::shared().finishExecution(item, error, [](const Outcome<void>&) {});
        QTRY_COMPARE(actions.workspace.lastCall(),
            "reveal " + PluginLogger::shared().logFilePath("com.example.log"));
    }

    // The answers are in the order of the questions: first whether to run at all, then with whose
    // rights. Declining the first leaves out the second, as "declined" shows with its single
    // answer.
    void questionsComeFirst_data()
    {
        QTest::addColumn<bool>("requireConfirm");
        QTest::addColumn<QString>("privilege");
        QTest::addColumn<QStringList>("answers");
        QTest::addColumn<bool>("runs");
        QTest::newRow("confirmed") << true << "user" << QStringList { "执行" } << true;
        QTest::newRow("declined") << true << "ask" << QStringList { "取消" } << false;
        QTest::newRow("as the user") << true << "ask" << QStringList { "执行", "普通用户" } << true;
        QTest::newRow("privilege cancelled") << false << "ask" << QStringList { "取消" } << false;
    }

    void questionsComeFirst()
    {
        QFETCH(bool, requireConfirm);
        QFETCH(QString, privilege);
        QFETCH(QStringList, answers);
        ActionRunner actions;
        for (const auto& answer : answers)
            actions.alerts.answerNext(answer);
        MenuItem item("Folder", ActionType::openFolder);
        // The root folder exists everywhere, so nothing but the answers decides whether it is
        // opened.
        item.targetPath = "/";
        item.requireConfirm = requireConfirm;
        item.execPrivilege = privilege;
        // Declining is no failure, so the run succeeds in all rows, and the workspace calls tell
        // whether anything was opened.
        QVERIFY(actions.run(item));
        // As many questions as answers: none was left out and none came in addition.
        QCOMPARE(actions.alerts.asked().size(), answers.size());
        QTEST(!actions.workspace.takeCalls().isEmpty(), "runs");
    }

    void aMissingApplicationCanBeRemoved()
    {
        ActionRunner actions;
        RecordingShell shell;
        MenuTemplate original("Editor", ActionType::openWith, false, 0);
        original.openType = OpenType::appName;
        original.actionTarget = "No Such Editor";
        // Puts the template into the library, where the dialog looks for a way to get the item
        // back.
        AppDatabase::shared().write([&](SQLite::Database& database) { original.insert(database); });
        auto item = original.makeMenuItem();
        item.id = 1;
        // Only what the library has can be dragged back.
        for (const bool isInLibrary : { true, false }) {
            // With another target the item no longer matches the template, although its name is
            // the same. The dialog must then not promise that the library has it.
            if (!isInLibrary)
                item.actionTarget = "My Own Editor";
            actions.alerts.answerNext("从菜单中移除");
            QVERIFY(!actions.run(item, { actions.file("a") }));
            // Removing the item happens after the answer, and the shell is told which one went.
            // The list is cleared afterwards, so the second round is compared by itself.
            QTRY_COMPARE(shell.shown, QStringList("without Editor"));
            shell.shown.clear();
            QCOMPARE(actions.alerts.asked().last().detail.contains("模板库"), isInLibrary);
        }
    }
};

QTEST_MAIN(ActionOutcomeTest)
#include "ActionOutcomeTest.moc"
