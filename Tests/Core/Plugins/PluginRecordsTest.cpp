/*
 * Checks what a plugin brings along and may do: its manifest and id, the permissions it declares,
 * the answers a user gave, and its translations. Tests that need files or a database build their
 * own TestContainer, so nothing passes from one to the next. Those for manifests and languages
 * take their rows from the function with the same name and _data. Consent goes through a cache in
 * front of the database, and the tests clear the one or hinder the other to see which of them
 * answers.
 */
#include "Core/Data/AppDatabase.h"
#include "Core/Data/Sql.h"
#include "Core/Plugins/PluginConsentManager.h"
#include "Core/Plugins/PluginLocalization.h"
#include "Core/Plugins/PluginMetadata.h"
#include "Core/Plugins/PluginPermissionRegistry.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Processes/OrdinaryUser.h"
#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/TestContainer.h"

#include <atomic>
#include <QTest>
#include <sys/stat.h>
#include <thread>

/// What a plugin declares, brings along and is allowed.
class PluginRecordsTest : public QObject {
    Q_OBJECT

public:
    // Qt Test calls initMain before it makes the application object. Mode bits do not stop root,
    // so the unreadable folder in translates needs an ordinary user.
    static void initMain() { becomeOrdinaryUser(); }

private Q_SLOTS:
    void readsManifestsStrictly_data()
    {
        QTest::addColumn<QString>("entries");
        QTest::addColumn<QString>("failure");
        // The error must contain the text in failure; an empty text means that the manifest must
        // load.
        QTest::newRow("least") << ""
                               << "";
        QTest::newRow("null is absent") << R"("author": null)"
                                        << "";
        // PluginMetadata does not mind the type of menus, so the wrong one does no harm here.
        QTest::newRow("unknown keys") << R"("menus": 1)"
                                      << "";
        // One wrong element spoils the whole list. The next rows show that values are not
        // converted either: "1" is no number and 1 is no boolean.
        QTest::newRow("permissions") << R"("permissions": ["file", 1])"
                                     << "permissions";
        QTest::newRow("number as text") << R"("manifestVersion": "1")"
                                        << "manifestVersion";
        QTest::newRow("boolean as number") << R"("private": 1)"
                                           << "private";
        // The base text already has a name, so the object holds the key twice: "name": "A" and
        // later "name": null. The later one counts, and null is the same as absent, which a
        // required entry may not be.
        QTest::newRow("required") << R"("name": null)"
                                  << "name";
        QTest::newRow("newer format") << R"("manifestVersion": 2)"
                                      << "「com.example.a」需要更新版本的 Tevolta Pro";
    }
    void readsManifestsStrictly()
    {
        QFETCH(QString, entries);
        QFETCH(QString, failure);
        const TestContainer container;
        const auto text = R"({"id": "com.example.a", "name": "A", "version": "1")"
            + (entries.isEmpty() ? "" : ", " + entries) + '}';
        Files::replaceContents(container.path("plugin.json"), text.toUtf8());
        try {
            const auto metadata = PluginMetadata::loadFromDirectory(container.path());
            QCOMPARE(metadata.mainScript(), "main.lua");
            // This is reached when loading has succeeded, so a row that expects a failure is
            // caught here.
            QCOMPARE(failure, "");
        } catch (const PluginMetadataError& error) {
            QVERIFY(!failure.isEmpty());
            QVERIFY2(error.text().contains(failure), qPrintable(error.text()));
        }
    }

    void checksIds()
    {
        for (const auto* id : { "com.example", "Com.Example-2.a-b", "a.b", "a-1.b" })
            QVERIFY2(PluginMetadata::isValidId(id), id);
        // Some of these are easy to let through. A pattern that ends in $ may match before a final
        // line break, a slash would turn the id into a path, and U+212A, the Kelvin sign, equals k
        // when case is ignored.
        for (const auto* id : { "", "example", "a..b", "a.b.", ".a.b", "a_b.c", "a.-b", "a.b\n",
                 "a/../b.c", "a.\u212A" })
            QVERIFY2(!PluginMetadata::isValidId(id), id);
    }

