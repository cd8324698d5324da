/*
 * Checks when work that the user may not do is handed to the privileged helper, what is asked
 * before, and what is told afterwards. The tests take rights away from real files, run an item
 * through ActionRunner and let a ScriptedHelper record and carry out, or refuse, what it is asked
 * for. Some call performWithRights directly with steps that throw, to check the texts alone. Two
 * hooks matter for the order: the helper's prepare runs when it begins, and the alerts' meanwhile
 * runs while a question is open. The whole run must be without root's rights, since root isn't
 * refused anything by permissions.
 */
#include "Core/Actions/AdministratorRule.h"
#include "Core/Actions/ItemsInTransfer.h"
#include "Core/Actions/MenuActionError.h"
#include "Core/Actions/MenuActionExecutor.h"
#include "Core/Actions/WorkElsewhere.h"
#include "Platform/Base/Files/FileOwner.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/HeldFolders.h"
#include "Platform/Base/Files/RunningCopies.h"
#include "Platform/Base/Processes/OrdinaryUser.h"
#include "Platform/Base/Queues/Background.h"
#include "Tests/Support/ActionRunner.h"
#include "Tests/Support/GoneShare.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/ScriptedHelper.h"

#include <algorithm>
#include <QDirIterator>
#include <QFile>
#include <QTemporaryDir>
#include <QTest>
#include <unistd.h>
#include <utility>

using Behaviour = ScriptedHelper::Behaviour;

/// When an action asks for more rights, and what comes of it.
class AdministratorRuleTest : public QObject {
    Q_OBJECT

public:
    // QTest calls this before the tests and before there is an application object. Giving files to
    // other users needs root, so it has to come before becomeOrdinaryUser; afterwards the closed
    // folders of the tests really are closed. Started by an ordinary user, the link isn't made,
    // and the tests that need it are skipped.
    static void initMain()
    {
        // Only root can give a link away.
        if (geteuid() == 0) {
            const auto link = s_links.filePath("shared");
            Files::makeLink(link, QDir::tempPath());
            changeOwner(s_links.path(), nobody, nobody);
            changeOwner(link, somebody, somebody);
        }
        becomeOrdinaryUser();
    }

private:
    static constexpr uint somebody = 12345;
    static constexpr uint nobody = 65534;
    // Lives as long as the program, because the link is made once and used by several data rows.
    static inline const QTemporaryDir s_links;

    // Holds no folders. It is for the tests that call performWithRights themselves with paths that
    // needn't exist.
    const HeldFolders held { QStringList() };

    static MenuItem copyTo(const QString& target, const QString& privilege)
    {
        MenuItem item("Copy", ActionType::copyTo);
        item.targetPath = target;
        item.execPrivilege = privilege;
        return item;
    }

private Q_SLOTS:
    // The columns follow one copy into a closed folder: operations is what the helper was asked
    // for, empty if it never came to that, and alerts are the dialogs in their order. An empty
    // answer means that no question about rights is expected.
    void refusedStepsAreOfferedToTheHelper_data()
    {
        QTest::addColumn<QString>("privilege");
        QTest::addColumn<QString>("answer");
        QTest::addColumn<Behaviour>("behaviour");
        QTest::addColumn<QString>("operations");
        QTest::addColumn<bool>("isSuccess");
        QTest::addColumn<QStringList>("alerts");

        const QString retry = "以管理员身份重试";
        const QString copy = "copyItems a.txt → closed";
        const QString question = "「Copy」需要管理员权限";
        const QString failure = "「Copy」执行失败";
        // clang-format off
        QTest::newRow("agreed") << "user" << retry << Behaviour::Works << copy << true << QStringList { question };
        // Saying no is the user's decision and counts as success, here as well as in the password
        // dialog two rows below. Nothing has been copied in either case.
        QTest::newRow("declined") << "user" << "取消" << Behaviour::Works << "" << true << QStringList { question };
        // An item set to run as root goes to the helper without the question first.
        QTest::newRow("at once as root") << "root" << "" << Behaviour::Works << copy << true << QStringList();
        QTest::newRow("authorization refused") << "root" << "" << Behaviour::AuthorizationRefused << "" << true << QStringList();
        // Is a failure, but without an alert from here, unlike the next row, where the helper
        // can't be reached.
        QTest::newRow("installation failed") << "root" << "" << Behaviour::InstallationFails << "" << false << QStringList();
        QTest::newRow("no helper") << "root" << "" << Behaviour::NoConnection << "" << false << QStringList { failure };
        // The helper was asked and refused, so its operation is recorded and a second dialog
        // follows the question.
        QTest::newRow("helper says no") << "user" << retry << Behaviour::OperationFails << copy << false << QStringList { question, failure };
        QTest::newRow("link breaks") << "root" << "" << Behaviour::LinkBreaks << copy << false << QStringList { failure };
        // clang-format on
    }

