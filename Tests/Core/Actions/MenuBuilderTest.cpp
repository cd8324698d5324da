/*
 * Checks the tree that a MenuBuilder makes of stored items: which items are dropped, which titles
 * are reworded, how long an entry's action works and how the plugin filter applies. Items are made
 * in memory by one helper, and another flattens the result to a line of text, so a whole tree is
 * compared as one string. The plugin filter is set by a static call and outlives a single builder,
 * so the test that sets it also clears it.
 */
#include "Core/Actions/MenuBuilder.h"
#include "Core/Data/MenuContext.h"
#include "Core/Data/MenuItem.h"
#include "Core/Data/MenuTemplateManager.h"
#include "Tests/Support/TestContainer.h"

#include <QTest>

/// The menu made of stored items.
class MenuBuilderTest : public QObject {
    Q_OBJECT

    using Children = std::shared_ptr<QList<MenuItem>>;

    // The title is the id in decimal, so a drawn menu tells which items came through: item(7) is
    // drawn as 7.
    static MenuItem item(qint64 id, const QString& type = ActionType::builtin)
    {
        MenuItem item(QString::number(id), type);
        item.id = id;
        item.showIcon = false;
        return item;
    }

    /// "1 2(3 - 4)": titles, submenus in parentheses, "-" for separators.
    static QString drawn(const MenuEntry& entry)
    {
        if (entry.kind == MenuEntry::Kind::Separator)
            return "-";
        QStringList children;
        if (entry.submenu) {
            for (const auto& child : entry.submenu->entries)
                children.append(drawn(child));
        }
        // A submenu without entries would be drawn as "1()", an entry without a submenu as "1", so
        // the two can't be confused.
        return entry.title + (entry.submenu ? '(' + children.join(' ') + ')' : QString());
    }

private Q_SLOTS:
    void submenusShowWhatFits_data()
    {
        QTest::addColumn<Children>("children");
        QTest::addColumn<QString>("menu");

        // Rejected because the context's target, /tmp, is a folder.
        auto hidden = item(5);
        hidden.showOnFolders = false;
        auto elsewhere = item(6);
        elsewhere.showInContextMenu = false;
        const auto separator = item(9, ActionType::separator);
        const auto items
            = [](const QList<MenuItem>& list) { return std::make_shared<QList<MenuItem>>(list); };
        // clang-format off
        QTest::newRow("plain") << items({ item(2), item(3) }) << "1(2 3)";
        QTest::newRow("separators") << items({ separator, item(2), separator, separator, item(3), separator }) << "1(2 - 3)";
        // Once the rejected item is gone, two separators are neighbours and have to become one.
        QTest::newRow("separator beside a rejected item") << items({ item(2), separator, hidden, separator, item(3) }) << "1(2 - 3)";
        // A separator alone doesn't keep a submenu alive: no entry is built at all.
        QTest::newRow("nothing fits") << items({ hidden, separator, elsewhere }) << "";
        QTest::newRow("no children") << items({}) << "";
        // The inner item has the id of the outer one; following it would never end.
        QTest::newRow("a submenu inside itself") << items({ item(2), item(1, ActionType::submenu) }) << "1(2)";
        QTest::newRow("three levels") << items({ item(7, ActionType::submenu) }) << "1(7(8))";
        // clang-format on
    }

    void submenusShowWhatFits()
    {
        QFETCH(Children, children);
        QFETCH(QString, menu);
        const TestContainer container;
        // Children are looked up by the id of their submenu. Id 7 is there for the "three levels"
        // row.
        const MenuBuilder builder({ { 1, *children }, { 7, { item(8) } } }, {}, {});
        const MenuContext context("/tmp", { "/" });
        const auto entry = builder.buildMenuItem(item(1, ActionType::submenu), &context);
        // A missing entry gives a null string, which equals the empty one in the table.
        QCOMPARE(entry ? drawn(*entry) : QString(), menu);
    }

    /// "文稿" is called "文档" in the library, but that isn't what a person has written.
    void onlyTitlesOfTheLibraryAreReworded()
    {
        const TestContainer container;
        const MenuBuilder builder({}, {}, {});
        const auto title = [&](const QString& title, std::optional<qint64> templateId) {
            auto named = item(1);
            named.title = title;
            named.templateId = templateId;
            return builder.buildMenuItem(named, nullptr)->title;
        };
        // The title alone doesn't decide: with the id of any other template, "文稿" has to stay.
        for (const auto& menuTemplate : MenuTemplateManager::shared().fetchAll())
            QCOMPARE(
                title("文稿", menuTemplate->id), menuTemplate->title == "文稿" ? "文档" : "文稿");
        QCOMPARE(title("文稿", {}), "文稿");
    }

    void entriesAskForTheirReceiver()
    {
        const TestContainer container;
        auto target = std::make_unique<QObject>();
        qint64 chosen = 0;
        const MenuBuilder builder(
            {}, target.get(), [&](const MenuEntry& entry) { chosen = entry.tag; });
        const auto entry = builder.buildMenuItem(item(12), nullptr);
        entry->action(*entry);
        QCOMPARE(chosen, 12);
        // The entry outlives its receiver here; its action may still be called but must no longer
        // reach the handler.
        target.reset();
        chosen = 0;
        entry->action(*entry);
        QCOMPARE(chosen, 0);
    }

    void itemsOfIdlePluginsAreLeftOut()
    {
        const TestContainer container;
        auto plugin = item(1, ActionType::plugin);
        plugin.pluginId = "a.b";
        const MenuBuilder builder({}, {}, {});
        QVERIFY(builder.buildMenuItem(plugin, nullptr));
        // The builder already exists, so the filter has to be asked while building, not when the
        // builder is made.
        MenuBuilder::setPluginFilter([](const QString& pluginId) { return pluginId != "a.b"; });
        QVERIFY(!builder.buildMenuItem(plugin, nullptr));
        QVERIFY(builder.buildMenuItem(item(2), nullptr));
        MenuBuilder::setPluginFilter({});
    }
};

QTEST_GUILESS_MAIN(MenuBuilderTest)
#include "MenuBuilderTest.moc"
