/*
 * Drives the shared MainAppService the way other parts of the program do, then acts as the user on
 * the windows, alerts and notifications that result. Progress panels are found by title and
 * pressed or closed, and the tests compare what the service returns, logs and tells its handlers.
 * Notification clicks go through a recorder that all tests and data rows share, so a failure set
 * for one row stays until it is reset. The service too outlives each test, which is why the panels
 * are closed by identifier before a test ends.
 */
#include "Core/UI/MainAppService.h"

#include "Core/Actions/MenuActionExecutor.h"
#include "Core/Data/MenuContext.h"
#include "Core/Data/MenuItem.h"
#include "Core/Updates/UpdaterService.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/ScriptedDesktopServices.h"
#include "Tests/Support/TestContainer.h"
#include "Tests/Support/UserActs.h"

#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QTest>

using namespace UserActs;

namespace {

MainAppService& service() { return MainAppService::shared(); }

/// What a cancel handler was told.
struct Ending {
    // A list and not a single flag, so that a second call shows as an extra entry instead of
    // overwriting the first.
    QList<bool> isCancelled;

    std::function<void(bool)> handler()
    {
        // The handler keeps a pointer to this object, which therefore has to outlive the panel it
        // is set for.
        return [this](bool cancelled) { isCancelled.append(cancelled); };
    }
};

}