    void refusedStepsAreOfferedToTheHelper()
    {
        QFETCH(QString, privilege);
        QFETCH(QString, answer);
        QFETCH(Behaviour, behaviour);
        QFETCH(QString, operations);
        QFETCH(QStringList, alerts);

        ActionRunner actions;
        const auto source = actions.file("a.txt");
        const auto target = actions.folder("closed");
        // Reading and entering stay allowed, but nothing new can be put into the folder.
        QFile(target).setPermissions(QFile::ReadOwner | QFile::ExeOwner);
        ScriptedHelper helper(behaviour);
        // The helper of the tests has no more rights than they have. Opening the folder when it
        // begins lets the work succeed that was refused before.
        helper.prepare = [target] {
            QFile(target).setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
        };
        if (!answer.isEmpty())
            actions.alerts.answerNext(answer);
        if (alerts.contains("「Copy」执行失败"))
            actions.alerts.answerNext("好");

        const auto outcome = actions.run(copyTo(target, privilege), { source });
        QTEST(bool(outcome), "isSuccess");

        auto recorded = helper.operations().join('\n');
        // Takes away the path of the temporary folder, so that "copyItems a.txt → closed" remains.
        QCOMPARE(recorded.replace(QFileInfo(source).path() + '/', ""), operations);
        // Success alone doesn't mean that the file arrived, since declining is a success, too. It
        // must be there if the helper was asked and succeeded.
        QCOMPARE(Files::exists(target + "/a.txt"), outcome && !operations.isEmpty());
        QTRY_COMPARE(actions.alerts.asked().size(), alerts.size());
        for (int index = 0; index < alerts.size(); ++index)
            QCOMPARE(actions.alerts.asked().at(index).message, alerts.at(index));
    }

    // The folder itself could be removed, but not the file in it, because its folder can't be
    // changed. So the question names "a.txt", though "closed" was chosen, and the helper then
    // deletes the whole.
    void whatTheUserMayNotDeleteTheHelperDeletes()
    {
        ActionRunner actions;
        const auto closed = actions.folder("closed");
        actions.file("closed/a.txt");
        QFile(closed).setPermissions(QFile::ReadOwner | QFile::ExeOwner);
        ScriptedHelper helper;
        helper.prepare = [closed] {
            QFile(closed).setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
        };
        MenuItem item("Delete", ActionType::builtin);
        item.actionTarget = BuiltinOperation::deletePermanently;
        actions.alerts.answerNext("以管理员身份重试");
        QVERIFY(actions.run(item, { closed }));
        QVERIFY(actions.alerts.asked().last().detail.endsWith("没有修改「a.txt」的权限。"));
        QVERIFY(!Files::exists(closed));
    }

    // Covers the different moments at which a file can be exchanged: during the question about a
    // retry or the password, and during the choice of privilege for "ask". isHidden takes away
    // even the right to look into the folder.
    void rootGetsOnlyWhatWasChosen_data()
    {
        QTest::addColumn<QString>("actionType");
        QTest::addColumn<QString>("privilege");
        QTest::addColumn<bool>("isHidden");
        for (const auto& privilege : { ExecPrivilege::user, ExecPrivilege::root }) {
            for (const auto& actionType : { ActionType::builtin, ActionType::moveTo })
                QTest::addRow("%s as %s", qPrintable(actionType), qPrintable(privilege))
                    << actionType << privilege << false;
        }
        QTest::newRow("script as root") << ActionType::script << ExecPrivilege::root << false;
        QTest::newRow("move after a question") << ActionType::moveTo << ExecPrivilege::ask << false;
        QTest::newRow("behind a closed door") << ActionType::builtin << ExecPrivilege::root << true;
    }

    /// Somebody else may put another file there while a question is open, or the password is asked
    /// for.
    void rootGetsOnlyWhatWasChosen()
    {
        QFETCH(QString, actionType);
        QFETCH(QString, privilege);
        QFETCH(bool, isHidden);
        ActionRunner actions;
        const auto file = actions.file("closed/a.txt");
        const auto closed = actions.path("closed");
        const auto protect
            = [&] { QFile(closed).setPermissions(QFile::ReadOwner | QFile::ExeOwner); };
        const auto open = [&] {
            QFile(closed).setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
        };
        protect();
        ScriptedHelper helper;
        // Puts another file at the chosen path and keeps the first one as ".old". It can be called
        // by more than one dialog, and the check at its start keeps it from exchanging the new
        // file again.
        const auto exchange = [&] {
            if (Files::exists(file + ".old"))
                return;
            open();
            Files::move(file, file + ".old");
            Files::createFile(file, "other");
            protect();
            // Now the test can't see any more which file lies there, and not knowing must count as
            // a refusal as well.
            if (isHidden)
                QFile(closed).setPermissions({});
        };
        helper.whileAsked = exchange;
        MenuItem item("Item", actionType);
        item.actionTarget = BuiltinOperation::deletePermanently;
        item.scriptContent = "true";
        item.targetPath = actions.folder("target");
        item.execPrivilege = privilege;
        if (privilege == ExecPrivilege::user)
            actions.alerts.answerNext("以管理员身份重试");
        if (privilege == ExecPrivilege::ask) {
            actions.alerts.answerNext("管理员");
            // Here the exchange comes with the first dialog already, before any password.
            actions.alerts.meanwhile = exchange;
        }
        actions.alerts.answerNext("好");
        // The path is still the same, but the file isn't the chosen one, so the action fails
        // before the helper gets an operation.
        QVERIFY(!actions.run(item, { file }));
        QCOMPARE(helper.operations(), QStringList());
        open();
        // The other file is untouched. The folder had to be opened again to read it.
        QCOMPARE(Files::contents(file), "other");
    }

