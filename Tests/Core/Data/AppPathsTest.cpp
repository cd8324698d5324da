/*
 * Checks where the application keeps its files and how leftovers in its temporary folder are
 * cleared. The tests set up a container on disk, call the path functions or removeLeftovers, and
 * then look at the real file system. Asking for a folder's path also has to create the folder, so
 * the order is to compare the path first and then look for the folder. The first test steers the
 * location through environment variables, which the whole process shares.
 */
#include "Core/Data/AppPaths.h"
#include "Core/Data/Leftovers.h"
#include "Platform/Base/Files/Files.h"
#include "Tests/Support/TestContainer.h"

#include <QDir>
#include <QTest>

class AppPathsTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void containerIsPrivateAndMadeWithItsParents()
    {
        const TestContainer container;
        const auto path = container.path("data/group");
        // The test itself makes neither "data" nor "group", so the call for the logs must have
        // created the whole chain by the time it returns.
        qputenv("TEVOLTA_CONTAINER", path.toUtf8());
        QCOMPARE(AppPaths::logsDirectory(), path + "/Logs");
        QVERIFY(QFileInfo(path + "/Logs").isDir());
        // Only the read and enter bits of group and others pass the mask: mode 0700 leaves an
        // empty set, while 0750 would leave two bits.
        QCOMPARE(QFile::permissions(path)
                & (QFile::ReadGroup | QFile::ExeGroup | QFile::ReadOther | QFile::ExeOther),
            QFile::Permissions());

        // Without this variable the container falls back to a folder with a fixed name below
        // XDG_DATA_HOME.
        qunsetenv("TEVOLTA_CONTAINER");
        const auto previous = qgetenv("XDG_DATA_HOME");
        qputenv("XDG_DATA_HOME", container.path("home").toUtf8());
        QCOMPARE(AppPaths::container(), container.path("home/group.net.brenlow.Tevolta.pro"));
        QVERIFY(QFileInfo(AppPaths::container()).isDir());
        qputenv("XDG_DATA_HOME", previous);
        // qgetenv returns an empty array for a variable that is not set. Putting that back would
        // leave the variable set to nothing, so it is removed instead.
        if (previous.isEmpty())
            qunsetenv("XDG_DATA_HOME");
    }

    // An id is either kept whole or escaped whole. In "../x" even the x becomes %78, the
    // hexadecimal code of its byte, while "net.example.plugin" and the Chinese name stay as they
    // are. An empty id gets "%", since without a name its folder would be PluginData itself.
    void pluginDataStaysInItsFolder_data()
    {
        QTest::addColumn<QString>("id");
        QTest::addColumn<QString>("name");
        QTest::newRow("usual") << "net.example.plugin"
                               << "net.example.plugin";
        QTest::newRow("empty") << ""
                               << "%";
        QTest::newRow("parent") << ".."
                                << "%2E%2E";
        QTest::newRow("slash") << "../x"
                               << "%2E%2E%2F%78";
        QTest::newRow("line feed") << "a\n"
                                   << "%61%0A";
        QTest::newRow("Chinese") << "插件"
                                 << "插件";
    }
    // Runs once for each row above, with a container of its own, and checks both the returned path
    // and that the folder has been made.
    void pluginDataStaysInItsFolder()
    {
        QFETCH(QString, id);
        QFETCH(QString, name);
        const TestContainer container;
        QCOMPARE(AppPaths::pluginDataDirectory(id), container.path("PluginData/" + name));
        QVERIFY(QFileInfo(container.path("PluginData/" + name)).isDir());
    }

    void leftoversGoUnlessTheyAreNewOrInUse()
    {
        const TestContainer container;
        const QDir folder(AppPaths::tmpDirectory());
        // The system sets the change time itself, so unlike the modification time it can't be set
        // back to 1970 further down.
        const auto changed = [&](const QString& name) {
            return QFileInfo(folder.filePath(name)).metadataChangeTime();
        };
        Files::makeFolder(folder.filePath("old/plugin/data"));
        // Without write permission on this folder an ordinary user can't delete "data" from it, so
        // the removal has to deal with the permissions first.
        Files::setPermissions(folder.filePath("old/plugin"), 0500);
        Files::createFile(folder.filePath("used"), {});
        Files::createFile(folder.filePath("unpacked"), {});
        // Like an archive, which brings its own dates. The clock needs a moment to move on.
        while (changed("unpacked") <= changed("used"))
            Files::setModified(folder.filePath("unpacked"), QDateTime::fromSecsSinceEpoch(0));

        // The limit is exactly the change time of "unpacked", which shows that an entry changed at
        // the limit stays. "used" is older and survives only because it is listed; "old" is older
        // too and has to go.
        removeLeftovers(folder.path(), { folder.filePath("used") }, changed("unpacked"));
        // Users may have put such a folder elsewhere, beside files of their own.
        Files::makeLink(container.path("link"), folder.path());
        // With nothing in use and a limit one day ahead, both remaining files would count as
        // leftovers. They must survive because the folder is reached through a link.
        removeLeftovers(container.path("link"), {}, QDateTime::currentDateTime().addDays(1));
        QCOMPARE(folder.entryList(QDir::AllEntries | QDir::NoDotAndDotDot),
            (QStringList { "unpacked", "used" }));
    }
};

QTEST_GUILESS_MAIN(AppPathsTest)
#include "AppPathsTest.moc"
