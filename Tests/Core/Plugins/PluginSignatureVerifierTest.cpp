/*
 * Signs a small plugin folder, changes it in many ways and checks what the verifier says.
 * plugin.sig lists the files with their hashes and carries a signature over that list. While
 * verify judges what is listed, canLoadPlugin also refuses code that the list does not name.
 * Results are remembered, so a test either calls clearCache after a change or checks that the
 * verifier notices it alone. The keys are made for the test, and init signs the folder anew before
 * each test and each row.
 */
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Core/Data/PreferencesManager.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/Json.h"
#include "Tests/Support/TestContainer.h"

#include <filesystem>
#include <QTest>
#include <sys/stat.h>

namespace {

using Result = PluginSignatureResult;
using Change = std::function<void()>;

const QString manifest = R"({"id": "com.example.signed", "name": "Signed", "version": "1.0"})";

}

class PluginSignatureVerifierTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void init()
    {
        Files::makeFolder(m_folder + "/lib");
        write("plugin.json", manifest);
        write("main.lua", "return 1");
        write("lib/util.lua", "return {}");
        // Files that are no scripts are signed as well, even empty ones; the row "removed" relies
        // on this.
        write("notes.txt", "");
        sign(m_keys);
    }
    void cleanup() { Files::remove(m_folder); }

    void readsTheSignatureFile_data()
    {
        QTest::addColumn<QString>("contents");
        QTest::addColumn<Result::Kind>("kind");
        QTest::addColumn<QString>("detail");

        QTest::newRow("not JSON") << "files" << Result::CorruptedSignatureFile << "";
        QTest::newRow("array") << "[1]" << Result::CorruptedSignatureFile << "";
        // These entries replace those of the signed file; null takes one out.
        QTest::newRow("newer") << R"({"version": 2, "files": 1})" << Result::UnsupportedVersion
                               << "2";
        QTest::newRow("version as text")
            << R"({"version": "1"})" << Result::CorruptedSignatureFile << "";
        QTest::newRow("version true")
            << R"({"version": true})" << Result::CorruptedSignatureFile << "";
        // The signature covers the list of files but neither the version nor the algorithm, so
        // this row and the next stay valid.
        QTest::newRow("version 0") << R"({"version": 0})" << Result::Valid << "";
        QTest::newRow("no algorithm") << R"({"algorithm": null})" << Result::Valid << "";
        QTest::newRow("other algorithm")
            << R"({"algorithm": "ed25519"})" << Result::CorruptedSignatureFile << "";
        QTest::newRow("hash that is no text")
            << R"({"files": {"main.lua": 1}})" << Result::CorruptedSignatureFile << "";
        // No file of an empty list can be missing, but it is no longer the list that was signed.
        QTest::newRow("list cut short") << R"({"files": {}})" << Result::InvalidSignature << "";
        // This is not the signed list either, so missing files must be looked for before the
        // signature is checked. lib exists but is a folder, which does not count as a file, and
        // the names come out sorted.
        QTest::newRow("missing files") << R"({"files": {"b/c": "", "a": "", "lib": ""}})"
                                       << Result::MissingFiles << "a, b/c, lib";
        QTest::newRow("signature not in Base64")
            << R"({"signature": "!"})" << Result::CorruptedSignatureFile << "";
        QTest::newRow("short signature")
            << R"({"signature": "YWI="})" << Result::InvalidSignature << "";
    }
    void readsTheSignatureFile()
    {
        QFETCH(QString, contents);
        // Text that starts with a brace is merged into the real plugin.sig, so a row changes just
        // the entries it names. Other text replaces the whole file.
        if (contents.startsWith('{')) {
            auto signature = Json::parse(Files::contents(m_folder + "/plugin.sig"));
            const auto entries = *Json::parse(contents).dictionary();
            for (auto entry = entries.begin(); entry != entries.end(); ++entry)
                signature.insert(entry.key(), entry.value());
            contents = Json::text(signature);
        }
        write("plugin.sig", contents);
        // The version is judged first: the row "newer" also has a files entry of the wrong type,
        // and still the answer is UnsupportedVersion.
        const auto result = m_verifier.verify(m_folder);
        QTEST(result.kind, "kind");
        QTEST(result.detail, "detail");
    }

    void decidesWhatMayLoad_data()
    {
        // Qt Test calls this function before init, when the folder is not there yet. The rows
        // therefore hold their changes as functions, which the test runs later.
        QTest::addColumn<Change>("change");
        QTest::addColumn<Result::Kind>("verified");
        QTest::addColumn<bool>("canLoad");

        const auto row = [](const char* name, Change change, Result::Kind verified, bool canLoad) {
            QTest::newRow(name) << change << verified << canLoad;
        };
        row(
            "as signed", [] {}, Result::Valid, true);
        row(
            "changed", [this] { write("lib/util.lua", "return 2"); }, Result::InvalidSignature,
            false);
        row(
            "removed", [this] { remove("notes.txt"); }, Result::MissingFiles, false);
        row(
            "not signed", [this] { remove("plugin.sig"); }, Result::Unsigned, false);
        row(
            "foreign key", [this] { sign(PluginSignatureVerifier::generateKeyPair()); },
            Result::InvalidSignature, false);
        // Opening a pipe to read waits for a writer, and none comes here. The verifier must see
        // that plugin.sig is no ordinary file before it reads it.
        row(
            "named pipe",
            [this] {
                remove("plugin.sig");
                mkfifo(qPrintable(m_folder + "/plugin.sig"), 0600);
            },
            Result::CorruptedSignatureFile, false);
        row(
            "added data", [this] { write("lib/settings.json", "{}"); }, Result::Valid, true);
        // Reading it would take minutes; it has no blocks on the disk.
        row(
            "added huge file",
            [this] {
                write("data", "");
                // This is 200 GiB, or 214,748,364,800 bytes. The shift needs qint64, because the
                // result does not fit into an int.
                QVERIFY(QFile::resize(m_folder + "/data", qint64(200) << 30));
            },
            Result::Valid, true);
        // The listed files are unchanged, so the signature holds, but a script outside the list
        // keeps the plugin from loading.
        row(
            "added script", [this] { write("lib/extra.lua", ""); }, Result::Valid, false);
        // Emacs marks an open file with a link whose target is a text and no file. Its name ends
        // in .lua, but it leads to no code.
        row(
            "script open in Emacs", [this] { link("user@host.12:34", ".#main.lua"); },
            Result::Valid, true);
        // macOS puts extra attributes into companion files that start with "._" where the file
        // system cannot hold them. Such a file is no script despite its ending.
        row(
            "script that was on a Mac", [this] { write("lib/._util.lua", ""); }, Result::Valid,
            true);
        row(
            "signed with what an editor keeps there",
            [this] {
                const QStringList names { ".main.lua.swp", "main.lua~", "#main.lua#" };
                for (const auto& name : names)
                    write(name, "text");
                // Signing has to leave these names out. If they were listed, removing them would
                // give MissingFiles.
                sign(m_keys);
                for (const auto& name : names)
                    remove(name);
            },
            Result::Valid, true);
        row(
            "signed on a Mac, and unpacked",
            [this] {
                // The same letter is written in two forms, as o with a combining mark and later as
                // one code point. The bytes of the names differ, so the verifier must treat both
                // forms as equal.
                write("o\u0308l.lua", "return 1");
                sign(m_keys);
                remove("o\u0308l.lua");
                write("\u00f6l.lua", "return 1");
            },
            Result::Valid, true);
        row(
            "added main script",
            [this] {
                // The manifest has a single opening brace, so the new entry lands before id. The
                // name start has no .lua ending, but as the main script it counts as code, and it
                // is added after signing.
                write("plugin.json", QString(manifest).replace("{", R"({"main": "start", )"));
                sign(m_keys);
                write("start", "return 2");
            },
            Result::Valid, false);
        row(
            "two files signed, one with a name like both there",
            [this] {
                write("bin/tool", "good");
                write("locales/en.json", "{}");
                sign(m_keys);
                auto signature = Json::parse(Files::contents(m_folder + "/plugin.sig"));
                auto files = *signature["files"].dictionary();
                // The payload has a line "path:hash" for each file. This name holds the first
                // path, its hash, a line break and the second path; followed by the second hash,
                // it gives the same bytes as the two signed lines. The list must be refused all
                // the same, or bin/tool could change unnoticed.
                const auto name
                    = "bin/tool:" + *files.take("bin/tool").text() + "\nlocales/en.json";
                files.insert(name, files.take("locales/en.json"));
                signature.insert("files", files);
                write("plugin.sig", Json::text(signature));
                write(name, "{}");
                write("bin/tool", "exchanged");
                // A folder with such a name in it cannot be signed either.
                QVERIFY(!PluginSignatureVerifier::signPlugin(m_folder, m_keys.privateKey));
            },
            Result::InvalidSignature, false);
        // The link leads to files that the list does not cover.
        row(
            "folder linked from outside", [this] { link(m_container.path(), "more"); },
            Result::Valid, false);
        // The target counts from the folder of the link, so it leads to scripts that are already
        // listed under lib.
        row(
            "folder linked from inside", [this] { link("lib", "more"); }, Result::Valid, true);
    }
    void decidesWhatMayLoad()
    {
        QFETCH(Change, change);
        // This also fills the cache with a good result, which would hide the change without the
        // clearCache below.
        QVERIFY(m_verifier.canLoadPlugin(m_folder));
        change();
        m_verifier.clearCache();

        QTEST(m_verifier.verify(m_folder).kind, "verified");
        QTEST(m_verifier.canLoadPlugin(m_folder), "canLoad");
        m_verifier.setAllowUnsignedPlugins(true);
        // The setting overrides every result in the table, a wrong signature included.
        QVERIFY(m_verifier.canLoadPlugin(m_folder));
        m_verifier.setAllowUnsignedPlugins(false);
    }

    void looksAgainWhenSomethingHasChanged()
    {
        // Nothing here calls clearCache: the verifier has to see by itself that a remembered
        // result is out of date. The file is overwritten in place and closed when the lambda ends,
        // before the next check.
        const auto overwrite = [this](const QByteArray& contents) {
            // The clock of the file system goes in steps of some milliseconds.
            QTest::qWait(50);
            QFile file(m_folder + "/lib/util.lua");
            QVERIFY(file.open(QIODevice::WriteOnly) && file.write(contents) > 0);
        };
        QVERIFY(m_verifier.canLoadPlugin(m_folder));
        overwrite("return 2");
        QVERIFY(!m_verifier.canLoadPlugin(m_folder));
        // The old text is back in a newer file; its hash matches again, so the time alone must not
        // decide.
        overwrite("return {}");
        QVERIFY(m_verifier.canLoadPlugin(m_folder));
        remove("lib/util.lua");
        QVERIFY(!m_verifier.canLoadPlugin(m_folder));
        write("lib/util.lua", "return {}");
        QVERIFY(m_verifier.canLoadPlugin(m_folder));

        QTest::qWait(50);
        remove("plugin.sig");
        QVERIFY(!m_verifier.canLoadPlugin(m_folder));
    }

    /// Other programs sign too: the order is that of the bytes, not that of QString.
    void sortsPathsByTheirBytes()
    {
        // In UTF-16, U+1F600 starts with D83D and would sort before FF5E. In UTF-8 it starts with
        // the byte F0 and sorts after EF, the first byte of U+FF5E.
        QCOMPARE(PluginSignatureVerifier::signaturePayload(
                     { { "\U0001F600", "3" }, { "\uFF5E", "2" }, { "B", "1" } }),
            "B:1\n\uFF5E:2\n\U0001F600:3");
    }

    void needsAKey()
    {
        // A text that makes no key leads to an error result here and to false when signing, not to
        // an exception.
        PluginSignatureVerifier verifier(m_preferences, "c2hvcnQ=");
        QCOMPARE(verifier.verify(m_folder).description(),
            "Signature verification error: No public key available");
        QVERIFY(!PluginSignatureVerifier::signPlugin(m_folder, "c2hvcnQ="));
        QVERIFY(!PluginSignatureVerifier::signPlugin(m_folder, "not Base64"));
    }