    // Deleting, changing, copying, scripts and plugins take different ways to root's rights, and
    // each has to look at the path first.
    void noWorkOfRootFollowsLinksOfOthers_data()
    {
        QTest::addColumn<QString>("actionType");
        QTest::addColumn<QString>("operation");
        QTest::newRow("delete") << ActionType::builtin << BuiltinOperation::deletePermanently;
        QTest::newRow("hide") << ActionType::builtin << BuiltinOperation::toggleHidden;
        QTest::newRow("copy away") << ActionType::copyTo << "";
        QTest::newRow("script") << ActionType::script << "";
        QTest::newRow("plugin") << ActionType::plugin << "";
    }

    void noWorkOfRootFollowsLinksOfOthers()
    {
        QFETCH(QString, actionType);
        QFETCH(QString, operation);
        const auto link = s_links.filePath("shared");
        if (!Files::exists(link))
            QSKIP("Only root can make such a link");
        ActionRunner actions;
        const ScriptedHelper helper;
        const auto file = actions.file("a.txt");
        MenuItem item("Item", actionType);
        item.actionTarget = operation;
        item.scriptContent = "true";
        // No such plugin exists. The error about the link must come before anybody looks for it.
        item.pluginId = item.pluginMenuId = "any";
        item.targetPath = actions.folder("target");
        item.execPrivilege = ExecPrivilege::root;
        actions.alerts.answerNext("好");
        // The same file, reached through the link: it leads to the temporary folder, so
        // <temp>/x/a.txt becomes <link>/x/a.txt.
        const auto outcome = actions.run(item, { link + file.mid(QDir::tempPath().size()) });
        QVERIFY2(outcome.errorText().contains("「shared」是别人创建的链接"),
            qPrintable(outcome.errorText()));
        // Commands go through the link itself, too.
        if (actionType == ActionType::script) {
            // For the other types, the test leaves open what happens to the link as the item
            // itself.
            actions.alerts.answerNext("好");
            QVERIFY(!actions.run(item, { link }));
        }
        QCOMPARE(helper.operations(), QStringList());
    }

    // result lists the names left in the chosen folder after the work. For the two ways of
    // creating something, the new name comes beside a.txt; after deleting and moving away nothing
    // is left.
    void rootStaysInTheFolderThatWasChosen_data()
    {
        QTest::addColumn<QString>("actionType");
        QTest::addColumn<QString>("operation");
        QTest::addColumn<QString>("result");
        // clang-format off
        QTest::newRow("delete") << ActionType::builtin << BuiltinOperation::deletePermanently << "";
        QTest::newRow("new folder") << ActionType::builtin << BuiltinOperation::newFolder << "a.txt 未命名文件夹";
        QTest::newRow("new file") << ActionType::newFile << "" << "a.txt 未命名.txt";
        QTest::newRow("move away") << ActionType::moveTo << "target" << "";
        QTest::newRow("copy there") << ActionType::copyTo << "theirs" << "a.txt b.txt";
        // clang-format on
    }

    /// Its owner may put a link in its place just when the helper begins.
    void rootStaysInTheFolderThatWasChosen()
    {
        QFETCH(QString, actionType);
        QFETCH(QString, operation);
        QFETCH(QString, result);
        ActionRunner actions;
        const auto file = actions.file("theirs/a.txt", "chosen");
        actions.file("system/a.txt");
        actions.folder("target");
        ScriptedHelper helper;
        // The folder is renamed and its old path leads to "system". Work that goes by the path
        // would now end up there, while the chosen folder is "aside".
        helper.prepare = [&] {
            Files::move(actions.path("theirs"), actions.path("aside"));
            Files::makeLink(actions.path("theirs"), actions.path("system"));
        };
        MenuItem item("Item", actionType);
        item.execPrivilege = ExecPrivilege::root;
        item.fileExtension = "txt";
        // For moving and copying, operation holds the name of the target folder. The built-in
        // operations get it as actionTarget below.
        item.targetPath = actions.path(operation);
        if (actionType == ActionType::builtin)
            item.actionTarget = operation;
        // Copying goes into the exchanged folder, so its source has to come from outside; the
        // others work on the file in it.
        const auto selected = actionType == ActionType::copyTo ? actions.file("b.txt") : file;
        std::optional<Outcome<void>> outcome;
        MenuActionExecutor::shared().executeMenuItem(item,
            MenuContext(actions.path("theirs"), { selected }),
            [&](const Outcome<void>& result) { outcome = result; });
        QTRY_VERIFY(outcome);
        // "system" has a file of the same name, which shows whether the wrong one was deleted or
        // moved.
        QCOMPARE(actions.names(actions.path("system")), "a.txt");
        // The work followed the folder itself and not its path.
        QCOMPARE(actions.names(actions.path("aside")), result);
        // The contents tell the two files called a.txt apart.
        if (actionType == ActionType::moveTo)
            QCOMPARE(Files::contents(actions.path("target/a.txt")), "chosen");
    }

