/*
 * Calls the helper's file operations directly, in the test's own process, and then checks on disk
 * what they did. Every test starts with a fresh temporary folder that holds an empty "target", the
 * usual destination of the copies and moves. Calls mostly go through replyOf, which demands a
 * single reply before the call returns; the cancelling test and the one with a halted process take
 * other ways. Most tests share one helper, while those about home folders build their own with a
 * callback that lists the homes. Tests that must give files away or mount something skip
 * themselves without root.
 */
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/FileOwner.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/HeldFolders.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/PathClaim.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Tests/Support/GoneShare.h"
#include "Tests/Support/HaltedProcess.h"
#include "Tests/Support/LogRecorder.h"
#include "TevoltaHelper/Service/RootHelper.h"

#include <cerrno>
#include <fcntl.h>
#include <QProcess>
#include <QScopeGuard>
#include <QTemporaryDir>
#include <QTest>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// Serves as both user and group number. It differs from root's 0, so a check can tell a file that
// was handed over from one that was not.
constexpr uint somebody = 4242;
// In UTF-8 the byte e9 opens a sequence of three bytes, and nothing follows it here, so the name
// is invalid there. The text made from it must lead back to the same bytes, as makeTree creates a
// file by it and finds() expects it again.
const auto notUtf8 = pathText("caf\xe9");

/// Calls an operation that replies before it returns, exactly once.
template <class T, class Call> T replyOf(Call call)
{
    // The callback refers to this local list, so a reply that came after the return would write to
    // a list that is gone. Work that replies later needs an Answer instead, as in
    // longWorkCanBeCalledOff.
    QList<T> replies;
    call([&](T reply) { replies.append(std::move(reply)); });
    // Without a reply there is no T to return, and a second one breaks the promise to the caller,
    // so either ends the whole program rather than one test.
    if (replies.size() != 1)
        qFatal("%d replies", int(replies.size()));
    return replies.first();
}

using Reply = std::function<void(Outcome<void>)>;

// For results whose order the tests don't rely on. It compares code units, so expected lists have
// to be written in that order: "a.txt" comes before "abbc" because the dot sorts before letters,
// and "sub/b.Txt" before "sub/btxt".
QStringList sorted(QStringList texts)
{
    texts.sort();
    return texts;
}

}