    void closesWhatIsNotDeclared()
    {
        using Registry = PluginPermissionRegistry;
        const auto undeclared = Registry::restrictedModules({});
        // The count changes with the modules that need a permission and has to be adjusted
        // together with them.
        QCOMPARE(undeclared.size(), 44);
        QVERIFY(undeclared.contains("app.notification.observe"));
        QVERIFY(!undeclared.contains("app.notification"));
        // The difference of the two sets is what the declaration opens. For notification this is
        // just the observing, since app.notification is open without it.
        QCOMPARE(undeclared - Registry::restrictedModules(QStringList { "file", "notification" }),
            QSet<QString>({ "app.file", "app.notification.observe" }));
        QCOMPARE(Registry::restrictedModules(QStringList { "file", "*" }).size(), 0);

        using Level = PluginPermissionLevel;
        QCOMPARE(Registry::highestLevel(QStringList { "file", "mouse" }), Level::Dangerous);
        QCOMPARE(Registry::highestLevel(QStringList { "notification", "new" }), Level::Safe);
        QCOMPARE(Registry::highestLevel(QStringList { "*" }), Level::Dangerous);
        for (const auto& permission : Registry::all()) {
            // A text that still starts with "permission." is a key for which no translation was
            // found.
            QVERIFY2(
                !permission.localizedName().startsWith("permission."), qPrintable(permission.name));
            QVERIFY2(!permission.localizedDescription().startsWith("permission."),
                qPrintable(permission.name));
        }
    }

    void keepsConsent()
    {
        TestContainer container;
        PluginConsentManager consents(container.database());
        QVERIFY(!consents.consent("a", "shell"));
        consents.setConsent("a", "shell", true);
        // The later answer replaces the first. After clearCache the false below must come from the
        // database, and it differs from having no answer at all.
        consents.setConsent("a", "shell", false);
        consents.setConsent("a", "mouse", true);
        consents.clearCache("a");
        QCOMPARE(consents.consent("a", "shell"), false);
        QCOMPARE(consents.consents("a").size(), 2);
        // A second manager has a cache of its own, so this answer comes from the database too.
        QCOMPARE(PluginConsentManager(container.database()).consent("a", "mouse"), true);

        // A revoked answer that stays in the table no longer counts.
        container.database().write([](SQLite::Database& database) {
            // The trigger makes every DELETE on the table fail, so the row for mouse stays
            // although it is revoked.
            database.exec("CREATE TRIGGER keep BEFORE DELETE ON plugin_consent"
                          " BEGIN SELECT RAISE(ABORT, 'kept'); END");
        });
        const LogRecorder log;
        consents.revoke("a", "mouse");
        QVERIFY(!consents.consent("a", "mouse"));
        QVERIFY(log.contains("Revoked consent stays in the database"));
        // The answer for shell is left, and the row that could not be deleted is not counted.
        QCOMPARE(consents.consents("a").size(), 1);
        consents.setConsent("a", "mouse", true);
        QCOMPARE(consents.consent("a", "mouse"), true);
    }

    /// An answer that a plugin reads at this moment must not come back after it.
    void forgetsRevokedConsentDuringReads()
    {
        TestContainer container;
        PluginConsentManager consents(container.database());
        std::atomic<bool> isOver = false;
        // This thread may fetch the granted answer just before revokeAll and put it into the cache
        // just after, which would bring the consent back.
        std::thread plugin([&] {
            while (!isOver)
                consents.consent("a", "shell");
        });
        int remembered = 0;
        for (int round = 0; round < 200; ++round) {
            consents.setConsent("a", "shell", true);
            // An empty cache sends the reader to the database, so that each round offers the
            // chance of such an overlap.
            consents.clearCache("a");
            consents.revokeAll("a");
            // Counted and not checked at once: a failing macro would return while the thread runs,
            // and destroying a joinable std::thread ends the program.
            remembered += consents.consent("a", "shell").has_value();
        }
        isOver = true;
        plugin.join();
        QCOMPARE(remembered, 0);
    }