    /// Who answers no expects to have all of the folder still.
    void whatTheUserMayNotDeleteAsAWholeStaysAsAWhole()
    {
        ActionRunner actions;
        QStringList folders;
        // With many folders, work that simply began and stopped at the first refusal would have
        // deleted a good part of them before the question.
        for (int number = 0; number < 20; ++number) {
            actions.file(QStringLiteral("folder/%1/a").arg(number));
            folders.append(actions.path(QStringLiteral("folder/%1").arg(number)));
        }
        // The last one that the system lists.
        QDirIterator listed(actions.path("folder"), QDir::Dirs | QDir::NoDotAndDotDot);
        QString closed;
        // The loop runs to the end and keeps the last path, so the closed folder comes after all
        // others for whoever deletes in the listed order.
        while (listed.hasNext())
            closed = listed.next();
        QFile(closed).setPermissions(QFile::ReadOwner | QFile::ExeOwner);
        MenuItem item("Delete", ActionType::builtin);
        item.actionTarget = BuiltinOperation::deletePermanently;
        actions.alerts.answerNext("取消");
        QVERIFY(actions.run(item, { actions.path("folder") }));
        QFile(closed).setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
        // Each file is still there, although 19 of the 20 could have been deleted without more
        // rights.
        QVERIFY(std::ranges::all_of(
            folders, [](const QString& folder) { return Files::exists(folder + "/a"); }));
    }

    // What can't be read makes the sum too small, so it is listed below it, whether it was chosen
    // itself or lies deeper. The readable file "b" shows that the note doesn't appear without a
    // reason.
    void theTotalSizeNamesWhatCannotBeRead()
    {
        ActionRunner actions;
        actions.file("folder/closed/a");
        const auto closed = actions.path("folder/closed");
        QFile(closed).setPermissions({});
        MenuItem item("Size", ActionType::builtin);
        item.actionTarget = BuiltinOperation::totalSize;
        for (const auto& selected : { closed, actions.path("folder"), actions.file("b") }) {
            actions.alerts.answerNext("好");
            QVERIFY(actions.run(item, { selected }));
            const auto text = actions.alerts.asked().last().detail;
            // Both sides are compared: the note must be there for the first two and must not for
            // "b".
            QCOMPARE(text.endsWith("没有计入：\n" + closed), !selected.endsWith("/b"));
        }
        // Somebody else has deleted it, and the window still shows it.
        const auto gone = actions.path("gone");
        actions.alerts.answerNext("好");
        // A path that is gone is treated like an unreadable one and doesn't make the action fail.
        QVERIFY(actions.run(item, { gone }));
        QVERIFY(actions.alerts.asked().last().detail.endsWith("没有计入：\n" + gone));
        QFile(closed).setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    }

    void aRefusedMoveToAnotherDiskLeavesNoCopy()
    {
        ActionRunner actions;
        // /dev/shm is a file system in memory, so a move there can't be a rename. It has to copy
        // first and delete afterwards, and here the deletion is what gets refused.
        const QTemporaryDir otherDisk("/dev/shm/XXXXXX");
        const auto closed = actions.folder("folder/closed");
        const auto file = actions.file("folder/closed/a.txt");
        QFile(closed).setPermissions(QFile::ReadOwner | QFile::ExeOwner);
        MenuItem item("Move", ActionType::moveTo);
        item.targetPath = otherDisk.path();
        // Once the file is chosen itself and once it lies two levels down in the chosen folder.
        for (const auto& path : { file, actions.path("folder") }) {
            actions.alerts.answerNext("取消");
            QVERIFY(actions.run(item, { path }));
            // After the refusal, the copy must go again, or the file would exist twice without the
            // user knowing of it.
            QCOMPARE(actions.names(otherDisk.path()), "");
            QVERIFY(Files::exists(file));
        }
        QFile(closed).setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    }

    /// People could believe that the rest of it was moved, and tidy up what is left.
    void theFailureOfAFolderNamesTheFolder_data()
    {
        QTest::addColumn<QString>("privilege");
        QTest::addColumn<int>("systemError");
        QTest::addColumn<QString>("place");
        QTest::addColumn<bool>("namesFolder");
        QTest::newRow("unreadable") << "user" << EIO << "/photos/camera/film.mp4" << true;
        QTest::newRow("full disk") << "user" << ENOSPC << "/stick/camera/film.mp4" << true;
        QTest::newRow("as root") << "root" << ENOSPC << "/stick/camera/film.mp4" << true;
        // Here the folder around the item is gone itself. The message names it, and no list with a
        // place that doesn't exist follows.
        QTest::newRow("gone with all around it") << "user" << ENOENT << "/photos" << false;
    }

    void theFailureOfAFolderNamesTheFolder()
    {
        QFETCH(QString, privilege);
        QFETCH(int, systemError);
        QFETCH(QString, place);
        QFETCH(bool, namesFolder);
        const ScriptedHelper helper;
        MenuItem item("Move", ActionType::moveTo);
        item.execPrivilege = privilege;
        // Serves both as the user's step and as the helper's, so that the row with root fails in
        // the same way.
        const auto fail = [&](const auto&) {
            throw FileError::fromSystem(FileError::Access::Writing, systemError, place);
        };
        const auto outcome = Outcome<void>::of(
            [&] { performWithRights(item, { "/photos/camera" }, held, fail, fail); });
        QVERIFY(outcome.errorText().contains(QFileInfo(place).fileName()));
        // The reason names film.mp4, but the list at the end names the chosen folder "camera" as
        // not done.
        QCOMPARE(
            outcome.errorText().endsWith("1 个项目没有完成：\ncamera\n位置：/photos"), namesFolder);
    }