/// The service that shows windows for other threads, with the real windows.
class MainAppServiceTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void progressPanelsTellHowTheyEnd_data()
    {
        QTest::addColumn<bool>("isCancellable");
        QTest::addColumn<std::function<void(QDialog&)>>("act");
        QTest::addColumn<bool>("isCancelled");

        // The action comes last here so that a lambda can close the call, while the values are
        // streamed in the order of the columns.
        const auto row = [](const char* name, bool isCancellable, bool isCancelled,
                             const std::function<void(QDialog&)>& act) {
            QTest::newRow(name) << isCancellable << act << isCancelled;
        };
        row("button", true, true, [](QDialog& panel) { press(panel, "取消"); });
        row("Escape", true, true, [](QDialog& panel) { QTest::keyClick(&panel, Qt::Key_Escape); });
        row("title bar", true, true, [](QDialog& panel) { panel.close(); });
        // These keys go to the window itself, and Qt passes them to whichever widget has the
        // focus. A focused Cancel button would react to Space, so the panel has to stay open.
        row("keys for another window", true, false, [](QDialog& panel) {
            QTest::keyClick(panel.windowHandle(), Qt::Key_Return);
            QTest::keyClick(panel.windowHandle(), Qt::Key_Space);
        });
        // Without a Cancel button neither Escape nor closing may end the panel. It has to be still
        // visible after both.
        row("Escape without Cancel", false, false, [](QDialog& panel) {
            QTest::keyClick(&panel, Qt::Key_Escape);
            panel.close();
        });
    }
    void progressPanelsTellHowTheyEnd()
    {
        QFETCH(bool, isCancellable);
        QFETCH(std::function<void(QDialog&)>, act);
        QFETCH(bool, isCancelled);

        LogRecorder log;
        Ending ending;
        service().showRemoteProgress("id", "Panel [*]", "Message", true, isCancellable);
        service().setRemoteProgressCancelHandler("id", ending.handler());
        QCoreApplication::processEvents();
        // Qt reads a single [*] in a window title as the place of the modified mark and shows a
        // doubled one as plain text. The title "Panel [*]" is therefore found as "Panel [*][*]".
        auto* panel = openDialog("Panel [*][*]");
        QVERIFY(panel);
        act(*panel);
        QCOMPARE(panel->isVisible(), !isCancelled);
        QCOMPARE(service().isRemoteProgressCancelled("id"), isCancelled);
        QCOMPARE(log.contains("Remote progress cancelled by user: id"), isCancelled);

        service().closeRemoteProgress("id");
        // Closing after a cancellation must not report again: the "button" row ends with one true,
        // the "keys for another window" row with one false.
        QTRY_COMPARE(ending.isCancelled, QList<bool> { isCancelled });
        QVERIFY(!openDialog("Panel [*][*]"));
        // An identifier without a panel counts as cancelled, even in the rows where the user
        // cancelled nothing.
        QVERIFY(service().isRemoteProgressCancelled("id"));
        // A handler that comes too late is still called, with false, so that its owner does not
        // wait forever. After the "button" row the list reads true, false.
        service().setRemoteProgressCancelHandler("id", ending.handler());
        QTRY_COMPARE(ending.isCancelled, (QList<bool> { isCancelled, false }));
    }

    void progressPanelsShowValues()
    {
        service().showRemoteProgress("id", "Values", "First", true, false);
        auto* bar = openDialog("Values")->findChild<QProgressBar*>();
        // A maximum of 0 is how QProgressBar shows work of unknown length.
        QCOMPARE(bar->maximum(), 0);
        // Gives the filled share of the bar, so the checks do not depend on its maximum. The
        // second round of events takes in work queued during the first.
        const auto shown = [&](double value) {
            service().updateRemoteProgress("id", value);
            QCoreApplication::processEvents();
            QCoreApplication::processEvents();
            return double(bar->value()) / bar->maximum();
        };
        // Values are percentages: 42 fills 0.42 of the bar, 150 is held at the full bar, and a
        // value that is not a number leaves it full.
        QCOMPARE(shown(42), 0.42);
        QCOMPARE(shown(150), 1.0);
        QCOMPARE(shown(std::nan("")), 1.0);
        // It stays in its place when the text above it turns to the letters of a higher font.
        auto* label = openDialog("Values")->findChild<QLabel*>();
        // DejaVu Sans has no Chinese letters, so the new message makes Qt take them from another
        // font.
        label->setFont(QFont("DejaVu Sans"));
        QTest::qWait(50);
        const auto place = bar->geometry();
        service().updateRemoteProgressMessage("id", "照片");
        QTRY_COMPARE(label->text(), "照片");
        QTest::qWait(50);
        QCOMPARE(bar->geometry(), place);
        service().closeRemoteProgress("id");

        // Another thread waits until the panel has ended.
        service().showRemoteProgress("other", "Waiting", {}, true, true);
        // The closure below holds a copy, and the result given through it has to reach this one.
        const Answer<bool> answer;
        // The wait blocks its thread, so it runs on another queue and leaves this one free to show
        // the panel and take the press.
        GlobalQueue::post(
            [answer] { answer.give(service().waitForRemoteProgressCancel("other")); });
        whenOpen("Waiting", [](QDialog& panel) { press(panel, "取消"); });
        // A wait of zero only looks for the result. The event loop runs between the tries, which a
        // blocking wait here would prevent.
        QTRY_VERIFY(answer.wait(std::chrono::milliseconds(0)).value_or(false));
        service().closeRemoteProgress("other");
    }

    void questionsAndScriptsEndInAnyOrder()
    {
        const Substitute<AlertPresenter> realWindows { AlertPresenter::real() };
        QStringList ended;
        const auto start = [&](const QString& title, const QString& script, bool asks) {
            MenuItem item(title, ActionType::script);
            item.scriptContent = script;
            item.notifyType = NotifyType::none;
            item.requireConfirm = asks;
            // The call returns before the item has ended, so the title is captured by value and
            // the list, which lives as long as the test, by reference.
            MenuActionExecutor::shared().executeMenuItem(
                item, {}, [&ended, title](const Outcome<void>&) { ended << title; });
        };
        const auto question
            = [](const QString& title) { return openAlert("确定要执行「" + title + "」吗？"); };
        start("First", "true", true);
        start("Second", "true", true);
        // Two questions and a running script are now open together. If each question held a nested
        // event loop, First could not end before Second, which was opened later.
        start("Sleep", "sleep 60", false);
        press(*question("First"), "执行");
        QTRY_COMPARE(ended, QStringList { "First" });
        QTRY_VERIFY(openDialog("Sleep"));
        // The script would run for 60 seconds, longer than the retries below wait, so its end has
        // to come from the cancellation.
        press(*openDialog("Sleep"), "取消");
        QTRY_COMPARE(ended.last(), "Sleep");
        QVERIFY(!openDialog("Sleep"));
        // A refused question also has to report its end, or the caller would wait for a script
        // that never starts.
        press(*question("Second"), "取消");
        QTRY_COMPARE(ended.last(), "Second");
    }

    void notificationsReplyOnce_data()
    {
        QTest::addColumn<QString>("button");
        QTest::addColumn<bool>("fails");
        QTest::addColumn<QString>("reply");
        // A reply is the click flag, a space and the failure text. A click on the body names no
        // button and counts like the first button.
        QTest::newRow("body") << "" << false << "true ";
        QTest::newRow("first button") << "ACTION_BUTTON" << false << "true ";
        QTest::newRow("second button") << "OTHER_BUTTON" << false << "false ";
        QTest::newRow("failing server") << "" << true << "false No server";
    }
    void notificationsReplyOnce()
    {
        QFETCH(QString, button);
        QFETCH(bool, fails);
        QFETCH(QString, reply);

        // Set in each row, since the recorder still holds what the row before has left.
        m_notifications.failure
            = fails ? std::make_exception_ptr(AppError("Test", 1, "No server")) : nullptr;
        QStringList replies;
        service().showNotificationWithActions("Title", "Message", "Open", "Delete",
            [&](bool isClicked, const std::optional<QString>& failure) {
                replies.append(
                    QString(isClicked ? "true " : "false ") + failure.value_or(QString()));
            });
        const auto posted = m_notifications.posted().last();
        QCOMPARE(posted.buttons.size(), 2);
        m_notifications.click(posted.identifier, button);
        // The second click must add nothing. In the failing row the failure has already used up
        // the reply, so both clicks are without effect.
        m_notifications.click(posted.identifier, button);
        QCOMPARE(replies, QStringList { reply });
    }

    void notificationsHaveOptions()
    {
        // The last row of the test above leaves a failure in the shared recorder.
        m_notifications.failure = nullptr;
        service().showNotificationWithOptions("Title", "Message", "Subtitle", false);
        const auto silent = m_notifications.posted().last();
        QCOMPARE(silent.subtitle, "Subtitle");
        QVERIFY(!silent.playsSound);
        service().showNotification("Title", "Message");
        QVERIFY(m_notifications.posted().last().playsSound);
        // Without a title for the first button the second is dropped too, although "Delete" is
        // given. An empty handler is allowed.
        service().showNotificationWithActions("Title", "Message", {}, "Delete", {});
        QVERIFY(m_notifications.posted().last().buttons.isEmpty());
    }

    void updateReminderLeadsToTheUpdate()
    {
        // This build has no address for updates, and the user is told so.
        ScriptedAlerts alerts;
        // The second button of the reminder puts the update off, so no alert may follow.
        m_notifications.click(UpdaterService::reminderNotificationIdentifier, "OTHER_BUTTON");
        QVERIFY(alerts.asked().isEmpty());
        alerts.answerNext("好");
        m_notifications.click(UpdaterService::reminderNotificationIdentifier);
        QTRY_COMPARE(alerts.asked().size(), 1);
    }

private:
    // Members are built from top to bottom and destroyed in reverse, so the container outlasts the
    // recorder.
    TestContainer m_container;
    // Before the service, which observes the clicks from its start.
    RecordingNotifications m_notifications;
};

QTEST_MAIN(MainAppServiceTest)
#include "MainAppServiceTest.moc"
