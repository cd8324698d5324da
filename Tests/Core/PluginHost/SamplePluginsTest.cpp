/*
 * Signs and installs sample plugins, runs their menu entries on files in one temporary folder, and
 * checks the values they return, the files they leave and what they show. The setup installs
 * copies of six plugins, while the template is installed by its own test. A test writes its input
 * with file() or picture(), queues the answers to dialogs and alerts, then calls run(), which
 * starts the entry in the background and hands back its Value. Answers are queued first, because
 * run() comes back only when the plugin is done. Files, alerts and notifications are shared
 * between tests.
 */
#include "Core/Data/AppPaths.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/Plugins/PluginSettings.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/Json.h"
#include "Platform/Images/PdfPictures.h"
#include "Tests/Support/Background.h"
#include "Tests/Support/Failure.h"
#include "Tests/Support/MemoryDisk.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/ScriptedDesktopServices.h"
#include "Tests/Support/ScriptedPanels.h"
#include "Tests/Support/ScriptedPasteboard.h"
#include "Tests/Support/SigningKey.h"
#include "Tests/Support/TestContainer.h"
#include "Tests/Support/UserActs.h"

#include <algorithm>
#include <QDir>
#include <QLineEdit>
#include <QPainter>
#include <QTest>
#include <sys/stat.h>

using namespace UserActs;