    /// A disk that goes answers first with one error, then with another.
    void aDiskThatHasGoneIsToldOnce()
    {
        int systemError = EIO;
        const auto fail = [&](const QString& path) {
            // std::exchange returns the old value and sets the new one: the first item fails with
            // EIO, the second with ENOTCONN.
            const int reason = std::exchange(systemError, ENOTCONN);
            throw FileError::fromSystem(FileError::Access::Writing, reason, path);
        };
        const auto outcome = Outcome<void>::of([&] {
            performWithRights(
                MenuItem("Copy", ActionType::copyTo), { "/photos/a", "/photos/b" }, held, fail, {});
        });
        // Both errors count as one disk that doesn't answer. The text speaks of the last item,
        // "b", and the first error isn't told by itself, while both items are counted.
        QVERIFY(outcome.errorText().startsWith(
            "磁盘没有响应，无法写入「b」。它可能已断开或损坏。\n\n2 个项目没有完成："));
    }

    // Reasons that differ only in the name of the item are one kind, told once with the last item
    // as the example. "a" and "c\nd" are both being moved, so the latter is named, and the hidden
    // "b" follows. The line break in a name must not confuse the comparison.
    void eachKindOfReasonIsTold()
    {
        const auto fail = [](const QString& path) {
            const auto name = path.section('/', -1);
            const QString text = name == "b" ? "「%1」 is hidden" : "「%1」 is being moved";
            throw MenuActionError(MenuActionError::OperationFailed, text.arg(name));
        };
        const auto outcome = Outcome<void>::of([&] {
            performWithRights(MenuItem("Hide", ActionType::builtin),
                { "/photos/a", "/photos/b", "/photos/c\nd" }, held, fail, {});
        });
        QVERIFY2(outcome.errorText().startsWith("「c\nd」 is being moved\n「b」 is hidden\n\n"),
            qPrintable(outcome.errorText()));
    }

    /// Who does the rest later would leave out what had failed before.
    void whoStopsHearsWhatHadFailed_data()
    {
        // end is the text that the cancellation brings along, and systemError the failure before
        // it, or 0 for none.
        QTest::addColumn<int>("systemError");
        QTest::addColumn<QString>("end");
        QTest::addColumn<QString>("text");
        const QString names = "\n\n2 个项目没有完成：\nb\nc\n位置：/photos";
        const QString stopped = "已停止。已经删除的文件无法恢复。";
        QTest::newRow("too big") << EFBIG << QString() << "「b」太大，目标磁盘不能存放。" + names;
        // A refusal is normally kept for the question at the end. The cancellation comes first, so
        // it is told like any other failure.
        QTest::newRow("not asked about yet")
            << EACCES << QString() << "没有修改「b」的权限。" + names;
        // The text of the cancellation itself comes first, as it is about what can't be undone.
        QTest::newRow("some has gone")
            << EACCES << stopped << stopped + "\n\n没有修改「b」的权限。" + names;
        // Without a failure before it, the one item that was stopped isn't listed.
        QTest::newRow("nothing") << 0 << QString() << "已取消";
    }

    void whoStopsHearsWhatHadFailed()
    {
        QFETCH(int, systemError);
        QFETCH(QString, end);
        // "a" succeeds, "b" fails if the row wants it, and "c" cancels. So "c" is among what isn't
        // done, but "a" isn't.
        const auto step = [&](const QString& path) {
            if (path.endsWith('b') && systemError != 0)
                throw FileError::fromSystem(FileError::Access::Writing, systemError, path);
            if (path.endsWith('c'))
                throw MenuActionError(MenuActionError::Cancelled, end);
        };
        const auto outcome = Outcome<void>::of([&] {
            performWithRights(MenuItem("Copy", ActionType::copyTo),
                { "/photos/a", "/photos/b", "/photos/c" }, held, step, {});
        });
        QTEST(outcome.errorText(), "text");
    }

    /// Otherwise people copy all of them once more.
    void whoDeclinesTheRightsIsToldWhatIsDone()
    {
        ActionRunner actions;
        const auto closed = actions.file("a");
        // The file can't be read, so this item alone needs more rights; the other two are copied
        // before the question.
        QFile(closed).setPermissions({});
        const auto item = copyTo(actions.folder("target"), "user");
        actions.alerts.answerNext("取消");
        QVERIFY(actions.run(item, { closed, actions.file("b"), actions.file("c") }));
        QCOMPARE(actions.names(*item.targetPath), "b c");
        const QString done = "已停止，完成了 2 / 3 项。";
        QCOMPARE(actions.notifications.posted().last().body, done);

        // Also when something is missing in what is done.
        const auto inside = actions.file("folder/closed");
        QFile(inside).setPermissions({});
        actions.alerts.answerNext("取消");
        actions.alerts.answerNext("好");
        QVERIFY(!actions.run(item, { closed, actions.path("folder"), actions.path("b") }));
        const auto text = actions.alerts.asked().last().detail;
        QVERIFY(text.contains("1 个项目没有完成：\nclosed\n"));
        QVERIFY(text.endsWith(done));

        // One question is enough, whatever else fails.
        actions.alerts.answerNext("取消");
        actions.alerts.answerNext("好");
        // "missing" fails for a reason that more rights wouldn't change. The two answers cover one
        // question about rights and the dialog with the failure.
        QVERIFY(!actions.run(item, { closed, actions.path("folder"), actions.path("missing") }));
        QVERIFY(actions.alerts.asked().last().detail.contains("1 个项目没有完成：\nclosed\n"));
    }

