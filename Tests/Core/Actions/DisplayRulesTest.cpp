/*
 * Builds a menu item from a short rule text, selects names in a temporary folder and compares the
 * answer of isShownFor with the one the table row expects. initTestCase lays out the files, links
 * and folders before any row runs, and the rows refer to them by name, so a row with an unknown
 * name tests a missing path. Two further tests give isShownFor an expression that backtracks
 * without end and a file on a share that doesn't answer.
 */
#include "Core/Actions/DisplayRules.h"
#include "Core/Data/MenuContext.h"
#include "Core/Data/MenuItem.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Tests/Support/GoneShare.h"

#include <QFile>
#include <QTemporaryDir>
#include <QTest>

/// Which items appear for which selection.
class DisplayRulesTest : public QObject {
    Q_OBJECT

    const QString oldName = pathText("\xc9.sh");
    // One folder serves all rows. They only read it, so their order doesn't matter.
    QTemporaryDir m_folder;

private Q_SLOTS:
    void initTestCase()
    {
        // QFile creates these without an execute bit, which the row "no execute bit" relies on.
        // Only run.sh gets one below.
        for (const auto* name :
            { "photo.PNG", "photo.png.txt", "a.tar.gz", ".bashrc", "README", "run.sh" }) {
            QFile file(m_folder.filePath(name));
            QVERIFY(file.open(QIODevice::WriteOnly));
        }
        QFile(m_folder.filePath("run.sh")).setPermissions(QFile::ReadOwner | QFile::ExeOwner);
        // The name holds a byte that isn't UTF-8, so it goes through Files, which also takes the
        // mode at once.
        Files::createFile(m_folder.filePath(oldName), {}, 0755);
        QVERIFY(QFile::link("nowhere", m_folder.filePath("lost")));
        QVERIFY(QDir(m_folder.path()).mkdir("Project.xcodeproj"));
        QVERIFY(QDir(m_folder.path()).mkdir("Plain"));
    }

    // Qt wouldn't find it.
    void cleanupTestCase() { Files::remove(m_folder.filePath(oldName)); }

    // Rules are words parted by blanks. "files" and "folders" switch these kinds on, the others
    // take a value after a colon, with | between patterns. With neither kind switched on the item
    // appears everywhere, also on the background.
    void itemsAppearForTheirSelection_data()
    {
        QTest::addColumn<QByteArray>("rules");
        QTest::addColumn<QByteArray>("selection");
        QTest::addColumn<bool>("isShown");

        // clang-format off
        QTest::newRow("always, on the background") << QByteArray("") << QByteArray("") << true;
        QTest::newRow("always, for a file") << QByteArray("") << QByteArray("README") << true;
        QTest::newRow("files only, on the background") << QByteArray("files") << QByteArray("") << false;
        QTest::newRow("files only, for a folder") << QByteArray("files") << QByteArray("Plain") << false;
        QTest::newRow("files only, mixed") << QByteArray("files") << QByteArray("README Plain") << true;
        QTest::newRow("folders only, mixed") << QByteArray("folders") << QByteArray("README Plain") << true;
        QTest::newRow("a missing path counts as file") << QByteArray("files") << QByteArray("gone") << true;

        QTest::newRow("extension, other letter case") << QByteArray("files extension:png") << QByteArray("photo.PNG") << true;
        QTest::newRow("extension in the middle") << QByteArray("files extension:png") << QByteArray("photo.png.txt") << false;
        QTest::newRow("last part of two") << QByteArray("files extension:gz") << QByteArray("a.tar.gz") << true;
        QTest::newRow("extension of two parts") << QByteArray("files extension:tar.gz") << QByteArray("a.tar.gz") << true;
        QTest::newRow("a leading dot is no extension") << QByteArray("files extension:bashrc") << QByteArray(".bashrc") << false;
        QTest::newRow("no extension wanted") << QByteArray("files extension:.") << QByteArray("README") << true;
        // The no-break space keeps the name in one piece, as selections are split at ordinary
        // blanks. The file doesn't exist and counts as a file, like "gone" above.
        QTest::newRow("no extension wanted, and a dot before a blank") << QByteArray("files extension:.") << QByteArray("Dr.\u00a0Meier") << true;
        QTest::newRow("extension without patterns") << QByteArray("files extension:") << QByteArray("README") << true;
        QTest::newRow("folder extension") << QByteArray("folders extension:xcodeproj") << QByteArray("Project.xcodeproj") << true;
        QTest::newRow("other folder extension") << QByteArray("folders extension:xcodeproj") << QByteArray("Plain") << false;

        QTest::newRow("expression anywhere in the name") << QByteArray("files regex:^REA") << QByteArray("README") << true;
        QTest::newRow("letter case counts") << QByteArray("files regex:readme") << QByteArray("README") << false;
        // The pattern has é as one character, the name has an e followed by the combining accent
        // U+0301. They match only when both are brought to the same form.
        QTest::newRow("accent as a Mac writes it") << QByteArray("files regex:^Caf\u00e9") << QByteArray("Cafe\u0301.txt") << true;
        // The value splits at | into "[", which is no valid expression, and "ME$", which fits the
        // end of README.
        QTest::newRow("broken expression beside a good one") << QByteArray("files regex:[|ME$") << QByteArray("README") << true;
        QTest::newRow("broken expressions only") << QByteArray("files regex:[") << QByteArray("README") << false;

        QTest::newRow("execute bit") << QByteArray("files executable") << QByteArray("run.sh") << true;
        QTest::newRow("execute bit, and a name that isn't UTF-8") << QByteArray("files executable") << pathBytes(oldName) << true;
        QTest::newRow("no execute bit") << QByteArray("files executable") << QByteArray("README") << false;
        QTest::newRow("a link that leads nowhere") << QByteArray("files executable") << QByteArray("lost") << false;
        QTest::newRow("enough files") << QByteArray("files min:2") << QByteArray("README run.sh") << true;
        // The folder doesn't count towards min: one file is less than two.
        QTest::newRow("too few files") << QByteArray("files min:2") << QByteArray("README Plain") << false;
        QTest::newRow("too many files") << QByteArray("files max:1") << QByteArray("README run.sh") << false;
        // Two files are selected, but only run.sh has the extension, so the number compared with
        // max is 1.
        QTest::newRow("only matching ones count") << QByteArray("files extension:sh max:1") << QByteArray("README run.sh") << true;
        // clang-format on
    }

