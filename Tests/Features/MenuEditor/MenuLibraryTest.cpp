/*
 * Drives the template library pane through simulated clicks, keys and typing, then checks its
 * rows, context menus, drag data and what it sends to the editor. Tests share the template list
 * and two installed plugins that initTestCase sets up, and those that need the pane build a fresh
 * Library around them. Templates are loaded into the controller first, because searching,
 * selecting and clicking all look for rows by their displayed text. Search results depend on a
 * manual clock, so no test has to wait for the typing pause in real time. The deletion test alone
 * loads its templates from the database.
 */
#include "Common/Views/OutlineView.h"
#include "Common/Views/SearchField.h"
#include "Core/Data/AppDatabase.h"
#include "Features/MenuEditor/Controllers/MenuTemplateViewController.h"
#include "Features/MenuEditor/Views/DragPayload.h"
#include "Tests/Support/InstalledPlugin.h"
#include "Tests/Support/ManualClock.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/TestContainer.h"

#include <QDir>
#include <QMenu>
#include <QMimeData>
#include <QScrollBar>
#include <QTest>

using namespace std::chrono_literals;

namespace {

using Templates = MenuTemplateManager::Templates;

// Leaves the id alone: initTestCase numbers the shared templates afterwards, while the deletion
// test inserts its own into the database.
std::shared_ptr<MenuTemplate> makeTemplate(const QString& title,
    const std::optional<QString>& category, const std::optional<QString>& pluginId = {})
{
    auto menuTemplate = std::make_shared<MenuTemplate>(title, ActionType::script, false, 0);
    menuTemplate->category = category;
    menuTemplate->pluginId = pluginId;
    return menuTemplate;
}

/// The texts of all rows, each with a dot for every row that it lies in.
QStringList texts(const QAbstractItemModel& model, const QModelIndex& parent = {}, int level = 0)
{
    QStringList texts;
    for (int row = 0; row < model.rowCount(parent); ++row) {
        const auto index = model.index(row, 0, parent);
        texts << QString(level, '.') + index.data().toString();
        // The local list hides the function's name, so the recursive call needs the leading
        // colons.
        texts << ::texts(model, index, level + 1);
    }
    return texts;
}

QStringList titles(const Templates& templates)
{
    QStringList titles;
    for (const auto& menuTemplate : templates)
        titles << menuTemplate->title;
    return titles;
}

/// The library pane in a window, with a person in front of it.
struct Library {
    Library()
        : outline(*controller.view()->findChild<OutlineView*>())
    {
        // Clicks are aimed at row rectangles within the viewport, so the pane is made tall enough
        // to keep the rows from scrolling out of reach.
        controller.view()->resize(250, 900);
        controller.view()->show();
        controller.viewModel()
            .addTemplatesToEditor
            .subscribe([this](const Templates& templates) { added << titles(templates); })
            .disposedBy(bag);
        // A single template arrives through a different signal than a list does. Both are recorded
        // as a list of titles, so a test can compare them without caring which signal fired.
        controller.viewModel()
            .addToEditorTapped
            .subscribe(
                [this](const auto& menuTemplate) { added << QStringList(menuTemplate->title); })
            .disposedBy(bag);
    }

    void search(const QString& keyword)
    {
        controller.view()->findChild<SearchField*>()->setText(keyword);
        // The keyword takes effect only after a pause in typing. Moving the clock by 300 ms ends
        // that pause at once.
        clock.advance(300ms);
    }

    /// In the empty area below the rows when no row has this text.
    QPoint place(const QString& text) const
    {
        // The whole text has to match, case included, so "a" does not find "Archive" and "b" does
        // not find "B". The search starts at the first group and descends into plugins.
        const auto rows = outline.model()->match(outline.model()->index(0, 0), Qt::DisplayRole,
            text, 1, Qt::MatchExactly | Qt::MatchRecursive);
        return rows.isEmpty() ? outline.viewport()->rect().bottomLeft()
                              : outline.visualRect(rows.first()).center();
    }
    void click(const QString& text, Qt::MouseButton button = Qt::LeftButton,
        Qt::KeyboardModifiers modifiers = Qt::NoModifier) const
    {
        QTest::mouseClick(outline.viewport(), button, modifiers, place(text));
    }
    void select(const QStringList& texts) const
    {
        // Ctrl-clicks add to whatever is selected already, so an earlier selection has to go
        // first.
        outline.clearSelection();
        for (const auto& text : texts)
            click(text, Qt::LeftButton, Qt::ControlModifier);
    }

    // Declared before the controller, which is constructed with it.
    ManualClock clock;
    MenuTemplateViewController controller { clock };
    // Belongs to the controller's view, so it must be declared after the controller.
    OutlineView& outline;
    /// What was sent to the editor.
    QList<QStringList> added;
    // Declared last and so destroyed first: the subscriptions capture this struct and write to the
    // list above.
    DisposeBag bag;
};

}