    /// What was copied may not have been written yet, and people delete the originals.
    void nothingIsFinishedOnADiskThatHasGone()
    {
        ActionRunner actions;
        const auto closed = actions.file("a");
        QFile(closed).setPermissions({});
        const QTemporaryDir otherDisk("/dev/shm/XXXXXX");
        const auto stick = actions.path("stick");
        Files::makeLink(stick, otherDisk.path());
        actions.alerts.meanwhile = [stick] {
            // The hook is called for the second dialog as well, when the link is gone already.
            if (Files::isLink(stick))
                Files::remove(stick);
        };
        actions.alerts.answerNext("取消");
        actions.alerts.answerNext("好");
        QVERIFY(!actions.run(copyTo(stick, "user"), { closed, actions.file("b") }));
        const auto text = actions.alerts.asked().last().detail;
        QVERIFY(text.startsWith("找不到文件夹「" + stick));
        QVERIFY(text.contains("2 个项目没有完成：\na\nb\n"));
    }

    void whatTheUserMayNotReadInAFolderIsAskedAboutByItself()
    {
        ActionRunner actions;
        const auto closed = actions.file("folder/in/closed");
        actions.file("folder/open");
        QFile(closed).setPermissions({});
        ScriptedHelper helper;
        bool canBeDeleted = true;
        bool endsWithProgram = false;
        // Runs when the helper begins and looks at the program's state at this moment: the source
        // must be protected against removal, and the copy must count as a running one, but not as
        // work elsewhere.
        helper.prepare = [&] {
            QFile(closed).setPermissions(QFile::ReadOwner);
            canBeDeleted = bool(Outcome<void>::of(
                [&] { ItemsInTransfer::refuseRemoval({ actions.path("folder") }); }));
            endsWithProgram = RunningCopies::exist() && !WorkElsewhere::exists();
        };
        const auto item = copyTo(actions.folder("target"), "user");
        // First round: declined. The rest of the folder has arrived without "closed", and the
        // question and the failure both name the file instead of the folder.
        actions.alerts.answerNext("取消");
        actions.alerts.answerNext("好");
        QVERIFY(!actions.run(item, { actions.path("folder") }));
        QVERIFY(actions.alerts.asked().first().detail.contains("\nclosed\n"));
        QVERIFY(actions.alerts.asked().last().detail.contains("1 个项目没有完成：\nclosed\n"));
        QCOMPARE(actions.names(*item.targetPath + "/folder"), "in open");

        // The tree of a file manager lets people select a folder and one in it.
        actions.alerts.answerNext("以管理员身份重试");
        QVERIFY(actions.run(item, { actions.path("folder"), actions.path("folder/in") }));
        // The first round has left a "folder" in the target, so this copy is called "folder 2".
        // The file lies in both chosen folders and must arrive in both copies.
        QCOMPARE(Files::contents(*item.targetPath + "/folder 2/in/closed"), "text");
        QCOMPARE(Files::contents(*item.targetPath + "/in/closed"), "text");
        QVERIFY(!canBeDeleted);
        QVERIFY(endsWithProgram);

        // One question is enough when another item can't be read at all.
        const auto closedItem = actions.file("a");
        helper.prepare = [&] {
            QFile(closed).setPermissions(QFile::ReadOwner);
            QFile(closedItem).setPermissions(QFile::ReadOwner);
        };
        // The helper made the files readable in the round before, so they have to be closed again,
        // or there would be no question.
        QFile(closed).setPermissions({});
        QFile(closedItem).setPermissions({});
        actions.alerts.answerNext("以管理员身份重试");
        QVERIFY(actions.run(item, { closedItem, actions.path("folder") }));
        QCOMPARE(Files::contents(*item.targetPath + "/folder 3/in/closed"), "text");

        // Root must not read what somebody leads it to meanwhile.
        const auto aside = actions.path("aside");
        QFile(closed).setPermissions({});
        QFile(closedItem).setPermissions({});
        actions.file("system/closed");
        // While the question is open, the folder in the source gives way to a link to "system",
        // which has a file called "closed" as well.
        actions.alerts.meanwhile = [&] {
            if (Files::exists(aside))
                return;
            Files::move(actions.path("folder/in"), aside);
            Files::makeLink(actions.path("folder/in"), actions.path("system"));
        };
        actions.alerts.answerNext("以管理员身份重试");
        actions.alerts.answerNext("好");
        QVERIFY(!actions.run(item, { closedItem, actions.path("folder") }));
        // The folder was made by the user's part of the copy. It stays empty, because the helper
        // didn't follow the link.
        QCOMPARE(actions.names(*item.targetPath + "/folder 4/in"), "");
        // Takes back the hook and the link, as the last round needs the real folder.
        actions.alerts.meanwhile = [] {};
        Files::remove(actions.path("folder/in"));
        Files::move(aside, actions.path("folder/in"));

        // Another item may fail for a reason of its own.
        QFile(closed).setPermissions({});
        actions.alerts.answerNext("以管理员身份重试");
        actions.alerts.answerNext("好");
        // The failure of one item must not keep the helper from completing the other.
        QVERIFY(!actions.run(item, { actions.path("missing"), actions.path("folder") }));
        QCOMPARE(Files::contents(*item.targetPath + "/folder 5/in/closed"), "text");
    }

