/*
 * Checks how settings are stored, cached and announced, how lines of shell variables become the
 * environment of scripts, and how versions are compared. The tests of settings work on a database
 * from a test container and play the part of another process by writing to its table directly.
 * Those of the environment store lines in a preference or hand them to ScriptEnvironment, then
 * look at the variables that result. PATH belongs to the whole process, so the test that changes
 * it has to put it back for the ones that follow.
 */
#include "Core/Data/Preferences.h"
#include "Core/Data/AppDatabase.h"
#include "Core/Data/Notifications.h"
#include "Core/Data/ScriptEnvironment.h"
#include "Core/Data/ShellEnvironment.h"
#include "Core/Data/Sql.h"
#include "Core/Data/VersionComparator.h"
#include "Platform/Base/Processes/ProcessEnvironment.h"
#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/TestContainer.h"

#include <QDir>
#include <QTest>

class PreferencesTest : public QObject {
    Q_OBJECT

    /// As another process would, past the cache.
    static void writeElsewhere(AppDatabase& database, const QString& key, const QString& value)
    {
        // Goes straight to the table, so a PreferencesManager that has already read the key
        // doesn't learn of the new value.
        database.write([&](SQLite::Database& connection) {
            Sql::execute(
                connection, "INSERT OR REPLACE INTO preferences VALUES (?, ?)", key, value);
        });
    }

private Q_SLOTS:
    void storedTexts()
    {
        TestContainer container;
        auto& database = container.database();
        // Each call stores the text and returns a new manager. An existing one could answer from
        // what it remembers, and the text just written would go untested.
        const auto fresh = [&](const QString& key, const QString& value) {
            writeElsewhere(database, key, value);
            return std::make_unique<PreferencesManager>(database);
        };

        // Must be read before the first call of fresh(), while the key has no row, so that both
        // defaults show through.
        PreferencesManager unset(database);
        const Preference<bool> on { "key", true };
        const Preference<bool> off { "key", false };
        QVERIFY(on.value(unset) && !off.value(unset));
        // Each stored text is read with the default that contradicts it. With "yes" the default is
        // true, so the false result proves that an unknown text counts as false and doesn't fall
        // back to the default.
        QVERIFY(off.value(*fresh("key", "1")));
        QVERIFY(off.value(*fresh("key", "TRUE")));
        QVERIFY(!on.value(*fresh("key", "yes")));

        const auto level = [&](const QString& text) {
            return mask(Preferences::logLevel.value(*fresh("logging.level", text)));
        };
        // Level 5 sets the five lowest bits, 31. The number 6 and the word "all" are no levels and
        // both give 7.
        QCOMPARE(level("0"), 0);
        QCOMPARE(level("5"), 31);
        QCOMPARE(level("6"), 7);
        QCOMPARE(level("all"), 7);
        Preferences::logLevel.setValue(LogLevel::Debug, unset);
        // Takes the text that setValue stored and reads it through a new manager, which shows that
        // the written form can be read back.
        QCOMPARE(level(*unset.getString("logging.level")), 15);
    }

    void newsFromAnotherProcess()
    {
        TestContainer container;
        auto& database = container.database();
        PreferencesManager preferences(database);
        // This read matters for the next check: it makes the manager remember that the key has no
        // value.
        QVERIFY(!preferences.getString("key"));
        writeElsewhere(database, "key", "new");
        // Still the remembered answer: a menu request stays away from the database.
        QVERIFY(!preferences.getString("key"));

        // Observers that come later find fresh values.
        QStringList heard;
        // Declared after the list and the manager that its callback uses, so it is destroyed
        // before them. It is also registered after the manager exists, and its callback relies on
        // the manager having dropped its old answers by then.
        const DistributedNotificationObserver observer(
            Notifications::settingDidChanged, [&](const Notification&) {
                heard.append(preferences.getString("key").value_or("nothing"));
            });
        DistributedNotificationCenter::shared().post(Notifications::settingDidChanged);
        // Notifications arrive through the event loop, so the check keeps it running until the
        // list matches or time runs out.
        QTRY_COMPARE(heard, QStringList("new"));

        // Only some settings tell the others.
        preferences.setString("key", "later");
        // The list gains a single "later". Had setString announced its change as well, there would
        // be one entry more.
        Preferences::finderSyncEnabled.setValue(false, preferences);
        QTRY_COMPARE(heard, QStringList({ "new", "later" }));
        preferences.remove("key");
        // Removing a key announces nothing by itself, so the notification is posted by hand.
        preferences.postSettingDidChanged();
        QTRY_COMPARE(heard, QStringList({ "new", "later", "nothing" }));
        QVERIFY(!Preferences::finderSyncEnabled.value(preferences));

        // A failure is logged without the value, and what was stored goes on to hold.
        database.close();
        // Starts recording before the write that fails. The key had been removed, so after the
        // failure it must still read as missing and not as "secret".
        const LogRecorder log;
        preferences.setString("key", "secret");
        QVERIFY(!preferences.getString("key"));
        QVERIFY(log.contains("[PreferencesManager] Failed to set 'key': Database not open"));
        QVERIFY(!log.contains("secret"));
    }