    /// The test runs for a user who reads simplified Chinese.
    void choosesTheLanguage_data()
    {
        QTest::addColumn<QStringList>("files");
        QTest::addColumn<QString>("defaultLocale");
        QTest::addColumn<QString>("chosen");
        // The rows go down the order of choice: language with script, plain language, the language
        // in another script, the plugin's default, English, the first by name.
        QTest::newRow("script before language") << QStringList { "en", "zh", "zh-Hans" } << "en"
                                                << "zh-Hans";
        QTest::newRow("language") << QStringList { "en", "zh" } << "en"
                                  << "zh";
        QTest::newRow("the same language in other letters")
            << QStringList { "en", "zh-Hant" } << "en"
            << "zh-Hant";
        QTest::newRow("the plugin's own") << QStringList { "de", "fr" } << "fr"
                                          << "fr";
        QTest::newRow("English") << QStringList { "de", "en" } << "es"
                                 << "en";
        QTest::newRow("first") << QStringList { "fr", "de" } << "es"
                               << "de";
        // The default is not taken without a file of its own; en is the answer when there are no
        // files.
        QTest::newRow("none") << QStringList {} << "fr"
                              << "en";
    }
    void choosesTheLanguage()
    {
        QFETCH(QStringList, files);
        QFETCH(QString, defaultLocale);
        const TestContainer container;
        Files::makeFolder(container.path("locales"));
        // An empty dictionary is enough for a language to be on offer.
        for (const auto& file : files)
            Files::replaceContents(container.path("locales/" + file + ".json"), "{}");
        QTEST(PluginLocalization(container.path(), defaultLocale).currentLocale(), "chosen");
    }

    void translates()
    {
        const TestContainer container;
        Files::makeFolder(container.path("locales"));
        const auto file = container.path("locales/zh.json");
        Files::replaceContents(file, R"({"hello": "你好 {0}, {1}", "title": "标题"})");
        const PluginLocalization texts(container.path());
        // Arguments are filled in one after the other: {0} becomes {1}, which gives "你好 {1}, {1}",
        // and then X takes both places.
        QCOMPARE(texts.translate("hello", { "{1}", "X" }), "你好 X, X");
        // The fallback is returned as it is, without its arguments filled in.
        QCOMPARE(texts.translate("other", { "A" }, "{0}"), "{0}");
        // Blanks inside the braces belong to the key. Nothing is found for " title ", so it comes
        // out with its blanks; empty braces stay, and {{no}} leaves its bare key.
        QCOMPARE(
            texts.interpolate("<{{title}}> {{ title }} {{}} {{no}}"), "<标题>  title  {{}} no");
        // Keys stay as they are even if they look like placeholders. Text in the nested list is
        // translated, while the number and the boolean pass through.
        QCOMPARE(texts.localizeDictionary(
                     Value::dictionary({ { "{{title}}", Value::list({ "{{title}}", 1, true }) } })),
            Value::dictionary({ { "{{title}}", Value::list({ "标题", 1, true }) } }));

        // A hundred placeholders with a million letters each would make 100,000,000 characters.
        // The result must stay below two million, so the growth needs a limit.
        Files::replaceContents(file, R"({"a": ")" + QByteArray(1'000'000, 'a') + R"("})");
        const auto name = QStringLiteral("{{a}}").repeated(100);
        QVERIFY(PluginLocalization(container.path()).interpolate(name).size() < 2'000'000);

        // The number under count spoils the whole file, so title is not found either.
        Files::replaceContents(file, R"({"title": "标题", "count": 1})");
        QVERIFY(!PluginLocalization(container.path()).hasTranslation("title"));

        // The windows that name the plugin open nevertheless.
        chmod(qPrintable(container.path("locales")), 0);
        // A folder that cannot be listed gives an empty list and no exception.
        QVERIFY(PluginLocalization(container.path()).availableLocales().isEmpty());
    }
};

QTEST_GUILESS_MAIN(PluginRecordsTest)
#include "PluginRecordsTest.moc"
