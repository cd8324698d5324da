/*
 * Drives Lua plugins that open web pages and checks what becomes of the pages, their scripts and
 * their storage. init() loads a fresh PluginSandbox with one page open for each test, and Lua
 * snippets then go in through run() and result(). Local HttpServers show what the pages send. The
 * web engine runs in processes of its own, which some tests find by name with ps and freeze, wake
 * or kill; the effects arrive later, so many checks repeat until they hold.
 */
#include "Core/UI/WebPages.h"
#include "Core/Data/AppPaths.h"
#include "Core/IPC/RestartOffer.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/Files.h"
#include "Tests/Support/GnomeSession.h"
#include "Tests/Support/HttpServer.h"
#include "Tests/Support/LuaCases.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/PermissionAnswers.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/TestContainer.h"

#include <atomic>
#include <csignal>
#include <QElapsedTimer>
#include <QFile>
#include <QImage>
#include <QProcess>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <sys/resource.h>
#include <thread>
#include <unistd.h>

namespace {

/// The processes with this name, each with its user, without those of a program in daily use.
QStringList processes(const QString& name)
{
    QProcess list;
    list.start("ps", { "-eo", "pid=,user=,sid=,args=" });
    list.waitForFinished(patience);
    // ps can't select the session that began outside of a container: its number is 0 there.
    const auto session = QString(" %1 ").arg(getsid(0));
    // The spaces around the session number keep 12 from matching 123. Both filters look at the
    // whole line, so name may be any part of the command.
    return QString::fromLocal8Bit(list.readAllStandardOutput())
        .split('\n')
        .filter(session)
        .filter(name);
}

void signalWebPanels(int signal)
{
    // ps pads the number on the left, so the line is trimmed before its first field is read as the
    // process id.
    for (const auto& process : processes(Bundle::main().helperPrograms() + "/web-panels"))
        kill(pid_t(process.trimmed().section(' ', 0, 0).toInt()), signal);
}

/// All windows close with it.
void killWebPanels() { signalWebPanels(SIGKILL); }

}