    void onlyWhatIsMissingIsToldWhenTheHelperBreaksOff()
    {
        ActionRunner actions;
        const QStringList closed { actions.file("folder/a"), actions.file("folder/b") };
        const auto open = [closed](QFile::Permissions permissions) {
            for (const auto& path : closed)
                QFile(path).setPermissions(permissions);
        };
        open({});
        ScriptedHelper helper;
        // The helper works when it is called and changes its behaviour on the way: "a" arrives,
        // but "b" doesn't.
        helper.prepare = [&] {
            open(QFile::ReadOwner);
            helper.behaviour = Behaviour::LinkBreaks;
        };
        actions.alerts.answerNext("以管理员身份重试");
        actions.alerts.answerNext("好");
        const auto target = actions.folder("target");
        QVERIFY(!actions.run(copyTo(target, "user"), { actions.path("folder") }));
        QCOMPARE(actions.names(target + "/folder"), "a");
        // The error of the helper comes first. "a" isn't listed any more, though it was refused to
        // the user just like "b".
        QVERIFY(actions.alerts.asked().last().detail.startsWith(
            "The link broke\n\n1 个项目没有完成：\nb\n"));
    }

    void nobodyLeadsTheAdministratorsCopyElsewhere()
    {
        ActionRunner actions;
        const auto closed = actions.file("folder/in/closed");
        QFile(closed).setPermissions({});
        ScriptedHelper helper;
        helper.prepare = [closed] { QFile(closed).setPermissions(QFile::ReadOwner); };
        const auto elsewhere = actions.folder("elsewhere");
        const auto target = actions.folder("target");
        // The user's copy has already made "in" in the target when the question comes. It is
        // exchanged for a link here, and the helper would write the file to "elsewhere" if it went
        // by the path.
        actions.alerts.meanwhile = [in = target + "/folder/in", elsewhere] {
            Files::remove(in);
            Files::makeLink(in, elsewhere);
        };
        actions.alerts.answerNext("以管理员身份重试");
        actions.alerts.answerNext("好");
        QVERIFY(!actions.run(copyTo(target, "user"), { actions.path("folder") }));
        QCOMPARE(actions.names(elsewhere), "");
    }

    // Three items meet in one move: one that needs more rights, one that doesn't exist and one
    // that works. The rows change what becomes of the first.
    void otherFailuresAreTold_data()
    {
        QTest::addColumn<QString>("answer");
        QTest::addColumn<Behaviour>("behaviour");
        QTest::addColumn<QString>("reason");
        const QString retry = "以管理员身份重试";
        QTest::newRow("no retry") << "取消" << Behaviour::Works << "";
        QTest::newRow("no password") << retry << Behaviour::AuthorizationRefused << "";
        QTest::newRow("the retry fails, too") << retry << Behaviour::OperationFails << "";
        QTest::newRow("the helper isn't reached")
            << retry << Behaviour::LinkBreaks << "The link broke";
    }

    void otherFailuresAreTold()
    {
        QFETCH(QString, answer);
        QFETCH(Behaviour, behaviour);
        QFETCH(QString, reason);
        const ScriptedHelper helper(behaviour);
        ActionRunner actions;
        const auto closed = actions.folder("closed");
        const auto file = actions.file("closed/a");
        QFile(closed).setPermissions(QFile::ReadOwner | QFile::ExeOwner);
        MenuItem item("Move", ActionType::moveTo);
        item.targetPath = actions.folder("target");
        actions.alerts.answerNext(answer);
        actions.alerts.answerNext("好");
        QVERIFY(!actions.run(item, { file, actions.path("missing"), actions.file("b") }));
        const auto detail = [&] { return actions.alerts.asked().last().detail; };
        // The list must be complete however the question about rights ends. "closed/a" is written
        // with its folder, since the items don't all lie in the same one. The alert is read anew
        // at each try, because the last one may not be there yet.
        QTRY_VERIFY(detail().contains("2 个项目没有完成：\nmissing\nclosed/a\n"));
        QVERIFY(detail().contains(reason));
        // The item that could be moved has been moved in each row.
        QCOMPARE(actions.names(*item.targetPath), "b");
        QFile(closed).setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    }

