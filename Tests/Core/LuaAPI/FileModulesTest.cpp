/*
 * Runs Lua snippets that work on files, archives, documents and the desktop, inside a temporary
 * folder that each case gets anew. The program defines lstat and readdir itself, so that a case
 * can make one folder fail like a broken disk by setting a shared inode number. Most cases are
 * read from a Lua file, whose head also serves as a prelude for every sandbox. The others need a
 * failing disk, a second file system, a recording workspace, a look at pixels or a changed
 * timeout.
 */
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Processes/ProcessEnvironment.h"
#include "Tests/Support/LuaCases.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/PermissionAnswers.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/ScriptedDesktopServices.h"
#include "Tests/Support/TestContainer.h"

#include <atomic>
#include <cerrno>
#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <QTest>
#include <sys/stat.h>
#include <unistd.h>

namespace {

/// A folder on a disk that fails.
std::atomic<ino_t> failingFolder = 0;

}

// In place of the system's own.
extern "C" {
// Fails for one file name only, and only while a failing folder is set. The rest goes through
// fstatat, which does the same as lstat without coming back to this function.
int lstat(const char* path, struct stat* info)
{
    if (failingFolder != 0 && std::string_view(path).ends_with("/disk/b.txt")) {
        errno = EIO;
        return -1;
    }
    return fstatat(AT_FDCWD, path, info, AT_SYMLINK_NOFOLLOW);
}
dirent* readdir(DIR* folder)
{
    struct stat info;
    // A folder is only known here by its open stream, so its inode number tells whether it is the
    // failing one. Zero switches the failures off.
    if (failingFolder != 0 && fstat(dirfd(folder), &info) == 0 && info.st_ino == failingFolder) {
        // A null result also means the end of the folder. Only errno tells the two apart, so it
        // has to be set.
        errno = EIO;
        return nullptr;
    }
    // Finds the next definition after this one, which is the system's. It is looked up once and
    // then kept.
    static const auto system = reinterpret_cast<dirent* (*)(DIR*)>(dlsym(RTLD_NEXT, "readdir"));
    return system(folder);
}
}

