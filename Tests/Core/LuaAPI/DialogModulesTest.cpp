/*
 * Checks what people see at the windows, and what Lua gets back, when plugin code opens forms,
 * messages, progress panels and file panels or posts notifications. Each test makes at least one
 * sandbox, runs Lua in it and then plays the user, finding windows by their title. A Lua call that
 * waits for its user needs the answer arranged beforehand with whenOpen, answerNext or chooseNext,
 * or must be begun with start. Callbacks run later than the script that registered them, so their
 * effects are polled for with the QTRY macros.
 */
#include "Platform/Base/Files/Files.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/ScriptedDesktopServices.h"
#include "Tests/Support/ScriptedPanels.h"
#include "Tests/Support/TestContainer.h"
#include "Tests/Support/UserActs.h"

#include <QComboBox>
#include <QDir>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QProgressBar>
#include <QPushButton>
#include <QSemaphore>
#include <QTemporaryDir>
#include <QTest>

using namespace UserActs;

namespace {

using Fill = std::function<void(QWidget& accessory)>;

/// Runs Lua code without waiting for it.
Answer<QString> start(PluginSandbox& sandbox, const QString& code)
{
    // The closure below takes a copy and the caller gets another, so the job can still deliver
    // after this function has returned. The callers rely on both copies standing for one result.
    const Answer<QString> answer;
    // The API is captured by reference, so the sandbox has to outlive the job.
    sandbox.api().queue()->post([&api = sandbox.api(), code, answer] {
        // An error in the script must not escape into the queue. It becomes the text of the
        // answer, so a caller that compares answers also sees why a script failed.
        const auto outcome = Outcome<Value>::of([&] { return api.engine().execute(code); });
        answer.give(outcome ? lineOfJson(outcome.value()) : outcome.errorText());
    });
    return answer;
}

/// A global function that ends as soon as the test releases the semaphore.
void addWait(PluginSandbox& sandbox, const QString& name, QSemaphore& end)
{
    // Registers the function on the queue on which the plugin's Lua code runs. The handler keeps a
    // reference to the semaphore, which therefore has to live as long as scripts may call the
    // function.
    sandbox.onQueue([&] {
        sandbox.api().registerHiddenFunctions(
            { { .name = name, .handler = [&end](LuaPluginAPI&, const LuaArguments&) -> LuaResult {
                   // The limit of 30 seconds keeps a failed test from hanging. The result is
                   // ignored, so a script goes on after the limit even if nobody has released the
                   // semaphore.
                   end.tryAcquire(1, 30000);
                   return LuaResult::nothing();
               } } });
    });
}

// Looks without waiting. An empty text means that there is no answer yet, which lets a test both
// poll for an answer and check that one is still outstanding.
QString answerSoFar(const Answer<QString>& answer)
{
    return answer.wait(std::chrono::milliseconds(0)).value_or(QString());
}
}