    void environment()
    {
        const TestContainer container;
        const auto local = QDir::homePath() + "/.local/bin";
        // These folders are expected behind whatever PATH the process has, in this order and
        // without repeating one that is already there.
        const auto added = "/opt/homebrew/bin:/opt/homebrew/sbin:/usr/local/opt/ruby/bin:"
                           "/opt/local/bin:"
            + local;
        const auto path = ProcessEnvironment::value("PATH").value();
        // Later tests build on the PATH of the process, and the guard restores it even when a
        // check fails and leaves the slot early.
        const auto restorePath = qScopeGuard([&] { ProcessEnvironment::setValue("PATH", path); });

        // Without a PATH, a fixed list of system folders takes its place in front of the added
        // ones.
        ProcessEnvironment::remove("PATH");
        QCOMPARE(ShellEnvironment::buildEnvironment()["PATH"],
            "/usr/bin:/bin:/usr/sbin:/sbin:/usr/local/bin:" + added);

        // Empty parts would be the folder of the selected files.
        ProcessEnvironment::setValue("PATH", "/mine::/usr/local/bin:");
        ProcessEnvironment::setValue("PYTHONPATH", ":/mine");
        const auto removePath = qScopeGuard([] { ProcessEnvironment::remove("PYTHONPATH"); });
        ProcessEnvironment::setValue("TEVOLTA_TEST", "of the process");
        // Covers a comment, spaces around name and value, a name given twice, a line without an
        // equals sign and one without a name. The last NAME wins, and the commented line must
        // leave the variable of the process alone.
        Preferences::shellEnvironment.setValue(
            "# TEVOLTA_TEST=comment\n\n  NAME = first = part \nNAME=second\nno value\n=no name\n"
            "PATH=/more:/mine::/opt/local/bin\n");
        const auto environment = ShellEnvironment::buildEnvironment(
            ShellEnvironment::Variables { { "EXTRA", "1" }, { "PATH", "/extra:/more" } });
        // The process gives /mine and /usr/local/bin, and the added folders follow. Of the stored
        // /more:/mine::/opt/local/bin only /more is new, and of the extra /extra:/more only
        // /extra. A folder keeps its first place, and empty parts vanish.
        QCOMPARE(environment["PATH"], "/mine:/usr/local/bin:" + added + ":/more:/extra");
        QCOMPARE(environment["PYTHONPATH"], "/mine");
        QCOMPARE(environment["TEVOLTA_TEST"], "of the process");
        QCOMPARE(environment["NAME"], "second");
        QCOMPARE(environment["EXTRA"], "1");
        QVERIFY(!environment.contains("no value") && !environment.contains(""));
    }