/// The template library in English. The factory templates are stored with Chinese titles.
class MenuLibraryTest : public QObject {
    Q_OBJECT

public:
    // Qt Test calls this before it creates the application object, so the language is in place
    // before anything is translated.
    static void initMain() { qputenv("LANGUAGE", "en"); }

private Q_SLOTS:
    void initTestCase()
    {
        m_container.emplace();
        m_alpha.emplace("com.example.alpha");
        // The placeholder in the name is filled from locales/en.json, which gives the row "Alpha
        // tools". The settings field is what enables "Plugin Settings…" for this plugin.
        m_alpha->write("plugin.json", R"({ "id": "com.example.alpha", "name": "Alpha {{tool}}",
            "version": "1.0.0", "icon": "icon.png",
            "settings": { "fields": [{ "key": "level", "type": "text" }] } })");
        QVERIFY(QDir(m_alpha->path(".")).mkdir("locales"));
        m_alpha->write("locales/en.json", R"({ "tool": "tools" })");
        m_beta.emplace("com.example.beta");
        // Has no settings fields, so its settings entry is expected to be disabled. Its icon path
        // climbs out of the plugin's folder, for the icon test.
        m_beta->write("plugin.json",
            R"({ "id": "com.example.beta", "name": "beta", "version": "1.0.0", "icon": "../../x" })");

