/*
 * Checks how menu items are stored, compared, announced, made from templates and grouped into
 * trees. The tests with a database open a container of their own, write through MenuManager and
 * read the rows back. MenuRecordColumns lets them walk through the stored fields, so a field
 * listed there is tested without being named here. Announcements arrive later, through the event
 * loop, so the test waits for them and counts them.
 */
#include "Core/Data/MenuManager.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/MenuRecordColumns.h"
#include "Core/Data/MenuTemplateManager.h"
#include "Core/Data/Notifications.h"
#include "Tests/Support/Failure.h"
#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/TestContainer.h"

#include <QTest>

namespace {

/// Sets every stored field to something else than it is.
struct Changed {
    void operator()(const char*, bool& field) const { field = !field; }
    void operator()(const char*, int& field) const { field += 3; }
    void operator()(const char*, double& field) const { field += 4.5; }
    // The column's name goes into the text, so two text columns mixed up when storing or reading
    // would show.
    void operator()(const char* column, QString& field) const { field = QString("new ") + column; }
    void operator()(const char* column, std::optional<QString>& field) const { field = column; }
    void operator()(const char*, std::optional<qint64>& field) const
    {
        // An empty number counts as 0 and becomes 7; a second change makes it 14. An optional text
        // is different: changing it twice with the same column name leaves the same value.
        field = field.value_or(0) + 7;
    }
};

MenuItem withAllFieldsChanged()
{
    MenuItem item("Title", ActionType::script);
    // The walk hands over a column's name and a pointer to its member, and the member's type picks
    // the overload of Changed. A stored field of a type without a fitting overload doesn't
    // compile.
    MenuRecordColumns::forEach<MenuItem>(
        [&](const char* column, auto field) { Changed()(column, item.*field); });
    return item;
}

std::shared_ptr<MenuTemplate> pluginTemplate(const QString& title, int sortOrder)
{
    auto menuTemplate = std::make_shared<MenuTemplate>(title, ActionType::plugin, false, sortOrder);
    menuTemplate->pluginId = "some.plugin";
    return menuTemplate;
}

QStringList titles(const QList<MenuItem>& items)
{
    QStringList titles;
    for (const auto& item : items)
        titles.append(item.title);
    return titles;
}

}

class MenuManagerTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void everyFieldIsStoredAndCompared()
    {
        TestContainer container;
        MenuManager menus(container.database());
        const auto saved = menus.save(withAllFieldsChanged());
        QCOMPARE(*menus.fetch(*saved.id), saved);

        QStringList overlooked;
        // Differs from the saved item in one field at a time, since each is put back before the
        // next. A column that the comparison ignores ends up in the list by name.
        MenuItem probe = saved;
        MenuRecordColumns::forEach<MenuItem>([&](const char* column, auto field) {
            const auto before = probe.*field;
            // The fixed word is needed because the optional texts already hold their column's
            // name, and setting that again would change nothing.
            Changed()("changed", probe.*field);
            if (probe == saved)
                overlooked.append(column);
            probe.*field = before;
        });
        QCOMPARE(overlooked, QStringList());
        // The children are not among the stored columns, so the walk above doesn't reach them, yet
        // the comparison has to notice them.
        probe.submenuItems.append(saved);
        QVERIFY(probe != saved);
    }

    void aTemplateBecomesAnItem()
    {
        MenuTemplate source("Title", ActionType::script, false, 0);
        MenuRecordColumns::forEach<MenuTemplate>(
            [&](const char* column, auto field) { Changed()(column, source.*field); });
        source.id = 7;
        const auto item = source.makeMenuItem();

        MenuItem expected("Title", ActionType::script);
        // Only the fields that items and templates have in common are walked. The same change on
        // both sides has to give the same values, as long as makeMenuItem copies each of them.
        MenuRecordColumns::forEachShared(
            [&](const char* column, auto field) { Changed()(column, expected.*field); });
        // From here on stand the exceptions: the template's id becomes the item's reference to it,
        // while description and parent are not taken over.
        expected.templateId = 7;
        expected.builtin = false;
        expected.description.reset();
        expected.parentMenuId.reset();
        // The time of creation can't be foretold, so it is taken from the result. The last check
        // then makes sure that it wasn't copied from the template.
        expected.createdAt = expected.updatedAt = item.createdAt;
        QCOMPARE(item, expected);
        QVERIFY(item.createdAt != source.createdAt);
    }

    void patterns()
    {
        MenuItem item("Title", ActionType::script);
        // No list and an empty list are different for an item: the first leaves the field unset,
        // the second is stored as "[]".
        QVERIFY(!item.fileMatchPatternList());
        item.setFileMatchPatternList(QStringList { "txt", "a/b" });
        // The slash is written as "\/", which is valid JSON and reads back as a plain slash.
        QCOMPARE(item.fileMatchPatterns, R"(["txt","a\/b"])");
        QCOMPARE(item.fileMatchPatternList(), QStringList({ "txt", "a/b" }));
        item.setFileMatchPatternList(QStringList());
        QCOMPARE(item.fileMatchPatterns, "[]");
        item.fileMatchPatterns = R"(["txt", 1])";
        // One entry that isn't a text makes the whole list count as absent, not just that entry.
        QVERIFY(!item.fileMatchPatternList());

        MenuTemplate menuTemplate("Title", ActionType::script, false, 0);
        menuTemplate.setFolderMatchPatterns(QStringList("src"));
        QCOMPARE(menuTemplate.getFolderMatchPatterns(), QStringList("src"));
        menuTemplate.setFolderMatchPatterns(QStringList());
        // Unlike an item, a template stores an empty list as no list at all.
        QVERIFY(!menuTemplate.folderMatchPatterns);
        // Spaces, line breaks, leading dots and "*." go, and capitals become small. The
        // ideographic full stop and full-width letters, as Chinese input methods produce them, end
        // up as the same "txt".
        QCOMPARE(MenuItem::normalizeExtension(" \n..TXT "), "txt");
        QCOMPARE(MenuItem::normalizeExtension("*.TXT"), "txt");
        QCOMPARE(MenuItem::normalizeExtension("。txt"), "txt");
        QCOMPARE(MenuItem::normalizeExtension("＊．ＴＸＴ"), "txt");
    }

    void undoBringsBackTheSameRows()
    {
        TestContainer container;
        MenuManager menus(container.database());
        const auto group = menus.save(MenuItem("Group", ActionType::submenu));
        auto child = MenuItem("Child", ActionType::script);
        child.parentMenuId = group.id;
        child = menus.save(child);

        menus.remove(QList<qint64> { *group.id, *child.id });
        QVERIFY(!menus.fetch(*group.id));
        const auto next = menus.save(MenuItem("Next", ActionType::script));
        // The ids of deleted rows must not be given out again. Otherwise the new item would hold
        // an id that the undo below needs.
        QVERIFY(*next.id > *child.id);
        // The child comes before its parent here, so restoring must not depend on the order of the
        // list.
        menus.restore({ child, group });
        QCOMPARE(*menus.fetch(*group.id), group);
        QCOMPARE(menus.fetchSubmenu(*group.id), QList<MenuItem>({ child }));
    }

    void aTreeHoldsWhatIsEnabled()
    {
        TestContainer container;
        // Removes the default items, so that the tree holds nothing but what is added below.
        container.database().write(
            [](SQLite::Database& database) { database.exec("DELETE FROM menu_items"); });
        MenuManager menus(container.database());
        const auto add = [&](const QString& title, const std::optional<MenuItem>& parent = {}) {
            MenuItem item(title, ActionType::submenu);
            item.enabled = title != "Off";
            item.parentMenuId = parent ? parent->id : std::nullopt;
            return menus.save(item);
        };
        const auto group = add("Group");
        const auto inner = add("Inner", group);
        const auto leaf = add("Leaf", inner);
        // "Hidden" is itself enabled, but its parent is not, so neither may appear in the tree.
        add("Hidden", add("Off"));
        const auto tree = menus.fetchTree(MenuLocation::context);
        QCOMPARE(tree.topLevel, QList<MenuItem>({ group }));
        // Maps an id to the children below it. The leaf is a submenu too and has an entry, though
        // an empty one.
        QCOMPARE(tree.submenus,
            SubmenuCache({ { *group.id, { inner } }, { *inner.id, { leaf } }, { *leaf.id, {} } }));
        QVERIFY(menus.fetchTree(MenuLocation::statusBar).topLevel.isEmpty());

        container.database().write([&](SQLite::Database& database) {
            // The new row's parent is the id before it: 1000 hangs on the leaf, 1001 on 1000, and
            // so on up to 19999. That is a chain of 19,000 levels.
            for (qint64 id = 1000, parent = *leaf.id; id < 20'000; parent = id++)
                Sql::execute(database,
                    "INSERT INTO menu_items (id, title, action_type, parent_menu_id, created_at, "
                    "updated_at) VALUES (?, 'Deeper', 'submenu', ?, 0, 0)",
                    id, parent);
        });
        // Each level is built inside the one above, so this must not go down to the last.
        QVERIFY(menus.fetchTree(MenuLocation::context).submenus.size() < 1000);
    }

    void announcements()
    {
        TestContainer container;
        auto& database = container.database();
        MenuManager menus(database);
        int heard = 0;
        const DistributedNotificationObserver observer(
            Notifications::settingDidChanged, [&](const Notification&) { ++heard; });

        // Changes in a row are told once.
        auto item = menus.save(MenuItem("Title", ActionType::script));
        // Follows the save without a return to the event loop, so that both changes fall into one
        // announcement.
        menus.updateOrders({ { *item.id, 9 } });
        QTRY_COMPARE(heard, 1);
        QCOMPARE(menus.fetch(*item.id)->sortOrder, 9);

        // An item that another window has deleted stays deleted, and there is nothing to tell.
        menus.remove(*item.id);
        QTRY_COMPARE(heard, 2);
        const LogRecorder log;
        // The item still carries its id, so saving tries to update a row that is gone. It must not
        // insert the row again; only the log tells of it.
        menus.save(item);
        QVERIFY(!menus.fetch(*item.id));
        QVERIFY(log.contains("[MenuManager] Update skipped (row may be deleted): "));

        // A full disk is no success.
        database.read(
            [](SQLite::Database& connection) { connection.exec("PRAGMA max_page_count = 1"); });
        MenuItem large("Large", ActionType::script);
        // SQLite never sets the page limit below the present size, so existing rows stay usable
        // and only growth fails. A million characters need new pages.
        large.scriptContent = QString(1000000, 'x');
        QCOMPARE(failureOf([&] { menus.save(large); }), "磁盘空间不足，无法保存。");

        // Anything told about the last two would have come before this.
        const auto before = heard;
        // The limit has to be lifted first, or the last save would fail as well.
        database.read([](SQLite::Database& connection) {
            connection.exec("PRAGMA max_page_count = 100000");
        });
        menus.save(MenuItem("Last", ActionType::script));
        QTRY_VERIFY(heard > before);
        // One for the first two changes together, one for the removal and one for "Last". The
        // skipped update and the failed save add none.
        QCOMPARE(heard, 3);
    }

    // Resetting takes the content from the template but leaves the item its identity, place, state
    // and description. The end goes through three cases that can't be reset, each with a message
    // of its own.
    void resetToTemplate()
    {
        TestContainer container;
        auto& database = container.database();
        MenuManager menus(database);
        MenuTemplateManager templates(database);
        const auto menuTemplate
            = std::make_shared<MenuTemplate>("Default", ActionType::script, false, 0);
        menuTemplate->scriptContent = "default";
        menuTemplate->description = "Of the template";
        database.write([&](SQLite::Database& connection) { menuTemplate->insert(connection); });

        auto changed = withAllFieldsChanged();
        // The insert has given the template its id, so it has to come before this line.
        changed.templateId = menuTemplate->id;
        changed = menus.save(changed);
        const auto reset = menus.resetToTemplate(*changed.id);

        // The template's fields, in the item's place.
        auto expected = menuTemplate->makeMenuItem();
        expected.id = changed.id;
        expected.menuLocation = changed.menuLocation;
        expected.enabled = changed.enabled;
        expected.builtin = changed.builtin;
        expected.sortOrder = changed.sortOrder;
        expected.parentMenuId = changed.parentMenuId;
        expected.pluginId = changed.pluginId;
        expected.pluginMenuId = changed.pluginMenuId;
        expected.revealAfterAction = changed.revealAfterAction;
        expected.description = changed.description;
        expected.createdAt = changed.createdAt;
        // The reset sets a new time that can't be foretold, so it is taken from the result.
        expected.updatedAt = reset.updatedAt;
        QCOMPARE(reset, expected);
        QCOMPARE(*menus.fetch(*changed.id), reset);

        // Tries a reset and returns the message of the failure.
        const auto reason = [&](const MenuItem& item) {
            return failureOf([&] { menus.resetToTemplate(*item.id); });
        };
        const auto own = menus.save(MenuItem("Own", ActionType::script));
        QCOMPARE(reason(own), "该菜单项没有来源模板，无默认配置可恢复。");
        templates.remove(*menuTemplate->id);
        // The item still names its template, whose row has just been removed. This is a different
        // case from an item that never had one.
        QCOMPARE(reason(reset), "找不到该菜单项对应的模板（可能已被移除），无法恢复默认。");
        menus.remove(*own.id);
        QCOMPARE(reason(own), "重置后无法读取菜单项。");
    }

    void itemsOfPlugins()
    {
        TestContainer container;
        auto& database = container.database();
        MenuManager menus(database);
        MenuTemplateManager templates(database);
        const auto resident = pluginTemplate("Resident", 2);
        resident->showInContextMenu = false;
        resident->showInStatusBar = true;
        // Inserted out of order on purpose: "First" has place 0 and must come before "Second" with
        // place 1. "Resident" belongs to the status bar only and must not appear in the submenu.
        database.write([&](SQLite::Database& connection) {
            for (const auto& menuTemplate :
                { pluginTemplate("Second", 1), pluginTemplate("First", 0), resident })
                menuTemplate->insert(connection);
        });

        // The submenu for plugins is made when it is missing.
        menus.createMenuItemsForPlugin("some.plugin");
        const auto group = menus.fetchTopLevel(MenuLocation::context).last();
        QCOMPARE(group.title, "插件");
        QCOMPARE(titles(menus.fetchSubmenu(*group.id)), QStringList({ "First", "Second" }));
        QCOMPARE(menus.fetchTopLevel(MenuLocation::statusBar).last().title, "Resident");

        // The user's name, icon and place for it are kept.
        auto changed = group;
        // The name is changed in this round and the icon in the next, never both at once, while
        // the new parent stays throughout. Both times the existing submenu has to be found again,
        // not a second one made.
        changed.title = "Extras";
        changed.parentMenuId = menus.fetchTopLevel(MenuLocation::context).first().id;
        menus.save(changed);
        menus.createMenuItemsForPlugin("some.plugin");
        changed.title = group.title;
        changed.iconPath = "Folder";
        menus.save(changed);
        menus.createMenuItemsForPlugin("some.plugin");
        const QStringList once { "First", "Second" };
        // Each call adds its items anew behind those already there, so three calls give the pair
        // three times.
        QCOMPARE(titles(menus.fetchSubmenu(*group.id)), once + once + once);
        // Two items in the submenu and one in the status bar, times three calls.
        QCOMPARE(menus.countPluginMenuItems("some.plugin"), 9);

        const auto setEnabled = [&](bool enabled) {
            database.write([&](SQLite::Database& connection) {
                // Works on the caller's connection, so it can be part of a larger write.
                MenuManager::setPluginMenuItemsEnabled(connection, "some.plugin", enabled);
            });
        };
        setEnabled(false);
        // fetchSubmenu leaves out disabled items; the rows still exist and come back with the next
        // call.
        QVERIFY(menus.fetchSubmenu(*group.id).isEmpty());
        setEnabled(true);
        QCOMPARE(menus.fetchSubmenu(*group.id).size(), 6);
        database.write([&](SQLite::Database& connection) {
            MenuManager::deletePluginMenuItems(connection, "some.plugin");
        });
        QCOMPARE(menus.countPluginMenuItems("some.plugin"), 0);
        // Only the plugin's items are deleted. The submenu, with the name, icon and place the user
        // gave it, remains even when empty.
        QVERIFY(menus.fetch(*group.id));
    }
};

QTEST_GUILESS_MAIN(MenuManagerTest)
#include "MenuManagerTest.moc"