    void variablesAsInAProfile_data()
    {
        QTest::addColumn<QString>("lines");
        QTest::addColumn<QString>("value");
        const auto home = QDir::homePath();
        QTest::newRow("in quotes") << "NAME=\"good morning\""
                                   << "good morning";
        QTest::newRow("exported") << "export NAME=-R"
                                  << "-R";
        QTest::newRow("exported behind it") << "NAME='a b'; export NAME"
                                            << "a b";
        // Without quotes, a number sign starts a note only when a space follows it too. "#one"
        // therefore stays and "# A channel" goes.
        QTest::newRow("with a note") << "NAME=join #one # A channel"
                                     << "join #one";
        QTest::newRow("others in it") << "OTHER=x\nNAME=\"$HOME/${OTHER}/$OTHER\"" << home + "/x/x";
        // A tilde stands for the home folder at the start of a part in a list of folders. In the
        // next row the first part is "server", which is no folder, and the tilde stays.
        QTest::newRow("folders at home") << "NAME=~/a:/b:~" << home + "/a:/b:" + home;
        QTest::newRow("a folder elsewhere") << "NAME=server:~/a"
                                            << "server:~/a";
        QTest::newRow("in single quotes") << "NAME='~/$HOME'"
                                          << "~/$HOME";
        // Nothing is replaced here: without quotes, text that doesn't read as plain variables
        // stays as typed, even the $HOME behind a backslash.
        QTest::newRow("a password") << "NAME=$5pa$word$\\$HOME$(id)"
                                    << "$5pa$word$\\$HOME$(id)";
        // Within double quotes a backslash disappears before a dollar sign, a backslash or a
        // quote. Before the n it stays, as does the dollar sign at the end.
        QTest::newRow("a password as a shell needs it") << "NAME=\"a\\$HOME\\\\ \\\"b\\\" \\n$\""
                                                        << "a$HOME\\ \"b\" \\n$";
        QTest::newRow("a folder as a shell needs it") << "NAME=/my\\ \\\"photos"
                                                      << "/my \\\"photos";
        QTest::newRow("with quotes around a part")
            << "NAME=\"$HOME\"/my photos" << home + "/my photos";
        QTest::newRow("with quotes around each part") << "NAME=/a\nNAME=\"/b c\":\"$NAME\""
                                                      << "/b c:/a";
        QTest::newRow("with other quotes") << "NAME='/a $b':\"$HOME\":'/c': # A note"
                                           << "/a $b:" + home + ":/c:";
        // The quoted pieces and the escaped quote between them join into one value, and the
        // semicolon at the end is not part of it.
        QTest::newRow("as a shell writes it") << "export NAME='it'\\''s'/\"a b\";"
                                              << "it's/a b";
        QTest::newRow("with a note as a shell reads it") << "export NAME=a#b; #c"
                                                         << "a#b";
        QTest::newRow("with such a note behind quotes") << "NAME=\"a #b\" #备注"
                                                        << "a #b";
        // The equals sign inside the quotes starts no new variable, while E=f after them does. The
        // NAME in the note must not replace the value.
        QTest::newRow("with others in a line")
            << "export A=http://a:1 NAME=\"b c=d\" E=f; export G=$NAME # NAME=h"
            << "b c=d";
        QTest::newRow("behind another in a line") << "export A='b c'; export NAME=$A/d"
                                                  << "b c/d";
        // The value has to come through whole, however long it is.
        const QString key(50000, 'x');
        QTest::newRow("a long key") << "export NAME=" + key << key;
        // A backslash at the end of a line joins it to the next, and && separates assignments, so
        // NAME can use both A and C: b/d.
        QTest::newRow("as one of several commands")
            << "A=b && export A\nexport C=d && \\\nexport NAME=$A/$C && E=f"
            << "b/d";
        // A semicolon ends the value only where another assignment follows. "b" is none and stays
        // in the value, while "B=2" is cut off.
        QTest::newRow("in one breath") << "A=1; export A; export NAME=a;b;B=2"
                                       << "a;b";
        QTest::newRow("empty with a note") << "NAME= # None"
                                           << "";
        QTest::newRow("empty before another") << "export NAME= B=c"
                                              << "";
        // A quote without its partner is an ordinary character and stays in the value.
        QTest::newRow("with a quote that nothing ends") << "NAME=\"a"
                                                        << "\"a";
        QTest::newRow("JSON") << "NAME={\"a\":\"b\"}"
                              << "{\"a\":\"b\"}";
        // NAME has no earlier value, so the reference leaves nothing behind, and the colon before
        // it goes as well.
        QTest::newRow("more of what there isn't") << "NAME=/a:$NAME"
                                                  << "/a";
        // The form with :+ yields its text only if the variable has a value. The first line gives
        // /a because NAME is still unset; the second then puts "/a:" before /b.
        QTest::newRow("more of what there may be") << "export NAME=/a${NAME:+:${NAME}}\n"
                                                      "NAME=${NAME:+$NAME:}/b"
                                                   << "/a:/b";
        QTest::newRow("before a line that goes on") << "export NAME=a \\\n  B=c"
                                                    << "a";
        // Non-breaking spaces, which come along when text is copied from a page, are trimmed at
        // both ends.
        QTest::newRow("from a web page") << QString::fromUtf8("\u00a0NAME=a\u00a0") << "a";
    }