        const auto scripts = rawValue(MenuGroup::customScripts);
        const auto plugins = rawValue(MenuGroup::plugins);
        auto copyPath = makeTemplate("复制路径", rawValue(MenuGroup::builtinActions));
        copyPath->builtin = true;
        // The only template for the status bar menu. It must be absent from every context menu
        // expectation.
        auto statusBarOnly = makeTemplate("Watch", plugins, "com.example.beta");
        statusBarOnly->showInContextMenu = false;
        statusBarOnly->showInStatusBar = true;
        // The titles are deliberately out of display order. "Later" has a category that matches no
        // group and is expected under the built-in actions; "Gone" names a plugin that is not
        // installed here and is expected under "Unknown Plugin".
        m_templates = { makeTemplate("b", scripts), makeTemplate("a", scripts),
            makeTemplate("B", scripts), makeTemplate("Later", "of a newer version"), copyPath,
            makeTemplate("Zip", plugins, "com.example.alpha"),
            makeTemplate("Archive", plugins, "com.example.alpha"),
            makeTemplate("Go", plugins, "com.example.beta"), statusBarOnly,
            makeTemplate("Gone", plugins, "com.example.gone") };
        // Ids follow the position in the list: "a" is second and gets 2, "Zip" is sixth and gets
        // 6. The drag test relies on these numbers, so new templates belong at the end.
        for (int index = 0; index < m_templates.size(); ++index)
            m_templates[index]->id = index + 1;
    }

    void cleanupTestCase()
    {
        // The plugins go before the container, which lives until the test object is destroyed.
        m_alpha.reset();
        m_beta.reset();
    }

    void showsWhatFitsAndMatches_data()
    {
        QTest::addColumn<QString>("keyword");
        QTest::addColumn<MenuDisplayType>("menu");
        QTest::addColumn<QStringList>("expected");

        const auto context = MenuDisplayType::ContextMenu;
        const QStringList copyPath { "BUILT-IN ACTIONS", ".Copy Path" };
        QTest::newRow("everything")
            << "" << context
            << QStringList { "BUILT-IN ACTIONS", ".Copy Path", ".Later", "SCRIPTS", ".B", ".a",
                   ".b", "PLUGINS", ".Alpha tools", "..Archive", "..Zip", ".beta", "..Go",
                   ".Unknown Plugin", "..Gone" };
        QTest::newRow("the title that is shown") << "cOPY" << context << copyPath;
        QTest::newRow("the title that is stored") << "复制" << context << copyPath;
        QTest::newRow("with spaces around it") << " copy " << context << copyPath;
        // A match deep in the tree keeps its plugin and group as parents, but not its sibling
        // "Archive".
        QTest::newRow("inside a plugin")
            << "zip" << context << QStringList { "PLUGINS", ".Alpha tools", "..Zip" };
        // Groups without a matching template disappear too, so the expected list is empty.
        QTest::newRow("nothing") << "zzz" << context << QStringList();
        QTest::newRow("the other menu") << "" << MenuDisplayType::StatusBarMenu
                                        << QStringList { "PLUGINS", ".beta", "..Watch" };
    }

    void showsWhatFitsAndMatches()
    {
        QFETCH(QString, keyword);
        QFETCH(MenuDisplayType, menu);
        Library library;
        library.controller.loadTemplates(m_templates);
        // Set after loading, so the rows already shown have to be filtered again.
        library.controller.setMenuType(menu);
        library.search(keyword);
        QTEST(texts(*library.outline.model()), "expected");

        // Loading again must keep the keyword and the menu type that are already set.
        library.controller.loadTemplates(m_templates);
        QTEST(texts(*library.outline.model()), "expected");
        // No title contains the longer keyword, so even the rows that were just found have to go.
        library.search(keyword + "zzz");
        QCOMPARE(library.outline.model()->rowCount(), 0);
    }

    void arrowKeyLeadsToWhatIsFound()
    {
        Library library;
        library.controller.loadTemplates(m_templates);
        auto* search = library.controller.view()->findChild<SearchField*>();
        // The clock is not advanced in this test, so only the Down key can bring the pending
        // keyword into effect.
        QTest::keyClicks(search, "copy");
        // Before the pause that ends the typing.
        QTest::keyClick(search, Qt::Key_Down);
        const QStringList found { "BUILT-IN ACTIONS", ".Copy Path" };
        QCOMPARE(texts(*library.outline.model()), found);
    }

    void searchShowsTheFirstOfWhatIsFound()
    {
        Library library;
        library.controller.loadTemplates(m_templates);
        // Low enough that the rows found for "a" still need scrolling. If they all fitted, the
        // scroll value would be 0 whatever the search did, which is why the maximum is checked
        // first.
        library.controller.view()->resize(250, 200);
        library.outline.scrollToBottom();
        library.search("a");
        QVERIFY(library.outline.verticalScrollBar()->maximum() > 0);
        QCOMPARE(library.outline.verticalScrollBar()->value(), 0);
    }

    void pluginIconsStayInTheirFolder()
    {
        MenuTemplateViewModel library;
        library.loadTemplates(m_templates);
        const auto plugins = library.pluginSubGroups();
        // Plugins come in display order: alpha is first, beta second.
        QCOMPARE(plugins[0].iconPath, m_alpha->path("icon.png"));
        QVERIFY(!plugins[1].iconPath);
    }

    void contextMenuFollowsTheClickedRow_data()
    {
        QTest::addColumn<QString>("clicked");
        QTest::addColumn<QStringList>("selected");
        QTest::addColumn<QStringList>("expected");

        // Parentheses mark a disabled entry and "-" a separator, as the test builds them from the
        // actions.
        const QStringList unavailable { "(Add to Menu)" };
        const QStringList add { "Add to Menu" };
        const QStringList addOrDelete { "Add to Menu", "-", "Delete Template" };
        QTest::newRow("below the rows") << "" << QStringList { "a" } << unavailable;
        QTest::newRow("group") << "SCRIPTS" << QStringList { "a" } << unavailable;
        QTest::newRow("plugin") << "beta" << QStringList { "a" }
                                << QStringList("(Plugin Settings…)");
        QTest::newRow("factory template") << "Copy Path" << QStringList { "a" } << add;
        QTest::newRow("plugin's template")
            << "Zip" << QStringList() << QStringList { "Add to Menu", "-", "Plugin Settings…" };
        // The clicked row lies outside the selection and decides alone: "a" can be deleted
        // although the selected "Copy Path" cannot.
        QTest::newRow("own template") << "a" << QStringList { "Copy Path" } << addOrDelete;
        QTest::newRow("several") << "a" << QStringList { "a", "b" } << addOrDelete;
        // The clicked row is part of the selection, so the whole selection counts, and one factory
        // template is enough to remove the delete entry.
        QTest::newRow("several, one of the factory's")
            << "a" << QStringList { "a", "Copy Path" } << add;
    }

    void contextMenuFollowsTheClickedRow()
    {
        QFETCH(QString, clicked);
        QFETCH(QStringList, selected);
        Library library;
        library.controller.loadTemplates(m_templates);
        library.select(selected);
        // makeContextMenu takes no row, so this click has to come first to tell the pane which row
        // is meant.
        library.click(clicked, Qt::RightButton);

        QStringList entries;
        const auto menu = library.controller.makeContextMenu();
        for (const auto* action : menu->actions()) {
            const auto title = action->isSeparator() ? "-" : action->text();
            entries << (action->isEnabled() ? title : '(' + title + ')');
        }
        QTEST(entries, "expected");
        // A right click must not change how many rows are selected, even when it lands on another
        // row or on none.
        QCOMPARE(library.outline.selectedRows().size(), selected.size());
    }

    void doubleClickAndReturnAddTheSelection()
    {
        Library library;
        library.controller.loadTemplates(m_templates);
        library.select({ "Zip", "a", "b" });
        // Together with the next two calls this replays a real double click: press and release,
        // the double-click event, then the last release. The plain click must not reduce the
        // selection to "a" before the second one arrives.
        library.click("a");
        QTest::mouseDClick(library.outline.viewport(), Qt::LeftButton, {}, library.place("a"));
        QTest::mouseRelease(library.outline.viewport(), Qt::LeftButton, {}, library.place("a"));
        // One entry, so the double click adds once, with titles in display order rather than in
        // the order of selection.
        QCOMPARE(library.added, QList({ QStringList { "a", "b", "Zip" } }));
        QCOMPARE(library.outline.selectedRows().size(), 3);

        library.outline.activateWindow();
        QVERIFY(QTest::qWaitForWindowActive(&library.outline));
        library.outline.setFocus();
        // Sent to the window rather than the widget, so it reaches the outline only through
        // keyboard focus. That is why the window is activated and the outline focused first.
        QTest::keyClick(library.outline.window()->windowHandle(), Qt::Key_Return);
        QCOMPARE(library.added.size(), 2);
        QCOMPARE(library.added.last(), library.added.first());
        // While the key is held.
        QTest::simulateEvent(&library.outline, true, Qt::Key_Return, {}, "\r", true);
        QCOMPARE(library.added.size(), 2);
    }

    /// The arrow keys also come to groups, which are never selected.
    void keysShowWhichRowTheyMean()
    {
        Library library;
        library.controller.loadTemplates(m_templates);
        library.outline.activateWindow();
        QVERIFY(QTest::qWaitForWindowActive(&library.outline));
        // Compares pixels, because a current but unselected group leaves no trace in the
        // selection.
        const auto picture = [&] { return library.outline.viewport()->grab().toImage(); };
        const auto untouched = picture();
        library.outline.setFocus(Qt::TabFocusReason);
        const auto onTheGroup = picture();
        QVERIFY(onTheGroup != untouched);
        QTest::keyClick(&library.outline, Qt::Key_Down);
        QVERIFY(!library.outline.selectedRows().isEmpty());
        QTest::keyClick(&library.outline, Qt::Key_Up);
        QVERIFY(library.outline.selectedRows().isEmpty());
        // Coming back with the arrow key must look the same as arriving by Tab.
        QCOMPARE(picture(), onTheGroup);
    }

    void dragCarriesALineForEachRow()
    {
        Library library;
        library.controller.loadTemplates(m_templates);
        library.select({ "Zip", "a" });
        auto& model = *library.outline.model();
        // The caller owns what mimeData returns, hence the unique_ptr.
        const std::unique_ptr<QMimeData> rows(model.mimeData(library.outline.selectedRows()));
        QCOMPARE(DragPayload::lines(*rows), QStringList({ "template:2", "template:6" }));
        // Text editors would take it.
        QVERIFY(!rows->hasText());
        // Row 1 is the scripts group, between the built-in actions and the plugins.
        const std::unique_ptr<QMimeData> group(model.mimeData({ model.index(1, 0) }));
        QCOMPARE(DragPayload::lines(*group), QStringList("group:scripts"));
        // The first plugin under the plugins group, "Alpha tools". Unlike groups and templates, it
        // cannot be dragged.
        const auto plugin = model.index(0, 0, model.index(2, 0));
        QVERIFY(!(plugin.flags() & Qt::ItemIsDragEnabled));
    }

    void deletesTheClickedTemplateAlone()
    {
        const auto count = [] { return MenuTemplateManager::shared().fetchAll().size(); };
        // Counted before the insert: two templates are added and one deleted, so the final count
        // is one higher.
        const auto before = count();
        AppDatabase::shared().write([](SQLite::Database& database) {
            for (const auto* title : { "One", "Two" })
                makeTemplate(title, "scripts")->insert(database);
        });
        Library library;
        library.controller.loadTemplates(MenuTemplateManager::shared().fetchAll());
        library.select({ "One", "Two" });
        library.click("Two", Qt::RightButton);
        ScriptedAlerts alerts;
        for (const auto* answer : { "Cancel", "Delete" }) {
            // The answer has to be queued before the action is triggered, since that is when the
            // question is asked.
            alerts.answerNext(answer);
            // The last entry is "Delete Template", as in the expectations for own templates. Both
            // passes still refer to the right click on "Two".
            library.controller.makeContextMenu()->actions().last()->trigger();
        }
        QTRY_COMPARE(count(), before + 1);
        QVERIFY(alerts.asked().last().detail.contains("Two"));
        // With its row gone, "Two" resolves to the empty area, the same point as a text that no
        // row has.
        QCOMPARE(library.place("Two"), library.place(""));
    }

private:
    // Optional so that initTestCase can create the container before the plugins.
    std::optional<TestContainer> m_container;
    std::optional<InstalledPlugin> m_alpha;
    std::optional<InstalledPlugin> m_beta;
    Templates m_templates;
};

// The .moc include after it is needed because a class with Q_OBJECT is defined in a .cpp.
QTEST_MAIN(MenuLibraryTest)
#include "MenuLibraryTest.moc"