    /// Shares that a user has connected are closed to root.
    void whatTheHelperMayNotEitherIsTold()
    {
        // Has only the rights of the test.
        const ScriptedHelper helper;
        ActionRunner actions;
        const auto item = copyTo(actions.folder("target"), ExecPrivilege::root);
        const auto file = actions.file("a");
        // The helper has no prepare here, so it is refused just like the user.
        QFile(file).setPermissions({});
        actions.alerts.answerNext("好");
        QVERIFY(!actions.run(item, { file }));
        QTRY_VERIFY(actions.alerts.asked().last().detail.contains("管理员在那里也没有权限"));
        // The whole folder has stayed.
        QFile(actions.file("folder/b")).setPermissions({});
        actions.alerts.answerNext("好");
        QVERIFY(!actions.run(item, { actions.path("folder") }));
        // As root the folder is all or nothing: it is named itself, and not "b" in it.
        QTRY_VERIFY(actions.alerts.asked().last().detail.contains("没有完成：\nfolder\n"));
        QVERIFY(actions.alerts.asked().last().detail.contains("管理员在那里也没有权限"));
        // Only the file is missing.
        actions.alerts.answerNext("以管理员身份重试");
        actions.alerts.answerNext("好");
        // The same folder with the user's rights first: what can be read is copied, and the helper
        // is asked for the rest, so just "b" is left to name.
        QVERIFY(!actions.run(copyTo(*item.targetPath, "user"), { actions.path("folder") }));
        QTRY_VERIFY(actions.alerts.asked().last().detail.contains("没有完成：\nb\n位置："));

        const auto closed = actions.folder("closed");
        const auto inside = actions.file("closed/a");
        QFile(closed).setPermissions(QFile::ReadOwner | QFile::ExeOwner);
        // Once, though the question before was for this one of several.
        MenuItem remove("Delete", ActionType::builtin);
        remove.actionTarget = BuiltinOperation::deletePermanently;
        actions.alerts.answerNext("以管理员身份重试");
        actions.alerts.answerNext("好");
        QVERIFY(!actions.run(remove, { closed, actions.file("c") }));
        // Both parts, the user's and the helper's, could add a list of their own. It must be a
        // single one.
        QTRY_COMPARE(actions.alerts.asked().last().detail.count("没有完成："), 1);

        MenuItem hide("Hide", ActionType::builtin);
        hide.actionTarget = BuiltinOperation::toggleHidden;
        hide.execPrivilege = ExecPrivilege::root;
        const auto told = actions.alerts.asked().size();
        actions.alerts.answerNext("好");
        QVERIFY(!actions.run(hide, { inside }));
        // Exactly one more dialog, although the work has failed at the helper and there was no
        // question before.
        QTRY_COMPARE(actions.alerts.asked().size(), told + 1);
        QVERIFY(actions.alerts.asked().last().detail.contains("管理员在那里也没有权限"));
        QFile(closed).setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    }

    /// Nothing happens as administrator an hour later.
    void aShareThatGoesDuringTheQuestionIsWaitedForInSight()
    {
        ActionRunner actions;
        const ScriptedHelper helper;
        isServerGone = false;
        // The server stops answering while the question is open, so the retry can't even look at
        // the file and has to wait.
        actions.alerts.meanwhile = [] { isServerGone = true; };
        actions.alerts.answerNext("以管理员身份重试");
        bool isRetried = false;
        const auto work = [&] {
            const auto refuse = [](const QString& path) {
                throw FileError::fromSystem(FileError::Access::Writing, EACCES, path);
            };
            performWithRights(copyTo("/", "user"), { fileOnShare }, held, refuse,
                [&](const QStringList&) { isRetried = true; });
        };
        std::optional<Outcome<void>> outcome;
        // The wait would block the event loop if it took place on this thread, and the panel that
        // makes it visible couldn't open.
        inBackground(qApp, work, [&](const Outcome<void>& ended) { outcome = ended; });
        QTRY_COMPARE(actions.panels.openPanels(), 1);

        // The share that the files go to is another one.
        const auto target = actions.folder("closed");
        QFile(target).setPermissions(QFile::ReadOwner | QFile::ExeOwner);
        // Whoever has waited may still read it at the end.
        static const auto place = (target + "/.").toStdString();
        isServerGone = false;
        placeOnShare = place.c_str();
        actions.alerts.answerNext("以管理员身份重试");
        // The same for a whole copy whose target is on the share. The hook makes the server go
        // away again during its question.
        actions.start(copyTo(target, "user"), { actions.file("a.txt") });
        QTRY_COMPARE(actions.panels.openPanels(), 2);
        // The user gives up first, and the server answers afterwards. The order matters: the
        // answer must not revive the work that was agreed to before.
        actions.panels.cancel();
        serverIsBack.give(true);
        isServerGone = false;
        QVERIFY(actions.waitForOutcome());
        // Agreeing to the retry no longer counts after the cancellation, neither for the helper
        // nor for the step given to performWithRights.
        QVERIFY(helper.operations().isEmpty());
        QTRY_VERIFY(outcome);
        QCOMPARE(errorAs<MenuActionError>(outcome->error())->reason, MenuActionError::Cancelled);
        QVERIFY(!isRetried);
    }

    /// People delete the originals of what they believe to be copied.
    void theHelpersFailuresAreAllNamed()
    {
        const ScriptedHelper helper;
        ActionRunner actions;
        const auto item = copyTo(actions.folder("target"), ExecPrivilege::root);
        actions.alerts.answerNext("好");
        // A search finds files of one name in many folders.
        QVERIFY(!actions.run(
            item, { actions.path("gone/a"), actions.file("here/a"), actions.path("lost") }));
        // "gone/a" keeps its folder in the list, because "a" alone could also mean the file that
        // was copied.
        QTRY_VERIFY(
            actions.alerts.asked().last().detail.contains("2 个项目没有完成：\ngone/a\nlost\n"));
        // Two chosen items are called "a". The one that exists arrives as "a 2", although the
        // first has failed.
        QCOMPARE(actions.names(*item.targetPath), "a 2");
    }
};

QTEST_MAIN(AdministratorRuleTest)
#include "AdministratorRuleTest.moc"
