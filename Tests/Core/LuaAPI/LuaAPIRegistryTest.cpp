/*
 * Holds the registry of Lua modules against what has been promised to plugin authors: the version
 * that brought each function, the system capabilities modules need, and the table in the
 * documentation. Each case turns the registry and its counterpart into plain lists or maps and
 * compares them as a whole, so something extra fails just like something missing. No Lua code is
 * run.
 */
#include "Core/LuaAPI/LuaAPIRegistry.h"
#include "Core/Data/VersionComparator.h"
#include "Core/Plugins/PluginPermissionRegistry.h"
#include "Platform/Base/Files/Files.h"

#include <QRegularExpression>
#include <QTest>

namespace {

// Plugins ask for the version that brought what they use. All others are of "1.0.0".
const QMap<QString, QString> laterFunctions {
    { "1.1.0", R"(
app.system: watch stopAllWatchers listWatchers
app.application: watch stopAllWatchers listWatchers
app.bluetooth: isEnabled pairedDevices connectedDevices watch stopAllWatchers listWatchers
app.window: list focused move resize setFrame minimize maximize close focus
app.location: isEnabled authorizationStatus current geocode reverseGeocode watch stopAllWatchers listWatchers
app.network: watch stopAllWatchers listWatchers dns
app.power: watch stopAllWatchers listWatchers
app.screen: watch stopAllWatchers listWatchers
app.audio: setDefaultOutputDevice setDefaultInputDevice watch stopAllWatchers listWatchers)" },
    { "1.3.0", R"(
app.context: dataDirectory
app.plist: removeValue hasKey
app.crypto: hmacSHA1 pbkdf2 htmlEncode htmlDecode base64UrlEncode base64UrlDecode ecdsaSign ecdsaVerify
app.system: deviceModel serialNumber hardwareUUID diskSerial isLoginItem setLoginItem
app.window.element: tree find click value setValue
app.network: resolve ping)" },
};

}

class LuaAPIRegistryTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void keepsVersions()
    {
        QMap<QString, QString> published;
        for (auto version = laterFunctions.begin(); version != laterFunctions.end(); ++version) {
            // The raw strings begin with a line break, hence the trimming. Names are split at
            // single spaces, so a double space would make an empty name. "app.plist: removeValue
            // hasKey" gives "app.plist.removeValue" and "app.plist.hasKey".
            for (const auto& line : version->trimmed().split('\n')) {
                for (const auto& name : line.section(": ", 1).split(' '))
                    published.insert(line.section(':', 0, 0) + '.' + name, version.key());
            }
        }
        auto later = LuaAPIRegistry::functionIndex();
        // Drops the first version's functions and those newer than 1.3.0, so later versions can
        // add functions without a change here. One that claims a version in between, even 1.2.0,
        // has to be in the table above.
        later.removeIf([](const auto& function) {
            return function.value() == "1.0.0"
                || VersionComparator::isLess("1.3.0", function.value());
        });
        QCOMPARE(later, published);
    }

    void asksForWhatTheDesktopHasToAllow()
    {
        QStringList modules;
        for (const auto& module : LuaAPIRegistry::modules()) {
            if (module.systemCapability)
                modules.append(module.path + ": " + rawValue(*module.systemCapability));
        }
        // The order is that of the registry, so moving a module there means moving it here.
        QCOMPARE(modules,
            QStringList({ "app.keyboard: accessibility", "app.mouse: accessibility",
                "app.bluetooth: bluetooth", "app.window: accessibility",
                "app.window.element: accessibility", "app.location: location",
                "app.screen: screenRecording" }));
    }

    /// Docs/plugins.md has a row for each module with its permission, in bold where people are
    /// asked.
    void isDescribedForAuthors()
    {
        QStringList expected;
        for (const auto& module : LuaAPIRegistry::modules()) {
            // A module without a permission gets an empty cell. It is looked up below as an empty
            // name, which must rank below Sensitive, or the cell would become four asterisks.
            auto permission = module.permission ? '`' + *module.permission + '`' : QString();
            if (PluginPermissionRegistry::highestLevel(QStringList(module.permission.value_or("")))
                >= PluginPermissionLevel::Sensitive)
                permission = "**" + permission + "**";
            expected.append(module.path + ' ' + permission);
        }
        expected.sort();

        QStringList rows;
        // Matches a whole table row. The back reference demands that the link leads to the file
        // named like the module. The last cell may be empty, and is otherwise captured with its
        // backticks and asterisks.
        static const QRegularExpression row(
            "^\\| \\[`(.+)`\\]\\(api/\\1\\.lua\\) \\| .+ \\| ?([^ ]*) ?\\|$",
            QRegularExpression::MultilineOption);
        const auto page = QString::fromUtf8(
            Files::contents(qEnvironmentVariable("TEVOLTA_SOURCES") + "/Docs/plugins.md"));
        for (auto found = row.globalMatch(page); found.hasNext();) {
            const auto match = found.next();
            // The page leaves out "app.", so it is added here. Without a permission the space at
            // the end stays, just as in the expected list.
            rows.append("app." + match.captured(1) + ' ' + match.captured(2));
        }
        // Both lists are sorted, so the page may order its rows freely, but a row that is there
        // twice still fails.
        rows.sort();
        QCOMPARE(rows, expected);
    }
};

// Nothing here needs an event loop, so no application object is made.
QTEST_APPLESS_MAIN(LuaAPIRegistryTest)
#include "LuaAPIRegistryTest.moc"