private:
    void write(const QString& name, const QString& contents)
    {
        const auto file = m_folder + '/' + name;
        // Some rows write into folders that init has not made, such as bin.
        Files::makeFolder(QFileInfo(file).path());
        Files::replaceContents(file, contents.toUtf8());
    }
    void remove(const QString& name) { Files::remove(m_folder + '/' + name); }
    // The target is stored as given and need not exist.
    void link(const QString& target, const QString& name)
    {
        std::filesystem::create_directory_symlink(
            target.toStdString(), (m_folder + '/' + name).toStdString());
    }
    void sign(const PluginSignatureVerifier::KeyPair& keys)
    {
        QVERIFY(PluginSignatureVerifier::signPlugin(m_folder, keys.privateKey));
        // signPlugin is static and knows nothing of m_verifier, so the results remembered there
        // are dropped here.
        m_verifier.clearCache();
    }

    // The order of the members matters: m_preferences needs the database of the container, and
    // m_verifier needs the preferences and the public key.
    TestContainer m_container;
    PreferencesManager m_preferences { m_container.database() };
    const PluginSignatureVerifier::KeyPair m_keys = PluginSignatureVerifier::generateKeyPair();
    PluginSignatureVerifier m_verifier { m_preferences, m_keys.publicKey };
    const QString m_folder = m_container.path("Plugins/com.example.signed");
};

QTEST_GUILESS_MAIN(PluginSignatureVerifierTest)
#include "PluginSignatureVerifierTest.moc"
