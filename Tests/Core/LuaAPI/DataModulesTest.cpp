#include "Core/Plugins/PluginSettings.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/PropertyList.h"
#include "Platform/Base/Values/RegularExpression.h"
#include "Tests/Support/LuaCases.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/TestContainer.h"

#include <QTest>

/// What plugins do with texts, dates, paths, colours and data formats. Most cases stand in
/// DataModules.lua.
class DataModulesTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        qputenv("TZ", "Europe/Berlin");
        QLocale::setDefault(QLocale("de_DE"));
        m_container = std::make_unique<TestContainer>();
        m_sandbox = std::make_unique<PluginSandbox>();
        m_sandbox->run("folder = '" + m_container->path() + "/'");
    }
    void cleanupTestCase()
    {
        m_sandbox.reset();
        m_container.reset();
    }

    void withoutArguments_data()
    {
        QTest::addColumn<QString>("functions");
        const auto row
            = [](const char* answer, const char* functions) { QTest::newRow(answer) << functions; };
        row("nil: Missing JSON string argument", "json.parse");
        row("nil: Missing data argument", "json.stringify");
        row("nil: Missing path argument",
            "json.readFile csv.parseFile xml.parseFile plist.read plist.getValue path.basename "
            "path.name path.extension path.dirname path.normalize path.expandTilde path.absolute "
            "path.components path.split path.splitext");
        row("false: Missing path argument",
            "plist.setValue plist.removeValue plist.hasKey path.isAbsolute path.isRelative "
            "path.hasExtension path.exists path.isDirectory path.isFile path.isSymlink");
        row("false: Missing path or data argument", "json.writeFile plist.write");
        row("nil: Missing string argument",
            "string.trim string.trimLeft string.trimRight string.upper string.lower "
            "string.capitalize string.camelCase string.snakeCase string.kebabCase string.reverse");
        row("nil: Missing string or separator argument", "string.split");
        row("nil: Missing array or separator argument", "string.join");
        row("false: Missing string or prefix argument", "string.startsWith");
        row("false: Missing string or suffix argument", "string.endsWith");
        row("false: Missing string or substr argument", "string.contains");
        row("nil: Missing template argument", "string.format");
        row("nil: Missing string or length argument", "string.padLeft string.padRight");
        row("nil: Missing string or count argument", "string.repeat");
        row("nil: Missing string or start argument", "string.substring");
        row("nil: Invalid string or index argument", "string.charAt");
        row("nil: Missing string, old or new argument", "string.replace string.replaceAll");
        row("nil: Missing string or substr argument", "string.remove string.removeAll");
        row("boolean", "string.isEmpty");
        row("number",
            "string.length string.indexOf string.lastIndexOf date.now date.nowMs date.year "
            "date.month date.day date.hour date.minute date.second date.weekday date.dayOfYear");
        row("string",
            "date.today date.time date.format date.iso url.encodeQuery url.encode url.decode "
            "path.home path.temp path.desktop path.documents path.downloads path.applications "
            "path.caches path.movies path.music path.pictures i18n.locale");
        row("table", "url.decodeQuery settings.getAll i18n.locales");
        row("nil: This desktop has no such folder", "path.library");
        row("nil: Missing dateString argument", "date.parse");
        row("nil: Missing timestamp, value or unit argument", "date.add");
        row("nil: Missing timestamp1 or timestamp2 argument", "date.diff");
        row("nil: Missing timestamp or unit argument", "date.startOf date.endOf");
        row("false: Missing timestamp arguments", "date.isBefore date.isAfter date.isSame");
        row("false: Missing timestamp argument", "date.isToday date.isWeekend");
        row("false: Missing year argument", "date.isLeapYear");
        row("nil: Missing string or pattern argument",
            "regex.match regex.matchAll regex.find regex.findAll regex.groups regex.split");
        row("false: Missing string or pattern argument", "regex.test");
        row("nil: Missing string, pattern or replacement argument",
            "regex.replace regex.replaceAll");
        row("nil: Missing key argument", "settings.get i18n.t");
        row("false: Missing key argument", "settings.set settings.remove settings.has i18n.has");
        row("nil: Missing URL argument", "url.parse");
        row("nil: Missing components table argument", "url.build");
        row("nil: Missing text argument", "csv.parse xml.parse");
        row("nil: Missing rows argument (expected array of arrays)", "csv.generate");
        row("false: Missing path or rows argument", "csv.generateFile");
        row("nil: Missing document table argument", "xml.generate");
        row("nil: Missing color string argument", "color.parse");
        row("nil: Missing r, g, b arguments (0-255)", "color.hex color.hsl color.hsv");
        row("nil: Missing hex color argument",
            "color.rgb color.lighten color.darken color.isLight");
        row("nil: Missing h, s, l arguments", "color.fromHSL");
        row("nil: Missing h, s, v arguments", "color.fromHSV");
        row("nil: Missing two hex color arguments", "color.blend color.contrast");
        row("nil: Missing path arguments", "path.join");
        row("nil: Missing path or base argument", "path.relative");
        row("nil: Missing path or extension argument", "path.withExtension");
        row("nil: Missing path or name argument", "path.withName");
        row("nil: Missing path or basename argument", "path.withBasename");
        row("nil: Missing path or dirname argument", "path.withDirname");
        row("nil: Missing domain or key argument", "defaults.read");
        row("false: Missing domain or key argument", "defaults.delete");
        row("false: Missing domain, key, or value argument", "defaults.write");
        row("nil: Missing domain argument", "defaults.readAll");
        row("false: Usage: app.keychain.set(key, value)", "keychain.set");
        row("nil: Usage: app.keychain.get(key)", "keychain.get");
        row("false: Usage: app.keychain.delete(key)", "keychain.delete");
    }

    void withoutArguments()
    {
        QFETCH(QString, functions);
        for (const auto& function : functions.split(' ')) {
            const auto answer = m_sandbox->run("local value, failure = app['"
                + QString(function).replace(".", "']['")
                + "']()\n"
                  "return failure and tostring(value) .. ': ' .. failure.message or type(value)");
            QCOMPARE(function + ' ' + answer.text().value_or("?"),
                function + ' ' + QTest::currentDataTag());
        }
    }

    void results_data() { addLuaCases("Core/LuaAPI/DataModules.lua"); }

    void results()
    {
        QFETCH(QString, code);
        QTEST(m_sandbox->result(code), "result");
    }

    void timesThatSummerTimeSkipsComeLater()
    {
        qputenv("TZ", "America/Santiago");
        const auto result = m_sandbox->result(
            "local d = app.date\n"
            "return { d.format(d.parse('06.09.26', 'dd.MM.yy')),"
            " d.format(d.parse('2026-09-06 00:30:00')), d.parse('2026-09-06 24:30:00') == nil,"
            " d.parse('31.09.26', 'dd.MM.yy') == nil,"
            " d.format(d.endOf(d.parse('2026-09-06 12:00:00'), 'day')) }");
        qputenv("TZ", "Europe/Berlin");
        QCOMPARE(result,
            "[\"2026-09-06 01:00:00\",\"2026-09-06 01:30:00\",true,true,\"2026-09-06 23:59:59\"]");
    }

    /// The library for dates doesn't know yet that summer time has been abolished there.
    void timeZonesFollowTheSystem()
    {
        qputenv("TZ", "America/Mexico_City");
        const auto result = m_sandbox->result("local d, july = app.date, 1784116800\n"
                                              "return { d.format(july), d.parse(d.format(july)) }");
        const auto july = QDateTime::fromSecsSinceEpoch(1784116800);
        const auto expected = july.toString("'[\"'yyyy-MM-dd HH:mm:ss'\",1784116800]'");
        qputenv("TZ", "Europe/Berlin");
        QCOMPARE(result, expected);
    }

    void aSearchThatNeverEndsIsGivenUp()
    {
        const auto usual = std::exchange(RegularExpression::timeLimit, 100);
        const auto result
            = m_sandbox->result("return { app.regex.test(('a'):rep(60) .. 'b', '(a+)+$') }");
        RegularExpression::timeLimit = usual;
        QVERIFY2(result.contains("time out"), qPrintable(result));
    }

    void settingsAreTheFile()
    {
        const auto id = m_sandbox->api().pluginId();
        QCOMPARE(m_sandbox->result(
                     "return { app.settings.set('a', { 1, 2 }), app.settings.get('b', 'none') }"),
            "[true,\"none\"]");
        PluginSettings(id).setValue(Value("changed"), "a");
        QCOMPARE(m_sandbox->result("return { app.settings.get('a'), app.settings.has('b') }"),
            "[\"changed\",false]");
        QCOMPARE(m_sandbox->result("return { app.settings.set('n', nil), app.settings.has('n'), "
                                   "app.settings.get('n', 1), app.settings.remove('n') }"),
            "[true,false,1,true]");

        const auto file = m_container->path("PluginData/" + id + "/settings.json");
        Files::replaceContents(file, "{ damaged");
        QCOMPARE(m_sandbox->result("return { app.settings.get('a', 7), (app.settings.set('a', 1)), "
                                   "select(2, app.settings.getAll()).message:sub(1, 25) }"),
            "[7,false,\"Failed to load settings: \"]");
        QCOMPARE(Files::contents(file), "{ damaged");
        QCOMPARE(m_sandbox->result("return { app.settings.clear(), app.settings.getAll() }"),
            "[true,{}]");
    }

    void valuesThatCantBeReadArentMissing()
    {
        Files::makeFolder(m_container->path("Preferences/org.example.unread.plist"));
        QCOMPARE(m_sandbox->result("local _, one = app.defaults.read('org.example.unread', 'a')"
                                   " local _, all = app.defaults.readAll('org.example.unread')"
                                   " return { one and one.code, all and all.code }"),
            "[\"OPERATION_FAILED\",\"OPERATION_FAILED\"]");

        const auto settings
            = m_container->path("PluginData/" + m_sandbox->api().pluginId() + "/settings.json");
        if (Files::exists(settings))
            Files::remove(settings);
        Files::makeFolder(settings);
        const auto result = m_sandbox->result("local value, failure = app.settings.get('a', 7)"
                                              " return { value, failure and failure.code }");
        Files::remove(settings);
        QCOMPARE(result, "[7,\"OPERATION_FAILED\"]");
    }

    void changesOfPropertyLists_data()
    {
        QTest::addColumn<QString>("change");
        QTest::addColumn<QString>("list");
        const auto row = [](const char* change, const char* list) {
            QTest::newRow(change) << QString(change) << QString(list);
        };
        row("setValue(p, {'list', 4}, 'x')", "true [1,2,3,\"x\"]");
        row("setValue(p, {'list', 2.7}, {a = 1})", "true [1,{\"a\":1},3]");
        row("removeValue(p, {'list', 2})", "true [1,3]");
        row("removeValue(p, {'list', 4, 'deep'})", "true [1,2,3]");
        row("setValue(p, 'list', nil)", "true null");
        row("setValue(p, {'list', 5}, 1)",
            "array index out of bounds (plist arrays cannot have gaps) [1,2,3]");
        row("setValue(p, {'list', 0}, 1)", "array index must be >= 1 [1,2,3]");
        row("setValue(p, {'list', 'a'}, 1)",
            "keyPath conflict: expected a dictionary at this level [1,2,3]");
        row("setValue(p, {}, 1)", "keyPath must be a string or array of strings/numbers [1,2,3]");
        row("setValue(p, 'list', 'bell\\7')",
            "Failed to serialize plist: Property list: a text holds a control character [1,2,3]");
    }

    void changesOfPropertyLists()
    {
        QFETCH(QString, change);
        const auto path = m_container->path("a.plist");
        const auto date = QDateTime(QDate(2024, 1, 2), QTime(3, 4, 5), Qt::UTC);
        const auto never = QDateTime(QDate(4001, 1, 1), QTime(), Qt::UTC);
        const auto before
            = PropertyList::bytes(Value::dictionary({ { "list", Value::list({ 1, 2, 3 }) },
                                      { "a.b", QByteArray("\0\1", 2) }, { "date", date },
                                      { "never", never }, { "real", 2.5 }, { "negative", -1 } }),
                PropertyList::Form::Binary);
        Files::replaceContents(path, before);
        const auto code = "local p = '" + path
            + "'\n"
              "local value, failure = app.plist."
            + change
            + "\n"
              "return (failure and failure.message or tostring(value)) .. ' '"
              " .. (app.json.stringify(app.plist.getValue(p, 'list')) or 'null')";
        QTEST(m_sandbox->run(code).text().value_or("?"), "list");

        const auto after = PropertyList::parse(Files::contents(path));
        QCOMPARE(after["a.b"].bytes(), QByteArray("\0\1", 2));
        QCOMPARE(after["date"].date(), date);
        QCOMPARE(after["never"].date(), never);
        QCOMPARE(after["negative"].integer(), -1);
        QCOMPARE(m_sandbox->result("return { app.plist.getValue('" + path
                     + "', 'a.b'), app.plist.getValue('" + path + "', 'date') }"),
            R"json(["AAE=","2024-01-02T03:04:05Z"])json");
    }

private:
    std::unique_ptr<TestContainer> m_container;
    std::unique_ptr<PluginSandbox> m_sandbox;
};

QTEST_MAIN(DataModulesTest)
#include "DataModulesTest.moc"
