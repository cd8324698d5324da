/*
 * Reads the program's own sources and language tables as text and checks them against rules no
 * compiler enforces. Helpers turn a folder into sources, a source into its includes or string
 * literals, and a header into the names of its constants. The tests walk the list of layers or
 * rooms, mostly gather the offences in a list and fail once with all of them. Everything rests on
 * regular expressions and exact spelling, so a change of formatting in the sources can change what
 * is found. The environment variable TEVOLTA_SOURCES has to name the root of the sources.
 */
#include "Core/Data/FactoryTemplates.h"
#include "Core/Plugins/PluginPermissionRegistry.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/Json.h"

#include <QDir>
#include <QDirIterator>
#include <QRegularExpression>
#include <QTest>

namespace {

/// Each folder and what its files may include besides their own.
// clang-format off
const QList<std::pair<QString, QStringList>> layers {
    { "Platform/Base", {} },
    { "Platform/Images", { "Platform/Base" } },
    { "Platform/Desktop", { "Platform/Base", "Platform/Images" } },
    { "Common/Views", { "Platform" } },
    { "TevoltaHelper", { "Platform/Base" } },
    { "Core", { "Platform", "Common/Views", "TevoltaHelper/Protocol" } },
    { "Features", { "Platform", "Common/Views", "Core" } },
    { "App", { "Platform", "Common/Views", "Core", "Features" } },
    { "Tevolta_Plugin", { "Platform", "Core" } },
    { "FileManager", { "Platform/Base" } },
    { "WebPanels", { "Platform" } },
    { "UpdateInstaller", { "Platform/Base", "Core/Data/VersionComparator.h", "Core/Updates/SignedUpdate.h" } },
};
// clang-format on

/// The rooms of folders, each list from below; "" stands for the files beside the rooms.
const QList<std::pair<QString, QStringList>> rooms {
    { "App", { "Menus", "" } },
    { "Core",
        { "Data", "Logging", "IPC", "Analytics", "Updates", "UI", "Plugins", "Lua", "LuaAPI",
            "PluginHost", "Actions" } },
    { "Core/LuaAPI", { "", "Modules" } },
    { "Features", { "About", "PluginManager", "MenuEditor", "Preferences" } },
    { "Features/About", { "", "Controllers" } },
    { "Features/MenuEditor", { "ViewModels", "Views", "Controllers" } },
    { "Features/MenuEditor/Views", { "", "Designer", "Inspector", "Onboarding" } },
    { "Features/PluginManager", { "Controllers" } },
    { "Features/Preferences", { "", "Controllers" } },
    { "Platform/Desktop",
        { "Windows", "Look", "Input", "Programs", "Devices", "Dialogs", "Panel" } },
};

// The path is relative to the root of the sources, so it can be compared with includes and with
// the folders listed above.
struct Source {
    QString path;
    QString text;
};

QDir sourceRoot() { return QDir(qEnvironmentVariable("TEVOLTA_SOURCES")); }

// Goes through all folders below. A folder that doesn't exist gives an empty list and no error, so
// callers that depend on it have to check.
QList<Source> sourcesBelow(const QString& folder)
{
    const auto root = sourceRoot();
    QList<Source> sources;
    QDirIterator files(
        root.filePath(folder), { "*.cpp", "*.h" }, QDir::Files, QDirIterator::Subdirectories);
    while (files.hasNext()) {
        const auto path = files.next();
        sources.append({ root.relativeFilePath(path), QString::fromUtf8(Files::contents(path)) });
    }
    return sources;
}

// The slash keeps "Platform/Baseline.h" out of "Platform/Base". Equality lets a single header
// stand in the list of allowed places.
bool liesIn(const QString& file, const QString& place)
{
    return file == place || file.startsWith(place + '/');
}

// Finds quoted includes with a folder in their path, at the start of a line. Those in angle
// brackets and bare names such as "SourceRulesTest.moc" are left out.
QStringList includesOf(const Source& source)
{
    static const QRegularExpression include(
        "^#include \"([^\"]+/[^\"]+)\"", QRegularExpression::MultilineOption);
    QStringList included;
    for (const auto& match : include.globalMatch(source.text))
        included.append(match.captured(1));
    return included;
}

/// What the sources in the folder include from places that aren't allowed to them.
QStringList forbiddenIncludes(const QString& folder, const QStringList& allowedPlaces)
{
    const auto sources = sourcesBelow(folder);
    // An empty folder counts as an offence. Otherwise a renamed folder would pass, as there would
    // be nothing in it to object to.
    if (sources.isEmpty())
        return { "nothing in " + folder };
    QStringList wrong;
    for (const auto& source : sources) {
        for (const auto& included : includesOf(source)) {
            const bool isAllowed = std::any_of(allowedPlaces.begin(), allowedPlaces.end(),
                [&](const QString& place) { return liesIn(included, place); });
            if (!isAllowed)
                wrong.append(source.path + " includes " + included);
        }
    }
    return wrong;
}

/// The room of the folder that this file below it lies in.
QString roomOf(const QString& file, const QString& folder)
{
    // For the folder "Core", "Core/Data/MenuItem.h" gives "Data". A file directly in the folder
    // gives a null string, which equals the "" in the list of rooms.
    const auto inside = file.mid(folder.size() + 1);
    return inside.contains('/') ? inside.section('/', 0, 0) : QString();
}

// A backslash takes the next character with it, so an escaped quote doesn't end the literal.
const QString literalContents = "((?:[^\"\\\\\n]|\\\\.)*)";
// The outer group is the first and holds the whole run of neighbouring literals, quotes included.
// The group from literalContents becomes the second.
const QString literals = "((?:\"" + literalContents + "\"\\s*)+)";

/// The texts of neighbouring literals, as the compiler joins them.
QString joined(const QString& neighbours)
{
    static const QRegularExpression literal('"' + literalContents + '"');
    QString text;
    for (const auto& match : literal.globalMatch(neighbours))
        text += match.captured(1);
    // Just these two escapes are resolved; others stay as they are written in the source.
    return text.replace("\\n", "\n").replace("\\\"", "\"");
}

// The first group of the pattern has to be a run of literals, as in `literals`. Lines that hold
// nothing but a comment are removed first, or words quoted there would count as texts. A comment
// behind code stays.
QStringList textsFound(const QString& pattern, const QString& source)
{
    static const QRegularExpression comment("^\\s*//.*$", QRegularExpression::MultilineOption);
    QStringList texts;
    for (const auto& match :
        QRegularExpression(pattern).globalMatch(QString(source).remove(comment)))
        texts.append(joined(match.captured(1)));
    return texts;
}

/// What these write for logs and reports is Chinese whatever the user's language.
const QStringList writersOfLogs { "App/Menus/StatusBarMenuBuilder.cpp",
    "Core/Actions/OutputView.cpp", "Core/Logging/ScriptLogger.cpp",
    "Core/PluginHost/PluginBootstrap.cpp",
    "Features/Preferences/Controllers/PreferencesDiagnosticsViewController.cpp" };

/// The Chinese texts that the user may read.
QStringList shownTexts(const Source& source)
{
    static const QRegularExpression chinese("\\p{Han}");
    const bool writesLogs = writersOfLogs.contains(source.path);
    // In the files that write logs, a text counts only as the first argument of localized();
    // elsewhere each literal counts. The added prefix has no capturing group, so the literals
    // remain the first one.
    return textsFound(writesLogs ? "\\blocalized\\(\\s*" + literals : literals, source.text)
        .filter(chinese);
}

/// The tables of a language, each with its name.
QList<std::pair<QString, Value::Dictionary>> tablesOf(const QString& language)
{
    const QDir folder(sourceRoot().filePath("Resources/" + language + ".lproj"));
    QList<std::pair<QString, Value::Dictionary>> tables;
    // Each file has to hold an object at its top level, since the result is dereferenced at once.
    for (const auto& name : folder.entryList({ "*.json" }))
        tables.append({ language + '/' + name,
            *Json::parse(Files::contents(folder.filePath(name))).dictionary() });
    return tables;
}

/// The names of the constants in a namespace of this header.
QStringList constantsOf(const QString& space, const QString& header)
{
    // The type may consist of word characters and angle brackets. A constant whose type contains
    // "::", a comma or a blank isn't found.
    static const QRegularExpression constant(
        "^inline const [\\w<>]+ (\\w+)", QRegularExpression::MultilineOption);
    const auto text = QString::fromUtf8(Files::contents(sourceRoot().filePath(header)));
    // Takes what stands between the opening line of the namespace and the first closing brace at
    // the start of a line. If the namespace isn't found, the list is empty, which the tests check
    // before they use it.
    const auto contents = text.section("\nnamespace " + space + " {", 1).section("\n}\n", 0, 0);
    QStringList names;
    for (const auto& match : constant.globalMatch(contents))
        names.append(match.captured(1));
    return names;
}

// Reduces placeholders to their sorted kinds, so a translation may reorder them: "%1$@: %2$d" and
// "%d, %@" both give "@" and "d". A missing one or another kind still shows.
QStringList placeholders(const QString& text)
{
    static const QRegularExpression placeholder("%(?:\\d\\$)?[@d]");
    QStringList found;
    for (const auto& match : placeholder.globalMatch(text))
        found.append(match.captured().right(1));
    found.sort();
    return found;
}

}

class SourceRulesTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void layersUseOnlyThoseBelow()
    {
        QStringList wrong;
        // A folder may include its own files, which the list of layers doesn't repeat.
        for (const auto& [folder, allowed] : layers)
            wrong += forbiddenIncludes(folder, allowed + QStringList { folder });
        QVERIFY2(wrong.isEmpty(), qUtf8Printable('\n' + wrong.join('\n')));
    }

    void roomsUseOnlyThoseBelow()
    {
        QStringList wrong;
        for (const auto& [folder, fromBelow] : rooms) {
            QSet<QString> used;
            for (const auto& source : sourcesBelow(folder)) {
                const auto room = roomOf(source.path, folder);
                used.insert(room);
                if (!fromBelow.contains(room))
                    wrong.append(source.path + " lies in no known room");
                // The position in the list is the height. In "Core", "Data" is 0 and "Logging" is
                // 1, so a file in "Data" that includes one from "Logging" is reported, and the
                // reverse is allowed. A file in an unknown room has the height -1, so its includes
                // from known rooms are reported as well.
                for (const auto& included : includesOf(source)) {
                    if (liesIn(included, folder)
                        && fromBelow.indexOf(roomOf(included, folder)) > fromBelow.indexOf(room))
                        wrong.append(source.path + " includes " + included);
                }
            }
            // A room without files is reported too, which keeps names of removed folders out of
            // the list.
            for (const auto& room : fromBelow) {
                if (!used.contains(room))
                    wrong.append("nothing in " + folder + '/' + room);
            }
        }
        QVERIFY2(wrong.isEmpty(), qUtf8Printable('\n' + wrong.join('\n')));
    }

    void everyBuiltinOperationIsBuiltAndOffered()
    {
        const auto operations = constantsOf("BuiltinOperation", "Core/Data/StoredTexts.h");
        // Without this, a header that no longer fits the pattern would let the loop below pass
        // with nothing checked.
        QVERIFY(!operations.isEmpty());
        for (const char* table :
            { "Core/Actions/MenuActionExecutor+Builtin.cpp", "Core/Data/FactoryTemplates.cpp" }) {
            const auto text = QString::fromUtf8(Files::contents(sourceRoot().filePath(table)));
            for (const auto& name : operations)
                QVERIFY2(text.contains("{ BuiltinOperation::" + name + ','),
                    qPrintable(QString("%1 has no row for %2").arg(table, name)));
        }
    }

    void everyPreferenceHasAControlAndAnEffect()
    {
        // The controls of the preferences and all other code are kept apart, because a preference
        // that is read just by its own control has no effect.
        QString panes;
        QString others;
        for (const auto& [folder, allowed] : layers) {
            for (const auto& source : sourcesBelow(folder))
                (source.path.startsWith("Features/Preferences/Controllers/") ? panes : others)
                    += source.text;
        }
        const auto preferences = constantsOf("Preferences", "Core/Data/Preferences.h");
        QVERIFY(!preferences.isEmpty());
        for (const auto& name : preferences) {
            const auto preference = "Preferences::" + name;
            QVERIFY2((panes + others).contains(preference + ".setValue("),
                qPrintable("Nothing sets " + preference));
            // Applies to preferences that a pane sets. One that is set elsewhere needs no control
            // that reads it.
            QVERIFY2(!panes.contains(preference + ".setValue(")
                    || panes.contains(preference + ".value("),
                qPrintable("The control doesn't show what is stored in " + preference));
            QVERIFY2(others.contains(preference + ".value("),
                qPrintable("Nothing outside its pane follows " + preference));
        }
    }

    void everyChineseTextHasItsEnglishOne()
    {
        Value::Dictionary english;
        for (const auto& [name, table] : tablesOf("en"))
            english.insert(table);

        QStringList wrong;
        for (const auto& [folder, allowed] : layers) {
            for (const auto& source : sourcesBelow(folder)) {
                for (const auto& text : shownTexts(source)) {
                    // A menu title has its translation under a key with this prefix; its
                    // placeholders aren't compared.
                    if (english.contains("menu.title." + text))
                        continue;
                    const auto translation = english.value(text).text();
                    if (!translation)
                        wrong.append(source.path + ": " + text);
                    else if (placeholders(*translation) != placeholders(text))
                        wrong.append(source.path + " has other placeholders: " + *translation);
                }
            }
        }
        QVERIFY2(wrong.isEmpty(), qUtf8Printable('\n' + wrong.join('\n')));
    }

    void chineseTextsAreWrittenAsTheDesktopsOwn()
    {
        Value::Dictionary chinese;
        for (const auto& [name, table] : tablesOf("zh"))
            chinese.insert(table);

        // The search is case-sensitive, and the word boundaries keep "Mac" from being found in
        // "Machine".
        static const QRegularExpression wordsOfOthers(
            "废纸篓|拷贝|点按|Finder|iCloud|macOS|\\bMac\\b");
        // Finds a Western mark directly behind a Chinese character or a closing corner bracket, as
        // in "完成:", and a placeholder in straight quotes. The quotes can be found because joined()
        // has removed their backslashes.
        static const QRegularExpression westernMarks("[\\p{Han}」][:;,?!]|\"%@\"");
        for (const auto& [folder, allowed] : layers) {
            for (const auto& source : sourcesBelow(folder)) {
                for (const auto& text : shownTexts(source)) {
                    // The text in the code is Chinese itself and is checked where the table has no
                    // other wording for it.
                    const auto shown = chinese.value(text).text().value_or(text);
                    QVERIFY2(!shown.contains(wordsOfOthers) && !shown.contains(westernMarks),
                        qUtf8Printable(source.path + ": " + shown));
                }
            }
        }
    }

    void everyTextOfTheTablesIsUsedAndStandsOnce()
    {
        QSet<QString> used;
        for (const auto& [folder, allowed] : layers) {
            for (const auto& source : sourcesBelow(folder)) {
                // All literals count here, not just the Chinese ones, since a key of the tables
                // may be in any script.
                const auto texts = textsFound(literals, source.text);
                used.unite({ texts.begin(), texts.end() });
            }
        }
        // The keys from here on are put together from parts, so they stand in no source as one
        // literal and have to be built in the same way.
        for (const auto& menuTemplate : factoryTemplates())
            used += { "menu.title." + menuTemplate.title, "template.title." + menuTemplate.title };
        for (const auto group : allMenuGroups)
            used.insert("menu.title." + storedTitle(group));
        for (const auto& permission : PluginPermissionRegistry::all())
            used += { "permission.name." + permission.name, "permission.desc." + permission.name };
        for (const char* folder : { "Resources/Symbols", "Resources/Images/Builtin" }) {
            for (const auto& picture : QDir(sourceRoot().filePath(folder)).entryInfoList()) {
                const auto name = picture.completeBaseName();
                // A picture "a.b.svg" allows the keys "icon.a", "icon.b" and "icon.a.b".
                for (const auto& part : name.split('.') + QStringList { name })
                    used.insert("icon." + part);
            }
        }

        QStringList wrong;
        for (const auto language : { "en", "zh" }) {
            // Starts anew for each language, because the same key belongs in both. Within a
            // language, a second sight of it means that two tables hold it.
            QSet<QString> seen;
            for (const auto& [name, table] : tablesOf(language)) {
                for (const auto& key : table.keys()) {
                    const auto text = key.text().value();
                    if (!used.contains(text))
                        wrong.append(name + " has what no code uses: " + text);
                    if (seen.contains(text))
                        wrong.append(name + " has what another table has: " + text);
                    seen.insert(text);
                }
            }
        }
        QVERIFY2(wrong.isEmpty(), qUtf8Printable('\n' + wrong.join('\n')));
    }
};

QTEST_GUILESS_MAIN(SourceRulesTest)
#include "SourceRulesTest.moc"
