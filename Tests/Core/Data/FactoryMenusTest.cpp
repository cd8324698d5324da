/*
 * Checks the menus that a fresh database gets from the built-in templates, and what becomes of
 * them when the defaults are restored or the desktop's folders move. A test first writes a home
 * with makeHome, because the folder items depend on it, and then opens a database or calls
 * initializeDefaultMenuItems. A callback decides which applications get an item. The result is
 * read back through MenuManager, often as the lines that tree() builds. The last test compares the
 * templates with the translations, icons and files shipped beside them.
 */
#include "Core/Data/AppDatabase.h"
#include "Core/Data/FactoryTemplates.h"
#include "Core/Data/MenuManager.h"
#include "Core/Data/MenuTemplateManager.h"
#include "Core/Data/Sql.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Processes/ProcessEnvironment.h"
#include "Platform/Base/Values/Json.h"
#include "Platform/Images/Pictures.h"
#include "Platform/Images/Symbols.h"
#include "Tests/Support/GoneShare.h"
#include "Tests/Support/TestContainer.h"

#include <QTest>

namespace {

/// "Group: item, item" for each top-level entry; what is switched off stands in brackets.
QStringList tree(const MenuManager& menus, const QString& location)
{
    QStringList lines;
    // The list holds items of different depths, disabled ones included. Only two levels are
    // printed, so an item below a child would not show up.
    const auto items = menus.fetchAll(location);
    const auto name
        = [](const MenuItem& item) { return item.enabled ? item.title : '(' + item.title + ')'; };
    for (const auto& parent : items) {
        if (parent.parentMenuId)
            continue;
        QStringList titles;
        for (const auto& child : items) {
            // Top-level items have an empty parent id and the fetched parent has a real one, so
            // they never match here. A group A with b and a disabled c gives "A: b, (c)".
            if (child.parentMenuId == parent.id)
                titles.append(name(child));
        }
        lines.append(titles.isEmpty() ? name(parent) : name(parent) + ": " + titles.join(", "));
    }
    return lines;
}

// Accepting one fixed target keeps the expected group of applications the same whatever is
// installed on the machine. A template without a target compares unequal and is refused.
bool onlyEmacs(const MenuTemplate& application) { return application.actionTarget == "emacs"; }

// Returns the first match, or an item without an id when there is none. Callers that dereference
// the id therefore need a title that exists.
MenuItem itemTitled(const MenuManager& menus, const QString& title)
{
    for (const auto& item : menus.fetchAll()) {
        if (item.title == title)
            return item;
    }
    return {};
}

// Only builds the template in memory; it has to be inserted on a connection before menus can be
// made from it.
std::shared_ptr<MenuTemplate> pluginTemplate(const QString& plugin, const QString& title)
{
    auto menuTemplate = std::make_shared<MenuTemplate>(title, ActionType::plugin, false, 0);
    menuTemplate->pluginId = plugin;
    return menuTemplate;
}

}

class FactoryMenusTest : public QObject {
    Q_OBJECT

    /// A home whose owner speaks Chinese, has no music and keeps everything else on the desktop.
    void makeHome(const TestContainer& container)
    {
        const auto home = container.path("home");
        for (const auto* folder : { "/桌面", "/下载", "/.config" })
            Files::makeFolder(home + folder);
        // By the convention of this file, a folder that points to the home itself is switched off,
        // which rules out documents, pictures and videos. Music has a name but no folder on disk.
        // That leaves home, desktop and downloads for the expected menus.
        Files::replaceContents(home + "/.config/user-dirs.dirs",
            "XDG_DESKTOP_DIR=\"$HOME/桌面\"\n"
            "XDG_DOWNLOAD_DIR=\"$HOME/下载\"\n"
            "XDG_DOCUMENTS_DIR=\"$HOME/\"\n"
            "XDG_PICTURES_DIR=\"$HOME/\"\n"
            "XDG_VIDEOS_DIR=\"$HOME/\"\n"
            "XDG_MUSIC_DIR=\"$HOME/Music\"\n");
        ProcessEnvironment::setValue("HOME", home);
        // Set as well because a value inherited from the machine would lead away from the file
        // written above.
        ProcessEnvironment::setValue("XDG_CONFIG_HOME", home + "/.config");
    }

private Q_SLOTS:
    void firstStart()
    {
        const TestContainer container;
        makeHome(container);
        // No call to initializeDefaultMenuItems follows, so opening the database alone has to fill
        // the menus.
        AppDatabase database(
            container.path("Tevolta.db"), Bundle::main().resource("Tevolta.db").value(), onlyEmacs);
        const MenuManager menus(database);

        const QStringList context {
            "新建文件: 文本文件, Markdown 文档, Word 文档, Excel 表格, PowerPoint 演示文稿, "
            "OpenDocument 文本, OpenDocument 表格, Shell 脚本, Python 脚本",
            "常用目录: 个人文件夹, 桌面, 下载",
            "复制到: 复制到桌面, 复制到下载",
            "移动到: 移动到桌面, 移动到下载",
            "内置功能: 复制路径, 复制文件名, 剪切, 新建文件夹, 粘贴图片为 PNG, 隐藏或取消隐藏, "
            "计算总大小, 永久删除",
            "打开方式: Emacs",
            "脚本: 加可执行权限, 计算 SHA-256 校验值",
        };
        const auto lines = tree(menus, MenuLocation::context);
        // Prints the whole tree on failure, which tells more than the first differing line.
        QVERIFY2(lines == context, qPrintable(lines.join('\n')));
        QCOMPARE(
            tree(menus, MenuLocation::statusBar), QStringList("常用目录: 个人文件夹, 桌面, 下载"));
        // A folder inside the home is stored with a tilde, not with the home's full path.
        QCOMPARE(itemTitled(menus, "下载").targetPath, "~/下载");
        QVERIFY(itemTitled(menus, "永久删除").requireConfirm);
    }

