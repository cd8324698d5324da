/*
 * Checks how mount table text, laid out like Linux's /proc/self/mountinfo, becomes a list of
 * volumes, and how paths and device numbers are classed as network or internal. The table is
 * passed in as bytes and the device tree as a root folder, so no test depends on the machine's
 * real mounts. Rows from findsVolumes_data feed findsVolumes, which runs once per row; the other
 * tests build their own data.
 */
#include "Platform/Base/Files/MountTable.h"

#include <QDir>
#include <QTemporaryDir>
#include <QTest>

class MountTableTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void findsVolumes_data()
    {
        QTest::addColumn<QByteArray>("lines");
        QTest::addColumn<QStringList>("folders");

        QTest::newRow("disk") << QByteArray("27 1 8:1 / / rw,relatime - ext4 /dev/sda1 rw\n")
                              << QStringList { "/" };
        QTest::newRow("optional fields before the dash")
            << QByteArray("40 27 8:17 / /media/stick rw shared:1 master:2 - vfat /dev/sdb1 rw\n")
            << QStringList { "/media/stick" };
        // The doubled backslash leaves a literal \040, the table's octal escape for a blank, in
        // the bytes. A real blank would split the mount point into two fields.
        QTest::newRow("blank and Chinese letters")
            << QByteArray("40 27 8:17 / /media/My\\040照片 rw - vfat /dev/sdb1 rw\n")
            << QStringList { "/media/My 照片" };
        QTest::newRow("network share and a user's own")
            << QByteArray("41 27 0:50 / /mnt/share rw - nfs4 server:/export rw\n"
                          "42 27 0:51 / /home/u/remote rw - fuse.sshfs u@host: rw\n")
            << QStringList { "/mnt/share", "/home/u/remote" };
        QTest::newRow("memory, system folders, packages and the desktop's own") << QByteArray(
            "21 27 0:20 / /proc rw - proc proc rw\n"
            "22 27 0:30 / /tmp rw - tmpfs tmpfs rw\n"
            "23 27 7:0 / /snap/core/1 ro - squashfs /dev/loop0 ro\n"
            "24 27 0:52 / /run/user/1/gvfs rw - fuse.gvfsd-fuse gvfsd-fuse rw\n"
            "25 27 0:53 / /run/user/1/doc rw - fuse.portal portal rw\n") << QStringList();
        // Both are FUSE mounts on a dot folder, so neither trait alone may decide which is
        // dropped.
        QTest::newRow("running AppImage, and a user's own hidden folder")
            << QByteArray("43 27 0:54 / /tmp/.mount_kritaAbC123 ro - fuse.krita krita ro\n"
                          "44 27 0:55 / /home/u/.vault rw - fuse.gocryptfs /home/u/c rw\n")
            << QStringList { "/home/u/.vault" };
        // The fourth field is the root within the file system: here a file bound over another, not
        // a folder.
        QTest::newRow("single file")
            << QByteArray("30 27 8:1 /etc/host.conf /etc/passwd rw - ext4 /dev/sda1 rw\n")
            << QStringList();
        // Mount 41 has 40 as parent and the same mount point, so it covers the stick; being tmpfs,
        // it isn't listed either.
        QTest::newRow("hidden by what was mounted over it") << QByteArray(
            "40 27 8:17 / /mnt rw - vfat /dev/sdb1 rw\n"
            "41 40 0:30 / /mnt rw - tmpfs tmpfs rw\n") << QStringList();
        QTest::newRow("damaged lines") << QByteArray("40 27\n\n- - - - - - -\n") << QStringList();
    }

    void findsVolumes()
    {
        QFETCH(QByteArray, lines);
        QStringList folders;
        for (const auto& volume : MountTable::volumes(lines))
            folders.append(volume.path);
        // Compares with the current row's "folders" column, order included.
        QTEST(folders, "folders");
    }

    void knowsHomeFoldersOnServers()
    {
        const QByteArray lines = "27 1 8:1 / / rw - ext4 /dev/sda1 rw\n"
                                 "40 27 0:49 / /home rw shared:5 - autofs auto.home rw\n"
                                 "41 40 0:50 /anna /home/anna rw shared:6 - nfs4 server:/home rw\n";
        // The nfs4 mount at /home/anna holds this path. /home/annabel merely shares its first
        // letters and belongs to the autofs mount at /home, which must not count as network.
        QVERIFY(MountTable::isOnNetwork("/home/anna/.local/share/Tevolta.db", lines));
        QVERIFY(!MountTable::isOnNetwork("/home/annabel", lines));
        QVERIFY(!MountTable::isOnNetwork("/var", lines));
    }

    /// Disks as the system's folder of devices shows them.
    void tellsInternalDisks()
    {
        QTemporaryDir system;
        const QDir folder(system.path());
        // A failed QVERIFY in here leaves only the lambda; the test goes on, marked as failed.
        const auto addDisk = [&](const QString& number, const QString& device) {
            folder.mkpath("dev/block");
            folder.mkpath(device);
            QFile file(folder.filePath(device + "/dev"));
            QVERIFY(file.open(QIODevice::WriteOnly));
            file.write(number.toUtf8() + '\n');
            QFile::link(folder.filePath(device), folder.filePath("dev/block/" + number));
        };
        addDisk("8:1", "devices/pci0000:00/ata1/block/sda/sda1");
        addDisk("8:17", "devices/pci0000:00/usb2/2-1/block/sdb/sdb1");
        addDisk("253:0", "devices/virtual/block/dm-0");
        addDisk("253:1", "devices/virtual/block/dm-1");
        // Each entry is a slave link and the number of the disk beneath: dm-1 leads through 8:17
        // to a path under usb2, hence not internal.
        for (const QString link : { "dm-0/slaves/sda1 8:1", "dm-1/slaves/sdb1 8:17" }) {
            const auto parts = link.split(' ');
            const auto slave = folder.filePath("devices/virtual/block/" + parts[0]);
            // Creates just the parent, since QFile::link fails if the link's own name exists.
            folder.mkpath(QFileInfo(slave).path());
            QFile::link(folder.filePath("dev/block/" + parts[1]), slave);
        }

        QCOMPARE(MountTable::isInternalDisk("8:1", system.path()), true);
        QCOMPARE(MountTable::isInternalDisk("8:17", system.path()), false);
        QCOMPARE(MountTable::isInternalDisk("253:0", system.path()), true);
        QCOMPARE(MountTable::isInternalDisk("253:1", system.path()), false);
        // An unknown number gives no answer, which callers must tell apart from false.
        QCOMPARE(MountTable::isInternalDisk("9:9", system.path()), std::nullopt);
    }
};

QTEST_GUILESS_MAIN(MountTableTest)
#include "MountTableTest.moc"