/// The sample plugins, installed and run from their menu entries as their user meets them.
class SamplePluginsTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    // Qt Test calls this once, before the first test, so the tests can count on these six plugins
    // being installed.
    void initTestCase()
    {
        for (const auto* id :
            { "com.example.wordcount", "com.example.csvtojson", "com.example.mergepdf",
                "com.example.picturetext", "com.example.photodates", "com.example.filelist" }) {
            const auto folder = m_files.filePath(id);
            // The variable has to hold the root of the source tree. If it is unset, the path
            // begins at "/Tests/Plugins/" and nothing useful is found.
            Files::copy(qEnvironmentVariable("TEVOLTA_SOURCES") + "/Tests/Plugins/" + id, folder);
            install(folder);
        }
    }

    void countsWhatWasAskedFor()
    {
        whenOpen("统计字数", [](QDialog& form) { press(form, "确定"); });
        m_alerts.answerNext("确定");
        // Spaces count but line breaks don't: "one two" and "three" give 7 + 5 = 12, "你好 world"
        // gives 8, together 20.
        QCOMPARE(count({ file("a.txt", "one two\r\nthree"), file("b.md", "你好 world\n") }), 20);
        QCOMPARE(m_alerts.lastMessage(), "字符数: 20");
        QVERIFY(m_notifications.posted().isEmpty());

        // One on a damaged disk.
        const auto unreadable = m_files.filePath("unreadable.txt");
        // Opening this link works, but reading from its start fails, as address 0 isn't mapped.
        // That tests an error in the middle of reading, not a missing file.
        Files::makeLink(unreadable, "/proc/self/mem");
        whenOpen("统计字数", [](QDialog& form) { press(form, "确定"); });
        m_alerts.answerNext("确定");
        // The failure is thrown only after the rest was counted and shown, hence both the
        // exception and the alert with 2.
        QVERIFY_THROWS_EXCEPTION(AppError, count({ unreadable, file("whole.txt", "你好") }));
        QCOMPARE(m_alerts.lastMessage(), "字符数: 2");

        // From Windows, with its mark and in its own encoding.
        whenOpen("统计字数", [](QDialog& form) { press(form, "确定"); });
        m_alerts.answerNext("确定");
        // The three bytes of the UTF-8 mark are not counted as a character, so 2 remains.
        QCOMPARE(count({ file("mark.txt", "\xef\xbb\xbf你好") }), 2);
        whenOpen("统计字数", [](QDialog& form) { press(form, "确定"); });
        m_alerts.answerNext("确定");
        // The bytes of old.txt are not valid UTF-8. The file is refused rather than miscounted, so
        // only the single character of new.txt reaches the total.
        QVERIFY_THROWS_EXCEPTION(AppError,
            count({ m_files.filePath("gone.txt"), file("old.txt", "\xc4\xe3\xba\xc3"),
                file("new.txt", "你") }));
        QCOMPARE(m_alerts.lastMessage(), "字符数: 1");
    }

    void cancelEndsTheCounting()
    {
        // Reading this file waits until somebody writes.
        const auto slowFile = m_files.filePath("slow.txt");
        QCOMPARE(mkfifo(qPrintable(slowFile), 0600), 0);
        // Both windows have the same title, so the second handler is set only after the form was
        // confirmed. Set earlier, it could not tell the form from the panel that shows progress.
        whenOpen("统计字数", [&](QDialog& form) {
            press(form, "确定");
            whenOpen("统计字数", [&](QDialog& panel) {
                press(panel, "取消");
                // Opening a pipe for writing waits for a reader, so this must not hold up the
                // handler. It is posted after the cancel, so that no text arrives before it, and
                // holds its own copy of the path because it may outlive the handler.
                GlobalQueue::post([slowFile] {
                    QFile writer(slowFile);
                    if (writer.open(QIODevice::WriteOnly))
                        writer.write("word");
                });
            });
        });
        // A cancelled run returns no integer, which makes the optional empty. A count of 0 would
        // not pass here.
        QVERIFY(!count({ slowFile, file("c.txt", "word") }));
        QCOMPARE(m_notifications.posted().last().body, "统计已取消");
    }

    void rowsBecomeJson()
    {
        const auto csv = file("名单.csv", "姓名,备注\r\n王芳,\"two\r\nlines\"\r\n");
        const auto convert = [&] { return run("com.example.csvtojson", "convert", { csv }); };
        QCOMPARE(convert().textList(), QStringList(m_files.filePath("名单.json")));
        // A second run keeps the first result and writes beside it under a numbered name.
        QCOMPARE(convert().textList(), QStringList(m_files.filePath("名单 2.json")));
        QCOMPARE(m_notifications.posted().last().body, "已写入 名单 2.json");
        const auto row = Value::dictionary({ { "姓名", "王芳" }, { "备注", "two\r\nlines" } });
        // The first row supplies the keys, and the line break inside the quotes stays "\r\n" in
        // the value.
        QCOMPARE(
            Json::parse(Files::contents(m_files.filePath("名单 2.json"))), Value::list({ row }));

        // As in countries with a decimal comma, beside some that can't be read. Another delimiter
        // was chosen for other tables.
        PluginSettings("com.example.csvtojson").change([](Value::Dictionary& settings) {
            settings.insert("delimiter", "|");
        });
        const QStringList others { m_files.filePath("gone.csv"), file("old.csv", "caf\xe9"),
            file("konto.csv", "\"Konto,\nNr.\";Betrag\r\n7;12,50\r\n") };
        // Two files fail, one missing and one not valid UTF-8, yet konto.csv is still converted.
        // It has no "|", so the semicolon must be found in the file itself, despite the commas in
        // the quoted heading and in "12,50", which stays one text.
        QVERIFY_THROWS_EXCEPTION(AppError, run("com.example.csvtojson", "convert", others));
        const auto amount = Value::dictionary({ { "Konto,\nNr.", "7" }, { "Betrag", "12,50" } });
        QCOMPARE(
            Json::parse(Files::contents(m_files.filePath("konto.json"))), Value::list({ amount }));
    }

    void documentsAreMerged()
    {
        // Told apart by their width.
        const auto document = [&](const QString& name, int width) {
            // There is no cross-reference table, which spares computing byte offsets that would
            // shift with the width. A reader has to find the objects by scanning.
            return file(name,
                "%PDF-1.4\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n"
                "2 0 obj <</Type/Pages/Count 1/Kids[3 0 R]>> endobj\n"
                "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 "
                    + QByteArray::number(width) + " 50]>> endobj\ntrailer <</Root 1 0 R>>\n");
        };
        // Deliberately in the wrong order: the merged file must have "Page 2" before "page 10", so
        // numbers compare by value and case is ignored.
        const QStringList files { document("page 10.pdf", 20), document("Page 2.pdf", 10) };
        const auto merge = [&] { return run("com.example.mergepdf", "merge", files); };
        ScriptedFilePanels panels;
        RecordingWorkspace workspace;
        // No choice is queued for the panel yet, which stands for a user who closes it: the result
        // is null.
        QVERIFY(merge().isNull());
        const auto output = m_files.filePath("合并.pdf");
        panels.chooseNext({ output });
        QCOMPARE(merge().text(), output);
        // Retried for a while, since the call may arrive only after the run has returned.
        QTRY_COMPARE(workspace.lastCall(), "reveal " + output);
        // At 72 dots per inch one PDF point is one pixel, so the widths 10 and 20 come straight
        // from the MediaBox. Pages are numbered from 1.
        const PdfPictures pages(PdfDocument(Files::contents(output)));
        QCOMPARE(pages.page(1, 72).width(), 10);
        QCOMPARE(pages.page(2, 72).width(), 20);
        panels.chooseNext({ m_files.filePath("gone/合并.pdf") });
        QCOMPARE(failureOf(merge), "「gone」不存在。");
    }

    void namesAreAddedToAList()
    {
        const auto list = m_files.filePath("list.txt");
        // Goes round run(), whose extra file and folders would be selected too and could end up in
        // the list.
        const auto add = [&](const QString& name) {
            inBackground([&] {
                return LuaPluginManager::shared().executePlugin(
                    "com.example.filelist", "add", {}, { file(name, "") }, "user");
            });
        };
        add("a.txt");
        add("b.txt");
        QCOMPARE(Files::contents(list), "a.txt\nb.txt\n");
        // Some editors write no line break at the end.
        file("list.txt", "a.txt");
        add("c.txt");
        // The missing line break is put in before the new name. Otherwise the list would read
        // "a.txtc.txt".
        QCOMPARE(Files::contents(list), "a.txt\nc.txt\n");
        QCOMPARE(m_notifications.posted().last().body, "已加入 list.txt");
        // A full disk.
        Files::remove(list);
        // Writing to /dev/full fails for want of space. The old list had to go first, as
        // QFile::link doesn't replace an existing file.
        QVERIFY(QFile::link("/dev/full", list));
        QVERIFY_THROWS_EXCEPTION(AppError, add("d.txt"));
    }

    void textOfPicturesIsCopied()
    {
        const ScriptedPasteboard pasteboard;
        const QStringList pictures { picture("a.png", "Copied pictures"),
            picture("b.png", "复制图中的文字") };
        const auto copy = [&](const QStringList& files) {
            return run("com.example.picturetext", "copy", files).integer();
        };
        // Each picture holds one line of text, so the result is 2.
        QCOMPARE(copy(pictures), 2);
        QVERIFY_THROWS_EXCEPTION(AppError, copy(QStringList(file("broken.png", "")) + pictures));
        QCOMPARE(pasteboard.text(), "Copied pictures\n复制图中的文字");
        QCOMPARE(m_notifications.posted().last().body, "已复制文字行数：2");
    }

    void theTemplateRuns()
    {
        const auto folder = m_files.filePath("first");
        Files::copy(qEnvironmentVariable("TEVOLTA_SOURCES") + "/Docs/template", folder);
        install(folder);
        run("com.example.count", "count", { file("a.txt", ""), file("b.txt", "") });
        // The two files here plus the five entries that run() adds make 7.
        QCOMPARE(m_notifications.posted().last().body, "7 selected");
    }

    void photosAreNamedByDate()
    {
        const auto sample = Files::contents(
            qEnvironmentVariable("TEVOLTA_SOURCES") + "/Tests/Support/portrait.jpg");
        // The new date must be as long as the old one, 19 characters, or the offsets inside the
        // JPEG would no longer fit.
        const auto photo = [&](const QString& name, const char* date) {
            return file(name, QByteArray(sample).replace("2026:05:01 09:15:02", date));
        };
        // No pattern, so it gives no date, as an emptied one.
        PluginSettings("com.example.photodates").change([](Value::Dictionary& settings) {
            settings.insert("pattern", "Trip");
        });
        const QStringList photos { photo("a.jpg", "2024:07:14 18:03:59"),
            photo("b.jpg", "2024:07:14 18:03:21"), photo("c.jpg", "2025:12:24 20:45:00") };
        const auto rename = [&](const QStringList& files) {
            // Set anew for each run, as each one opens the form. The slash can't be part of a file
            // name and comes out as a dash: "A-B".
            whenOpen("照片日期", [](QDialog& form) {
                form.findChild<QLineEdit*>()->setText("A/B");
                press(form, "确定");
            });
            return run("com.example.photodates", "rename", files).integer();
        };
        // Asks for the title as the menu would. The third argument is the title that comes back
        // when there is nothing to undo.
        const auto undoTitle = [] {
            return inBackground([] {
                return LuaPluginManager::shared().getDynamicMenuTitle(
                    "com.example.photodates", "undo", "撤销重命名", {}, {});
            });
        };
        const auto undo = [&] { return run("com.example.photodates", "undo", {}).integer(); };

        QCOMPARE(rename(photos), 3);
        QVERIFY(Files::exists(m_files.filePath("song.mp3")));
        QVERIFY(Files::exists(m_files.filePath("all.png")));
        // In the order of photos. The first two were taken in the same minute, and the earlier
        // one, b.jpg at 18:03:21, gets the plain name, though a.jpg was selected first.
        const QStringList renamed { m_files.filePath("2024-07-14 18.03 A-B 2.jpg"),
            m_files.filePath("2024-07-14 18.03 A-B.jpg"),
            m_files.filePath("2025-12-24 20.45 A-B.jpg") };
        QVERIFY(std::ranges::all_of(renamed, &Files::exists));
        QVERIFY(Files::contents(renamed[1]).contains("18:03:21"));
        // They have their names already.
        QCOMPARE(rename(renamed), 0);
        // The run that renamed nothing has not replaced the record of the three before it.
        QCOMPARE(undoTitle(), "撤销 3 张照片的重命名");
        QCOMPARE(undo(), 3);
        QVERIFY(std::ranges::all_of(photos, &Files::exists));
        QCOMPARE(undoTitle(), "撤销重命名");

        // Without room to remember their names, they keep them.
        const MemoryDisk disk("nr_inodes=1");
        // The root folder uses up the only inode, so no file can be created there. Where the disk
        // can't be mounted, this part is skipped.
        if (disk.isMounted()) {
            const auto data = AppPaths::pluginDataDirectory("com.example.photodates");
            Files::move(data, data + " before");
            Files::makeLink(data, disk.path());
            QVERIFY_THROWS_EXCEPTION(AppError, rename(photos));
            // The link has to make way before the real folder returns, because the steps below
            // need a place to record names again.
            Files::remove(data);
            Files::move(data + " before", data);
            QVERIFY(std::ranges::all_of(photos, &Files::exists));
        }

        // What was renamed before a failure can still be undone.
        const QStringList withMissing { photos[0], m_files.filePath("gone.jpg"), photos[2] };
        QVERIFY_THROWS_EXCEPTION(AppError, rename(withMissing));
        // Two of the three were renamed, a.jpg and c.jpg, and both come back.
        QCOMPARE(undo(), 2);
        QVERIFY(std::ranges::all_of(photos, &Files::exists));

        // One that can't get its name back holds up no other, nor does one that was deleted.
        QCOMPARE(rename(photos), 3);
        Files::remove(renamed[0]);
        file("b.jpg", "another");
        // b.jpg is taken by another file, so its photo can't return and the undo fails, but c.jpg
        // is restored all the same.
        QVERIFY_THROWS_EXCEPTION(AppError, undo());
        QVERIFY(Files::exists(photos[2]));
        Files::remove(photos[1]);
        // The photo that failed is still on record and returns once its name is free. The deleted
        // one neither counts nor fails.
        QCOMPARE(undo(), 1);
        QVERIFY(Files::exists(photos[1]));
    }

