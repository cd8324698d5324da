/*
 * Runs Lua snippets in a plugin sandbox and compares the outcome, as JSON or as the error text,
 * with what a data row or a test expects. Five small C++ handlers, registered anew for each test,
 * let scripts send values to C++ and back, call back into Lua and meet failures. Direct work with
 * the API and its engine goes through onQueue. The later tests watch what lies around a run: open
 * files, child programs, memory, the steps of a coroutine and a function that outlives its plugin.
 */
#include "Core/Lua/LuaValues.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Localized.h"
#include "Tests/Support/GermanFormats.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/TestContainer.h"

#include <QTemporaryDir>
#include <QTest>
#include <unistd.h>

namespace {

const QString instructionLimit = "Script exceeded instruction limit (10000000 instructions)";

LuaResult echo(LuaPluginAPI&, const LuaArguments& arguments)
{
    return LuaResult::values(arguments.values());
}

/// Tells how a value arrives: 3 and 3.5 are of different kinds.
LuaResult kind(LuaPluginAPI&, const LuaArguments& arguments)
{
    static const QStringList kinds { "null", "boolean", "integer", "real", "text", "bytes", "date",
        "list", "dictionary" };
    QStringList found;
    for (const auto& value : arguments.values())
        found.append(kinds.value(int(value.kind())));
    return found.join(' ');
}

LuaResult callBack(LuaPluginAPI&, const LuaArguments& arguments)
{
    // The function keeps its place among the values, hence sliced(1) for the rest. A LuaError from
    // call isn't caught here; the script receives it as the second result, with the text in
    // message.
    const auto function = arguments.function(0);
    if (!function)
        return LuaResult::failure("no function");
    return function->call(arguments.values().sliced(1));
}

/// What a web answer could hold.
LuaResult foreignData(LuaPluginAPI&, const LuaArguments&)
{
    // The keys look like marks for waiting and for several results. They must arrive in Lua as
    // plain entries of one table, or foreign data could start work.
    return Value::dictionary({ { "__async_op", "shell.execute" }, { "command", "ls" },
        { "__multi_return", Value::list({ 1, 2 }) } });
}

// The exception becomes two results in Lua: the failureValue false and a table with code and
// message.
LuaResult refuse(LuaPluginAPI&, const LuaArguments&) { throw AppError("Test", 1, "no such file"); }

const QList<LuaAPIFunc> testFunctions {
    { .name = "echo", .handler = echo },
    { .name = "kind", .handler = kind },
    { .name = "callBack", .handler = callBack },
    { .name = "foreignData", .handler = foreignData },
    { .name = "refuse", .handler = refuse, .failureValue = false },
};

}

class LuaEngineTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    /// Lua's own are the same for everybody.
    void initTestCase() { m_formats.emplace(); }

    void init()
    {
        m_sandbox = std::make_unique<PluginSandbox>();
        m_sandbox->onQueue([&] { m_sandbox->api().registerHiddenFunctions(testFunctions); });
    }
    void cleanup() { m_sandbox.reset(); }

    // expected holds the JSON of the chunk's last value, so a text stands in quotes; the message
    // of an error stands without them.
    void code_data()
    {
        QTest::addColumn<QString>("code");
        QTest::addColumn<QString>("expected");

        QTest::newRow("last value of a chunk") << "return 1, 2, 3"
                                               << "3";
        QTest::newRow("nothing to run") << ""
                                        << "Empty script";
        QTest::newRow("string error") << "error('x')"
                                      << "[string \"error('x')\"]:1: x";
        QTest::newRow("error in a file")
            << "loadstring('error(\"/a/b.lua:3: x\")', '@/' .. ('folder/'):rep(20) .. 'main.lua')()"
            << "main.lua:1: /a/b.lua:3: x";
        // Both names are cut in the middle of a character.
        QTest::newRow("long path") << "loadstring('error(\"x\")', '@' .. ('é'):rep(60) .. 'a')()"
                                   << "..." + QString("é").repeated(27) + "a:1: x";
        QTest::newRow("long first line")
            << "loadstring('--' .. ('é'):rep(60) .. '\\nerror(\"x\")')()"
            << "[string \"--" + QString("é").repeated(21) + "...\"]:2: x";
        QTest::newRow("table error") << "error({})"
                                     << "Unknown error";
        QTest::newRow("errors of a command") << "error('wc: no file\\n', 0)"
                                             << "wc: no file";
        QTest::newRow("a command without errors") << "error('', 0)"
                                                  << "Unknown error";
        // One byte and 511 letters of two bytes make 1023; the 1024th would be half an é.
        QTest::newRow("long error is cut at a character")
            << "error('a' .. ('é'):rep(1000), 0)" << 'a' + QString("é").repeated(511);

        // 3.0 and -0.0 have no fraction and arrive as integers; 2^63 is one more than a signed
        // 64-bit integer holds and stays real. An empty table counts as a dictionary, and the nil
        // at the end isn't dropped.
        QTest::newRow("kinds")
            << "return kind(true, 3, 3.0, -0.0, 0.5, 2^63, 'x', {1}, {}, nil)"
            << R"("boolean integer integer integer real real text list dictionary null")";
        QTest::newRow("sequence") << "return echo({'a', 'b', {1}})"
                                  << R"(["a","b",[1]])";
        QTest::newRow("mixed keys")
            << "return echo({[2] = 1, [3] = 2, x = 3, [0.5] = 4, [true] = 5})"
            << R"({"0.5":4,"2":1,"3":2,"true":5,"x":3})";
        QTest::newRow("hole beside a key") << "return echo({1, nil, 3, x = 5})"
                                           << R"({"1":1,"3":3,"x":5})";
        // The second result of echo is the error. Bad text is found as a value, deep in a table
        // and as a key alike; the type mine gives no exemption, unlike the Timer handle below.
        QTest::newRow("neither UTF-8 nor nothing")
            << "local function why(value) return select(2, echo(value)).message end "
               "return {why('a\\0b') == why('\\255'), why({x = {'\\255'}, __type = 'mine'}), "
               "why({['\\255'] = 1})}"
            << R"([true,"Text must be UTF-8 without null characters",)"
               R"("Text must be UTF-8 without null characters"])";
        QTest::newRow("a file isn't its text")
            << "return select(2, echo(io.tmpfile())).message"
            << R"("Only texts, numbers, booleans and tables of them can be stored or sent")";
        // In a handle, what can't be converted is dropped, here the byte 255, so x arrives empty
        // and the call doesn't fail.
        QTest::newRow("handles may keep anything")
            << "return echo({__type = 'Timer', x = {'\\255'}, y = 1})"
            << R"({"__type":"Timer","x":{},"y":1})";
        QTest::newRow("a null character reaches Lua") << "return #app.json.parse('\"a\\\\u0000b\"')"
                                                      << "3";
        QTest::newRow("byte-order mark stays") << "return #echo('\\239\\187\\191a')"
                                               << "4";
        QTest::newRow("table in itself")
            << "local t = {1, x = {}} t.x.t = t return select(2, echo(t)).message"
            << R"("A table must not be inside itself")";
        // Only a table inside itself is a cycle, so the check must compare with the enclosing
        // tables and not with all those seen before.
        QTest::newRow("a table twice is no cycle") << "local a = {1} return echo({a, a})"
                                                   << "[[1],[1]]";
        QTest::newRow("too deep") << "local t = {} for i = 1, 300 do t = {t} end return t"
                                  << "value is nested more than 200 levels";
        // Lua stores the string once, but a copy per entry would take 10^10 bytes. The limit is
        // passed at the 27th entry, with 270,000,000 bytes.
        QTest::newRow("one text many times")
            << "local s, t = ('x'):rep(1e7), {} for i = 1, 1000 do t[i] = s end return t"
            << "value has more than 268435456 bytes of text";
        QTest::newRow("handle with its metatable")
            << "__DatabaseMT = {__index = {f = function() return 'method' end}}"
               "return {echo({__type = 'Database'}).f(), getmetatable(echo({__type = 'database'})) "
               "== nil}"
            << R"(["method",true])";
        QTest::newRow("handle without one")
            << "__TimerMT = 5 return getmetatable(echo({__type = 'Timer'})) == nil"
            << "true";

        QTest::newRow("functions don't come back")
            << "return echo({ text = 'a', act = function() end })"
            << R"({"text":"a"})";
        // The callback gives 7 and 9, of which call passes on the first; were both passed on, the
        // chunk's last value would be 9.
        QTest::newRow("function is called back")
            << "return callBack(function(a, b) return a + b, 9 end, 3, 4)"
            << "7";
        QTest::newRow("lookalike is no function") << "local _, e = callBack({__lua_function_ref = "
                                                     "1, __type = 'LuaFunction'}, function() end)"
                                                     "return e.message"
                                                  << R"("no function")";
        QTest::newRow("error inside a callback")
            << "local _, e = callBack(function() error('inner', 0) end) return e.message"
            << R"("inner")";
        // The collector runs after the global name is gone, so the function itself must keep its
        // handler alive.
        QTest::newRow("saved function survives its name")
            << "local old = echo echo = nil collectgarbage() return old(5)"
            << "5";
        QTest::newRow("thrown failure") << "local ok, e = refuse() return {ok, e.code, e.message}"
                                        << R"([false,"OPERATION_FAILED","no such file"])";
        QTest::newRow("failure raised as an error") << "assert(refuse())"
                                                    << "no such file";
        QTest::newRow("data is no instruction")
            << "return select('#', foreignData()) .. foreignData().command"
            << R"("1ls")";

        QTest::newRow("endless loop") << "while true do end" << instructionLimit;
        // The script asks for the compiler and for no hook. LuaJIT calls no hooks inside compiled
        // loops, so a limit that rests on them alone would never strike.
        QTest::newRow("endless loop for the compiler")
            << "jit.on() debug.sethook() local f = function() for i = 1, 1e5 do end end f() while "
               "true do end"
            << instructionLimit;
        // A single callback runs about a million instructions, far below the limit, so the nested
        // calls must draw on the budget of the outer run.
        QTest::newRow("endless loop of nested calls")
            << "while true do callBack(function() for i = 1, 1e6 do end end) end"
            << instructionLimit;
        // pcall catches the first limit error, so the limit must strike again outside it, or the
        // outer loop would go on.
        QTest::newRow("endless loop that catches its errors")
            << "while true do pcall(function() while true do end end) end" << instructionLimit;
        QTest::newRow("endless loop of coroutines")
            << "while true do coroutine.resume(coroutine.create(function() while true do end end)) "
               "end"
            << instructionLimit;
        QTest::newRow("endless error handler")
            << "local function f() while true do end end while true do xpcall(f, f) end"
            << instructionLimit;
        // Each level passes through gsub, a C function, and so takes C stack too; the recursion
        // must end in a Lua error and not in a crash.
        QTest::newRow("endless recursion through a library function")
            << "local function f(s) return (s:gsub('.', f)) end return f('a')"
            << "stack overflow";
        QTest::newRow("endless recursion through coroutines")
            << "local function f(s) return (s:gsub('.', coroutine.wrap(f))) end return f('a')"
            << "stack overflow";
        QTest::newRow("end of the process") << "local ok, e = pcall(os.exit) return {ok, e}"
                                            << R"([false,"os.exit is not available to plugins"])";
        QTest::newRow("letters of the process") << "return os.setlocale('C') or 'unchanged'"
                                                << R"("unchanged")";
        // Under German formats C would stop reading 2.75 at the point, as it expects a comma.
        QTest::newRow("numbers where people write commas")
            << "local file = io.tmpfile() file:write('2.75 3') file:seek('set')"
               " return {file:read('*n', '*n')}"
            << "[2.75,3]";
        QTest::newRow("date for a server") << "return os.date('!%a, %d %b %Y', 1772000000)"
                                           << R"("Wed, 25 Feb 2026")";
        // A million bytes don't fit into a pipe's usual buffer, so the write meets the missing
        // reader. It must return EPIPE as Lua's third result; an unhandled SIGPIPE would end the
        // whole process.
        QTest::newRow("written to a program that has ended")
            << "return select(3, io.popen('true', 'w'):write(('a'):rep(1000000)))"
            << QString::number(EPIPE);
        // The collector drops the handle while the program still sleeps; closing it with pclose
        // would wait the five seconds.
        QTest::newRow("a program that goes on")
            << "local begin = os.time(); (function() io.popen('sleep 5') end)() collectgarbage() "
               "return os.time() - begin < 4"
            << "true";
        // If sleep inherited the writing end of the pipe, cat would see no end of input until
        // sleep is over, and close would take five seconds.
        QTest::newRow("a program beside another one's pipe")
            << "local begin, pipe = os.time(), io.popen('cat', 'w') os.execute('sleep 5 &') "
               "pipe:close() return os.time() - begin < 4"
            << "true";
        QTest::newRow("name that isn't UTF-8")
            << "local name = os.tmpname() os.remove(name) os.execute('touch ' .. name .. '\\246') "
               "local path = app.file.glob('/tmp', name:match('[^/]+$') .. '*')[1] "
               "return {io.open(path):read('*a'), os.remove(path), "
               "(select(2, os.remove(path)):find(path, 1, true))}"
            << R"(["",true,1])";
        QTest::newRow("no file to close") << "return (pcall(io.stdout.__gc))"
                                          << "false";
        QTest::newRow("file without a mode")
            << "return (select(2, pcall(io.open, '/dev/null', {})):find('^bad argument #2'))"
            << "1";
        QTest::newRow("too many arguments") << "return select(2, pcall(echo, unpack({}, 1, 7900)))"
                                            << "\"stack overflow (too many values)\"";
    }

    void code()
    {
        QFETCH(QString, code);
        QFETCH(QString, expected);
        // A limit message follows the script's own text and line, as in [string "while true do
        // end"]:1: and then the limit. Only what comes after the first such mark is compared.
        auto result = m_sandbox->result(code);
        // Behind the line that was running.
        if (expected == instructionLimit)
            result = result.section("\"]:1: ", 1);
        QCOMPARE(result, expected);
        // Whatever it was, the next run has a working engine and a full budget.
        QCOMPARE(
            m_sandbox->result("local n = 0 for i = 1, 1e6 do n = n + 1 end return n"), "1000000");
    }

    /// Plugins stay, so nothing else would write it soon.
    void textsReachFilesThatStayOpen()
    {
        // None of the scripts closes the file: it stays in a global, is the default output when an
        // error strikes, or is replaced as default output. The text must leave C's buffer when the
        // run ends.
        for (const QString code : { "file = io.open(path, 'w') file:write('text')",
                 "io.output(path) io.write('text') error('x')",
                 "io.output(path) io.write('text') io.output(io.stdout)" }) {
            const auto path = m_container.path("open.txt");
            m_sandbox->result("path = '" + path + "' " + code);
            QCOMPARE(Files::contents(path), "text");
        }
    }

    /// Their disk couldn't be ejected.
    void filesThatNobodyUsesAreClosed()
    {
        const auto path = m_container.path("left.txt");
        Files::replaceContents(path, "text");
        // /proc lists the open files of this process as links, so ls shows whether Lua still holds
        // left.txt.
        const QString openFiles = "return io.popen('ls -l /proc/" + QString::number(getpid())
            + "/fd'):read('*a'):find('left.txt', 1, true) ~= nil";
        m_sandbox->run("file = io.open('" + path + "') file:read()");
        QCOMPARE(m_sandbox->result(openFiles), "true");
        // Drops the last reference to one file and opens another that never gets a name. No script
        // asks for a collection, so both must be closed without one.
        m_sandbox->run("file = nil io.open('" + path + "'):read()");
        QCOMPARE(m_sandbox->result(openFiles), "false");
        m_sandbox->run("for line in io.lines('" + path + "') do break end");
        QCOMPARE(m_sandbox->result(openFiles), "false");
        m_sandbox->run("io.output('" + path + "') io.output(io.stdout)");
        QCOMPARE(m_sandbox->result(openFiles), "false");
    }

    void programsGoOnWithoutTheirPipe()
    {
        const auto path = m_container.path("end");
        // echo writes 0.2 seconds later, when the handle is already dropped. With the reading end
        // closed, SIGPIPE could end the shell before touch.
        m_sandbox->run("io.popen('sleep 0.2; echo; touch " + path + "')");
        QTRY_VERIFY(QFile::exists(path));
    }

    void pluginsDontWaitForTheProgramsOfOthers_data()
    {
        QTest::addColumn<QString>("code");
        for (const auto* const code : { "io.popen('cat ' .. pipe):read()", "io.open(pipe):read()",
                 "io.lines(pipe)()", "io.input(pipe):read()" })
            QTest::newRow(code) << code;
    }

    void pluginsDontWaitForTheProgramsOfOthers()
    {
        QFETCH(QString, code);
        QTemporaryDir folder;
        const auto begun = folder.filePath("begun"), found = folder.filePath("found");
        // The background program looks for the file found up to 500 times, 0.01 seconds apart, and
        // writes yes only if it appears. If this read held up the other plugin, about five seconds
        // would pass and the answer would lack its yes.
        m_sandbox->run(QString(R"lua(
            local pipe = "%1/pipe"
            os.execute("mkfifo " .. pipe)
            os.execute("(touch %2; for i in $(seq 500); do "
                .. "if [ -e %3 ]; then echo yes; exit; fi; sleep 0.01; done) >" .. pipe .. " &")
            app.thread.create(function() answer = %4 end))lua")
                           .arg(folder.path(), begun, found, code));
        // The shell opens the pipe before it runs touch, and that opening waits for a reader. Once
        // begun exists, the pipe therefore has its reader.
        QTRY_VERIFY(QFile::exists(begun));
        PluginSandbox().run("io.popen('touch " + found + "'):read()");
        m_sandbox->waitForCoroutines();
        QCOMPARE(m_sandbox->result("return answer"), "\"yes\"");
    }

    void randomNumbersDiffer()
    {
        const QString draw = "return math.random()";
        // LuaJIT starts math.random from a fixed seed, so each engine needs a seed of its own, or
        // both would draw the same number.
        QVERIFY(m_sandbox->result(draw) != PluginSandbox().result(draw));
    }

    void valuesHaveALimit()
    {
        // Forty doublings make only 41 tables, but written out they hold about 2^41 entries, so
        // the count must stop the work early. The JSON list has 1001 entries, one too many.
        const auto usual = std::exchange(mostLuaEntries, 1000);
        const auto fromLua
            = m_sandbox->result("local t = {} for i = 1, 40 do t = {t, t} end return t");
        const auto toLua
            = m_sandbox->result("return app.json.parse('[' .. ('1,'):rep(1000) .. '1]')");
        // Restored before the comparisons, since a failed QCOMPARE leaves the method and later
        // tests would run with 1000.
        mostLuaEntries = usual;
        QCOMPARE(fromLua, "value has more than 1000 entries");
        QCOMPARE(toLua, "value has more than 1000 entries");
    }

    void memoryHasALimit()
    {
        // The number at the end makes each string different; Lua stores equal strings once, and
        // the memory would hardly grow.
        const auto fill
            = "filled = {} while true do filled[#filled + 1] = ('x'):rep(1e5) .. #filled end";
        QCOMPARE(m_sandbox->result(fill), "not enough memory");
        m_sandbox->onQueue([&] {
            auto& engine = m_sandbox->api().engine();
            QVERIFY(engine.memoryUsage() <= 268'435'456);
            // Pushing the arguments is what fails here.
            QVERIFY_EXCEPTION_THROWN(engine.call("type", { QString(1'000'000, 'x') }), LuaError);
            engine.execute("filled = nil");
            QCOMPARE(engine.call("type", { "x" }), Value("string"));
        });
    }

    /// The program runs for days after it.
    void memoryOfHeavyWorkIsGivenBack()
    {
        // About 100 MB of strings, garbage once the run ends. No later script triggers a
        // collection, so it must have happened by the time the usage is read.
        m_sandbox->run("local t = {} for i = 1, 1000 do t[i] = ('x'):rep(1e5) .. i end");
        m_sandbox->onQueue([&] { QVERIFY(m_sandbox->api().engine().memoryUsage() < 10'000'000); });
    }

    void whoCatchesTheEndOfTheMemoryGoesOn()
    {
        // Large pieces, then small ones up to the last byte.
        m_sandbox->run(R"lua(
            local filled = {}
            local function fill(size)
                while true do filled = { filled, ("x"):rep(size) .. tostring({}) } end
            end
            pcall(fill, 1e5)
            pcall(fill, 1e3)
            pcall(fill, 10)
        )lua");
        // The caught errors leave the memory almost full with a table nobody can reach any more.
        // These 100 MB fit under the limit only if that table is collected first.
        QCOMPARE(m_sandbox->result("return ('x'):rep(1e8):len()"), "100000000");
    }

    // Follows one coroutine from request to request. The test plays the part of whoever answers
    // them: what it passes to resumeCoroutine becomes the result of the waiting sleep().
    void coroutineRunsInSteps()
    {
        m_sandbox->onQueue([&] {
            auto& api = m_sandbox->api();
            std::optional<LuaFunction> function;
            QStringList waits;
            api.registerHiddenFunctions({
                { .name = "start",
                    .handler = [&](LuaPluginAPI&, const LuaArguments& arguments) -> LuaResult {
                        function = arguments.function(0);
                        return LuaResult::nothing();
                    } },
                { .name = "sleep",
                    .handler = [](LuaPluginAPI& api, const LuaArguments&) -> LuaResult {
                        // A request can be answered only if the coroutine can pause; elsewhere the
                        // handler has to return its value at once.
                        if (api.isInCoroutine())
                            return LuaResult::request("sleep", { { "ms", 5 } });
                        return "blocked";
                    } },
            });
            auto& engine = api.engine();
            // The first two sleeps pause, also through pcall. In an inner coroutine and under
            // table.sort, a C function that can't be yielded across, the handler can't send a
            // request and gives blocked at once.
            engine.execute(R"(start(function(a)
                local direct = sleep()
                local protected = select(2, pcall(sleep))
                local inner = coroutine.wrap(sleep)()
                local compared
                table.sort({2, 1}, function(a, b) compared = sleep() return a < b end)
                return {a, direct, protected, inner, compared, (coroutine.yield(foreignData()))}
            end))");
            const auto coroutine = engine.createCoroutine(*function);

            auto step = engine.resumeCoroutine(coroutine, { 1 });
            QVERIFY(!step.isFinished && step.request);
            QCOMPARE(step.request->operation, "sleep");
            QCOMPARE(step.request->parameters["ms"], Value(5));
            step = engine.resumeCoroutine(coroutine, { "first" });
            QVERIFY(step.request);
            step = engine.resumeCoroutine(coroutine, { "second" });
            // A table is a plain value, whatever it holds.
            QVERIFY(!step.isFinished && !step.request);
            QCOMPARE(step.value["__async_op"], Value("shell.execute"));
            QCOMPARE(engine.coroutineStatus(coroutine), "suspended");
            step = engine.resumeCoroutine(coroutine, { "third" });
            QVERIFY(step.isFinished);
            QCOMPARE(
                step.value, Value::list({ 1, "first", "second", "blocked", "blocked", "third" }));
            QCOMPARE(engine.coroutineStatus(coroutine), "dead");
            QVERIFY_EXCEPTION_THROWN(engine.resumeCoroutine(coroutine), LuaError);

            engine.execute("start(function() while true do end end)");
            const auto endless = engine.createCoroutine(*function);
            try {
                engine.resumeCoroutine(endless);
                QFAIL("runs without a limit");
            } catch (const LuaError& error) {
                QVERIFY(error.text().endsWith(instructionLimit));
            }
            try {
                engine.resumeCoroutine(endless);
                QFAIL("goes on after an error");
            } catch (const LuaError& error) {
                QCOMPARE(error.text(), "Coroutine not resumable, status: 2");
            }

            // A function that ends its own coroutine still finishes its step.
            qint64 own = 0;
            api.registerHiddenFunctions({ { .name = "release",
                .handler = [&](LuaPluginAPI& api, const LuaArguments&) -> LuaResult {
                    api.engine().releaseCoroutine(own);
                    return LuaResult::nothing();
                } } });
            // release drops the engine's hold while the coroutine runs, and the collector follows
            // at once; something else must keep it alive until the step is over.
            engine.execute("start(function() release() collectgarbage() return {'end'} end)");
            // The handler reads own by reference, so it must be set before the first resume.
            own = engine.createCoroutine(*function);
            QCOMPARE(engine.resumeCoroutine(own).value, Value::list({ "end" }));
            QVERIFY(!engine.coroutineStatus(own));
        });
    }

    void keptFunctionOutlivesItsPlugin()
    {
        std::optional<LuaFunction> function;
        m_sandbox->onQueue([&] {
            m_sandbox->api().registerHiddenFunctions({ { .name = "keep",
                .handler = [&](LuaPluginAPI&, const LuaArguments& arguments) -> LuaResult {
                    function = arguments.options(0).function("onEvent");
                    return function.has_value();
                } } });
        });
        QCOMPARE(m_sandbox->result("return keep({onEvent = function(x) seen = x end})"), "true");
        function->post({ "event" });
        QCOMPARE(m_sandbox->result("return seen"), "\"event\"");

        // The plugin's finalizers run while Lua closes, and may call the application.
        m_sandbox->run("getmetatable(newproxy(true)).__gc = function() pcall(echo, 1) end");
        m_sandbox->unload();
        // After unloading, post must pass quietly, since nobody waits for its result, while call
        // has to throw because its caller does.
        function->post({ "late" });
        QVERIFY_EXCEPTION_THROWN(function->call(), LuaError);
    }

private:
    TestContainer m_container;
    std::optional<GermanFormats> m_formats;
    std::unique_ptr<PluginSandbox> m_sandbox;
};

QTEST_MAIN(LuaEngineTest)
#include "LuaEngineTest.moc"
