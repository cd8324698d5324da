/*
 * Checks how icons are found, brought to size and copied into the application's own folder. The
 * tests paint pictures of one colour, import or load them, and read the middle pixel, whose colour
 * tells which picture was used. An imported icon is known by the path that importIcon returns,
 * which goes into an item and from there to loadIcon. One container serves the whole class, so
 * files, database rows and cached icons last from one test to the next, and names must not clash
 * by accident.
 */
#include "Core/Data/IconLoader.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/MenuItem.h"
#include "Core/Data/Sql.h"
#include "Platform/Base/Files/Files.h"
#include "Tests/Support/LogRecorder.h"
#include "Tests/Support/TestContainer.h"

#include <QBuffer>
#include <QFile>
#include <QPainter>
#include <QPdfWriter>
#include <QtEndian>
#include <QTest>

namespace {

/// A picture of one colour.
void paint(const QString& path, const QColor& color, QSize size = { 40, 20 })
{
    Files::makeFolder(path.left(path.lastIndexOf('/')));
    QImage image(size, QImage::Format_ARGB32);
    image.fill(color);
    // On failure this leaves only the helper: the test is marked as failed, but by default its
    // next lines still run.
    QVERIFY(image.save(path));
}

/// An icon file with a small picture before a large one.
QByteArray iconFile(const QColor& small, const QColor& large)
{
    // A part is a type of four bytes, a big-endian length of four bytes and the contents. The
    // length counts its own header, so 100 bytes of contents are announced as 108.
    const auto part = [](const QByteArray& type, const QByteArray& contents) {
        QByteArray length(4, '\0');
        qToBigEndian<quint32>(quint32(contents.size()) + 8, length.data());
        return type + length + contents;
    };
    const auto picture = [](const QColor& color, int size) {
        QImage image(size, size, QImage::Format_ARGB32);
        image.fill(color);
        QByteArray bytes;
        QBuffer buffer(&bytes);
        image.save(&buffer, "PNG");
        return bytes;
    };
    // The file as a whole is built like its parts. With the small picture first, a reader that
    // stops at the first one shows the wrong colour.
    return part("icns", part("ic07", picture(small, 128)) + part("ic08", picture(large, 256)));
}

// Without an action type there is no icon to fall back on, so a picture that is refused shows up
// as no image at all.
MenuItem itemWith(const QString& iconType, const QString& iconPath, const QString& actionType = {})
{
    MenuItem item("Title", actionType);
    item.iconType = iconType;
    item.iconPath = iconPath;
    item.pluginId = "some.plugin";
    return item;
}

QColor middle(const std::optional<QImage>& image)
{
    // A missing image gives an invalid colour, which equals none of the expected ones. The
    // comparison then fails without touching an empty optional.
    return image ? image->pixelColor(image->rect().center()) : QColor();
}

}

class IconLoaderTest : public QObject {
    Q_OBJECT

    TestContainer m_container;

private Q_SLOTS:
    void sources()
    {
        const auto resources = AppPaths::resourcesDirectory();
        paint(resources + "/icons/own.png", Qt::red);
        paint(AppPaths::pluginsDirectory() + "/some.plugin/icon.png", Qt::green);
        paint(m_container.path("secret.png"), Qt::blue);

        const auto own = IconLoader::loadIcon(itemWith(IconType::user, "icons/own.png"), 20);
        // The picture of 40 by 20 shrinks to 20 by 10, so ten rows of the square stay uncovered.
        // Row 1, checked below, is one of them.
        QCOMPARE(own->size(), QSize(20, 20));
        QCOMPARE(middle(own), QColor(Qt::red));
        // Wider than high: the ground above it is transparent.
        QCOMPARE(own->pixelColor(10, 1).alpha(), 0);
        // The database has no row for this plugin yet, so its icon is looked for in the folder of
        // its id below the plugins directory.
        const auto ofPlugin = itemWith(IconType::plugin, "icon.png");
        QCOMPARE(middle(IconLoader::loadIcon(ofPlugin, 20)), QColor(Qt::green));
        QVERIFY(IconLoader::loadIcon(itemWith(IconType::builtin, "Folder"), 20));
        QVERIFY(IconLoader::loadIcon(itemWith(IconType::sfSymbol, "trash"), 20));

        // Neither kind may lead out of its folder.
        const LogRecorder log;
        QVERIFY(!IconLoader::loadIcon(itemWith(IconType::user, "../secret.png"), 20));
        QVERIFY(!IconLoader::loadIcon(itemWith(IconType::plugin, "../../secret.png"), 20));
        // The name itself stays inside the folder and only the link's target lies outside, so
        // checking the text of the path would not be enough.
        QVERIFY(QFile::link(m_container.path("secret.png"), resources + "/link.png"));
        QVERIFY(!IconLoader::loadIcon(itemWith(IconType::user, "link.png"), 20));
        QVERIFY(log.contains("[IconLoader] No image '../secret.png' (user) for 'Title'"));

        // A plugin says itself where it is installed.
        paint(m_container.path("elsewhere/icon.png"), Qt::yellow);
        AppDatabase::shared().write([&](SQLite::Database& database) {
            Sql::execute(database, "INSERT INTO plugins VALUES ('some.plugin', '1', ?, 1, 0, NULL)",
                m_container.path("elsewhere"));
        });
        // Still green, because the icon loaded earlier is cached and a row written straight to the
        // database doesn't clear it. Only after clearCache does the new folder count.
        QCOMPARE(middle(IconLoader::loadIcon(ofPlugin, 20)), QColor(Qt::green));
        IconLoader::clearCache();
        QCOMPARE(middle(IconLoader::loadIcon(ofPlugin, 20)), QColor(Qt::yellow));
    }