/// Plugins with web pages in the real engine.
class WebPagesTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        // A skip here skips all tests of the class.
        if (!QFile::exists(Bundle::main().helperPrograms() + "/web-panels"))
            QSKIP("This build has no web engine");
    }
    void init()
    {
        m_sandbox = std::make_unique<PluginSandbox>();
        // page is a Lua global, so the snippets that a test runs later still find it.
        m_sandbox->run("page = app.webview.open { html = '<title>Hi</title>' }");
    }
    void cleanup()
    {
        m_sandbox->api().runCleanupHandlers();
        m_sandbox->unload();
        m_sandbox.reset();
    }

    void results_data() { addLuaCases("Core/LuaAPI/WebPages.lua"); }

    void results()
    {
        QFETCH(QString, code);
        QTEST(m_sandbox->result(code), "result");
    }

    void endlessScriptsEnd_data()
    {
        QTest::addColumn<std::function<void(LuaPluginAPI&)>>("act");
        QTest::addColumn<QString>("end");
        const auto row
            = [](const char* name, const std::function<void(LuaPluginAPI&)>& act,
                  const char* end = "WebView not found: ") { QTest::newRow(name) << act << end; };
        row("failed menu action", [](LuaPluginAPI& api) { api.closeAllProgresses(); });
        row(
            "unloading", [](LuaPluginAPI& api) { api.engine().askToEnd(); },
            "The plugin was unloaded meanwhile");
        row("killed program", [](LuaPluginAPI&) { killWebPanels(); });
    }

    void endlessScriptsEnd()
    {
        QFETCH(std::function<void(LuaPluginAPI&)>, act);
        QFETCH(QString, end);
        m_sandbox->run(
            "closed = 0 page = app.webview.open { onClose = function() closed = closed + 1 end }"
            " page:eval('1')");
        // result() below blocks until the loop is broken off, so the timer can fire only if
        // result() keeps handling events of this thread meanwhile.
        QTimer::singleShot(500, this, [&] { act(m_sandbox->api()); });
        // On failure page:eval() returns the error as its second value, which select(2, ...)
        // picks.
        QVERIFY(
            m_sandbox->result("return (select(2, page:eval('for (;;);')).message)").contains(end));
        // The page may be gone already. Closing it again must do no harm, and onClose is expected
        // to have run once in each case.
        m_sandbox->run("page:close()");
        QTRY_COMPARE(m_sandbox->result("return closed"), "1");
    }

    void whoWritesInAPageHearsOfAFailure()
    {
        ScriptedAlerts alerts;
        alerts.answerNext("好");
        m_sandbox->run(
            "calls = 0"
            " app.timer.start(0.1, function() calls = calls + 1 error('Disk full', 0) end)");
        // The timer goes on after a failure: more than three calls have failed by now, yet there
        // was a single alert.
        QTRY_VERIFY(m_sandbox->run("return calls").integer() > 3);
        QCOMPARE(alerts.asked().size(), 1);
        // Level 0 in error() leaves out the place in the script, so the detail is the bare text.
        QCOMPARE(alerts.asked().last().detail, "Disk full");

        // What a timer has read may be stored only now.
        alerts.answerNext("好");
        m_sandbox->run(
            "app.timer.stopAll()"
            " app.webview.open { onClose = function() error('No folder', 0) end }:close()");
        QTRY_COMPARE(alerts.asked().last().detail, "No folder");
    }

    /// What was written there would be lost.
    void aNewVersionWaitsForOpenPages()
    {
        QVERIFY(RestartOffer::isAnyDialogOpen());
        m_sandbox->run("page:close()");
        QVERIFY(!RestartOffer::isAnyDialogOpen());
    }

    /// Their plugin can't read them any more when the program has ended.
    void quittingAndLogoutAskAboutPages()
    {
        auto& pages = WebPages::shared();
        const GnomeSession session;
        // The page from init() is open too, but it may be closed and nothing was written in it, so
        // it holds nobody up.
        QVERIFY(!pages.isAnyKeptOpen());
        m_sandbox->run("page = app.webview.open { closable = false }");
        QVERIFY(pages.isAnyKeptOpen());
        QVERIFY(session.prevented);
        m_sandbox->run("page:close()");
        QVERIFY(!pages.isAnyKeptOpen());
        QTRY_VERIFY(!session.prevented);

        // insertText changes the field as typing does. This page may be closed, so only the text
        // can be what prevents the logout.
        m_sandbox->run("page = app.webview.open { html = '<input>' }"
                       " page:eval(\"document.querySelector('input').focus();"
                       " document.execCommand('insertText', false, 'Lina')\")");
        QTRY_VERIFY(session.prevented);
    }

    void quittingAsksAboutWhatIsWrittenInAPage_data()
    {
        QTest::addColumn<QString>("act");
        // Tells whether the typed text outlives act. The same value is expected of
        // isAnyKeptOpen(), so a page that has lost the text must no longer hold the program back.
        QTest::addColumn<bool>("isThere");
        QTest::newRow("part") << "page:eval(\"location.hash = 'part'\")" << true;
        QTest::newRow("link without an address")
            << "page:eval(\"document.getElementById('link').click()\") app.thread.sleep(200)"
            << true;
        // %1 becomes the address of the server, whose zip type makes the engine start a download
        // and stay on the page.
        QTest::newRow("download") << "page:loadURL('%1')" << true;
        QTest::newRow("unreachable page") << "page:loadURL('http://127.0.0.1:1/')" << false;
        QTest::newRow("empty page") << "page:loadURL('about:blank')" << false;
        QTest::newRow("other text") << "page:loadHTML('other')" << false;
        QTest::newRow("crash") << "page:loadURL('chrome://crash')" << false;
    }

    void quittingAsksAboutWhatIsWrittenInAPage()
    {
        QFETCH(QString, act);
        QFETCH(bool, isThere);
        const HttpServer server([](const HttpServer::Request&) {
            return HttpServer::Answer { .body = "PK",
                .headers = "Content-Type: application/zip\r\n" };
        });
        m_sandbox->run("page:loadHTML('<input id=name><a id=link href=\"\">')"
                       " page:eval(\"document.getElementById('name').focus();"
                       " document.execCommand('insertText', false, 'Lina')\")");
        // The text has to be noticed before act runs, or the last check could hold for a page that
        // never counted.
        QTRY_VERIFY(WebPages::shared().isAnyKeptOpen());
        m_sandbox->run(act.replace("%1", server.url("/")));
        // Waits for the end of the load.
        const auto text = m_sandbox->result(
            "return page:eval(\"(document.getElementById('name') || {}).value\")");
        QCOMPARE(text == "\"Lina\"", isThere);
        QTRY_COMPARE(WebPages::shared().isAnyKeptOpen(), isThere);
    }

    void closedPagesLeaveRoom()
    {
        m_sandbox->run("for _ = 1, 4 do app.webview.open {} end");
        killWebPanels();
        // With the page from init() five were open. While they still count, open() may return
        // nothing; the empty table then gives nil as the type, and the check is repeated instead
        // of ending in a Lua error.
        QTRY_COMPARE(m_sandbox->result("return (app.webview.open {} or {}).__type"), "\"WebView\"");
    }

    void aHangingPageHoldsNoWindowUp()
    {
        constexpr auto hangingTime = std::chrono::seconds(5);
        // SIGSTOP freezes the program without ending it. Another thread wakes it after five
        // seconds, as this one may be stuck in the call that is measured.
        signalWebPanels(SIGSTOP);
        std::thread end([&] {
            std::this_thread::sleep_for(hangingTime);
            signalWebPanels(SIGCONT);
        });
        QElapsedTimer time;
        time.start();
        m_sandbox->run("page:loadHTML(('long '):rep(100000))");
        const std::chrono::milliseconds needed(time.elapsed());
        // Joined before the checks, since a failed QVERIFY returns at once and destroying a
        // std::thread that was not joined ends the program. The time is read earlier because the
        // join itself waits for the five seconds to pass.
        end.join();
        QVERIFY(needed < hangingTime);
        // 5 times 100,000 characters were sent; innerText drops the space at the end, which leaves
        // 499,999. page:eval() gives numbers as strings too, hence the inner quotes.
        QCOMPARE(
            m_sandbox->result("return page:eval('document.body.innerText.length')"), "\"499999\"");
    }

    /// All pages in files belong to one site.
    void whatPagesKeepBelongsToTheirPlugin()
    {
        const QTemporaryDir folder;
        // Qt's hexadecimal flags for what is 0755 in octal. QTemporaryDir lets only its owner in,
        // and the pages may run as another user.
        QFile::setPermissions(folder.path(), QFile::Permissions(0x7055));
        Files::createFile(folder.filePath("page.html"), "");
        Files::createFile(folder.filePath("plugin.json"),
            R"({ "id": "org.example.other", "name": "Other", "version": "1.0" })");
        PluginSandbox other(
            PluginSandbox::Plugin { .folder = folder.path(), .permissions = { { "webview" } } });
        // Both plugins open the same file, so only separate storage can keep their notes apart.
        // The change is glued to localStorage.notes: an assignment writes, a fallback shows
        // whether there is a note, and nothing at all just reads.
        const auto notes = [&](const QString& change) {
            return "page = app.webview.open { url = 'file://" + folder.path()
                + "/page.html' } return page:eval(\"localStorage.notes" + change + "\")";
        };
        QCOMPARE(m_sandbox->result(notes(" = 'mine'")), "\"mine\"");
        QCOMPARE(other.result(notes(" || 'none'")), "\"none\"");
        QCOMPARE(m_sandbox->result(notes("")), "\"mine\"");

        // Uninstalled and installed again, while other pages stay open.
        QCOMPARE(other.result(notes(" = 'old'")), "\"old\"");
        other.run("app.webview.closeAll()");
        // Their program may still write there.
        const auto kept = AppPaths::pluginPagesDirectory("org.example.other");
        // Moved aside rather than deleted: a program with files open there goes on in the renamed
        // folder, while the next page finds nothing under the old name.
        Files::move(kept, kept + '~');
        QCOMPARE(other.result(notes(" || 'none'")), "\"none\"");
        // cleanup() looks after m_sandbox alone.
        other.api().runCleanupHandlers();
    }

    /// Many failures would shut the user out of the server.
    void aServerHearsOnlyTheLoginOfTheAddress()
    {
        std::atomic<int> logins = 0;
        const HttpServer server([&](const HttpServer::Request& request) {
            logins += int(request.headers.toLower().contains("authorization:"));
            return HttpServer::Answer {
                .status = 401,
                .body = "Members only",
                .headers = "WWW-Authenticate: Basic realm=\"x\"\r\nContent-Type: text/html\r\n",
            };
        });
        const auto text = [&](const QString& address) {
            return m_sandbox->result(
                "page:loadURL('" + address + "') return page:eval('document.body.innerText')");
        };
        QCOMPARE(text(server.url("/")), "\"Members only\"");
        // The refusal appeared as a page, and no request has carried a login so far.
        QCOMPARE(logins, 0);
        QCOMPARE(text(server.url("/").replace("//", "//me:wrong@")), "\"Members only\"");
    }

    /// One of a stranger's could send the user's files there. Other pages have no files to send.
    void onlyPagesOutsideFilesReachTheWeb()
    {
        std::atomic<int> requests = 0;
        const HttpServer server([&](const HttpServer::Request&) {
            ++requests;
            return HttpServer::Answer { .body = "document.title = 'from the web'",
                .headers = "Content-Type: text/javascript\r\n" };
        });
        const QTemporaryDir folder;
        Files::setPermissions(folder.path(), 0755);
        const auto file = folder.filePath("page.html");
        // Written with single quotes only, because the same text goes into a Lua string in double
        // quotes further down.
        const auto page = "<title>page</title><script src='" + server.url("/")
            + "'></script><a id=link href='" + server.url("/") + "'>link</a>";
        Files::createFile(file, page.toUtf8());
        const auto title = [&] { return m_sandbox->result("return page:eval('document.title')"); };
        m_sandbox->run("page:loadURL('file://" + file + "')");
        // The user is asked about a link.
        m_sandbox->run("page:eval(\"document.getElementById('link').click();"
                       " new WebSocket('"
            + server.url("/").replace("http", "ws") + "').onerror = () => refused = 1\")");
        // Waits for the socket to fail before the title and the count are read: script, link and
        // socket must all have stayed away from the server.
        QTRY_COMPARE(m_sandbox->result("return page:eval('window.refused')"), "\"1\"");
        QCOMPARE(title(), "\"page\"");
        QCOMPARE(requests, 0);
        // The same text given as HTML isn't a file, so here its script is loaded and changes the
        // title.
        m_sandbox->run("page:loadHTML(\"" + page + "\")");
        QTRY_COMPARE(title(), "\"from the web\"");
    }

    void pagesFollowTheUsersLanguage()
    {
        const HttpServer server([](const HttpServer::Request& request) {
            return HttpServer::Answer { .body = request.headers,
                .headers = "Content-Type: text/plain\r\n" };
        });
        const auto before = qgetenv("LANGUAGE");
        qputenv("LANGUAGE", "de_DE:en");
        // The next one reads it.
        killWebPanels();
        // Right after the kill a page may fail to open, which yields nil; qWaitFor then tries
        // again. The server sends the request's headers back as the text of the page.
        const auto headers = [&] {
            return m_sandbox->result("page = app.webview.open { url = '" + server.url("/")
                + "' } return page and page:eval('document.body.innerText')");
        };
        // de_DE turns into de-DE and plain de, then comes en, with falling weights.
        const QString wanted = "Accept-Language: de-DE,de;q=0.9,en;q=0.8";
        const bool isHeard = QTest::qWaitFor([&] { return headers().contains(wanted); });
        // German separates decimals with a comma, so the field accepts 1,5. Its value has a point
        // in any language.
        const auto number = m_sandbox->result(R"lua(return page:eval [[
            document.body.innerHTML = "<input id='number' type='number'>";
            number.focus();
            document.execCommand("insertText", false, "1,5");
            number.value
        ]])lua");
        // Put back before the checks, which leave the test when they fail and would pass the
        // German setting on to the next one.
        qputenv("LANGUAGE", before);
        QVERIFY(isHeard);
        QCOMPARE(number, "\"1.5\"");
    }

    void whatNobodyIsAskedForIsRefused()
    {
        const HttpServer server([](const HttpServer::Request&) { return HttpServer::Answer {}; });
        // The callbacks come only after this script has ended, so the 'none' at its end can't
        // overwrite their answer. Code 1 means that permission was denied.
        m_sandbox->run("page:loadURL('" + server.url("/")
            + "') page:eval(\"navigator.geolocation.getCurrentPosition(() => {},"
              " error => answer = error.code); answer = 'none'\")");
        QTRY_COMPARE(m_sandbox->result("return page:eval('answer')"), "\"1\"");
    }

    void showsPDFs()
    {
        const HttpServer server([](const HttpServer::Request&) {
            return HttpServer::Answer {
                .body = "%PDF-1.4",
                .headers = "Content-Type: application/pdf\r\n",
            };
        });
        QCOMPARE(m_sandbox->result("page:loadURL('" + server.url("/")
                     + "') return page:eval('document.contentType.slice(-3)')"),
            "\"pdf\"");
    }

    /// Under the limit that desktops set for files in use.
    void aPageShowsThousandsOfPictures()
    {
        rlimit files = {};
        getrlimit(RLIMIT_NOFILE, &files);
        // Only the soft limit is lowered. A process may raise it again up to the hard limit, which
        // stays as it was, so the old value can be put back at the end.
        const auto limit = std::exchange(files.rlim_cur, 1024);
        setrlimit(RLIMIT_NOFILE, &files);
        m_sandbox->run("app.webview.closeAll()");
        // Processes inherit the limit when they start, so the old ones must be gone before the
        // next page opens.
        QTRY_VERIFY(processes("QtWebEngineProcess").isEmpty());
        const QTemporaryDir folder;
        // No page belongs to root, who may have made the folder.
        QFile::setPermissions(folder.path(), QFile::Permissions(0x7055));
        QVERIFY(QImage(200, 200, QImage::Format_RGB32).save(folder.filePath("a.bmp")));
        // 1500 pictures are more than the 1024 files allowed. The number after the question mark
        // gives each an address of its own, though all are read from a.bmp.
        m_sandbox->run("local pictures = {} for number = 1, 1500 do"
                       " pictures[number] = '<img src=\"a.bmp?' .. number .. '\">' end"
                       " local path = '"
            + folder.path()
            + "/a.html' app.file.write(path, table.concat(pictures))"
              " page = app.webview.open { url = 'file://' .. path }");
        // naturalWidth stays 0 for a picture that could not be loaded.
        QCOMPARE(m_sandbox->result("return page:eval('[...document.images].filter("
                                   "picture => picture.naturalWidth > 0).length')"),
            "\"1500\"");
        files.rlim_cur = limit;
        setrlimit(RLIMIT_NOFILE, &files);
    }

    void noPageBelongsToRoot()
    {
        // Without this, the next check would also hold for an empty list.
        QVERIFY(!processes("QtWebEngineProcess").isEmpty());
        QVERIFY(processes("QtWebEngineProcess").filter(" root ").isEmpty());
        m_sandbox->run("app.webview.closeAll()");
        QTRY_VERIFY(processes("QtWebEngineProcess").isEmpty());
    }

private:
    TestContainer m_container;
    const PermissionAnswers m_answers { true };
    std::unique_ptr<PluginSandbox> m_sandbox;
};

QTEST_MAIN(WebPagesTest)
#include "WebPagesTest.moc"