/// The helper's work on files, without a link in between.
class RootHelperFilesTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void init()
    {
        m_folder = std::make_unique<QTemporaryDir>();
        Files::makeFolder(path("target"));
    }

    // Qt Test calls this after each test, failed ones too. The QTemporaryDir object itself lives
    // on until the next init replaces it.
    void cleanup() { Files::remove(m_folder->path()); }

    void movesListsAndFollows()
    {
        RootHelper helper;
        write("a.txt", "text");
        const auto isMoved = replyOf<Outcome<void>>([&](auto reply) {
            helper.moveItemAtPath(
                path("a.txt"), path("target/b.txt"), false, somebody, somebody, reply);
        });
        QVERIFY(isMoved);
        QVERIFY(!Files::exists(path("a.txt")));
        QCOMPARE(Files::contents(path("target/b.txt")), "text");

        // The destination is relative and must be stored as given: reading the link below yields
        // "b.txt" again, not a full path.
        QVERIFY(replyOf<Outcome<void>>([&](auto reply) {
            helper.createSymbolicLinkAtPath(path("target/link"), "b.txt", reply);
        }));
        const auto names = replyOf<Outcome<QStringList>>(
            [&](auto reply) { helper.listDirectoryAtPath(path("target"), reply); });
        QCOMPARE(sorted(names.value()), QStringList({ "b.txt", "link" }));
        const auto destination = replyOf<Outcome<QString>>(
            [&](auto reply) { helper.readSymbolicLinkAtPath(path("target/link"), reply); });
        QCOMPARE(destination.value(), "b.txt");
        const auto endpoint = replyOf<QString>([&](auto reply) { helper.listenerEndpoint(reply); });
        QVERIFY(endpoint.endsWith("net.brenlow.Tevolta.pro.Helper.sock"));
    }

    // A client's home must survive removal, a single move and a batch move. The same holds for the
    // folder above it, since whatever happens to "users" happens to "users/anna" as well.
    void homeFoldersOfClientsStay()
    {
        write("users/anna/letter", "text");
        write("file", "text");
        RootHelper helper([&] { return QStringList(path("users/anna")); });
        for (const auto& place : { path("users/anna"), path("users") }) {
            QVERIFY(!replyOf<Outcome<void>>(
                [&](auto reply) { helper.removeItemAtPath(place, reply); }));
            QVERIFY(!replyOf<Outcome<void>>([&](auto reply) {
                helper.moveItemAtPath(place, path("target/moved"), false, {}, {}, reply);
            }));
            QVERIFY(!replyOf<Outcome<void>>([&](auto reply) {
                // The harmless file stands first on purpose. The target has to be empty at the
                // end, so the batch must be refused as a whole before its first item moves; a
                // check made item by item would leave "file" there.
                helper.moveItemsAtPaths({ path("file"), place }, path("target"), {}, {}, reply);
            }));
        }
        QCOMPARE(Files::contents(path("users/anna/letter")), "text");
        QCOMPARE(Files::list(path("target")), QStringList());
    }

    // The only home listed lies on the share, and the folder to remove has nothing to do with it.
    // The removal must neither wait for that home nor be refused because of it.
    void homesThatDoNotAnswerHoldUpNobody()
    {
        write("folder/file", "text");
        RootHelper helper([] { return QStringList(fileOnShare); });
        QVERIFY(replyOf<Outcome<void>>(
            [&](auto reply) { helper.removeItemAtPath(path("folder"), reply); }));
    }

    void longWorkCanBeCalledOff()
    {
        // Enough files that the work is still going on when a cancel reaches it.
        constexpr int count = 3000;
        for (int number = 0; number < count; ++number)
            write("folder/" + QString::number(number), "text");
        RootHelper helper;
        // Gives the system error a cancelled operation ends with, or 0 if its error is no
        // FileError. The operation runs on another thread while this one keeps cancelling: a
        // single cancel could come before the task is known and miss it. The id is the path the
        // work is about, the destination folder for a batch copy and the item itself for a
        // removal.
        const auto errorOf = [&](const QString& taskId, const std::function<void(Reply)>& begin) {
            const Answer<Outcome<void>> answer;
            // The job takes copies of begin and answer, and copies of an Answer share one result,
            // so what is given there arrives here. The helper is only referred to, which holds
            // because the loop below doesn't end before the reply.
            GlobalQueue::post([=] { begin([answer](auto outcome) { answer.give(outcome); }); });
            while (!answer.wait(std::chrono::milliseconds(0)))
                helper.cancelTaskWithTaskId(taskId, [] {});
            const auto error = errorAs<FileError>(answer.wait().error());
            return error ? error->systemError : 0;
        };
        const auto copy = [&](const Reply& reply) {
            helper.copyItemsAtPaths({ path("folder") }, path("target"), {}, {}, reply);
        };
        QCOMPARE(errorOf(path("target"), copy), ECANCELED);
        // A copy that is called off takes back what it had already written.
        QCOMPARE(Files::list(path("target")), QStringList());
        const auto remove
            = [&](const Reply& reply) { helper.removeItemAtPath(path("folder"), reply); };
        QCOMPARE(errorOf(path("folder"), remove), ECANCELED);
        // A removal can't bring anything back, so all that is asked is that it stopped before the
        // end.
        QVERIFY(!Files::list(path("folder")).isEmpty());
    }

    /// Their names may stand in the list of files that have gone.
    void newItemsAreSeen()
    {
        write("one", "text");
        write("two", "text");
        // One name per line. The batch copy has to strike out "one" and the single copy "two",
        // while "other", which nobody touched, must stay.
        write("target/.hidden", "one\nother\ntwo\n");
        QVERIFY(copyItems({ path("one") }));
        QVERIFY(copyItem(path("two"), path("target/two")));
        QCOMPARE(Files::contents(path("target/.hidden")), "other\n");
    }

    // First the link belongs to whoever runs the test and may be followed. Once it belongs to
    // somebody else, it must be refused in every role: as the destination folder, within a source,
    // within a destination and within a path to remove.
    void linksOfOthersLeadRootNowhere()
    {
        write("file", "text");
        Files::makeLink(path("link"), path("target"));
        const auto copy = [&] {
            return replyOf<Outcome<void>>([&](auto reply) {
                m_helper.copyItemsAtPaths({ path("file") }, path("link"), {}, {}, reply);
            });
        };
        QVERIFY(copy());
        changeOwner(path("link"), somebody, somebody);
        QVERIFY(copy().errorText().contains("「link」是别人创建的链接"));
        const QStringList items { path("link/file") };
        QVERIFY(!copyItems(items));
        QVERIFY(!copyItem(path("file"), path("link/copy")));
        QVERIFY(!replyOf<Outcome<void>>(
            [&](auto reply) { m_helper.removeItemAtPath(items.first(), reply); }));
        // Just the copy made before the link changed hands is there. Had a refused one gone
        // through, "file 2" or "copy" would stand beside it.
        QCOMPARE(Files::list(path("target")), QStringList("file"));

        // Nor when it has gone since the folder was opened.
        const HeldFolders held(items);
        // Tells whose links are accepted. The link belongs to somebody by now, so the first check
        // passes, and the later ones can fail only because the link itself has changed.
        const auto isSomebody = [](uint owner) { return owner == somebody; };
        const auto check = [&] { held.refuseLinksOfOthers(items, isSomebody); };
        check();
        Files::remove(path("link"));
        // The check reports by throwing, which Outcome::of turns into a failed outcome. It must
        // fail when the name is gone, and also when a real folder has taken its place, since that
        // isn't the folder that was opened.
        QVERIFY(!Outcome<void>::of(check));
        Files::makeFolder(path("link"));
        QVERIFY(!Outcome<void>::of(check));
    }

    // Each row gives the names already in the target, the name of the item to copy and the name
    // its copy must get. Numbers start at 2 and go up to the first free one, placed before the
    // last extension.
    void batchKeepsWhatIsThere_data()
    {
        QTest::addColumn<QStringList>("present");
        QTest::addColumn<QString>("name");
        QTest::addColumn<QString>("expected");
        QTest::newRow("free") << QStringList {} << "a.txt"
                              << "a.txt";
        QTest::newRow("two taken") << QStringList { "a.txt", "a 2.txt" } << "a.txt"
                                   << "a 3.txt";
        // The leading dot starts no extension, so the number goes to the end and not in front of
        // the dot.
        QTest::newRow("hidden") << QStringList { ".bashrc" } << ".bashrc"
                                << ".bashrc 2";
        QTest::newRow("last dot counts") << QStringList { "archive.tar.gz" } << "archive.tar.gz"
                                         << "archive.tar 2.gz";
        // Names of 255 bytes, the most that disks take.
        const auto longest = QString("档").repeated(83) + "ab.txt";
        QTest::newRow("longest") << QStringList { longest } << longest
                                 << QString("档").repeated(83) + " 2.txt";
        // 2 + 253 = 255 bytes. What follows the dot is far too long to be kept as an extension, so
        // the last two letters make room for " 2" at the end.
        const auto sentence = "1." + QString("x").repeated(253);
        QTest::newRow("longest without an extension")
            << QStringList { sentence } << sentence << sentence.chopped(2) + " 2";
    }
    void batchKeepsWhatIsThere()
    {
        QFETCH(QStringList, present);
        QFETCH(QString, name);
        QFETCH(QString, expected);
        for (const auto& taken : present)
            write("target/" + taken, "old");
        // The source lies beside the target, so its name clashes with nothing until it is copied.
        write(name, "new");

        QVERIFY(copyItems({ path(name) }));
        QCOMPARE(Files::contents(path("target/" + expected)), "new");
        for (const auto& taken : present)
            QCOMPARE(Files::contents(path("target/" + taken)), "old");
    }

    // A link may wait where root is about to write. Each operation has its own answer to it: a
    // batch copy picks another name, a single copy fails, writing data replaces the link, and
    // chflags gives up.
    void neverWritesThroughPlantedLinks()
    {
        write("secret", "secret");
        write("a.txt", "new");
        // The link leads to nothing, so a check that follows it would call the name free, and the
        // copy would create "nowhere". The name must count as taken, hence "a 2.txt".
        Files::makeLink(path("target/a.txt"), path("nowhere"));
        QVERIFY(copyItems({ path("a.txt") }));
        QVERIFY(!Files::exists(path("nowhere")));
        QCOMPARE(Files::contents(path("target/a 2.txt")), "new");

        Files::makeLink(path("target/b.txt"), path("secret"));
        QVERIFY(!copyItem(path("a.txt"), path("target/b.txt")));
        // Succeeds where the copy failed, because the link gives way to a new file. That "secret"
        // kept its contents is checked at the end, for this step and the next.
        QVERIFY(replyOf<Outcome<void>>(
            [&](auto reply) { m_helper.writeDataAtPath(path("target/b.txt"), "data", reply); }));
        QCOMPARE(Files::contents(path("target/b.txt")), "data");

        Files::makeLink(path("target/.hidden"), path("secret"));
        const auto hide = Bundle::main().helperPrograms() + "/chflags";
        // Hiding a file means adding its name to .hidden, which is a link here. The 1 is the
        // program's own exit code, as QProcess::execute returns negative numbers when a program
        // can't start or crashes.
        QCOMPARE(QProcess::execute(hide, { "hidden", path("target/b.txt") }), 1);
        QCOMPARE(Files::linkDestination(path("target/.hidden")), path("secret"));
        QCOMPARE(Files::contents(path("secret")), "secret");
    }

    // The missing item stands between two good ones, so "c" arrives only if the batch goes on
    // after the failure. The outcome still reports that failure with its path, and the folders
    // "new" and "new/deep" are made on the way.
    void batchGoesOnAfterAFailure()
    {
        LogRecorder log;
        write("a", "a");
        write("c", "c");
        const auto outcome = replyOf<Outcome<void>>([&](auto reply) {
            m_helper.moveItemsAtPaths(
                { path("a"), path("missing"), path("c") }, path("new/deep"), {}, {}, reply);
        });
        const auto error = errorAs<FileError>(outcome.error());
        QVERIFY(error);
        QCOMPARE(error->path, path("missing"));
        QCOMPARE(Files::list(path("new/deep")), QStringList({ "a", "c" }));
        QVERIFY(!Files::exists(path("a")));
        QVERIFY(log.contains("[RootHelper] Failed to move " + path("missing") + ": "));

        // It is still there, and another move has it.
        const PathClaim claim(path("new/deep/a"));
        const auto second = replyOf<Outcome<void>>([&](auto reply) {
            m_helper.moveItemsAtPaths({ path("new/deep/a") }, path("new"), {}, {}, reply);
        });
        QCOMPARE(errorAs<FileError>(second.error())->systemError, EALREADY);
    }

    void refusesAFolderInsideItself()
    {
        write("target/inner/file", "x");
        // Such a copy would meet its own output and never finish. The list below shows that it is
        // refused before "copy" is even created.
        QVERIFY(!copyItem(path("target"), path("target/inner/copy")));
        QCOMPARE(Files::list(path("target/inner")), QStringList { "file" });
    }

    void ownersOfNewAndExistingFolders()
    {
        if (::geteuid() != 0)
            QSKIP("needs root");
        const auto create = [&](const QString& folder) {
            return bool(replyOf<Outcome<void>>([&](auto reply) {
                m_helper.createDirectoryAtPath(path(folder), true, somebody, somebody, reply);
            }));
        };
        write("target/kept", "x");
        // Asking for a folder that exists succeeds but hands nothing over: it stays with root, as
        // does the file in it. Of the new ones, only the last folder of the path goes to the user,
        // and "parent", made on the way, stays with root.
        QVERIFY(create("target"));
        QVERIFY(create("parent/made"));
        QCOMPARE(owner("target"), 0U);
        QCOMPARE(owner("target/kept"), 0U);
        QCOMPARE(owner("parent"), 0U);
        QCOMPARE(owner("parent/made"), somebody);

        // The whole copy changes hands, also behind a name that is no text; what a link in it
        // leads to does not.
        write("source/inner/file", "x");
        // The byte ff never occurs in UTF-8. The path is put together from bytes here and for
        // lstat below, so that the check doesn't depend on any conversion to text.
        const QByteArray unreadable("/\xff");
        ::close(::creat((path("source").toUtf8() + unreadable).constData(), 0644));
        Files::makeLink(path("source/link"), path("target/kept"));
        QVERIFY(copyItems({ path("source") }, somebody));
        // The link's own owner is meant here. "target/kept", where it leads, must still belong to
        // root below.
        for (const auto* name : { "source", "source/inner", "source/inner/file", "source/link" })
            QCOMPARE(owner(QStringLiteral("target/") + name), somebody);
        struct stat status;
        QCOMPARE(::lstat((path("target/source").toUtf8() + unreadable).constData(), &status), 0);
        QCOMPARE(status.st_uid, somebody);
        QCOMPARE(owner("target/kept"), 0U);

        // They can show again what root hides there.
        const auto hide = Bundle::main().helperPrograms() + "/chflags";
        // Run as root, this creates .hidden in a folder that belongs to somebody. The list has to
        // go to the owner of that folder, who could not change it otherwise.
        QCOMPARE(QProcess::execute(hide, { "hidden", path("target/source/inner") }), 0);
        QCOMPARE(owner("target/source/.hidden"), somebody);

        // A shared folder hands its group on.
        changeOwner(path("target"), 0, 77);
        // The leading 2 is the set-group-ID bit, by which new entries take the folder's group.
        // Though create asks for somebody as the group too, the new folder must keep 77 and change
        // only its user.
        Files::setPermissions(path("target"), 02775);
        QVERIFY(create("target/shared"));
        QCOMPARE(owner("target/shared"), somebody);
        QCOMPARE(Files::attributes(path("target/shared"))->group, 77U);
    }

    /// As in backups, where an unchanged file is the same in each of them.
    void whatIsAlsoElsewhereKeepsItsOwner()
    {
        if (::geteuid() != 0)
            QSKIP("needs root");
        for (const auto* name :
            { "old/file", "old/twice", "old/unchanged", "old/place", "mounted" })
            write(name, "x");
        // "new" is a second name of the same file, outside the folder that moves. Owners belong to
        // the file and not to a name, so handing over "old/unchanged" would change "new" as well;
        // it must therefore stay with root.
        const auto unchanged = pathBytes(path("old/unchanged"));
        QCOMPARE(::link(unchanged.constData(), pathBytes(path("new")).constData()), 0);
        // Both names of this file lie within the folder that moves, so nobody elsewhere is
        // affected and it does change hands.
        QCOMPARE(::link(pathBytes(path("old/twice")).constData(),
                     pathBytes(path("old/again")).constData()),
            0);
        // A container may refuse that.
        ::mount(pathBytes(path("mounted")).constData(), pathBytes(path("old/place")).constData(),
            nullptr, MS_BIND, nullptr);
        // The mount travels along with the folder, hence the new path. It has to go even when a
        // check below returns early, or cleanup could not remove the folder. Where the mount was
        // refused, this call has no effect.
        const auto unmount = qScopeGuard(
            [&] { ::umount2(pathBytes(path("target/old/place")).constData(), MNT_DETACH); });
        QVERIFY(replyOf<Outcome<void>>([&](auto reply) {
            m_helper.moveItemsAtPaths({ path("old") }, path("target"), somebody, somebody, reply);
        }));
        QCOMPARE(owner("target/old/file"), somebody);
        QCOMPARE(owner("target/old/twice"), somebody);
        QCOMPARE(owner("new"), 0U);
        QCOMPARE(owner("mounted"), 0U);
    }

    void copiesCarryNoForeignRights()
    {
        if (::geteuid() != 0)
            QSKIP("needs root");
        write("tool", "x");
        // The owner has to be set before the permissions, because Linux drops the set-user-ID bit
        // of a program when its owner changes.
        changeOwner(path("tool"), somebody, somebody);
        Files::setPermissions(path("tool"), 04755);
        QVERIFY(copyItem(path("tool"), path("copy")));
        // The bit makes a program run as its owner. On a copy made by root that would be root and
        // no longer somebody, so 04755 becomes 0755.
        QCOMPARE(Files::attributes(path("copy"))->permissions, 0755);

        // Whose own it was lets the same people work in it.
        Files::setPermissions(path("tool"), 0664);
        QVERIFY(copyItems({ path("tool") }, somebody));
        QCOMPARE(Files::attributes(path("target/tool"))->permissions, 0664);
        // Another user gets this copy, and the write right of the group is not carried over: 0664
        // becomes 0644. It is called "tool 2" because the copy before it has the name.
        QVERIFY(copyItems({ path("tool") }, 4321));
        QCOMPARE(Files::attributes(path("target/tool 2"))->permissions, 0644);
    }

    // Without a pattern every name fits, and 0 sets no bound for depth or limit. Paths are given
    // relative to "tree", in the order that sorted() yields.
    void finds_data()
    {
        QTest::addColumn<std::optional<QString>>("pattern");
        QTest::addColumn<QString>("type");
        QTest::addColumn<int>("depth");
        QTest::addColumn<int>("limit");
        QTest::addColumn<QStringList>("expected");
        using Pattern = std::optional<QString>;
        // The dangling link is missing from the expected list: what leads nowhere isn't reported,
        // even when everything is asked for.
        QTest::newRow("all") << Pattern() << "any" << 0 << 0
                             << QStringList { "a.txt", "abbc", "abc", notUtf8, "link", "sub",
                                    "sub/b.Txt", "sub/btxt" };
        // The pattern is held against the name alone and not the path, so "sub/b.Txt" fits as
        // well.
        QTest::newRow("case of letters")
            << Pattern("*.TXT") << "file" << 0 << 0 << QStringList { "a.txt", "sub/b.Txt" };
        QTest::newRow("one character") << Pattern("a?c") << "" << 0 << 0 << QStringList { "abc" };
        // Brackets stand for themselves. As a set of letters they would have matched "a.txt",
        // "abc" and "abbc".
        QTest::newRow("no brackets") << Pattern("[a]*") << "" << 0 << 0 << QStringList {};
        QTest::newRow("folders, links to them included")
            << Pattern() << "directory" << 0 << 0 << QStringList { "link", "sub" };
        // "sub/b.Txt" and "sub/btxt" contain a t too, but lie one level too deep.
        QTest::newRow("direct children")
            << Pattern("*t*") << "" << 1 << 0 << QStringList { "a.txt" };
        QTest::newRow("negative depth") << Pattern() << "" << -1 << 0 << QStringList {};
        QTest::newRow("negative limit") << Pattern() << "" << 0 << -1 << QStringList {};
    }
    void finds()
    {
        QFETCH(std::optional<QString>, pattern);
        QFETCH(QString, type);
        QFETCH(int, depth);
        QFETCH(int, limit);
        QFETCH(QStringList, expected);
        makeTree();
        auto found = find(pattern, type, depth, limit);
        // Cuts off the folder and the slash after it, so that the rows need not know the temporary
        // path.
        for (auto& item : found)
            item.remove(0, path("tree/").size());
        QCOMPARE(sorted(found), expected);
    }

    void findsFoldersFirstAndStopsAtTheLimit()
    {
        makeTree();
        const auto all = find({}, "", 0, 0);
        // A folder comes before what is in it, so whoever works through the list in order knows
        // the folder first.
        QVERIFY(all.indexOf(path("tree/sub")) < all.indexOf(path("tree/sub/btxt")));
        // A limit must cut the same walk short and not choose other items, so each shorter result
        // is the beginning of the full one.
        for (int limit = 1; limit <= all.size(); ++limit)
            QCOMPARE(find({}, "", 0, limit), all.first(limit));
    }

    void attributesOfALinkToAFolder()
    {
        Files::makeLink(path("link"), path("target"));
        const auto attributes = replyOf<Outcome<Value>>([&](auto reply) {
            m_helper.getFileAttributesAtPath(path("link"), reply);
        }).value();
        QCOMPARE(attributes["isSymbolicLink"], Value(true));
        // The type is that of the destination, while the size below is the link's own: the length
        // of the path stored in it.
        QCOMPARE(attributes["isDirectory"], Value(true));
        QCOMPARE(attributes["isFile"], Value(false));
        QCOMPARE(attributes["size"], Value(path("target").size()));
    }

    void changesDateAndPermissions()
    {
        write("old", "x");
        Files::setModified(path("old"), QDateTime::fromSecsSinceEpoch(1'000'000));
        // QVERIFY returns from this lambda only. After a failure the test itself goes on, but
        // still counts as failed.
        const auto copyModified = [&](const QString& name, bool modifyDate) {
            QVERIFY(replyOf<Outcome<void>>([&](auto reply) {
                m_helper.copyItemAtPath(path("old"), path(name), modifyDate, {}, {}, reply);
            }));
        };
        copyModified("same", false);
        copyModified("fresh", true);
        QCOMPARE(Files::attributes(path("same"))->modified.toSecsSinceEpoch(), 1'000'000);
        // An hour leaves room for slow machines and still can't be mistaken for the date in 1970
        // that the source carries.
        QVERIFY(
            Files::attributes(path("fresh"))->modified.secsTo(QDateTime::currentDateTime()) < 3600);

        QVERIFY(replyOf<Outcome<void>>(
            [&](auto reply) { m_helper.setFilePermissionsAtPath(path("same"), 0640, reply); }));
        const auto attributes = replyOf<Outcome<Value>>(
            [&](auto reply) { m_helper.getFileAttributesAtPath(path("same"), reply); });
        // The reply holds the octal digits as text, without a leading zero.
        QCOMPARE(attributes.value()["permissions"], Value("640"));
    }

    void extendedAttributes()
    {
        write("file", "x");
        const auto names = [&] {
            return replyOf<Outcome<QStringList>>([&](auto reply) {
                m_helper.listExtendedAttributesAtPath(path("file"), reply);
            }).value();
        };
        const auto set = [&](const QString& item, const QByteArray& value) {
            return replyOf<Outcome<void>>([&](auto reply) {
                m_helper.setExtendedAttributeAtPath(path(item), "tag", value, reply);
            });
        };
        const auto get = [&] {
            return replyOf<Outcome<QByteArray>>([&](auto reply) {
                m_helper.getExtendedAttributeAtPath(path("file"), "tag", reply);
            });
        };
        QCOMPARE(names(), QStringList());
        // Whether attributes can be kept depends on the disk under the temporary folder, so a
        // failure of this first attempt skips the rest instead of failing it.
        if (const auto outcome = set("file", "value"); !outcome)
            QSKIP(qPrintable("the file system keeps none: " + outcome.errorText()));
        QCOMPARE(names(), QStringList { "tag" });
        QCOMPARE(get().value(), "value");
        // An empty value is not the same as no attribute: reading it succeeds with no bytes,
        // whereas after the removal reading fails with ENODATA.
        QVERIFY(set("file", {}));
        QCOMPARE(get().value(), QByteArray());

        QVERIFY(replyOf<Outcome<void>>([&](auto reply) {
            m_helper.removeExtendedAttributeAtPath(path("file"), "tag", reply);
        }));
        QCOMPARE(errorAs<AppError>(get().error())->code(), ENODATA);
        // The link itself can't carry any, and what it leads to isn't touched.
        Files::makeLink(path("link"), path("file"));
        QCOMPARE(errorAs<AppError>(set("link", "x").error())->code(), EPERM);
    }

    /// Whoever quits it is told that the work goes on.
    void goesOnWithoutTheApplication()
    {
        write("a", "text");
        write("b", "text");
        const QStringList sources { path("a"), path("b") };
        // The optional lets the test give the folders up before the end of the scope. The dot at
        // the end makes "target" itself the folder part of the path.
        std::optional<HeldFolders> held(std::in_place, sources + QStringList(path("target/.")));
        const auto ways = held->waysTo(sources);
        const auto target = held->wayTo(path("target/."));
        const auto work = [&](const std::function<void()>& begin) {
            begin();
            m_helper.moveItemsAtPaths(ways, target, somebody, somebody, [](const auto&) {});
        };
        // The ways come from held, which the last argument gives up. Both files must arrive all
        // the same, and the change of owner that belongs to the move must be done too.
        QVERIFY(HaltedProcess::run(work, HaltedProcess::changesFiles, [&] {
            held.reset();
            return true;
        }));
        QCOMPARE(Files::list(path("target")), QStringList({ "a", "b" }));
        QCOMPARE(owner("target/b"), somebody);
    }