    // Restoring brings back factory items that were renamed or deleted, under their own titles,
    // and keeps what the user has added. The filter refuses applications here, so the group for
    // opening with Emacs, present at the first start, is missing afterwards.
    void restore()
    {
        TestContainer container;
        makeHome(container);
        auto& database = container.database();
        MenuManager menus(database);
        MenuTemplateManager templates(database);

        // What the user has done since the first start.
        MenuItem guest("Mine among scripts", ActionType::script);
        // The parent is a factory group, which restoring sets up afresh. The item must not vanish
        // with it and is expected at the top level, at the end.
        guest.parentMenuId = itemTitled(menus, "脚本").id;
        menus.save(guest);
        const auto group
            = menus.save(MenuItem("My group", ActionType::submenu, "context", true, false, 50));
        MenuItem child("My child", ActionType::script);
        child.parentMenuId = group.id;
        menus.save(child);
        auto renamed = itemTitled(menus, "剪切");
        renamed.title = "Renamed";
        menus.save(renamed);
        menus.remove(*itemTitled(menus, "永久删除").id);

        // The fourth value is 1 for "on" and 0 for "off". That is why the item of "off" stands in
        // brackets in the expected tree.
        database.write([](SQLite::Database& connection) {
            pluginTemplate("on", "From a plugin")->insert(connection);
            pluginTemplate("off", "From a disabled one")->insert(connection);
            connection.exec("INSERT INTO plugins VALUES ('on', '1', '/on', 1, 0, NULL), "
                            "('off', '1', '/off', 0, 0, NULL)");
        });
        // Called for "on" only, so the item of "off" can come from nothing but the restoring
        // below.
        menus.createMenuItemsForPlugin("on");

        // However often somebody does it, places stay numbers that an item can hold.
        for (int time = 0; time < 40; ++time)
            database.initializeDefaultMenuItems([](const MenuTemplate&) { return false; });
        // Reads the item's place and writes it back after forty rounds. Had the place doubled each
        // time, it would be around 2^40 by now, far beyond a 32-bit int.
        menus.save(itemTitled(menus, "Mine among scripts"));
        const auto lines = tree(menus, MenuLocation::context);
        const QStringList expected {
            "新建文件: 文本文件, Markdown 文档, Word 文档, Excel 表格, PowerPoint 演示文稿, "
            "OpenDocument 文本, OpenDocument 表格, Shell 脚本, Python 脚本",
            "常用目录: 个人文件夹, 桌面, 下载",
            "复制到: 复制到桌面, 复制到下载",
            "移动到: 移动到桌面, 移动到下载",
            "内置功能: 复制路径, 复制文件名, 剪切, 新建文件夹, 粘贴图片为 PNG, 隐藏或取消隐藏, "
            "计算总大小, 永久删除",
            "脚本: 加可执行权限, 计算 SHA-256 校验值",
            "插件: From a plugin, (From a disabled one)",
            "My group: My child",
            "Mine among scripts",
        };
        QVERIFY2(lines == expected, qPrintable(lines.join('\n')));
    }