/// Plugins talk to their user: forms and progress panels are the real windows, and the test is the
/// person in front of them.
class DialogModulesTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    // The watcher's function fails for both files, but a message is expected only for the one
    // whose import somebody has confirmed in a form. For "text" nobody was asked, so its failure
    // stays quiet.
    void peopleReadWhyWhatTheyHaveAgreedToFails()
    {
        const QTemporaryDir folder;
        PluginSandbox sandbox;
        sandbox.run("app.watcher.watch('" + folder.path() + R"lua(', function(event)
            if event.path:find("photo") then
                app.dialog.form { title = "Import", fields = { { type = "text", id = "name" } } }
            end
            error("No room for " .. app.path.basename(event.path), 0)
        end))lua");
        ScriptedAlerts alerts;
        alerts.answerNext("好");
        // Has to be arranged before the file exists, since the watcher's function waits inside the
        // form until somebody presses the button.
        whenOpen("Import", [](QDialog& form) { press(form, "确定"); });
        Files::createFile(folder.filePath("text"), "");
        // Leaves time for the event of the first file. Were its failure shown, it would come first
        // in the list and the check of the detail below would find "No room for text".
        QTest::qWait(1000);
        Files::createFile(folder.filePath("photo"), "");
        QTRY_COMPARE(alerts.asked().size(), 1);
        QCOMPARE(alerts.asked().first().detail, "No room for photo");
    }

    // Each row lets fail() run after the user has been involved, directly or through a task, an
    // observer or an open panel. The functions ask and fail are defined by the test in front of
    // the row's code.
    void peopleReadWhyWhatTheyTakeForDoneFails_data()
    {
        QTest::addColumn<QString>("code");
        // The timer stops itself before anything else, so the inserted code runs once. With "ask()
        // fail()" the callback becomes "timer:stop() ask() fail()". The variable is global because
        // the callback needs the value that start returns.
        const QString once = "timer = app.timer.start(0.1, function() timer:stop() %1 end)";
        QTest::newRow("timer") << once.arg("ask() fail()");
        QTest::newRow("task") << once.arg("app.thread.create(function() ask() fail() end)");
        // The sleep suspends the task between the form and the failure, so what is known about the
        // user has to survive until the task is resumed.
        QTest::newRow("task that has waited")
            << once.arg("app.thread.create(function() ask() app.thread.sleep(1) fail() end)");
        // Here the timer's function asks and the task it creates fails, so the task has to inherit
        // that somebody is waiting.
        QTest::newRow("task for an answer") << once.arg("ask() app.thread.create(fail)");
        QTest::newRow("notification") << "app.notification.observe('Card', function() ask() fail() "
                                         "end) app.notification.post('Card')";
        // Nobody fills a form in this row: the open panel alone makes the failure worth a message.
        // The panel is kept in a global, since one that nothing refers to would close.
        QTest::newRow("timer behind a panel")
            << "panel = app.progress.create { title = 'Photos' } app.timer.start(0.1, fail)";
        QTest::newRow("panel") << once.arg("app.progress.create { title = 'Photos' } fail()");
    }

    void peopleReadWhyWhatTheyTakeForDoneFails()
    {
        QFETCH(const QString, code);
        ScriptedAlerts alerts;
        alerts.answerNext("好");
        whenOpen("Import", [](QDialog& form) { press(form, "确定"); });
        PluginSandbox sandbox;
        // Level 0 keeps Lua from putting the position in front of the message, so the detail is
        // exactly "No room".
        sandbox.run("function fail() error('No room', 0) end function ask() app.dialog.form"
                    " { title = 'Import', fields = { { type = 'text', id = 'name' } } } end "
            + code);
        QTRY_COMPARE(alerts.asked().size(), 1);
        QCOMPARE(alerts.asked().first().detail, "No room");
    }

    // Follows one plugin through a form whose fields load late and then through cancellable work.
    // The semaphore stops onLoad at two points, so the form can be examined between its steps.
    void pluginAsksWorksAndTells()
    {
        RecordingNotifications notifications;
        PluginSandbox sandbox;
        QSemaphore user;
        addWait(sandbox, "waitForUser", user);
        // With onSubmit given, the call returns while the form is open, so the test can go on and
        // act as its user.
        sandbox.run(R"lua(
            submitted, cancels = {}, 0
            app.dialog.form {
                title = "Convert",
                fields = {
                    { type = "select", id = "format", label = "Format", loading = true },
                    { type = "text", id = "name", label = "Name", default = "a" },
                    { type = "select", id = "none", label = "None", loading = true },
                },
                onLoad = function(form)
                    form:updateField("none", { options = {}, enabled = false })
                    waitForUser()
                    form:setFieldOptions("format", { "png", "jpg" }, "jpg")
                    waitForUser()
                end,
                onSubmit = function(values) submitted[#submitted + 1] = values end,
                onCancel = function() cancels = cancels + 1 end,
            }
        )lua");
        auto* form = openDialog("Convert");
        QVERIFY(form);
        // The last box belongs to "none". Once it is disabled, onLoad has made its first update
        // and is about to wait or already waiting.
        QTRY_VERIFY(!form->findChildren<QComboBox*>().last()->isEnabled());
        // The format is still loading, so the button can't be pressed yet. The disabled field
        // doesn't hold the form up.
        QVERIFY(!press(*form, "确定"));
        // Lets onLoad set the options of "format" and then wait a second time.
        user.release();
        // While onLoad still runs.
        QTRY_VERIFY(press(*form, "确定"));
        QVERIFY(!openDialog("Convert"));
        // Lets onLoad end, which makes way for onSubmit and for the query below. The field without
        // options is submitted as an empty text.
        user.release();
        QTRY_COMPARE(sandbox.result("return { submitted, cancels }"),
            R"([[{"format":"jpg","name":"a","none":""}],0])");

        // Prepared first, because the script below doesn't return before somebody has cancelled
        // the panel.
        whenOpen("Work", [](QDialog& panel) { press(panel, "取消"); });
        // The loop keeps Lua busy, so isCancelled turns true before onCancel has had a chance to
        // run. That is why cancels is still 0 in the result. Updating and closing the cancelled
        // panel add no values, which leaves [0,true].
        QCOMPARE(sandbox.result(R"lua(
            local panel = app.progress.create {
                title = "Work",
                cancellable = true,
                onCancel = function()
                    cancels = cancels + 1
                    app.notification.show("Stopped", "<b> & co")
                end,
            }
            panel:update(42, "Working")
            while not panel:isCancelled() do end
            return { cancels, panel:isCancelled(), panel:update(50), panel:close() }
        )lua"),
            "[0,true]");
        // The callback has its turn once the script has returned, and it runs once.
        QCOMPARE(sandbox.result("return cancels"), "1");
        // The characters that mean something in markup arrive unchanged.
        QCOMPARE(notifications.posted().last().body, "<b> & co");
    }

    void numbersAreShownAsTexts()
    {
        RecordingNotifications notifications;
        PluginSandbox sandbox;
        QCOMPARE(sandbox.result("return app.notification.show('Files', 12)"), "true");
        QCOMPARE(notifications.posted().last().body, "12");
        // In binary the sum is slightly more than 0.3. The text has to be the rounded one that Lua
        // writes, not 0.30000000000000004.
        QCOMPARE(sandbox.result("return app.notification.show('Sum', 0.1 + 0.2)"), "true");
        QCOMPARE(notifications.posted().last().body, "0.3");
        // C libraries may write this value with a minus sign. The expected text has none.
        QCOMPARE(sandbox.result("return app.notification.show('Average', 0 / 0)"), "true");
        QCOMPARE(notifications.posted().last().body, "nan");
        whenOpen("2026", [](QDialog& form) { press(form, "确定"); });
        // Title, options and default may be numbers. The default 2025 has to match the option
        // 2025, and the chosen option comes back as a text.
        QCOMPARE(sandbox.result(R"lua(
            return app.dialog.form { title = 2026, fields = {
                { type = "select", id = "year", label = "Year", options = { "All", 2025, 2026 }, default = 2025 },
            } }
        )lua"),
            R"({"year":"2025"})");
    }

    // Panels have to close when the work they belong to fails or is cancelled. The cases differ in
    // who made the panel and who was still working when that happened.
    void aFailedCallbackLeavesNoPanel()
    {
        PluginSandbox sandbox;
        // A script that fails at its top level passes the error to its caller, so nothing has to
        // answer a message here.
        QVERIFY(!Outcome<void>::of(
            [&] { sandbox.run("app.progress.create { title = 'Broken' } error('x')"); }));
        QTRY_VERIFY(!openDialog("Broken"));

        // The task holds its panel open until the global isOver is set, so the test can see the
        // panel before the failure.
        sandbox.run(R"lua(
            app.thread.create(function()
                app.progress.create { title = "Waiting" }
                while not isOver do app.thread.sleep(1) end
                error("x")
            end)
        )lua");
        QTRY_VERIFY(openDialog("Waiting"));
        ScriptedAlerts alerts;
        alerts.answerNext("好");
        sandbox.run("isOver = true");
        QTRY_VERIFY(!openDialog("Waiting"));
        // It would look as if the work were done.
        QTRY_COMPARE(alerts.asked().size(), 1);

        alerts.answerNext("好");
        // This task fails right after creating its panel. The message must still come, even if the
        // panel has hardly been visible.
        PluginSandbox other;
        other.run("app.thread.create(function()"
                  " app.progress.create { title = 'Short' } error('Disk full', 0) end)");
        QTRY_COMPARE(alerts.asked().last().detail, "Disk full");
        QVERIFY(!openDialog("Short"));

        alerts.answerNext("好");
        // The script makes the panel and ends normally. Its task is then the remaining work, so
        // the failure of the task closes the panel.
        PluginSandbox third;
        third.run("local panel = app.progress.create { title = 'Left to a task' }"
                  " app.thread.create(function() panel:update(5) error('No server', 0) end)");
        QTRY_COMPARE(alerts.asked().last().detail, "No server");
        QTRY_VERIFY(!openDialog("Left to a task"));

        alerts.answerNext("好");
        // With two tasks, the failure of one is told at once, but the panel stays until the other
        // has ended too. The variable isOver is unset here although the first sandbox has set its
        // own, since globals aren't shared between sandboxes.
        PluginSandbox fourth;
        fourth.run(
            "local panel = app.progress.create { title = 'Left to two' }"
            " app.thread.create(function() panel:update(5) error('Refused', 0) end)"
            " app.thread.create(function() while not isOver do app.thread.sleep(1) end end)");
        QTRY_COMPARE(alerts.asked().last().detail, "Refused");
        QVERIFY(openDialog("Left to two"));
        fourth.run("isOver = true");
        QTRY_VERIFY(!openDialog("Left to two"));

        // Cancelling a task closes its panel without a message. The count at the end stays at 4:
        // "Waiting", "Short", "Left to a task" and "Left to two".
        sandbox.run("task = app.thread.create(function() app.progress.create { title = 'Unwanted' }"
                    " app.thread.sleep(60000) end)");
        QTRY_VERIFY(openDialog("Unwanted"));
        sandbox.run("app.thread.cancel(task)");
        QTRY_VERIFY(!openDialog("Unwanted"));
        QCOMPARE(alerts.asked().size(), 4);
    }

    void aFormThatNobodyFillsCanBeSubmitted()
    {
        PluginSandbox sandbox;
        whenOpen("Branch", [](QDialog& form) { press(form, "确定"); });
        // The field is marked as loading, but there is no onLoad that could ever fill it. The form
        // must not wait then, and it returns the option it already has.
        QCOMPARE(sandbox.result(R"lua(
            return app.dialog.form { title = "Branch", fields = {
                { type = "select", id = "branch", label = "Branch", options = { "main" }, loading = true },
            } }
        )lua"),
            R"({"branch":"main"})");
    }

    // A panel stays open as long as Lua code can still reach it. One is held by a global and one
    // by the function of a timer due in 60 seconds. The third was only in a local variable, which
    // is gone when the script ends.
    void aForgottenPanelCloses()
    {
        PluginSandbox sandbox;
        sandbox.run("kept = app.progress.create { title = 'Kept' }"
                    " local later = app.progress.create { title = 'Left to a timer' }"
                    " app.timer.after(60, function() later:close() end)"
                    " local panel = app.progress.create { title = 'Forgotten' } panel:update(5)");
        // It is open right after the script and closes later by itself, without a call to close.
        QVERIFY(openDialog("Forgotten"));
        QTRY_VERIFY(!openDialog("Forgotten"));
        QVERIFY(openDialog("Kept"));
        QVERIFY(openDialog("Left to a timer"));
    }

    // The loading can fail within onLoad itself or in a task or timer that onLoad has begun and
    // that outlives it. The row's code becomes the body of onLoad.
    void peopleReadWhyAFormIsNotFilled_data()
    {
        QTest::addColumn<QString>("load");
        QTest::newRow("at once") << "fail()";
        QTest::newRow("task") << "app.thread.create(fail)";
        QTest::newRow("timer") << "app.timer.after(1, fail)";
    }

    void peopleReadWhyAFormIsNotFilled()
    {
        QFETCH(const QString, load);
        ScriptedAlerts alerts;
        alerts.answerNext("好");
        PluginSandbox sandbox;
        sandbox.run("function fail() error('No repository', 0) end"
                    " app.dialog.form { title = 'Branch',"
                    " fields = { { type = 'select', id = 'branch', label = 'Branch',"
                    " loading = true } }, onLoad = function() "
            + load
            + " end,"
              " onSubmit = function(values) submitted = values end }");
        QTRY_VERIFY(!alerts.asked().isEmpty());
        QCOMPARE(alerts.asked().last().detail, "No repository");
        // What they have entered meanwhile isn't lost.
        QVERIFY(press(*openDialog("Branch"), "确定"));
        // The failure ends the loading, so the form can be submitted although its field has no
        // options. The value is then an empty text.
        QTRY_COMPARE(sandbox.result("return submitted"), R"({"branch":""})");

        // Whoever has given it up isn't disturbed.
        QSemaphore answer;
        addWait(sandbox, "waitForServer", answer);
        sandbox.run("app.dialog.form { title = 'Slow',"
                    " fields = { { type = 'text', id = 'name', label = 'Name' } },"
                    " onLoad = function() waitForServer() error('No answer', 0) end }");
        QTRY_VERIFY(openDialog("Slow"));
        // The form is cancelled while its onLoad still waits, so the failure that follows has
        // nobody left to read it.
        QVERIFY(press(*openDialog("Slow"), "取消"));
        answer.release();
        // The empty job comes after onLoad in the queue. When it is done, onLoad has failed, and a
        // second message would have been counted.
        sandbox.onQueue([] {});
        QCOMPARE(alerts.asked().size(), 1);
    }

    // A failure doesn't count as the end of loading while a task begun by onLoad may still fill
    // the field. The task waits for hasFailed, so it delivers only after something has gone wrong.
    void aFormWaitsForWhatMayStillCome()
    {
        const ScriptedAlerts alerts;
        PluginSandbox sandbox;
        // Two failures are involved: "Not yet" comes from a timer of onLoad, "Other work" from a
        // timer outside the form. Neither may produce a message, because the options arrive in the
        // end.
        sandbox.run(R"lua(
            app.dialog.form { title = "Branch",
                fields = { { type = "select", id = "branch", label = "Branch", loading = true } },
                onLoad = function(form)
                    app.thread.create(function()
                        while not hasFailed do app.thread.sleep(1) end
                        form:setFieldOptions("branch", { "main" })
                    end)
                    app.timer.start(0.1, function() error("Not yet", 0) end)
                end,
                onSubmit = function(values) submitted = values end }
            app.timer.after(0.1, function() hasFailed = true error("Other work", 0) end)
        )lua");
        QTRY_VERIFY(openDialog("Branch"));
        QTRY_COMPARE(openDialog("Branch")->findChild<QComboBox*>()->currentText(), "main");
        QVERIFY(press(*openDialog("Branch"), "确定"));
        QTRY_COMPARE(sandbox.result("return submitted"), R"({"branch":"main"})");
        QCOMPARE(alerts.asked().size(), 0);
    }

    void aSubmittedFormTellsThatItWaits()
    {
        PluginSandbox sandbox;
        sandbox.run("app.dialog.form { title = 'Marks', onSubmit = function() end,"
                    " fields = { { type = 'text', id = 'name', label = 'Name' } } }");
        QTRY_VERIFY(openDialog("Marks"));
        QSemaphore otherWork;
        // Occupies the plugin's queue until the semaphore is released, so onSubmit can't start.
        sandbox.api().queue()->post([&] { otherWork.acquire(); });
        // The job waits without a limit. The guard releases it even if a check below leaves the
        // function early, before the sandbox is destroyed. After a normal run this second release
        // only raises the count.
        const auto end = qScopeGuard([&] { otherWork.release(); });
        QVERIFY(press(*openDialog("Marks"), "确定"));
        // A panel with the plugin's name.
        QTRY_VERIFY(openDialog("Sandbox"));
        otherWork.release();
        QTRY_VERIFY(!openDialog("Sandbox"));
    }

    // An error in onSubmit has to bring the form back with what was entered. Names shorter than
    // three letters fail, so "a" and "ab" return and "abc" is accepted.
    void aFormComesBackWhenItsInputWasNotStored()
    {
        ScriptedAlerts alerts;
        PluginSandbox sandbox;
        sandbox.run(R"lua(
            events = ""
            local function note(event) events = events .. event end
            app.dialog.form { title = "Marks",
                fields = { { type = "text", id = "name", label = "Name" } },
                onLoad = function(form) note("load") form:setFieldValue("name", "a") end,
                onSubmit = function(values)
                    note(" " .. values.name)
                    if #values.name < 3 then error("Disk full", 0) end
                end }
        )lua");
        // Looks the field up anew at each call, since the form is closed and shown again in
        // between. It needs an open form.
        const auto name = [] { return openDialog("Marks")->findChild<QLineEdit*>(); };
        QTRY_COMPARE(name()->text(), "a");
        // Also before anything is entered, since that may be what is missing.
        for (const QString letter : { "", "b" }) {
            const auto expected = name()->text() + letter;
            // A message that is still open also stands for the next failure.
            alerts.answerNext("好");
            // Puts the cursor behind the text without selecting it, so typing appends instead of
            // replacing.
            name()->end(false);
            QTest::keyClicks(name(), letter);
            QVERIFY(press(*openDialog("Marks"), "确定"));
            QTRY_VERIFY(openDialog("Marks"));
            QCOMPARE(name()->text(), expected);
        }
        QTRY_VERIFY(!alerts.asked().isEmpty());
        QCOMPARE(alerts.asked().last().detail, "Disk full");
        name()->end(false);
        QTest::keyClicks(name(), "c");
        QVERIFY(press(*openDialog("Marks"), "确定"));
        // "load" appears once: a form that comes back keeps its input and doesn't run onLoad
        // again, which would reset the name to "a".
        QTRY_COMPARE(sandbox.run("return events").text().value(), "load a ab abc");
        QVERIFY(!openDialog("Marks"));
    }

    // A form and a task keep the selection that was current when they were created, even if their
    // functions run after it has changed. New scripts see the new selection.
    void formsAndTasksAreForTheFilesOfTheirEntry()
    {
        PluginSandbox sandbox;
        const auto choose = [&](const QString& file) {
            sandbox.api().queue()->sync([&] { sandbox.api().setContext({ file }, "/"); });
        };
        choose("first");
        // The task waits for the form's onSubmit, so both read the selection after it has been
        // changed to "second".
        sandbox.run(R"lua(
            app.dialog.form { title = "Tag", fields = { { type = "text", id = "tag", label = "Tag" } },
                onSubmit = function() tagged = app.context.selectedFiles() end }
            app.thread.create(function()
                while not tagged do app.thread.sleep(1) end
                counted = app.context.selectedFiles()
            end)
        )lua");
        choose("second");
        QVERIFY(press(*openDialog("Tag"), "确定"));
        QTRY_COMPARE(sandbox.result("return { tagged, counted }"), R"([["first"],["first"]])");
        QCOMPARE(sandbox.result("return app.context.selectedFiles()"), R"(["second"])");
    }

    // Each row gives a way to end a form, the callbacks expected from it and the value that a
    // waiting call returns, which is null unless the form was submitted.
    void formsEndAsTheirUserOrTheHostWants_data()
    {
        QTest::addColumn<std::function<void(PluginSandbox&, QDialog&)>>("act");
        QTest::addColumn<QString>("events");
        QTest::addColumn<QString>("values");

        const auto row = [](const char* name, const char* events, const char* values,
                             const std::function<void(PluginSandbox&, QDialog&)>& act) {
            QTest::newRow(name) << act << QString(events) << QString(values);
        };
        row("OK", "load submit", R"({"name":"a"})",
            [](PluginSandbox&, QDialog& form) { press(form, "确定"); });
        row("Cancel", "load cancel", "null",
            [](PluginSandbox&, QDialog& form) { press(form, "取消"); });
        row("Escape", "load cancel", "null",
            [](PluginSandbox&, QDialog& form) { QTest::keyClick(&form, Qt::Key_Escape); });
        row("title bar", "load cancel", "null",
            [](PluginSandbox&, QDialog& form) { form.close(); });
        // The host closes a form that nobody has touched, and the plugin hears of it as a
        // cancellation.
        row("failed menu action", "load cancel", "null",
            [](PluginSandbox& sandbox, QDialog&) { sandbox.api().closeAllProgresses(); });
        // Once somebody has typed, the same call must leave the form open. Its user can still
        // submit "ab".
        row("failed menu action while somebody types", "load submit", R"({"name":"ab"})",
            [](PluginSandbox& sandbox, QDialog& form) {
                auto* name = form.findChild<QLineEdit*>();
                name->end(false);
                QTest::keyClicks(name, "b");
                sandbox.api().closeAllProgresses();
                // Gives a wrongly closed form time to disappear before the button is pressed.
                QTest::qWait(50);
                press(form, "确定");
            });
    }
    // Performs the row's act twice: on a form with callbacks, then on one whose call waits for the
    // values.
    void formsEndAsTheirUserOrTheHostWants()
    {
        QFETCH(std::function<void(PluginSandbox&, QDialog&)>, act);
        QFETCH(QString, events);
        QFETCH(QString, values);

        PluginSandbox sandbox;
        // The table has weak keys, so it notes each callback without keeping it alive. The onLoad
        // callback appends an empty text, which leaves "load" as the start of the events.
        sandbox.run(R"lua(
            events = "load"
            released = setmetatable({}, { __mode = "k" })
            fields = { { type = "text", id = "name", label = "Name", default = "a" } }
            local function note(event)
                local function callback() events = events .. event end
                released[callback] = true
                return callback
            end
            app.dialog.form { title = "Ends", fields = fields, onLoad = note(""),
                onSubmit = note(" submit"), onCancel = note(" cancel") }
        )lua");
        act(sandbox, *openDialog("Ends"));
        QTRY_COMPARE(sandbox.run("return events").text().value(), events);
        // After a full collection the table is empty only if nothing holds the callbacks any more,
        // so a form that has ended must let go of all three.
        QTRY_COMPARE(sandbox.result("collectgarbage() return next(released) == nil"), "true");

        // Without callbacks the call blocks until the form ends, so the act has to be arranged
        // before the script runs.
        whenOpen("Waits", [&](QDialog& form) { act(sandbox, form); });
        QCOMPARE(
            sandbox.result("return app.dialog.form { title = 'Waits', fields = fields }"), values);
    }

    // Two plugins wait in their alerts at the same time while a third updates its panel, and the
    // alerts are answered one after the other.
    void pluginsDontWaitForEachOther()
    {
        PluginSandbox first;
        PluginSandbox second;
        PluginSandbox third;
        // The alert keeps its script waiting until it is answered. With start the test stays free
        // to open more windows and to press the button itself.
        const auto firstAnswer = start(first, "return app.dialog.alert{title='One?', message=''}");
        QTRY_VERIFY(openAlert("One?"));
        const auto secondAnswer
            = start(second, "return app.dialog.alert{title='Two?', message='', buttons={'a','b'}}");
        QTRY_VERIFY(openAlert("Two?"));

        third.run("panel = app.progress.create{title='Third'} panel:update(50)");
        const auto* bar = openDialog("Third")->findChild<QProgressBar*>();
        // Compares 50 percent without knowing the scale of the bar: with a maximum of 100 the
        // value has to be 50.
        QTRY_COMPARE(bar->value() * 2, bar->maximum());

        press(*openAlert("One?"), "确定");
        QTRY_COMPARE(answerSoFar(firstAnswer), "1");
        QCOMPARE(answerSoFar(secondAnswer), "");
        press(*openAlert("Two?"), "b");
        QTRY_COMPARE(answerSoFar(secondAnswer), "2");

        // Without its plugin only the user can close the panel.
        auto* panel = openDialog("Third");
        // While its plugin is loaded, a panel that can't be cancelled refuses to close.
        panel->close();
        QVERIFY(panel->isVisible());
        third.unload();
        QTRY_COMPARE(panel->findChild<QLabel*>()->text(), "插件已停止。");
        QTRY_VERIFY(panel->close() && !panel->isVisible());
        second.run("app.progress.create{title='Second', cancellable=true}");
        second.unload();
        // After the unloading, the panel offers a button that merely closes it.
        QTRY_VERIFY(press(*openDialog("Second"), "好"));
        QVERIFY(!openDialog("Second"));
    }

    void questionsTakeAndGive_data()
    {
        QTest::addColumn<QString>("code");
        QTest::addColumn<QString>("button");
        QTest::addColumn<Fill>("fill");
        QTest::addColumn<QString>("result");

        // An empty button means that the call has to fail before any window appears. The fill, if
        // given, operates the list or box before the button is pressed.
        const auto row = [](const char* name, const char* code, const char* button,
                             const char* result, const Fill& fill = {}) {
            QTest::newRow(name) << QString(code) << QString(button) << fill << QString(result);
        };
        const Fill second = [](QWidget& box) { dynamic_cast<QComboBox&>(box).setCurrentIndex(1); };
        const Fill space = [](QWidget& list) { QTest::keyClick(&list, Qt::Key_Space); };
        const Fill upAndSpace = [](QWidget& list) {
            QTest::keyClick(&list, Qt::Key_Up);
            QTest::keyClick(&list, Qt::Key_Space);
        };

        // Ticks the item only if its whole name fits into the width of the list. Otherwise nothing
        // is chosen and the row fails, since defaultIndex -1 leaves the item unticked.
        const Fill spaceOnceReadable = [space](QWidget& list) {
            const auto name = dynamic_cast<QListWidget&>(list).item(0)->text();
            if (list.fontMetrics().horizontalAdvance(name) < list.width())
                space(list);
        };

        row("third button", "alert{title='t', message='m', buttons={'a', 'b', 'c'}}", "c", "3");
        row("no button given", "alert{title='t', message='m', buttons={}}", "确定", "1");
        // The nil leaves a gap between the first and the third button, and such a table isn't
        // accepted as a list.
        row("button left out", "alert{title='t', message='m', buttons={'a', nil, 'c'}}", "",
            R"("The buttons must be a list of texts")");
        row("no message", "alert{title='t'}", "",
            R"("Invalid config: expected {title, message, buttons?, style?}")");
        row("text instead of a table", "alert('t')", "",
            R"("Invalid config: expected {title, message, buttons?, style?}")");

        row("one text", "choose({'a', 'b'})", "好", R"("a")");
        // The value true is dropped, leaving 'a' and 'b'. Index 1 in the box is therefore 'b'.
        row("only usable items count", "choose({'a', true, 'b'})", "好", R"("b")", second);
        row("item as it was given", "choose({'a', {text='b', id=7}}, {defaultIndex=1})", "好",
            R"({"id":7,"text":"b"})");
        // The index counts from 0, so 2 is just past the two items and the first is taken instead.
        row("default beyond the list", "choose({'a', 'b'}, {defaultIndex=2})", "好", R"("a")");
        // Index 1 has 'b' ticked and current. Up moves to 'a' and Space ticks it too. The result
        // follows the order of the list and not that of the ticking.
        row("several", "choose({{text='a', id=1}, 'b'}, {multiSelect=true, defaultIndex=1})", "好",
            R"([{"id":1,"text":"a"},"b"])", upAndSpace);
        // The only item is ticked at first. Space unticks it, and an empty choice gives null
        // instead of an empty list.
        row("nothing ticked", "choose({'a'}, {multiSelect=true})", "好", "null", space);
        row("long names",
            "choose({'2026-11-03 Stadtwerke Power Office Invoice 4711.pdf'}, {multiSelect=true,"
            " defaultIndex=-1})",
            "好", R"(["2026-11-03 Stadtwerke Power Office Invoice 4711.pdf"])", spaceOnceReadable);
        row("cancelled choice", "choose({'a'})", "取消", "null");
        row("no items", "choose({})", "", R"("Missing items argument")");
        row("no usable item", "choose({true, {}})", "", R"("No valid items provided")");
    }
    void questionsTakeAndGive()
    {
        QFETCH(QString, code);
        QFETCH(QString, button);
        QFETCH(Fill, fill);
        QFETCH(QString, result);

        ScriptedAlerts alerts;
        if (!button.isEmpty())
            alerts.answerNext(button, fill);
        PluginSandbox sandbox;
        // The functions return a value or, on failure, a second result with a message. The script
        // reduces both to one answer that can be compared.
        const auto answer = sandbox.result("local value, failure = app.dialog." + code
            + " if failure then return failure.message end return value");
        QCOMPARE(answer, result);
        // A window must have been asked for exactly when the row names a button.
        QCOMPARE(alerts.asked().isEmpty(), button.isEmpty());
    }

    void filePanelsGivePaths_data()
    {
        QTest::addColumn<QString>("code");
        QTest::addColumn<QStringList>("chosen");
        QTest::addColumn<QString>("result");
        QTest::newRow("one file") << "openFile()" << QStringList { "a" } << R"("a")";
        // An argument that isn't a table is tolerated here. The empty choice stands for a
        // cancelled panel.
        QTest::newRow("cancelled") << "openFile('no table')" << QStringList() << "null";
        // The option decides the form of the result: a single path still comes as a list.
        QTest::newRow("list, also of one")
            << "openFile{allowsMultiple=true}" << QStringList { "a" } << R"(["a"])";
        QTest::newRow("folders") << "chooseFolder{allowsMultiple=true}" << QStringList { "a", "b" }
                                 << R"(["a","b"])";
        QTest::newRow("new file") << "saveFile{nameFieldValue='a.txt'}" << QStringList { "a.txt" }
                                  << R"("a.txt")";
    }
    void filePanelsGivePaths()
    {
        QFETCH(QString, code);
        QFETCH(QStringList, chosen);
        QFETCH(QString, result);

        ScriptedFilePanels panels;
        panels.chooseNext(chosen);
        PluginSandbox sandbox;
        QCOMPARE(sandbox.result("return app.dialog." + code), result);
        QCOMPARE(panels.asked().size(), 1);
    }

    void filePanelsTakeWhatPeopleWrite()
    {
        ScriptedFilePanels panels;
        // One empty choice for each of the two panels below. What matters is how they were asked
        // for, not what they return.
        panels.chooseNext({});
        panels.chooseNext({});
        PluginSandbox sandbox;
        // The types may be written as '.b', '*.c' or 'd' and arrive as bare endings. The pattern
        // '*.*' allows any file, so it arrives as an empty list, which sets no limit.
        sandbox.run("app.dialog.openFile { directory = '~/a', allowedTypes = { '.b', '*.c', 'd' } }"
                    "app.dialog.openFile { allowedTypes = { '*.*' } }");
        const auto panel = panels.asked().value(0);
        QCOMPARE(panel.directory, QDir::homePath() + "/a");
        QCOMPARE(panel.allowedTypes, QStringList({ "b", "c", "d" }));
        QCOMPARE(panels.asked().value(1).allowedTypes, QStringList());
    }

    void notificationsReachObservers()
    {
        PluginSandbox sandbox;
        // The observer stores all its arguments, which shows that a post without data passes the
        // name alone. A plain list such as { 1, 2 } is refused as data and never reaches the
        // observer.
        sandbox.run(R"lua(
            heard = {}
            id = app.notification.observe("org.example.test", function(...)
                heard[#heard + 1] = { ... }
            end)
            app.notification.post("org.example.test", { a = 1 })
            app.notification.post("org.example.test")
            refused = not app.notification.post("org.example.test", { 1, 2 })
        )lua");
        QTRY_COMPARE(sandbox.result("return refused and heard"),
            R"([["org.example.test",{"a":1}],["org.example.test"]])");

        // One observer exists already, so 49 more reach the limit of 50 and the next is refused.
        // Removing the first makes room again, so the last two calls fail because of their
        // function and not because of the limit.
        const auto code = R"lua(
            for i = 1, 49 do last = app.notification.observe("x", print) end
            local _, full = app.notification.observe("x", print)
            app.notification.unobserve(id)
            local _, gone = app.notification.unobserve(id)
            local _, none = app.notification.observe("x")
            local _, wrong = app.notification.observe("x", 1)
            return { full.message, gone.message == "Observer not found: " .. id, none.message,
                wrong.message, app.notification.unobserveAll() }
        )lua";
        QCOMPARE(sandbox.result(code),
            R"json(["Too many notification observers (max 50)",true,)json"
            R"json("Missing callback function","Invalid callback function",true])json");

        // A sandbox without permissions can still show notifications, but posting is refused with
        // the name of the permission it lacks.
        PluginSandbox other(QStringList {});
        QCOMPARE(other.result("return type(app.notification.show)"), "\"function\"");
        QCOMPARE(
            other.result("return app.notification.post('x')"), "[PERMISSION_DENIED]notification");
    }

private:
    // Makes messages real windows, as openAlert needs them, unless a test puts ScriptedAlerts in
    // their place. It is created before the container and destroyed after it, following the order
    // of the members.
    const Substitute<AlertPresenter> m_realWindows { AlertPresenter::real() };
    TestContainer m_container;
};

// Supplies main with the application object that widgets need and runs the slots, each once for
// every row of its _data method. The moc file has to be included because the class with Q_OBJECT
// is defined in a source file.
QTEST_MAIN(DialogModulesTest)
#include "DialogModulesTest.moc"
