#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/PermissionAnswers.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/TestContainer.h"

#include <QTest>

class LuaPluginAPITest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void timedOutWaitKeepsSecrets_data()
    {
        QTest::addColumn<QString>("context");
        QTest::addColumn<QString>("logged");

        QTest::newRow("no address") << "share panel"
                                    << "share panel";
        QTest::newRow("plain address") << "http.get(https://a.org/b@c)"
                                       << "http.get(https://a.org/b@c)";
        QTest::newRow("user and query") << "http.request(GET https://me:pass@a.org/b?key=1#c)"
                                        << "http.request(GET https://a.org/b)";
        QTest::newRow("query after the host") << "http.get(http://a.org?mail=me@b.org)"
                                              << "http.get(http://a.org)";
    }

    void timedOutWaitKeepsSecrets()
    {
        QFETCH(QString, context);
        QFETCH(QString, logged);
        LogRecorder log;
        const Answer<int> answer;
        QVERIFY(!LuaPluginAPI::operationWait(answer, std::chrono::milliseconds(1), context));
        QCOMPARE(log.texts(), { "[LuaPluginAPI] Operation timed out after 0s: " + logged });
        answer.give(5);
        QCOMPARE(LuaPluginAPI::operationWait(answer, std::chrono::milliseconds(1), context), 5);
    }

    void webAnswerIsReducedToItsBody_data()
    {
        QTest::addColumn<Value>("answer");
        QTest::addColumn<QString>("expected");

        const auto response = [](const Value& status, const char* body) {
            return Value::dictionary({ { "status", status }, { "body", body } });
        };
        QTest::newRow("body between spaces") << response(200, " 1.2.3.4 \r\n") << "1.2.3.4";
        QTest::newRow("empty") << response(204, " ") << "Empty response";
        QTest::newRow("bad status") << response(404, "no") << "HTTP 404";
        QTest::newRow("no status") << response("200", "x") << "Unexpected response shape";
    }

    void webAnswerIsReducedToItsBody()
    {
        QFETCH(Value, answer);
        QFETCH(QString, expected);
        const auto result = LuaPluginAPI::checkedHTTPResult(answer);
        const auto& last = result.results().last();
        QCOMPARE(result.isFailure() ? last["message"] : last, Value(expected));
    }

    void endsWhatARunHasLeftOpen()
    {
        QStringList ended;
        PluginSandbox sandbox;
        auto& api = sandbox.api();
        api.addCleanupHandler([&] { ended.append("first"); });
        api.addCleanupHandler([&] { throw AppError("Test", 1, "broken"); });
        api.addCleanupHandler([&, queue = api.queue()] {
            ended.append(queue->isCurrent() ? "last" : "on another thread");
        });
        api.addRunEnding([&] { ended.append("earlier run"); });
        api.beginRun();
        api.addRunEnding([&] { ended.append("window"); });

        api.closeAllProgresses();
        api.endRun();
        api.addRunEnding([&] { ended.append("timer"); });
        api.closeAllProgresses();
        QCOMPARE(ended, QStringList("window"));
        // Whoever lets go last, the clean-up runs on the plugin's queue.
        sandbox.unload();
        QCOMPARE(ended.mid(1), QStringList({ "first", "last" }));
    }

    void nothingIsStoredAfterATransactionWasBrokenOff()
    {
        PluginSandbox sandbox;
        sandbox.run("local path = app.path.join(app.path.temp(), 'broken-off.db') os.remove(path)"
                    "db, other = app.database.open(path), app.database.open(path)"
                    "db:execute('CREATE TABLE t (x)')"
                    "db:begin() db:execute('INSERT INTO t VALUES (1)')");
        sandbox.api().engine().lockedOut();
        QCOMPARE(sandbox.result("return { db:execute('INSERT INTO t VALUES (2)'),"
                                "other:execute('INSERT INTO t VALUES (3)'),"
                                "other:query('SELECT x FROM t') }"),
            R"([false,true,[{"x":3}]])");
    }

    void nothingIsStoredInAFailedTransaction()
    {
        PluginSandbox sandbox;
        const auto fail = [&](const QString& code) {
            QVERIFY(!Outcome<void>::of([&] { sandbox.run(code + " error('broken')"); }));
        };
        sandbox.run("db = app.database.open(':memory:') db:execute('CREATE TABLE t (x)')");
        fail("db:begin() db:execute('INSERT INTO t VALUES (1)')");
        fail("db:begin() db:execute('INSERT INTO t VALUES (2)') db:commit()");
        QCOMPARE(sandbox.result("return { db:query('SELECT x FROM t'), db:begin() }"),
            R"([[{"x":2}],true])");
        // One that was there before goes on. Its commit may have been forgotten.
        const LogRecorder log(Log::Warning);
        sandbox.run("local own = app.database.open(':memory:')"
                    "own:begin() own:execute('CREATE TABLE t (x)') own:commit()");
        QVERIFY(!log.contains("Nothing is stored until its commit()"));
        fail("db:execute('INSERT INTO t VALUES (3)')");
        QVERIFY(log.contains("Nothing is stored until its commit()"));
        QCOMPARE(sandbox.result("return db:commit() and #db:query('SELECT x FROM t')"), "2");

        sandbox.run("app.thread.create(function() db:begin() db:execute('INSERT INTO t VALUES (4)')"
                    " app.thread.sleep(1) error('broken') end)");
        QTRY_COMPARE(sandbox.result("return app.thread.activeCount()"), "0");
        QCOMPARE(sandbox.result("return { #db:query('SELECT x FROM t'), db:begin() }"), "[2,true]");
        sandbox.run("db:rollback() task = app.thread.create(function() db:begin() hasBegun = true"
                    " app.thread.sleep(60000) end)");
        QTRY_COMPARE(sandbox.result("return hasBegun"), "true");
        QCOMPARE(sandbox.result("return { app.thread.cancel(task), db:begin() }"), "[true,true]");
        sandbox.run("db:rollback() app.thread.create(function() db:begin() app.thread.cancelAll()"
                    " hasEnded = true app.thread.sleep(60000) end)");
        QTRY_COMPARE(sandbox.result("return hasEnded"), "true");
        QCOMPARE(sandbox.result("return db:begin()"), "true");
    }

    void everyHandleComesWithItsMethods()
    {
        const auto typesWithout = PluginSandbox().result(R"(
            local count, without = 0, ''
            for name, methods in pairs(_G) do
                local handle = name:match('^__(.+)MT$')
                if handle then
                    count = count + 1
                    local made = app.json.parse('{"__type": "' .. handle .. '"}')
                    if getmetatable(made) ~= methods then without = without .. ' ' .. handle end
                end
            end
            return count > 0 and without)");
        QVERIFY2(typesWithout == R"("")",
            qPrintable("LuaValues.cpp doesn't list these types: " + typesWithout));
    }

    void mistakesInCallsAreTold_data()
    {
        QTest::addColumn<QString>("code");
        QTest::addColumn<QStringList>("told");

        QTest::newRow("misspelt, told once")
            << "for _ = 1, 2 do app.file.find('/tmp', { nam = '*.jpg', limit = 1 }) end"
            << QStringList { "app.file.find doesn't use the option “nam”" };
        QTest::newRow("of another kind")
            << "app.file.find('/tmp', { maxDepth = '1', limit = 1 })"
            << QStringList { "app.file.find can't use the value of the option “maxDepth”" };
        QTest::newRow("unknown word")
            << "app.file.find('/tmp', { type = 'folder', limit = 1 })"
            << QStringList { "app.file.find can't use the value of the option “type”" };
        QTest::newRow("gap in a list")
            << "app.dialog.choose { 'a', nil, 'c' } app.dialog.alert { title = 'a', message = 'a',"
               " buttons = { 'a', nil, 'c' } }"
            << QStringList { "app.dialog.choose: Missing items argument",
                   "app.dialog.choose: A list must have no nil in it",
                   "app.dialog.alert: The buttons must be a list of texts",
                   "app.dialog.alert: A list must have no nil in it" };
        QTest::newRow("no table")
            << "app.file.find(app.context.dataDirectory(), 1)"
            << QStringList { "app.file.find doesn't use the number that it gets as argument 2" };
        QTest::newRow("a number for a text")
            << "app.file.read(12)"
            << QStringList { "app.file.read doesn't use the number that it gets as argument 1" };
        QTest::newRow("a text for a number")
            << "app.image.thumbnail('a.jpg', 'b.jpg', '800')"
            << QStringList { "app.image.thumbnail: Missing srcPath, destPath or maxSize argument",
                   "app.image.thumbnail doesn't use the text that it gets as argument 3" };
        QTest::newRow("more than it takes")
            << "app.log.info('Moved', 'a.jpg') app.path.exists('/tmp', '/usr')"
               " app.string.trim(('a'):gsub('a', 'b'))"
            << QStringList { "app.log.info doesn't use the text that it gets as argument 2",
                   "app.path.exists doesn't use the text that it gets as argument 2" };
        QTest::newRow("behind any value")
            << "app.json.stringify({ 1 }, 4) app.json.stringify({ 1 }, true)"
            << QStringList {
                   "app.json.stringify doesn't use the number that it gets as argument 2"
               };
        QTest::newRow("the selection for a file")
            << "app.image.size({ 'a.jpg' })"
            << QStringList { "app.image.size doesn't use the list that it gets as argument 1" };
        QTest::newRow("a search that ends early")
            << "app.file.find('/usr') app.metadata.search('kMDItemFSName == \"*\"', '/usr')"
               " app.file.find('/usr', { limit = 1000 })"
            << QStringList {
                   "app.file.find has ended at 1000 paths. The option “limit” allows more",
                   "app.metadata.search has ended at 100 files. Its argument 3 allows more"
               };
        QTest::newRow("a callback that nobody calls")
            << "app.shell.execute('true', function() end) app.http.get('http://a.b', print)"
            << QStringList {
                   "app.shell.execute doesn't use the function that it gets as argument 2",
                   "app.http.get: Functions can't be stored or sent"
               };
        QTest::newRow("a command that has failed")
            << "app.shell.execute('false') app.shell.execute(\"ls 'Otto's.jpg'\")"
            << QStringList {
                   "app.shell.execute: A command has failed. The “stderr” of its result says why"
               };
        QTest::newRow("a file that couldn't be read")
            << "app.http.post('nowhere', app.file.read('none'), {})"
            << QStringList { "app.http.post sends nothing, as argument 2 is nil" };
        QTest::newRow("a password that nobody has set")
            << "app.archive.compress('/etc/hostname', os.tmpname(), app.settings.get('password'))"
            << QStringList { "app.archive.compress uses no password, as argument 3 is empty" };
        QTest::newRow("the year of the week")
            << "app.date.format(0, 'YYYY-MM-dd') app.date.format(0, 'YYYY-ww')"
            << QStringList {
                   "app.date: “YYYY” is the year that the week belongs to. “yyyy” is the usual"
               };
        QTest::newRow("a file left open on a full disk")
            << "io.open('/dev/full', 'w'):write('text')"
            << QStringList { QString("io couldn't write /dev/full: ") + strerror(ENOSPC) };
        QTest::newRow("colon in place of a dot")
            << "app.string:length('abc') app.timer:start(9, print)"
            << QStringList { "app.string.length needs a dot before it, not a colon",
                   "app.timer.start: Missing seconds argument (number)",
                   "app.timer.start needs a dot before it, not a colon" };
        QTest::newRow("of a method")
            << "app.statusbar.create():setMenu({ { title = 'a' } }, 'no function')"
            << QStringList { "setMenu doesn't use the text that it gets as argument 2" };
        QTest::newRow("ended before it looked")
            << "app.file.find('relative', { name = '*.jpg' })" << QStringList();
        QTest::newRow("a window that doesn't appear")
            << "for _ = 1, 2 do app.dialog.alert { message = 'a' } end"
            << QStringList {
                   "app.dialog.alert: Invalid config: expected {title, message, buttons?, style?}"
               };
        QTest::newRow("a table that isn't stored")
            << "app.csv.generateFile(app.context.dataDirectory() .. '/a.csv', { { name = 'a' } })"
            << QStringList {
                   "app.csv.generateFile: Missing path or rows argument (expected array of arrays)"
               };
        QTest::newRow("a row that isn't stored")
            << "local db = app.database.open(':memory:') db:execute('INSERT INTO notes VALUES (1)')"
               " db:close() db:close()"
            << QStringList { "execute: SQL error: no such table: notes" };
        QTest::newRow("read later by others")
            << "item = app.statusbar.create()"
               " item:setMenu({ { title = 'a', chekced = true, children = {} } }, print)"
            << QStringList { "setMenu doesn't use the option “chekced”" };
        QTest::newRow("deep in a tree")
            << "app.xml.generate { tag = 'a', children = { { tag = 'b', txt = 'c' } } }"
            << QStringList { "app.xml.generate doesn't use the option “txt”" };
        QTest::newRow("half a character")
            << "for _ = 1, 2 do app.url.parse(('é'):sub(1, 1)) end"
            << QStringList { "app.url.parse: Text must be UTF-8 without null characters" };
        QTest::newRow("of a field")
            << "app.dialog.form { title = 'a', onLoad = function(form) form:close() end, fields = {"
               " { type = 'text', id = 'a', label = 'a', default = 'a', placeholder = 'b' },"
               " { type = 'select', id = 'b', label = 'b', options = { 'a', nil, 'c' } },"
               " { type = 'date', id = 'c', label = 'c', default = '25.12.2026' },"
               " { type = 'color', id = 'd', label = 'd', default = 'blue' },"
               " { type = 'select', id = 'e', label = 'e', options = { 'a', 'b' }, default = 2 } } "
               "}"
            << QStringList {
                   "A “text” field of app.dialog.form doesn't use the option “placeholder”",
                   "A “select” field of app.dialog.form can't use the value of the option "
                   "“options”",
                   "A “date” field of app.dialog.form can't use the value of the option “default”",
                   "A “color” field of app.dialog.form can't use the value of the option “default”",
                   "A “select” field of app.dialog.form can't use the value of the option “default”"
               };
        QTest::newRow("a field that doesn't appear")
            << "app.dialog.form { title = 'a', onLoad = function(form) form:close() end, fields = {"
               " { type = 'checkbox', id = 1, label = 'a' },"
               " { type = 'checkbox', id = 'b', label = 2030 },"
               " { type = 'select', id = 'c', options = { 'a' }, default = 'a' },"
               " { type = 'list', id = 'd', label = 'd', options = { 'a' }, default = 'a' },"
               " { id = 'e', label = 'e' } } }"
            << QStringList {
                   "A “checkbox” field of app.dialog.form can't use the value of the option “id”",
                   "A “select” field of app.dialog.form can't use the value of the option “label”",
                   "A “list” field of app.dialog.form can't use the value of the option “type”",
                   "A field of app.dialog.form can't use the value of the option “type”"
               };
        QTest::newRow("a field that isn't there")
            << "local form = app.dialog.form { title = 'a', onSubmit = function() end, fields = {"
               " { type = 'select', id = 'branch', label = 'Branch', loading = true } } }"
               "form:setFieldOptions('Branch', { 'main' })"
               "form:setFieldOptions('branch', { 'main' })"
               "form:close()"
            << QStringList { "The form has no field “Branch” for setFieldOptions" };
        QTest::newRow("empty lists are none")
            << "app.file.find('/tmp', { name = {}, limit = 1 }) app.dialog.form { title = 'a', "
               "fields = {"
               " { type = 'select', id = 'a', label = 'a', options = {}, loading = true } },"
               " onLoad = function(form) form:close() end }"
            << QStringList();
    }

    void mistakesInCallsAreTold()
    {
        QFETCH(QString, code);
        QFETCH(QStringList, told);
        PluginSandbox sandbox;
        const auto beginning = '[' + sandbox.api().pluginId() + "] ";
        const LogRecorder log(Log::Warning);
        sandbox.run(code);
        const auto texts
            = [&] { return log.texts().filter(beginning).replaceInStrings(beginning, QString()); };
        QTRY_COMPARE(texts(), told);
    }

    void errorsOfCallbacksAreTold()
    {
        PluginSandbox sandbox(QStringList { "timer" });
        const auto id = sandbox.api().pluginId();
        const LogRecorder log(Log::Error);
        sandbox.run("app.timer.after(0.1, function() error('broken', 0) end)"
                    "app.timer.after(0.1, function() return 'Photo ' + 1 end)"
                    "app.timer.after(0.1, function(self) self:refresh() end)"
                    "app.timer.after(0.1, function() app.image.size('a.jpg') end)"
                    "app.thread.create(function() app.image.size('a.jpg') end)");
        const auto missing = "failed: Plugin '" + id + "' missing permission: image";
        QTRY_VERIFY(log.contains('[' + id + "] A callback failed: broken"));
        QTRY_COMPARE(log.texts().filter("(texts are joined with ..)").size(), 1);
        QTRY_COMPARE(log.texts().filter("(call it as self:name()").size(), 1);
        QTRY_VERIFY(log.contains('[' + id + "] A callback " + missing));
        QTRY_VERIFY(log.contains('[' + id + "] Task 1 " + missing));
    }

private:
    TestContainer m_container;
    const PermissionAnswers m_answers { true };
};

QTEST_MAIN(LuaPluginAPITest)
#include "LuaPluginAPITest.moc"