private:
    QString picture(const QString& name, const QString& text)
    {
        QImage picture(400, 100, QImage::Format_RGB32);
        // A new QImage has undefined pixels, so it must be filled before drawing.
        picture.fill(Qt::white);
        QPainter painter(&picture);
        // One font for the Latin and the Chinese text. Without its glyphs there would be nothing
        // to recognise.
        QFont font("Noto Sans CJK SC");
        font.setPixelSize(36);
        painter.setFont(font);
        painter.drawText(30, 65, text);
        picture.save(m_files.filePath(name));
        return m_files.filePath(name);
    }

    // Replaces what an earlier test left under that name and returns the full path, so calls can
    // stand right in a selection. The bytes are written as given, valid UTF-8 or not.
    QString file(const QString& name, const QByteArray& contents)
    {
        Files::replaceContents(m_files.filePath(name), contents);
        return m_files.filePath(name);
    }

    static void install(const QString& folder)
    {
        // Signed before it is installed. A failed check leaves only this function, so the caller
        // goes on without the plugin.
        QVERIFY(PluginSignatureVerifier::signPlugin(folder, signingKey()));
        PluginManager::shared().installPlugin(folder);
    }

    /// With a file for no plugin selected, too, and with folders that are named like files.
    Value run(const QString& plugin, const QString& menu, const QStringList& files)
    {
        // Ends up as all.png, all.pdf, all.csv, all.txt, song.mp3 and then the files. Repeated
        // calls are fine, as mkpath accepts folders that exist.
        auto selected = QStringList { file("song.mp3", "") } + files;
        for (const auto* name : { "all.txt", "all.csv", "all.pdf", "all.png" }) {
            selected.prepend(m_files.filePath(name));
            QDir().mkpath(selected.first());
        }
        // Off the main thread, which stays free to show the dialogs that the plugin waits for.
        return inBackground([&] {
            return LuaPluginManager::shared().executePlugin(plugin, menu, {}, selected, "user");
        });
    }

    std::optional<qint64> count(const QStringList& files)
    {
        return run("com.example.wordcount", "count", files).integer();
    }

    // Declared first, so it is built before the other members and destroyed after them.
    TestContainer m_container;
    QTemporaryDir m_files;
    ScriptedAlerts m_alerts;
    // Collects over the whole class. The check that nothing was posted holds because Qt Test runs
    // the tests in the order of their declaration and that one comes first.
    RecordingNotifications m_notifications;
};

QTEST_MAIN(SamplePluginsTest)
#include "SamplePluginsTest.moc"