    void fallbacks()
    {
        // Items without an icon of their own get that of their action, each its own.
        MenuItem folder("Folder", ActionType::openFolder);
        MenuItem script("Script", ActionType::script);
        // Compares the pixels, so two actions that shared one icon would fail here.
        QVERIFY(*IconLoader::loadIcon(folder, 16) != *IconLoader::loadIcon(script, 16));
        // A built-in name that doesn't exist falls back to the icon of the action instead of
        // giving nothing.
        QVERIFY(
            IconLoader::loadIcon(itemWith(IconType::builtin, "No such", ActionType::script), 16));
        // Not every action type has an icon of its own: this one stays without.
        QVERIFY(!IconLoader::loadIcon(MenuItem("Copy", ActionType::builtin), 16));
    }

    void imports()
    {
        const auto picture = m_container.path("My Icon.png");
        paint(picture, Qt::cyan);
        // importIcon returns a path relative to the resources directory, in the form that an item
        // stores.
        const auto item = itemWith(IconType::user, IconLoader::importIcon(picture));
        QCOMPARE(item.iconPath, "icons/My Icon.png");
        QCOMPARE(middle(IconLoader::loadIcon(item, 16)), QColor(Qt::cyan));
        // Importing the same picture again finds the copy already kept and makes no second one.
        QCOMPARE(IconLoader::importIcon(picture), "icons/My Icon.png");
        // Another picture of that name leaves the first item its own.
        paint(picture, Qt::blue);
        const auto other = itemWith(IconType::user, IconLoader::importIcon(picture));
        QCOMPARE(other.iconPath, "icons/My Icon 2.png");
        QCOMPARE(middle(IconLoader::loadIcon(other, 16)), QColor(Qt::blue));
        QCOMPARE(middle(IconLoader::loadIcon(item, 16)), QColor(Qt::cyan));
        // The search for an equal copy has to go on to the numbered names: the first one, "My
        // Icon.png", holds the cyan picture.
        QCOMPARE(IconLoader::importIcon(picture), other.iconPath);
        // Names for every cloud.
        paint(m_container.path("my icon.png"), Qt::green);
        // Differs from "My Icon.png" only in case, which some file systems don't tell apart. Names
        // 1 and 2 therefore count as taken and this one gets 3, in its own spelling.
        QCOMPARE(IconLoader::importIcon(m_container.path("my icon.png")), "icons/my icon 3.png");
        paint(m_container.path("Why?.png"), Qt::darkYellow);
        // Windows doesn't allow a question mark in file names, so the full-width character takes
        // its place.
        QCOMPARE(IconLoader::importIcon(m_container.path("Why?.png")), "icons/Why？.png");
        // Earlier versions have kept the names.
        paint(AppPaths::iconsDirectory() + "/Who?.png", Qt::black);
        paint(m_container.path("Who?.png"), Qt::darkGreen);
        // The kept "Who?.png" and the new "Who？.png" count as the same name, so the new icon gets
        // a number.
        QCOMPARE(IconLoader::importIcon(m_container.path("Who?.png")), "icons/Who？ 2.png");

        const auto document = m_container.path("page.pdf");
        {
            // The inner block matters: the painter ends first, then the writer finishes the file,
            // and only after that can it be imported. The second page stays blank, so a green icon
            // proves that the first was taken.
            QPdfWriter writer(document);
            QPainter painter(&writer);
            painter.fillRect(0, 0, writer.width(), writer.height(), Qt::green);
            writer.newPage();
        }
        const auto page = itemWith(IconType::user, IconLoader::importIcon(document));
        QCOMPARE(middle(IconLoader::loadIcon(page, 16)), QColor(Qt::green));

        // What it names could be anything, also a pipe or the drawing itself.
        const auto drawing = m_container.path("drawing.svg");
        const auto draw = [&](const QByteArray& address) {
            Files::replaceContents(drawing,
                "<svg xmlns='http://www.w3.org/2000/svg' xmlns:xlink='http://www.w3.org/1999/xlink'"
                " width='8' height='8'><image width='8' height='8' xlink:href='"
                    + address + "'/></svg>");
        };
        draw(picture.toUtf8());
        QVERIFY_EXCEPTION_THROWN(IconLoader::importIcon(drawing), IconLoader::ImportError);
        // The bytes announced as PNG are those of the drawing from the step before, read before
        // the file is overwritten. They have to be refused for what they are, not accepted for
        // what they are called.
        draw("data:image/png;base64," + Files::contents(drawing).toBase64());
        QVERIFY_EXCEPTION_THROWN(IconLoader::importIcon(drawing), IconLoader::ImportError);
        // The file was last painted blue, which is the colour expected of the embedded picture.
        draw("data:image/png;base64," + Files::contents(picture).toBase64());
        const auto embedded = itemWith(IconType::user, IconLoader::importIcon(drawing));
        QCOMPARE(middle(IconLoader::loadIcon(embedded, 16)), QColor(Qt::blue));

        const auto icons = m_container.path("icons.icns");
        Files::replaceContents(icons, iconFile(Qt::red, Qt::yellow));
        const auto largest = itemWith(IconType::user, IconLoader::importIcon(icons));
        QCOMPARE(middle(IconLoader::loadIcon(largest, 16)), QColor(Qt::yellow));

        const auto photo = m_container.path("photo.jpg");
        paint(photo, Qt::blue, { 3000, 1500 });
        const auto kept = IconLoader::importIcon(photo);
        const auto icon = AppPaths::resourcesDirectory() + '/' + kept;
        // The longer side is limited to 256, and the other follows in proportion: 1500 * 256 /
        // 3000 = 128.
        QCOMPARE(QImage(icon).size(), QSize(256, 128));

        // The variable has to name the source tree. If it is not set, the path begins at "/Tests"
        // and the photo isn't found.
        const auto ofPhone = IconLoader::importIcon(
            qEnvironmentVariable("TEVOLTA_SOURCES") + "/Tests/Support/photo.heic");
        QCOMPARE(QImage(AppPaths::resourcesDirectory() + '/' + ofPhone).size(), QSize(48, 64));

        // As an earlier version has left it.
        QVERIFY(QImage(photo).save(icon));
        // The link lies among the icons but leads to a picture outside. Shrinking must pass it
        // over, since writing through it would change the user's own file.
        Files::makeLink(AppPaths::iconsDirectory() + "/link.png", m_container.path("own.png"));
        QVERIFY(QImage(photo).save(m_container.path("own.png")));
        IconLoader::shrinkImportedIcons();
        QCOMPARE(QImage(icon).size(), QSize(256, 128));
        QCOMPARE(QImage(m_container.path("own.png")).size(), QSize(3000, 1500));

        Files::replaceContents(m_container.path("text.png"), "No picture");
        // Written out with try and catch because the message is checked too: it has to name the
        // file.
        try {
            IconLoader::importIcon(m_container.path("text.png"));
            QFAIL("A text has become an icon");
        } catch (const IconLoader::ImportError& error) {
            QCOMPARE(error.text(), "无法读取图片「text.png」。");
        }
    }

