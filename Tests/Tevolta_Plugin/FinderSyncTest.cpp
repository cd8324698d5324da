/*
 * Calls the extension's object in this process as a file manager would, and compares the rows and
 * messages that come out. A test usually saves items through the shared MenuManager, builds an
 * Extension and asks it for a menu. Changes made while an Extension lives reach it later, so those
 * tests wait with QTRY_COMPARE. Clicks are read back from the session's defaults, where the
 * application would find them. All tests share one container, whose menus and two preferences are
 * reset before each.
 */
#include "Core/Data/AppDatabase.h"
#include "Core/Data/MenuManager.h"
#include "Core/Data/Notifications.h"
#include "Core/Data/Preferences.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Session/DistributedNotificationCenter.h"
#include "Platform/Base/Session/RunningApplications.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/ScriptedDesktopServices.h"
#include "Tests/Support/ScriptedVolumes.h"
#include "Tests/Support/TestContainer.h"
#include "Tevolta_Plugin/FileManagerObject.h"

#include <csignal>
#include <QDir>
#include <QFile>
#include <QTest>
#include <sys/resource.h>

namespace {

/// Notes what is started, and then counts as running.
class ScriptedApplications : public RunningApplications {
public:
    QList<qint64> processes(const QString&) const override
    {
        // Whichever bundle is asked for, one process runs as soon as anything has been opened. A
        // second click therefore finds the application running.
        return opened.isEmpty() ? QList<qint64>() : QList<qint64> { 1 };
    }
    bool isInOtherSession(const QString&) const override { return isElsewhere; }
    void openInBackground(const QString& bundleFolder) override { opened.append(bundleFolder); }

    QStringList opened;
    bool isElsewhere = false;

private:
    // Declared last, so it takes the place of the service once the other members exist and gives
    // it back before they are destroyed.
    Substitute<RunningApplications> m_substitute { *this };
};

/// The extension as file managers see it.
struct Extension {
    // The order matters: finderSync and object take references to the members above them, which
    // have to be built first and destroyed last.
    MenuPictures pictures;
    FileManagerHost host;
    FinderSync finderSync { host, pictures };
    FileManagerObject object { host, finderSync, pictures };

    /// One text a row: its depth as blanks, then its title.
    QStringList menu(const QString& folder = "file:///tmp", const QStringList& selection = {})
    {
        const auto rows = object.Menu("items", folder, selection);
        QStringList lines;
        for (const auto& row : rows) {
            QString line = row.isSeparator ? "-" : row.title;
            // A parent is an index into the same list, and a negative one ends the walk. A row
            // inside "Inner" inside "Tools_1" takes two steps and gets two blanks.
            for (int parent = row.parent; parent >= 0; parent = rows[parent].parent)
                line.prepend(' ');
            lines.append(line);
        }
        return lines;
    }
};

// Saves an item behind all earlier ones and returns its id, which can serve as the parent of the
// next.
qint64 add(const QString& title, const QString& actionType = ActionType::script,
    std::optional<qint64> parent = std::nullopt)
{
    MenuItem item(title, actionType);
    item.parentMenuId = parent;
    // With both off, the item isn't bound to a kind of selection: it shows for a selected file as
    // well as for none.
    item.showOnFiles = item.showOnFolders = false;
    item.showIcon = false;
    // The count covers all levels, so the first item gets 0, the next 1, and siblings keep the
    // order in which they were added.
    item.sortOrder = static_cast<int>(MenuManager::shared().fetchAll().size());
    return *MenuManager::shared().save(item).id;
}

}

class FinderSyncTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    // Runs before each test and each row of its data, because the items of the one before are
    // still in the shared database.
    void init()
    {
        TestContainer::emptyMenus();
        Preferences::finderSyncEnabled.setValue(true);
        Preferences::externalDevicesEnabled.setValue(false);
    }

    // Separators at the start and the end go, two in a row become one, and a submenu without
    // entries is left out. The underscore in "Tools_1" has to arrive unchanged.
    void menuKeepsItsShapeInTheList()
    {
        add("", ActionType::separator);
        const auto outer = add("Tools_1", ActionType::submenu);
        add("First", ActionType::script, outer);
        const auto inner = add("Inner", ActionType::submenu, outer);
        add("Deep", ActionType::script, inner);
        add("Nothing in it", ActionType::submenu);
        add("", ActionType::separator);
        add("", ActionType::separator);
        add("Last");
        add("", ActionType::separator);

        QCOMPARE(Extension().menu(),
            QStringList({ "Tools_1", " First", " Inner", "  Deep", "-", "Last" }));
    }

    // Thirty submenus lie around "Bottom", so its line starts with thirty blanks. As the innermost
    // entry it is also the last row.
    void deepMenusArriveWhole()
    {
        std::optional<qint64> parent;
        for (int depth = 0; depth < 30; ++depth)
            parent = add("Level", ActionType::submenu, parent);
        add("Bottom", ActionType::script, parent);
        QCOMPARE(Extension().menu().last(), QString(30, ' ') + "Bottom");
    }

    // Chinese characters count double. Sixty narrow letters fit; a longer title keeps 29 on each
    // side, which makes 59 with the ellipsis. Of the wide ones 14 stay on each side, which makes
    // 57 columns, and one more on each side would make 61.
    void longTitlesLoseTheirMiddle()
    {
        add(QString(60, 'a'));
        add(QString(3000, 'a'));
        add(QString(3000, u'中'));
        QCOMPARE(Extension().menu(),
            QStringList({ QString(60, 'a'), QString(29, 'a') + u'…' + QString(29, 'a'),
                QString(14, u'中') + u'…' + QString(14, u'中') }));
    }

    /// Looking at thousands of selected items would take longer than the file manager waits.
    void addressesTellFoldersFromFiles()
    {
        MenuItem item("For folders", ActionType::script);
        item.showOnFiles = false;
        item.showOnFolders = true;
        MenuManager::shared().save(item);

        Extension extension;
        // The test creates neither path, so the slash at the end is all that tells the folder from
        // the file.
        QCOMPARE(extension.menu("file:///tmp", { "file:///tmp/gone/" }).size(), 1);
        QCOMPARE(extension.menu("file:///tmp", { "file:///tmp/gone" }).size(), 0);
    }

    // One selected item in the trash is enough to refuse the menu, even if the folder is an
    // ordinary one. An empty folder address doesn't matter as long as there is a selection, and a
    // byte that isn't UTF-8 must not cost the menu.
    void someRequestsHaveNoMenu_data()
    {
        QTest::addColumn<QString>("folder");
        QTest::addColumn<QStringList>("selection");
        QTest::addColumn<bool>("hasMenu");

        const QStringList file { "file:///tmp/a" };
        QTest::newRow("a file") << "file:///tmp" << file << true;
        QTest::newRow("no folder") << "" << file << true;
        QTest::newRow("trash") << "trash:///" << QStringList { "trash:///a" } << false;
        QTest::newRow("one of two in the trash")
            << "file:///tmp" << QStringList { "file:///tmp/a", "trash:///b" } << false;
        QTest::newRow("another machine") << "file://host/tmp" << QStringList() << false;
        QTest::newRow("name that isn't UTF-8")
            << "file:///tmp" << QStringList { "file:///tmp/%ff" } << true;
    }

    void someRequestsHaveNoMenu()
    {
        add("Entry");
        QFETCH(QString, folder);
        QFETCH(QStringList, selection);
        QFETCH(bool, hasMenu);
        // Only whether there are rows is compared, so one entry that fits any selection is enough.
        QCOMPARE(!Extension().menu(folder, selection).isEmpty(), hasMenu);
    }

    void menuFollowsChanges()
    {
        const QString picture = m_container.path("Resources/icons/mark.png");
        QVERIFY(QDir().mkpath(QFileInfo(picture).path()));
        // Both colours go into the same file. An extension that remembered pictures by their path
        // alone would still show the red one after the change.
        const auto paint = [&](Qt::GlobalColor color) {
            QImage image(16, 16, QImage::Format_ARGB32);
            image.fill(color);
            QVERIFY(image.save(picture));
        };
        paint(Qt::red);
        // Fetched again by its id, so that the later saves change this row instead of adding
        // another.
        auto item = *MenuManager::shared().fetch(add("Before"));
        item.showIcon = true;
        item.iconType = IconType::user;
        item.iconPath = "icons/mark.png";
        MenuManager::shared().save(item);

        Extension extension;
        const auto before = extension.object.Menu("items", "file:///tmp", {}).value(0);
        QCOMPARE(before.title, "Before");
        QCOMPARE(QImage(before.icon).pixelColor(8, 8), QColor(Qt::red));

        item.title = "After";
        MenuManager::shared().save(item);
        paint(Qt::blue);
        // Posted after the title and the picture have both changed, so that the extension finds
        // both when it looks again.
        PreferencesManager::shared().postSettingDidChanged();
        // Once the new title is there, the extension has read the items anew, and the picture can
        // be compared without another wait.
        QTRY_COMPARE(extension.menu(), QStringList { "After" });
        const auto after = extension.object.Menu("items", "file:///tmp", {}).value(0);
        QCOMPARE(QImage(after.icon).pixelColor(8, 8), QColor(Qt::blue));

        // No notice is posted by hand this time: setting the preference has to be enough to empty
        // the menu.
        Preferences::finderSyncEnabled.setValue(false);
        QTRY_COMPARE(extension.menu(), QStringList());
    }

    // A notice that arrives while the database can't be read must not replace the known menu with
    // an empty one.
    void menuStaysWhileTheDatabaseIsAway()
    {
        add("Item");
        Extension extension;
        bool isTold = false;
        DisposeBag observation;
        DistributedNotificationCenter::shared()
            .observe(Notifications::settingDidChanged, [&](const Notification&) { isTold = true; })
            .disposedBy(observation);
        const auto file = m_container.path("Tevolta.db");
        // Closed first, so that the next use has to open the file by its path and finds it
        // missing. An open connection would go on reading the moved file.
        AppDatabase::shared().closeUntilUsed();
        Files::move(file, file + ".away");
        DistributedNotificationCenter::shared().post(Notifications::settingDidChanged);
        // The test's own observer shows that the notice has been delivered while the file was
        // away. Only then may the file come back.
        QTRY_VERIFY(isTold);
        Files::move(file + ".away", file);
        QCOMPARE(extension.menu(), QStringList { "Item" });
    }

    void menuComesWhenTheDatabaseIsBack()
    {
        add("Item");
        const auto file = m_container.path("Tevolta.db");
        AppDatabase::shared().closeUntilUsed();
        Files::move(file, file + ".away");
        // Built while the file is away, so this extension has no earlier menu to fall back on and
        // starts with an empty one.
        Extension extension;
        QCOMPARE(extension.menu(), QStringList());
        Files::move(file + ".away", file);
        // Nothing announces that the file is back; the menu is asked for again until the item
        // appears.
        QTRY_COMPARE(extension.menu(), QStringList { "Item" });
    }

    void picturesComeWhenAFullDiskHasRoomAgain()
    {
        QImage image(16, 16, QImage::Format_ARGB32);
        image.fill(Qt::green);
        MenuPictures pictures;
        // Writing beyond the size limit raises this signal, which would end the process. Ignored,
        // it lets the write fail with an error, as on a full disk.
        signal(SIGXFSZ, SIG_IGN);
        rlimit limit;
        getrlimit(RLIMIT_FSIZE, &limit);
        // Only the soft limit drops to 0. The hard one stays, because without it an ordinary user
        // couldn't raise the soft limit again.
        const rlimit full { 0, limit.rlim_max };
        setrlimit(RLIMIT_FSIZE, &full);
        const auto without = pictures.file(image);
        // Restored before the comparison: a failed QCOMPARE leaves the function, and later tests
        // could then write no files.
        setrlimit(RLIMIT_FSIZE, &limit);
        QCOMPARE(without, QString());
        // The same image is asked for again, so a failed attempt must not be remembered as the
        // answer.
        QCOMPARE(QImage(pictures.file(image)).size(), image.size());
    }

    /// Nemo and Caja draw the files as they are, in light and in dark menus.
    void symbolsComeInBlackAndWhite()
    {
        auto item = *MenuManager::shared().fetch(add("Starred"));
        item.showIcon = true;
        item.iconType = IconType::sfSymbol;
        item.iconPath = "star";
        MenuManager::shared().save(item);

        // This Extension is gone at the end of the statement, yet its picture files are still read
        // below.
        const QString black = Extension().object.Menu("items", "file:///tmp", {}).value(0).icon;
        QVERIFY(black.endsWith(".symbolic.png"));
        // The row names only the black file. The white one lies beside it under a name that is
        // derived: "x.symbolic.png" becomes "x.white.png".
        const auto white = QString(black).replace(".symbolic.png", ".white.png");
        for (const auto& [path, color] : { std::pair(black, Qt::black), { white, Qt::white } }) {
            const QImage image(path);
            QVERIFY(!image.isNull());
            // A fifth of the way down in the middle column lies within the upper point of the
            // star; a corner would show only the background.
            const auto middle = image.pixelColor(image.width() / 2, image.height() / 5);
            // Going through rgb() drops the transparency, so only the colour itself is compared.
            QCOMPARE(QColor(middle.rgb()), QColor(color));
        }
    }

    // A volume that isn't known to be internal or external, such as a network share, is treated as
    // internal. One without any description is served if it is there at the start, but not when it
    // is mounted later, even if external disks are allowed.
    void externalVolumesNeedPermission_data()
    {
        QTest::addColumn<bool>("isAllowed");
        QTest::addColumn<std::optional<VolumeDescription>>("description");
        QTest::addColumn<bool>("atStart");
        QTest::addColumn<bool>("mountedLater");

        using Description = std::optional<VolumeDescription>;
        const Description internal = VolumeDescription { "Disk", true };
        const Description external = VolumeDescription { "Disk", false };
        const Description share = VolumeDescription { "Disk", std::nullopt };
        QTest::newRow("internal") << false << internal << true << true;
        QTest::newRow("external") << false << external << false << false;
        QTest::newRow("network share") << false << share << true << true;
        QTest::newRow("nothing known") << false << Description() << true << false;
        QTest::newRow("external, allowed") << true << external << true << true;
        QTest::newRow("nothing known, allowed") << true << Description() << true << false;
    }

    void externalVolumesNeedPermission()
    {
        const QString disk = "/media/My disk";
        QFETCH(bool, isAllowed);
        QFETCH(std::optional<VolumeDescription>, description);
        add("Entry");
        Preferences::externalDevicesEnabled.setValue(isAllowed);

        ScriptedVolumes volumes;
        volumes.put(disk, description);
        // The system itself runs from an external disk.
        volumes.put("/", VolumeDescription { "System", false });
        Extension extension;
        // Watching the folder and offering a menu in it have to go together. The list of folders
        // holds the plain path, while the menu is asked for with an address, in which the blank is
        // %20.
        const auto isServed = [&] {
            const bool isMonitored = extension.host.directoryURLs().contains(disk);
            const bool hasMenu = !extension.menu("file:///media/My%20disk/folder").isEmpty();
            return isMonitored && hasMenu;
        };
        QTEST(isServed(), "atStart");

        volumes.unmount(disk);
        // Checked without waiting: an unmounted disk has to leave the list at once.
        QVERIFY(!extension.host.directoryURLs().contains(disk));
        volumes.mount(disk, description);
        QTEST(isServed(), "mountedLater");

        // A change of settings looks at all volumes again.
        Preferences::externalDevicesEnabled.setValue(true);
        // With permission every volume is served, also one that was left out when it was mounted
        // because nothing was known about it.
        QTRY_VERIFY(isServed());
        Preferences::externalDevicesEnabled.setValue(false);
        // Without permission only a volume known to be external drops out. No description gives
        // true, a share gives true through value_or(), and isInternal == false gives false.
        QTRY_COMPARE(isServed(), !description || description->isInternal.value_or(true));
        // The root stays although it is described as external and the permission has just been
        // withdrawn.
        QVERIFY(extension.host.directoryURLs().contains("/"));
    }

    void clickReachesTheApplication()
    {
        // In place before the first click, so that no real application is started.
        ScriptedApplications applications;
        Extension extension;
        qint64 clicked = 0;
        // Takes the message out of the defaults and removes two members from it: the time of the
        // click, which is checked on its own, and the window, which isn't compared. The rest can
        // then be compared as a whole.
        const auto message = [&clicked] {
            auto taken = *UserDefaults("group.net.brenlow.Tevolta.pro", sessionFolder())
                              .take("wormhole.menuExecute")
                              ->dictionary();
            clicked = taken.take("clicked").integer().value_or(0);
            taken.remove("window");
            return Value(taken);
        };

        // This is 2^53 + 1, the first whole number that a double can't hold. An id that went
        // through one would arrive as 9007199254740992.
        const qint64 largeId = 9007199254740993;
        // One text carries two entries, divided by a line break. The bare name belongs to the
        // folder, which gives "/tmp/b c%#.txt"; the full address stands for itself and loses its
        // last slash.
        extension.object.Click(
            largeId, "file:///tmp/", { "b%20c%25%23.txt\nfile:///tmp/%E6%96%87/" });
        QCOMPARE(message(),
            Value::dictionary({ { "itemId", largeId }, { "currentDirectory", "/tmp" },
                { "isDirectoryShown", false },
                { "files", QStringList { "/tmp/b c%#.txt", "/tmp/文" } } }));

        // The exact time can't be known, but it has to lie between zero and now on the clock of
        // UserRequest.
        const auto now = UserRequest::Clock::now().time_since_epoch().count();
        QVERIFY(clicked > 0 && clicked <= now);

        // It has waited for an extension that was stopped.
        extension.object.Click(7, "", {}, true, 5);
        QCOMPARE(message(),
            Value::dictionary({ { "itemId", 7 }, { "currentDirectory", "" },
                { "isDirectoryShown", true }, { "files", QStringList() } }));
        // The 5 handed to Click() arrives as 5000, so the time given is kept instead of the time
        // of arrival.
        QCOMPARE(clicked, 5000);
        // There were two clicks but one start, since the second found the application running.
        QCOMPARE(applications.opened.size(), 1);
    }

    void aLostClickIsTold()
    {
        ScriptedApplications applications;
        RecordingNotifications notifications;
        Extension extension;
        const auto place = sessionFolder() + "/Preferences";
        QDir(place).removeRecursively();
        Files::makeFolder(sessionFolder());
        // A plain file now stands where the folder of the defaults should be, so nothing can be
        // stored below it and the click can't be handed over.
        Files::replaceContents(place, "no folder");
        extension.object.Click(7, "", {});
        // Removed again, so that the second click can fail for one reason only: the application
        // runs in another session.
        Files::remove(place);
        QCOMPARE(notifications.posted().size(), 1);

        applications.isElsewhere = true;
        extension.object.Click(7, "", {});
        QCOMPARE(notifications.posted().size(), 2);
        // The click is told as lost, so no message may stay behind to be carried out later.
        QVERIFY(!UserDefaults("group.net.brenlow.Tevolta.pro", sessionFolder())
                     .take("wormhole.menuExecute"));
    }

private:
    // Built with the test object and thus before any test runs, so the shared services find this
    // folder on first use.
    TestContainer m_container;
};

QTEST_GUILESS_MAIN(FinderSyncTest)
#include "FinderSyncTest.moc"