/// What plugins do with files and documents. Most cases stand in FileModules.lua.
class FileModulesTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void init()
    {
        m_container = std::make_unique<TestContainer>();
        // The trash, too, is the test's own.
        ProcessEnvironment::setValue("XDG_DATA_HOME", m_container->path("data"));
        m_sandbox = std::make_unique<PluginSandbox>();
        m_folder = m_container->path("files/");
        Files::makeFolder(m_folder);
        // Everything ahead of the first line that starts with four dashes and a space is run in
        // each sandbox. It comes after the folder variable, which it may use.
        const auto cases = QString::fromUtf8(Files::contents(
            qEnvironmentVariable("TEVOLTA_SOURCES") + "/Tests/Core/LuaAPI/FileModules.lua"));
        m_sandbox->run("folder = '" + m_folder + "'\n" + cases.section("\n---- ", 0, 0));
    }
    void cleanup()
    {
        m_sandbox.reset();
        m_container.reset();
    }

    void results_data() { addLuaCases("Core/LuaAPI/FileModules.lua"); }

    void results()
    {
        QFETCH(QString, code);
        QTEST(m_sandbox->result(code), "result");
    }

    /// Whoever deletes the folder after a copy of what was found there would lose the rest.
    void failingDisksAreNoEmptyFolders()
    {
        Files::makeFolder(m_folder + "disk");
        Files::createFile(m_folder + "a.txt", "");
        Files::createFile(m_folder + "disk/b.txt", "");
        // The files must exist before the failures begin. Nothing between here and the reset may
        // leave the function early, so the results are only collected and then compared once the
        // disk works again.
        failingFolder = Files::attributes(m_folder + "disk")->inode;
        QStringList results;
        // Each search runs on the failing folder itself and then on its parent, which gives ten
        // results in pairs. A search that meets the failure returns what it found along with an
        // error, such as "[1,true]" at the end. Only '*.txt' in the parent gives "[1,false]", as
        // it never has to look into the folder.
        for (const auto* search :
            { "file.find(%1)", "file.glob(%1, '*.txt')", "file.glob(%1, '*/*.txt gone/*.txt')",
                "file.glob(%1, '*/b.txt')", "metadata.search(\"kMDItemFSName == '*.txt'\", %1)" }) {
            for (const auto* place : { "folder .. 'disk'", "folder" })
                results.append(m_sandbox->result("local found, failure = app."
                    + QString(search).arg(place) + " return { #found, failure ~= nil }"));
        }
        failingFolder = 0;
        QCOMPARE(results,
            QStringList({ "[0,true]", "[2,true]", "[0,true]", "[1,false]", "[0,true]", "[0,true]",
                "[0,true]", "[0,true]", "[0,true]", "[1,true]" }));
    }

    void anotherDiskHasItsOwnTrash()
    {
        const QString top = "/dev/shm/";
        // The process number keeps runs side by side apart, and the spaces test the escaping in
        // the trash's record.
        const auto name = "trash test " + QString::number(getpid());
        if (access(qPrintable(top), W_OK) != 0
            || Files::attributes(top)->device == Files::attributes(m_folder)->device)
            QSKIP("needs a second file system");
        Files::writeContents(top + name, "text");
        const auto moved
            = m_sandbox->run("return app.trash.moveToTrash('" + top + name + "')").text();
        // The file must stay on its own file system. If it ends up at
        // /dev/shm/.Trash-1000/files/trash test 42, its record is /dev/shm/.Trash-1000/info/trash
        // test 42.trashinfo.
        QVERIFY(moved && moved->startsWith(top + ".Trash"));
        const auto info = QString(*moved).replace("/files/", "/info/") + ".trashinfo";
        // The path is relative to the top of that file system and percent-encoded, as in
        // "Path=trash%20test%2042".
        QVERIFY(Files::contents(info).contains(
            "\nPath=" + QString(name).replace(' ', "%20").toUtf8() + '\n'));
        // Both lie outside the test's container, so nothing else would remove them.
        Files::remove(*moved);
        Files::remove(info);
    }

    void theDesktopOpensAndShows()
    {
        const PermissionAnswers permissions(true);
        RecordingWorkspace workspace;
        Files::makeFolder(m_container->path("data/applications"));
        Files::writeContents(m_container->path("data/applications/org.example.Editor.desktop"),
            "[Desktop Entry]\nType=Application\nName=Text Editor\nExec=sh %U\n");
        const auto file = m_folder + "a";
        Files::writeContents(file, "");
        // Gives what the workspace was asked to do if the Lua call succeeded, and otherwise the
        // message in JSON quotes. The folder is cut from the recorded call, so the expected texts
        // don't depend on where it lies.
        const auto call = [&](const QString& code) {
            const auto result = m_sandbox->result("local done, failure = app.finder." + code
                + " return done or short(failure.message)");
            return result == "true" ? workspace.lastCall().remove(m_folder) : result;
        };
        QCOMPARE(call("open(folder .. 'a')"), "open a");
        QCOMPARE(call("open(folder .. 'b')"), "\"File not found: b\"");
        QCOMPARE(
            call("openWith(folder .. 'a', 'org.example.Editor')"), "org.example.Editor.desktop: a");
        QCOMPARE(call("openWith(folder .. 'a', 'Text Editor')"), "org.example.Editor.desktop: a");
        QCOMPARE(call("openWith(folder .. 'a', 'None')"), "\"Application not found: None\"");
        // Both the file and the application are missing here, and the file must be the one that is
        // named.
        QCOMPARE(call("openWith(folder .. 'b', 'None')"), "\"File not found: b\"");
        m_sandbox->run("app.finder.reveal(folder .. 'a')");
        // Polled, because the call may reach the workspace only after the run has ended.
        QTRY_COMPARE(workspace.lastCall().remove(m_folder), "reveal a");
        m_sandbox->run("app.application.open('https://example.com/?q=Size 5%2B')");
        // The bare space is encoded, but the existing %2B must not become %252B.
        QCOMPARE(workspace.lastCall(), "open https://example.com/?q=Size%205%2B");

        workspace.startsApplications = false;
        QCOMPARE(call("open(folder .. 'a')"), "\"Failed to open: a: 没有应用可以打开它。\"");
        QCOMPARE(m_sandbox->result(
                     "return short(select(2, app.application.open(folder .. 'b')).message)"),
            "\"Failed to open: b: 「b」不存在。\"");
    }

    void picturesShowWholePages()
    {
        // Red and blue in two corners of the paper, which is turned and cropped.
        m_sandbox->run("pdf('a.pdf', { { box = '100 100 300 200', "
                       "extra = '/Rotate 90 /CropBox [150 120 200 150]', "
                       "content = '1 0 0 rg 100 100 20 20 re f 0 0 1 rg 280 180 20 20 re f' } })\n"
                       "assert(app.pdf.toImages(folder .. 'a.pdf', folder, { dpi = 72 }))");
        const QImage picture(m_folder + "a_page1.png");
        // The paper is 200 by 100 points and turned by a quarter, so at 72 dots per inch it gives
        // 100 by 200 pixels. The crop box alone would give 30 by 50.
        QCOMPARE(picture.size(), QSize(100, 200));
        QCOMPARE(qRound(picture.dotsPerMeterX() * 0.0254), 72);
        // A clockwise quarter turn takes the lower left corner, where the red square is, to the
        // upper left, and the blue one from the upper right to the lower right.
        QCOMPARE(picture.pixelColor(5, 5), QColor(Qt::red));
        QCOMPARE(picture.pixelColor(95, 195), QColor(Qt::blue));
        QCOMPARE(picture.pixelColor(50, 100), QColor(Qt::white));
    }

    void slowArchivesAreGivenUp()
    {
        // The limit is shared by the whole process. It is put back before the first comparison,
        // since a failed one leaves the function at once.
        const auto usual
            = std::exchange(OperationTimeout::archiveOperation, std::chrono::milliseconds(0));
        Files::writeContents(m_folder + "a", "text");
        const auto result
            = m_sandbox->result("local done, failure = "
                                "app.archive.compress(folder .. 'a', folder .. 'a.zip') "
                                "return { done, failure.message }");
        OperationTimeout::archiveOperation = usual;
        QCOMPARE(result, "[false,\"Process timed out after 0.0s\"]");
        // Giving up must not leave a half-written archive behind.
        QCOMPARE(Files::list(m_folder), QStringList("a"));
    }

private:
    std::unique_ptr<TestContainer> m_container;
    std::unique_ptr<PluginSandbox> m_sandbox;
    QString m_folder;
};

QTEST_MAIN(FileModulesTest)
#include "FileModulesTest.moc"
