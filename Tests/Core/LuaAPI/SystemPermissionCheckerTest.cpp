/*
 * Checks how permissions are read, awaited, requested and followed while ScriptedPrivacy supplies
 * what the system would say. A test sets a value there and compares what SystemPermissionChecker
 * makes of it. Requests also need ScriptedAlerts, whose next answer is set before the call that
 * asks, and small shell scripts in PATH that record which settings program was started.
 */
#include "Core/LuaAPI/SystemPermissionChecker.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/SerialQueue.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/ScriptedPrivacy.h"

#include <QTemporaryDir>
#include <QTest>

namespace {

using Status = SystemPermissionStatus;

}

class SystemPermissionCheckerTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void readsTheStatus()
    {
        ScriptedPrivacy privacy;
        const auto status = &SystemPermissionChecker::status;
        QCOMPARE(status(SystemCapability::Accessibility), Status::Authorized);
        QCOMPARE(status(SystemCapability::ScreenRecording), Status::Denied);
        // Location has to be allowed at all times: WhenInUse still reads as Denied, Always as
        // Authorized.
        privacy.place.setValue(LocationAuthorization::WhenInUse);
        QCOMPARE(status(SystemCapability::Location), Status::Denied);
        privacy.place.setValue(LocationAuthorization::Always);
        QCOMPARE(status(SystemCapability::Location), Status::Authorized);
        // A radio that is switched off says nothing against the permission.
        privacy.radio.setValue(BluetoothState::PoweredOff);
        QCOMPARE(status(SystemCapability::Bluetooth), Status::Authorized);
    }

    /// A plugin waits for the first word about Bluetooth, the main thread doesn't.
    void waitsForBluetooth()
    {
        ScriptedPrivacy privacy;
        QCOMPARE(
            SystemPermissionChecker::status(SystemCapability::Bluetooth), Status::NotDetermined);
        SerialQueue plugin("plugin");
        // The copy in the lambda and this one share a single result: the queue gives it, the test
        // waits for it.
        const Answer<Status> status;
        plugin.post([status] {
            status.give(SystemPermissionChecker::status(SystemCapability::Bluetooth));
        });
        // No word has come yet, so the queue still hangs in status() after 50 ms. The value set
        // next releases it.
        QVERIFY(!status.wait(std::chrono::milliseconds(50)));
        privacy.radio.setValue(BluetoothState::Unsupported);
        QCOMPARE(status.wait(), Status::Restricted);
    }

    void sendsTheUserToTheSettings()
    {
        const QTemporaryDir programs;
        const auto opened = programs.filePath("opened");
        for (const auto* program : { "gnome-control-center", "xfce4-settings-manager" }) {
            // Each script writes its own name and first argument to the file. Without an argument
            // the unquoted $1 vanishes, so no space is left at the end of the line.
            Files::replaceContents(programs.filePath(program),
                "#!/bin/sh\necho ${0##*/} $1 >'" + opened.toUtf8() + "'\n", 0755);
        }
        // In front, so that the scripts are found before real programs of the same name.
        qputenv("PATH", programs.path().toUtf8() + ':' + qgetenv("PATH"));
        // The variable is a list with colons; GNOME has to be found as its second entry.
        qputenv("XDG_CURRENT_DESKTOP", "ubuntu:GNOME");

        ScriptedPrivacy privacy;
        ScriptedAlerts alerts;
        QVERIFY(
            SystemPermissionChecker::ensurePermission(SystemCapability::Accessibility, "Radar"));
        QCOMPARE(alerts.asked().size(), 0);
        // No settings of a desktop can grant it.
        alerts.answerNext("确定");
        QVERIFY(
            !SystemPermissionChecker::ensurePermission(SystemCapability::ScreenRecording, "Radar"));
        QCOMPARE(alerts.lastMessage(), "「屏幕录制」不可用");
        QVERIFY(!Files::exists(opened));
        alerts.answerNext("打开系统设置");
        QVERIFY(!SystemPermissionChecker::ensurePermission(SystemCapability::Location, "Radar"));
        QTRY_VERIFY(Files::exists(opened));
        // The shell creates the file before echo writes to it, so its existence doesn't yet mean
        // that the line is there.
        QTRY_COMPARE(Files::contents(opened), "gnome-control-center location\n");

        // Nor bring what the computer lacks.
        privacy.place.setValue(LocationAuthorization::Restricted);
        alerts.answerNext("确定");
        QVERIFY(!SystemPermissionChecker::ensurePermission(SystemCapability::Location, "Radar"));

        qputenv("XDG_CURRENT_DESKTOP", "XFCE");
        SystemPermissionChecker::openSettings(SystemCapability::Location);
        QTRY_COMPARE(Files::contents(opened), "xfce4-settings-manager\n");
    }

    void tellsChangesOnly()
    {
        ScriptedPrivacy privacy;
        QList<Status> changes;
        const auto subscription
            = SystemPermissionChecker::statusChanges(SystemCapability::Accessibility)
                  .subscribe([&](Status status) { changes.append(status); });
        // Accessibility is granted from the start, so this is no change. Only the first false
        // counts: the second repeats it, and the last true comes after dispose().
        privacy.isAccessible.setValue(true);
        privacy.isAccessible.setValue(false);
        privacy.isAccessible.setValue(false);
        subscription.dispose();
        privacy.isAccessible.setValue(true);
        QCOMPARE(changes, QList { Status::Denied });
    }
};

QTEST_MAIN(SystemPermissionCheckerTest)
#include "SystemPermissionCheckerTest.moc"