    void twoColoursBlend()
    {
        // One bit per pixel can hold only the two colours of its table. Scaling from 64 to 16
        // merges 4 by 4 pixels, eight red and eight blue, so a true mix has about 128 of each.
        // Scaling that merely picked a pixel would leave one of them at 0.
        QImage chessboard(64, 64, QImage::Format_Mono);
        chessboard.setColorTable({ qRgb(255, 0, 0), qRgb(0, 0, 255) });
        for (int y = 0; y < 64; ++y) {
            for (int x = 0; x < 64; ++x)
                chessboard.setPixel(x, y, (x + y) % 2);
        }
        const auto file = m_container.path("chessboard.png");
        QVERIFY(chessboard.save(file));
        // Takes a path and a size directly, without an item.
        const auto color = middle(IconLoader::loadFile(file, 16));
        QVERIFY2(color.red() > 64 && color.blue() > 64, qPrintable(color.name()));
    }

    void iconOfAnApplication()
    {
        paint(m_container.path("logo.png"), Qt::red, { 64, 64 });
        const auto application = m_container.path("editor.desktop");
        Files::replaceContents(application,
            "[Desktop Entry]\nType=Application\nName=Editor\nExec=sh\nIcon="
                + m_container.path("logo.png").toUtf8() + '\n');
        // The icon is named after the desktop entry, "editor", and not after the picture
        // "logo.png" that the entry points to.
        const auto item = itemWith(IconType::user, IconLoader::importAppIcon(application));
        QCOMPARE(item.iconPath, "icons/editor.png");
        QCOMPARE(middle(IconLoader::loadIcon(item, 16)), QColor(Qt::red));

        const auto bare = m_container.path("bare.desktop");
        Files::replaceContents(bare, "[Desktop Entry]\nType=Application\nName=Bare\nExec=sh\n");
        // An entry without an icon line still yields an icon under its own name instead of an
        // error.
        QCOMPARE(IconLoader::importAppIcon(bare), "icons/bare.png");
    }
};

QTEST_MAIN(IconLoaderTest)
#include "IconLoaderTest.moc"