private:
    QString path(const QString& name) const { return m_folder->filePath(name); }
    uint owner(const QString& name) const { return Files::attributes(path(name))->owner; }

    // Sets up files without the helper, so they belong to whoever runs the tests. Missing folders
    // on the way are made, and existing contents are replaced.
    void write(const QString& name, const QByteArray& contents) const
    {
        Files::makeFolder(QFileInfo(path(name)).path());
        Files::replaceContents(path(name), contents);
    }

    void makeTree() const
    {
        for (const auto* name : { "a.txt", "abc", "abbc", "sub/b.Txt", "sub/btxt" })
            write(QStringLiteral("tree/") + name, "x");
        write("tree/" + notUtf8, "x");
        // Leads to a folder with a file in it. If a search entered the link, "link/not entered"
        // would turn up in the results.
        Files::makeLink(path("tree/link"), path("target"));
        write("target/not entered", "x");
        Files::makeLink(path("tree/dangling"), path("nowhere"));
    }

    QStringList find(
        const std::optional<QString>& pattern, const QString& type, int depth, int limit)
    {
        return replyOf<Outcome<QStringList>>([&](auto reply) {
            m_helper.findFilesInDirectory(path("tree"), pattern, type, depth, limit, reply);
        }).value();
    }

    bool copyItem(const QString& source, const QString& destination)
    {
        return bool(replyOf<Outcome<void>>([&](auto reply) {
            m_helper.copyItemAtPath(source, destination, false, {}, {}, reply);
        }));
    }

    // Copies into "target" under the item's own name or the next free one, whereas copyItem names
    // its destination in full. Without a user, no new owner is asked for.
    bool copyItems(const QStringList& sources, RootHelper::OwnerId user = {})
    {
        return bool(replyOf<Outcome<void>>([&](auto reply) {
            m_helper.copyItemsAtPaths(sources, path("target"), user, user, reply);
        }));
    }

    // One helper for all tests, made without a list of homes, while the folder below is new for
    // each test.
    RootHelper m_helper;
    std::unique_ptr<QTemporaryDir> m_folder;
};

// Runs the tests with a QCoreApplication, so no display is needed. The moc file has to be included
// because the class with Q_OBJECT is defined in this source file.
QTEST_GUILESS_MAIN(RootHelperFilesTest)
#include "RootHelperFilesTest.moc"
