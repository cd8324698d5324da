/*
 * Checks which of the selected paths a LuaPluginMenuItem accepts, and what it takes over from a
 * MenuTemplate. Each row holds a rule that alters a default item, the names selected and the names
 * expected, separated by spaces. choosesItems() turns the names into paths in a folder with real
 * files, because the kind of a path and the right to execute it come from the disk.
 */
#include "Core/PluginHost/LuaPluginMenuItem.h"
#include "Core/Data/MenuTemplate.h"
#include "Platform/Base/Files/Files.h"

#include <QTemporaryDir>
#include <QTest>

namespace {

using Item = LuaPluginMenuItem;
using Rule = std::function<void(Item&)>;
using Patterns = QStringList;

}

class LuaPluginMenuItemTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        for (const auto* file : { "photo.PNG", "photo.png.txt", "a.tar.gz", ".bashrc", "cab" })
            Files::replaceContents(m_folder.filePath(file), "");
        Files::replaceContents(m_folder.filePath("run"), "", 0744);
        Files::makeFolder(m_folder.filePath("source"));
        Files::makeFolder(m_folder.filePath("build"));
    }

    void choosesItems_data()
    {
        QTest::addColumn<Rule>("rule");
        QTest::addColumn<QString>("selection");
        QTest::addColumn<QString>("expected");

        const auto row
            = [](const char* name, const Rule& rule, const char* selection, const char* expected) {
                  QTest::newRow(name) << rule << selection << expected;
              };
        const auto files = [](const char* type, const Patterns& patterns) {
            return Rule([=](Item& item) {
                item.fileMatchType = type;
                item.fileMatchPatterns = patterns;
            });
        };
        // By default files and folders both pass, files first, and a path that doesn't exist is
        // left out.
        row(
            "files before folders", [](Item&) {}, "source cab missing", "cab source");
        // With neither flag set, paths pass unchecked: even the one that doesn't exist stays, in
        // the order of the selection.
        row(
            "neither flag", [](Item& item) { item.showOnFiles = item.showOnFolders = false; },
            "source missing cab", "source missing cab");
        row(
            "files only", [](Item& item) { item.showOnFolders = false; }, "source", "");
        row(
            "nothing selected", [](Item& item) { item.showOnFiles = item.showOnFolders = false; },
            "", "");

        // The file's extension is compared in lower case, so PNG becomes png. Only the last part
        // counts: photo.png.txt is a txt.
        row("extension", files("extension", { "png" }), "photo.PNG photo.png.txt", "photo.PNG");
        row("last extension", files("extension", { "gz" }), "a.tar.gz", "a.tar.gz");
        // Patterns are not adapted to that: png equals neither PNG nor .png.
        row("pattern as written", files("extension", { "PNG", ".png" }), "photo.PNG", "");
        // What follows a leading dot is no extension, so .bashrc matches the empty pattern just
        // like cab.
        row("no extension", files("extension", { "" }), ".bashrc cab photo.PNG", ".bashrc cab");
        row("no patterns", files("extension", {}), "cab", "cab");
        row("other type", files("general", { "png" }), "cab", "cab");
        // The broken expression is skipped, and the other one still matches.
        row("expression", files("regex", { "(", "^c" }), "cab .bashrc", "cab");
        // A list without a usable expression lets nothing through, while an empty list sets no
        // condition.
        row("only broken ones", files("regex", { "(" }), "cab", "");
        row(
            "executable", [](Item& item) { item.fileExecutableOnly = true; }, "cab run", "run");

        // Files and folders are counted apart: one file is fewer than two, so cab drops out and
        // source stays.
        row(
            "too few", [](Item& item) { item.minFiles = 2; }, "cab source", "source");
        // Above the limit none is kept, not even the first.
        row(
            "too many", [](Item& item) { item.maxFiles = 1; }, "cab run", "");
        row(
            "bounds of folders", [](Item& item) { item.minFolders = item.maxFolders = 1; }, "build",
            "build");

        const auto folders = [](const char* type) {
            return Rule([=](Item& item) {
                item.folderMatchType = type;
                item.folderMatchPatterns = Patterns { "^s" };
            });
        };
        row("folder expression", folders("regex"), "build source cab", "cab source");
        // Folders aren't chosen by extension: the pattern is ignored and both stay.
        row("folder extension", folders("extension"), "build source", "build source");
    }
    void choosesItems()
    {
        QFETCH(Rule, rule);
        QFETCH(QString, selection);
        Item item;
        rule(item);
        QStringList paths;
        for (const auto& name : selection.split(' ', Qt::SkipEmptyParts))
            paths.append(m_folder.filePath(name));
        const auto found = item.matchingItems(paths).replaceInStrings(m_folder.path() + '/', "");
        QTEST(found.join(' '), "expected");
        // Both methods must agree: an item shows if at least one path matches.
        QCOMPARE(item.shouldShow(paths), !found.isEmpty());
    }

    void readsTemplates()
    {
        MenuTemplate entry("Title", ActionType::plugin, false, 0);
        entry.identifier = "library";
        entry.showInStatusBar = true;
        entry.fileMatchPatterns = "png";
        QCOMPARE(Item(entry).id, "library");
        // The template has this flag and a pattern set, yet neither reaches the item.
        QVERIFY(!Item(entry).showInStatusBar);
        QVERIFY(!Item(entry).fileMatchPatterns);
        // Once it is set, pluginMenuId takes precedence over identifier.
        entry.pluginMenuId = "run";
        QCOMPARE(Item(entry).id, "run");
    }

private:
    const QTemporaryDir m_folder;
};

QTEST_APPLESS_MAIN(LuaPluginMenuItemTest)
#include "LuaPluginMenuItemTest.moc"