    void followsFoldersThatTheDesktopRenames()
    {
        const TestContainer container;
        makeHome(container);
        // Each call opens the same database file anew and closes it again, like one start of the
        // application. What an earlier call stored is therefore what the next one finds.
        const auto downloads = [&] {
            AppDatabase database(container.path("Tevolta.db"),
                Bundle::main().resource("Tevolta.db").value(), onlyEmacs);
            return itemTitled(MenuManager(database), "复制到下载").targetPath;
        };
        // An empty name for the downloads writes "$HOME/", the sign for a folder that is switched
        // off. The third argument replaces the home for folders on another disk.
        const auto nameFolders = [&](const QByteArray& desktop, const QByteArray& downloads,
                                     const QByteArray& disk = "$HOME") {
            Files::replaceContents(container.path("home/.config/user-dirs.dirs"),
                "XDG_DESKTOP_DIR=\"$HOME/" + desktop + "\"\nXDG_DOWNLOAD_DIR=\"" + disk + '/'
                    + downloads + "\"\n");
        };
        QCOMPARE(downloads(), "~/下载");
        Files::remove(container.path("home/下载"));
        // At the next login the desktop takes it for switched off.
        nameFolders("桌面", "");
        // The item keeps its last path; following the setting literally would make it copy into
        // the home itself.
        QCOMPARE(downloads(), "~/下载");
        // The test creates neither of these folders, so the item has to follow the setting and not
        // what exists on disk.
        nameFolders("Desktop", "Desktop/Downloads");
        QCOMPARE(downloads(), "~/Desktop/Downloads");
        // Both settings now name one folder. The item must still be known as the one for
        // downloads, because the next step parts the two again and expects it to follow only its
        // own setting.
        nameFolders("Desktop", "Desktop");
        QCOMPARE(downloads(), "~/Desktop");
        nameFolders("桌面", "下载");
        QCOMPARE(downloads(), "~/下载");
        // A disk that isn't there at a login.
        nameFolders("桌面", "Downloads", "/media/disk");
        // This path lies outside the home and is therefore stored in full, without a tilde.
        QCOMPARE(downloads(), "/media/disk/Downloads");
        nameFolders("桌面", "");
        QCOMPARE(downloads(), "/media/disk/Downloads");
        nameFolders("桌面", "下载");
        QCOMPARE(downloads(), "~/下载");
    }

    /// Somebody's videos lie on one, and did so under another name.
    void foldersOnSilentSharesAreNotGone()
    {
        TestContainer container;
        makeHome(container);
        const QFileInfo share(fileOnShare);
        // The home becomes the folder that holds the share, so "~/" with the share's name leads
        // onto it.
        ProcessEnvironment::setValue("HOME", share.path());
        auto& database = container.database();
        MenuManager menus(database);
        MenuItem own("Mine", ActionType::openFolder);
        // Lies below the videos folder that the first restore sets. When the videos move to
        // another name, this path may change only if its old place is gone, and a share that
        // doesn't answer must not count as gone.
        own.targetPath = "~/" + share.fileName() + "/Tapes";
        own = menus.save(own);
        const auto restoreWith = [&](const QByteArray& videos) {
            Files::replaceContents(container.path("home/.config/user-dirs.dirs"),
                "XDG_VIDEOS_DIR=\"$HOME/" + videos + "\"\n");
            database.initializeDefaultMenuItems(onlyEmacs);
        };
        restoreWith(share.fileName().toUtf8());
        QCOMPARE(itemTitled(menus, "视频").targetPath, "~/" + share.fileName());
        restoreWith("Videos");
        QCOMPARE(menus.fetch(*own.id)->targetPath, own.targetPath);
        // The signal comes only after the checks, so both restores have had to finish without it.
        serverIsBack.give(true);
    }

    void everyTemplateIsComplete()
    {
        // The English translations. A title with Chinese characters needs an entry here, while a
        // name such as Emacs stands as it is.
        const auto table = Json::parse(
            Files::contents(Bundle::main().resource("en.lproj/MenuData.json").value()));
        const QRegularExpression chinese("\\p{Han}");
        QStringList files;
        for (const auto& factoryTemplate : factoryTemplates()) {
            const auto& title = factoryTemplate.title;
            if (title.contains(chinese))
                QVERIFY2(table.find("menu.title." + title), qPrintable(title));
            // A template shown in neither menu could never be seen by the user.
            QVERIFY(factoryTemplate.showInContextMenu || factoryTemplate.showInStatusBar);
            if (factoryTemplate.iconType == IconType::sfSymbol)
                QVERIFY2(Symbols::exists(*factoryTemplate.iconPath), qPrintable(title));
            if (factoryTemplate.iconType == IconType::builtin)
                QVERIFY2(
                    !Pictures::image(*factoryTemplate.iconPath, 16).isNull(), qPrintable(title));
            if (factoryTemplate.actionType == ActionType::newFile)
                files.append(*factoryTemplate.actionTarget);
        }
        // Each group needs two entries, one under its bare stored title and one with the
        // "menu.title." prefix.
        for (const auto group : allMenuGroups)
            QVERIFY(
                table.find("menu.title." + storedTitle(group)) && table.find(storedTitle(group)));
        files.sort();
        // Comparing whole lists works both ways: a template without its file fails, and so does a
        // file that no template uses. The sorting above makes the order of the templates
        // irrelevant.
        QCOMPARE(Files::list(Bundle::main().resource("Templates").value()), files);
    }
};

QTEST_GUILESS_MAIN(FactoryMenusTest)
#include "FactoryMenusTest.moc"