    /// Those of all scripts and those of an item are read alike.
    void variablesAsInAProfile()
    {
        QFETCH(QString, lines);
        const TestContainer container;
        // Emptied first, so that the first check sees the lines of the item alone. The same lines
        // then go into the preference for the second check.
        Preferences::shellEnvironment.setValue({});
        QTEST(ScriptEnvironment(ScriptEnvironment::stored(lines)).others()["NAME"], "value");
        Preferences::shellEnvironment.setValue(lines);
        QTEST(ShellEnvironment::buildEnvironment()["NAME"], "value");
    }

    void searchPathsInTheOrderOfAProfile()
    {
        const TestContainer container;
        Preferences::shellEnvironment.setValue({});
        const auto path = ShellEnvironment::buildEnvironment()["PATH"];
        const QString lines = "export PATH=\"/first:$PATH\"\nPATH=/last\nPATH=/new:${PATH}";
        // The first line puts /first before the usual path. The second doesn't mention PATH, so
        // /last goes to the end instead of replacing everything. The third puts /new in front of
        // what has gathered so far.
        QCOMPARE(ScriptEnvironment(lines).searchPath(), "/new:/first:" + path + ":/last");
        // A text without a variable name is read as a list of folders, and its $PATH adds nothing
        // to the result.
        QCOMPARE(ScriptEnvironment("/first:$PATH").searchPath(), "/first");
        QCOMPARE(ScriptEnvironment("PATH=/first::/last:").searchPath(), "/first:/last");
        Preferences::shellEnvironment.setValue(lines);
        QCOMPARE(ShellEnvironment::buildEnvironment()["PATH"], "/new:/first:" + path + ":/last");
        // Unknown marks of a shell take no folder away.
        Preferences::shellEnvironment.setValue("PATH=\"/first:${PATH:-$PATH}\"");
        // The form with :- is not expanded, so only the end is checked: the last folder of the
        // usual path must still be there.
        QVERIFY(ShellEnvironment::buildEnvironment()["PATH"].endsWith(path.section(':', -1)));
    }

    void versions_data()
    {
        QTest::addColumn<QString>("first");
        QTest::addColumn<QString>("second");
        QTest::addColumn<int>("order");
        QTest::newRow("numbers, not letters") << "1.9"
                                              << "1.10" << -1;
        QTest::newRow("missing part is zero") << "1.3"
                                              << "1.3.0" << 0;
        QTest::newRow("empty is zero") << ""
                                       << "0.1" << -1;
        // Were the empty part counted as zero, 1..2 would be 1.0.2 and come before 1.2.
        QTest::newRow("empty parts are dropped") << "1..2"
                                                 << "1.2" << 0;
        QTest::newRow("letters are zero") << "1.x"
                                          << "1.0" << 0;
        // Thirty nines don't fit into an integer. The part counts as zero, which puts 1.0 before
        // 1.1.
        QTest::newRow("too large is zero") << "1." + QString(30, '9') << "1.1" << -1;
    }
    void versions()
    {
        QFETCH(QString, first);
        QFETCH(QString, second);
        QFETCH(int, order);
        QCOMPARE(VersionComparator::compare(first, second), order);
        // Swapping the two must turn the sign around, so each row covers both directions and equal
        // versions stay at 0.
        QCOMPARE(VersionComparator::compare(second, first), -order);
    }
};

// Runs the tests with a QCoreApplication, whose event loop the notification test needs, and
// without a display.
QTEST_GUILESS_MAIN(PreferencesTest)
#include "PreferencesTest.moc"
