/*
 * Stores, reads and deletes plugin secrets through a real keyring daemon, in a temporary home
 * folder. The cases build on one another in the order they stand in: first there is no bus, then a
 * bus with an unlocked keyring, then the same data behind a locked one. The second case starts the
 * bus and leaves a secret behind, and the third needs both.
 */
#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginKeychain.h"
#include "Core/Plugins/PluginMetadata.h"
#include "Platform/Desktop/Devices/SecretStore.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/SessionBus.h"
#include "Tests/Support/TestContainer.h"

#include <QDBusConnection>
#include <QDBusConnectionInterface>
#include <QProcess>
#include <QTemporaryDir>
#include <QTest>

/// Secrets of plugins in a real keyring, on a session bus of its own.
class KeychainTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        qputenv("HOME", m_folder.path().toLocal8Bit());
        qputenv("XDG_RUNTIME_DIR", m_folder.path().toLocal8Bit());
        // Nobody could type a password into its window.
        qunsetenv("DISPLAY");
        // Leads to no bus, so that the first case can't reach the keyring of whoever runs the
        // tests.
        qputenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere");
    }

    void withoutAKeyring()
    {
        PluginSandbox plugin;
        // Setting and getting report an error, while asking whether a key exists just says no.
        QCOMPARE(plugin.result(number
                     + "return { number(app.keychain.set('a', 'b')), "
                       "number(app.keychain.get('a')), app.keychain.has('a') }"),
            R"json(["Keychain error: -25291","Keychain error: -25291",false])json");
    }

    void eachPluginHasItsOwnSecrets()
    {
        m_bus = std::make_unique<SessionBus>(m_folder.filePath("data"));
        // The daemon lives as long as this variable, since a QProcess kills its program when
        // destroyed. The next case can thus start a fresh one that is locked.
        const auto keyring = startKeyring({ "--unlock" });
        PluginSandbox plugin;
        PluginSandbox other;
        // Both sandboxes would otherwise act for the same plugin and see the same secrets.
        other.onQueue([&] {
            other.api().setCurrentPlugin(
                ::Plugin(PluginMetadata { .id = "org.example.other" }, {}));
        });
        // Empty keys and empty secrets are allowed, and setting a key again replaces its value.
        QCOMPARE(
            plugin.result(
                "return { app.keychain.set('', ''), app.keychain.set('key', 'old'), "
                "app.keychain.set('key', '密码'), app.keychain.get('key'), app.keychain.get('') }"),
            R"json([true,true,true,"密码",""])json");
        // Deleting a key that doesn't exist counts as success, and it must not touch the other
        // plugin's key of the same name.
        QCOMPARE(other.result("return { app.keychain.has('key'), app.keychain.delete('key') }"),
            "[false,true]");
        // The last call leaves a secret behind, which the next case expects to find.
        QCOMPARE(plugin.result("return { app.keychain.has('key'), app.keychain.delete('key'), "
                               "app.keychain.has('key'), app.keychain.get('key') == nil, "
                               "app.keychain.set('key', 'kept') }"),
            "[true,true,false,true,true]");
        // As after an uninstallation.
        QCOMPARE(other.result("return { app.keychain.set('a', 'b'), app.keychain.set('c', 'd') }"),
            "[true,true]");
        other.onQueue(
            [] { SecretStore::shared().removeAll(keychainService("org.example.other")); });
        QCOMPARE(other.result("return { app.keychain.has('a'), app.keychain.has('c') }"),
            "[false,false]");
    }

    void aLockedKeyringIsToldApart()
    {
        const auto keyring = startKeyring();
        PluginSandbox plugin;
        // A locked keyring still tells that a key exists but neither gives nor deletes it. The
        // number differs from that of a missing keyring, so plugins can tell -25308 from -25291.
        QCOMPARE(plugin.result(number
                     + "return { app.keychain.has('key'), number(app.keychain.get('key')), "
                       "number(app.keychain.delete('key')) }"),
            R"json([true,"Keychain error: -25308","Keychain error: -25308"])json");
        // Whoever uninstalls a plugin that has never kept anything isn't asked for a password.
        plugin.onQueue([&] {
            auto& store = SecretStore::shared();
            // The case before has removed this plugin's secrets, so there is nothing to unlock and
            // nothing is thrown. The sandbox's own plugin still has one, so its removal fails.
            store.removeAll(keychainService("org.example.other"));
            QVERIFY_THROWS_EXCEPTION(
                SecretStoreError, store.removeAll(keychainService(plugin.api().pluginId())));
        });
    }

private:
    /// What plugins know a failure by. The words behind it are for people.
    const QString number = "local function number(_, failure)"
                           " return failure.message:match('^Keychain error: [%d-]+') end ";

    static std::unique_ptr<QProcess> startKeyring(const QStringList& options = {})
    {
        auto keyring = std::make_unique<QProcess>();
        keyring->start("gnome-keyring-daemon",
            options + QStringList { "--components=secrets", "--foreground" });
        // Waits in the process's buffer until the daemon runs. Closing the channel then gives the
        // daemon the end of its input.
        keyring->write("password");
        keyring->closeWriteChannel();
        const auto isThere = [] {
            return QDBusConnection::sessionBus().interface()->isServiceRegistered(
                "org.freedesktop.secrets");
        };
        // The macro leaves its function with a bare return when it fails, which a function with a
        // result can't do, so it gets one of its own.
        [&] { QTRY_VERIFY(isThere()); }();
        return keyring;
    }

    TestContainer m_container;
    QTemporaryDir m_folder;
    // Declared after the folder and so destroyed before it, as the bus keeps its data in there.
    std::unique_ptr<SessionBus> m_bus;
};

QTEST_MAIN(KeychainTest)
#include "KeychainTest.moc"