    void itemsAppearForTheirSelection()
    {
        QFETCH(QByteArray, rules);
        QFETCH(QByteArray, selection);
        MenuItem item("Item", ActionType::builtin);
        item.showOnFiles = rules.contains("files");
        item.showOnFolders = rules.contains("folders");
        for (const auto& rule : rules.split(' ')) {
            const auto kind = rule.split(':').first();
            // For "extension:png" the kind has 9 characters, so the value starts at 10 and is
            // "png". A word without a colon gives an empty value.
            const auto value = QString::fromUtf8(rule.mid(kind.size() + 1));
            if (kind == "extension" || kind == "regex") {
                // Splitting an empty text would give a list with one empty pattern, while
                // "extension:" stands for no patterns at all.
                const auto patterns = value.isEmpty() ? QStringList() : value.split('|');
                // Files and folders get the same patterns. Which of them count is decided by
                // showOnFiles and showOnFolders alone.
                item.fileMatchType = item.folderMatchType = QString::fromUtf8(kind);
                item.setFileMatchPatternList(patterns);
                item.setFolderMatchPatternList(patterns);
            } else if (kind == "min") {
                item.minFiles = value.toInt();
            } else if (kind == "max") {
                item.maxFiles = value.toInt();
            } else if (kind == "executable") {
                item.fileExecutableOnly = true;
            }
        }
        QStringList paths;
        for (const auto& name : selection.split(' ')) {
            // An empty selection splits into one empty name. Skipping it leaves no paths, which is
            // a click on the background.
            if (!name.isEmpty())
                paths.append(m_folder.filePath(pathText(name)));
        }
        QTEST(isShownFor(item, MenuContext(m_folder.path(), paths)), "isShown");
    }

    void aPatternThatNeverEndsIsPassedOver()
    {
        MenuItem item("Item", ActionType::builtin);
        item.showOnFolders = false;
        item.fileMatchType = MatchType::regex;
        item.setFileMatchPatternList(QStringList { "(a+)+$", "b$" });
        // The nested + can divide forty letters in 2^39 ways, and the ! at the end makes each of
        // them fail.
        const QString endless = "/" + QString(40, 'a') + "!";
        QVERIFY(!isShownFor(item, MenuContext({}, { endless })));
        // "b$" fits the second path, so an expression that was given up spoils neither the next
        // pattern nor the next file.
        QVERIFY(isShownFor(item, MenuContext({}, { endless, "/ab" })));
    }

    void noMenuWaitsForAShareThatIsGone()
    {
        MenuItem item("Item", ActionType::builtin);
        item.showOnFolders = false;
        item.fileExecutableOnly = true;
        QVERIFY(!isShownFor(item, MenuContext({}, { fileOnShare })));
        // Comes after the check, because the answer has to be there while the server is still
        // gone.
        serverIsBack.give(true);
    }
};

// A QCoreApplication is enough, as nothing here needs a clipboard or a window.
QTEST_GUILESS_MAIN(DisplayRulesTest)
#include "DisplayRulesTest.moc"
