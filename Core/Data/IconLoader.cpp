/*
 * Turns the icon fields of a record, or a file, into a square image for menus and lists, and
 * copies pictures that the user picks into the icons folder as small PNG files. A lookup goes
 * through one cache shared by all callers; on a miss the icon type decides where the picture comes
 * from, the action type supplies a substitute if there is none, and the result is centred in a
 * transparent square. Imports run the other way: read at a limited size, encode, reuse or create a
 * file, then empty the cache so that no old answer stays.
 */
#include "Core/Data/IconLoader.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/IconImage.h"
#include "Core/Data/Sql.h"
#include "Platform/Base/Files/DiskWait.h"
#include "Platform/Base/Files/FileReplacement.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FreeName.h"
#include "Platform/Base/Files/InsideFolder.h"
#include "Platform/Base/Files/PortableName.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/ReadCache.h"
#include "Platform/Images/ApplicationIcon.h"
#include "Platform/Images/PictureFile.h"
#include "Platform/Images/Pictures.h"
#include "Platform/Images/Symbols.h"

#include <algorithm>
#include <QBuffer>
#include <QDir>
#include <QFileInfo>
#include <QGuiApplication>
#include <QIcon>
#include <QMimeDatabase>
#include <QPainter>

namespace {

constexpr int cachedImages = 500;
// In pixels, for the longer side: a photo of 4000 x 3000 is kept as 256 x 192. Imports and the
// later shrinking share this limit, so a fresh import is not shrunk again.
constexpr int importedSize = 256;
/// Readable on light and on dark menus: one image serves both.
const QColor symbolColor(0x6f, 0x7a, 0x8a);
// Key of a text stored inside the image itself, so the mark stays with the image through the cache
// and through copies.
const auto symbolMark = QStringLiteral("Symbol");

ReadCache<QString, QImage>& cache()
{
    // Never deleted, so threads that still ask for icons while the program exits don't meet a
    // destroyed cache.
    static auto* cache = new ReadCache<QString, QImage>(cachedImages);
    return *cache;
}

/// The extension has no screen. The file manager scales its pictures, and needs them large enough
/// for a dense one.
qreal pixelRatio()
{
    // Null without an application object, and also when there is one that has no graphical part.
    const auto* application = qobject_cast<QGuiApplication*>(QCoreApplication::instance());
    return application ? application->devicePixelRatio() : 2;
}

/// People can change the size of everything while the program runs.
QString sizeKey(int size) { return QString::number(size * pixelRatio()); }

// The folder recorded in the database, else the one named after the id below the plugins folder. A
// failed query is logged and treated like a missing row. An empty id gets no such guess, as it
// would name the plugins folder itself.
QString pluginFolder(const QString& pluginId)
{
    QString folder;
    try {
        folder = AppDatabase::shared().read([&](SQLite::Database& database) {
            auto row = Sql::statement(
                database, "SELECT install_path FROM plugins WHERE id = ?", pluginId);
            return row.executeStep() ? Sql::value<QString>(row, 0) : QString();
        });
    } catch (const std::exception& error) {
        Log::error("[IconLoader] Failed to find the folder of plugin ", pluginId, ": ", error);
    }
    if (!folder.isEmpty() || pluginId.isEmpty())
        return folder;
    // An id such as "../x" leads out of the plugins folder and gives an empty string.
    return IconLoader::fileInside(AppPaths::pluginsDirectory(), pluginId).value_or(QString());
}

// The size comes in points and is read in pixels: 64 points at a ratio of 1.5 ask for 96. A path
// that was refused gives a null image, just like a file that can't be read.
QImage readImage(const std::optional<QString>& file, int size)
{
    return file ? readIconImage(*file, qRound(size * pixelRatio())) : QImage();
}

// Callers go on to the next source when they get nothing; a null image inside the optional would
// look like a find.
std::optional<QImage> unlessNull(const QImage& image)
{
    return image.isNull() ? std::nullopt : std::optional(image);
}

/// The image in the middle of a transparent square, as large as it fits.
QImage squared(const QImage& image, int size)
{
    // With 64 points at ratio 2 the square has 128 pixels a side. An image of 100 x 50 is scaled
    // to 128 x 64 and starts at row 32, which leaves 32 empty rows above and below.
    const auto ratio = pixelRatio();
    const int pixels = qRound(size * ratio);
    QImage square(pixels, pixels, QImage::Format_ARGB32_Premultiplied);
    square.fill(Qt::transparent);
    const auto scaled = image.scaled(pixels, pixels, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    QRect place(QPoint(), scaled.size());
    place.moveCenter(square.rect().center());
    QPainter(&square).drawImage(place, scaled);
    // Set only after the drawing: a painter on an image with a ratio counts in points, but the
    // rectangle above is in pixels.
    square.setDevicePixelRatio(ratio);
    return square;
}

/// The name under which this very picture is kept already.
std::optional<QString> knownName(const QByteArray& picture)
{
    // Comparing the sizes first means that only files of exactly the same length are read.
    for (const auto& file : QDir(AppPaths::iconsDirectory()).entryInfoList(QDir::Files)) {
        if (file.size() == picture.size() && Files::contents(file.filePath()) == picture)
            return file.fileName();
    }
    return std::nullopt;
}

QByteArray encoded(const QImage& image)
{
    // PNG keeps transparency and loses nothing. The same image gives the same bytes, which is what
    // lets knownName find an earlier import.
    QByteArray bytes;
    QBuffer buffer(&bytes);
    if (!image.save(&buffer, "PNG"))
        throw IconLoader::ImportError(IconLoader::ImportError::EncodeFailed);
    return bytes;
}

/// Answers the icon path.
QString store(const QImage& image, const QString& source)
{
    // Encoded outside the try block, so that a failure keeps its own reason instead of being
    // reported as a failed write.
    const auto bytes = encoded(image);
    // Backups call it by the same name then.
    auto name = portableName(QFileInfo(source).completeBaseName() + ".png");
    try {
        if (const auto known = knownName(bytes)) {
            name = *known;
        } else {
            // A picture of this name may belong to another item.
            const auto folder = AppPaths::iconsDirectory();
            auto taken = QDir(folder).entryList(QDir::Files);
            // The names on disk are brought into the same form as the new one and compared without
            // case, so "Logo.png" counts as taken when "logo.png" is there.
            std::ranges::transform(taken, taken.begin(), portableName);
            const auto path = uniqueDestinationPath(folder + '/' + name, [&](const QString& other) {
                return taken.contains(QFileInfo(other).fileName(), Qt::CaseInsensitive);
            });
            Files::createFile(path, bytes);
            hurryToDisk(path);
            name = QFileInfo(path).fileName();
        }
    } catch (const std::exception& error) {
        throw IconLoader::ImportError(IconLoader::ImportError::WriteFailed, errorText(error));
    }
    // An icon path that had no file until now may be cached with its substitute picture.
    IconLoader::clearCache();
    Log::info("[IconLoader] Imported icon: ", name, " (", bytes.size(), " bytes)");
    // Relative to the resources folder, where loadIconByType looks for icons of the user type.
    return "icons/" + name;
}

/// The icon that the desktop's theme has for the file.
QIcon themeIcon(const QString& file)
{
    // A desktop entry names its own icon; its MIME type would only give the general picture for
    // such files. An unreadable entry gives an empty icon, which importAppIcon replaces.
    if (file.endsWith(".desktop")) {
        const auto entry = DesktopEntries::read(file);
        return entry ? applicationIcon(*entry) : QIcon();
    }
    const auto type = QMimeDatabase().mimeTypeForFile(file);
    return QIcon::fromTheme(type.iconName(), QIcon::fromTheme(type.genericIconName()));
}

}

IconLoader::ImportError::ImportError(Reason reason, QString detail)
    : AppError("IconLoader", reason)
    , reason(reason)
    , detail(std::move(detail))
{
}

QString IconLoader::ImportError::text() const
{
    // Each reason returns its own text, and the end counts as unreachable. A new reason needs a
    // case here, or the behaviour is undefined.
    switch (reason) {
    case Unreadable: return localized("无法读取图片「%@」", detail);
    case EncodeFailed: return localized("图片格式无法处理");
    case WriteFailed: return detail;
    }
    Q_UNREACHABLE();
}

std::optional<QImage> IconLoader::load(const Source& source, int size)
{
    // Holds what can change the picture. The plugin id matters for plugin icons alone, so other
    // records share an entry across plugins; the action type counts because it picks the
    // substitute. The title is used for logging only and stays out.
    const QStringList key { source.iconType.value_or(IconType::defaultIcon),
        source.iconType == IconType::plugin ? source.pluginId.value_or(QString()) : QString(),
        source.iconPath.value_or(QString()), source.actionType.value_or(QString()), sizeKey(size) };
    return cache().value(key.join(':'), [&]() -> std::optional<QImage> {
        auto image
            = loadIconByType(source.iconType, source.iconPath, source.pluginId, source.title, size);
        // Decided before the substitute is tried: a folder picture that stands in for a missing
        // symbol must not be marked as one.
        const bool isSymbol = image && source.iconType == IconType::sfSymbol;
        if (!image)
            image = fallbackIcon(source.actionType.value_or(QString()), size);
        if (!image)
            return std::nullopt;
        // This is a new image without the texts of the old one, so the mark is added afterwards.
        auto icon = squared(*image, size);
        if (isSymbol)
            icon.setText(symbolMark, "1");
        return icon;
    });
}

std::optional<QImage> IconLoader::loadIconByType(const std::optional<QString>& iconType,
    const std::optional<QString>& iconPath, const std::optional<QString>& pluginId,
    const QString& title, int size)
{
    const auto path = iconPath.value_or(QString());
    QImage image;
    if (iconType == IconType::sfSymbol)
        image = Symbols::image(path, size, symbolColor, Symbols::Weight::Regular, pixelRatio());
    else if (iconType == IconType::builtin)
        image = Pictures::image(path, size, pixelRatio());
    else if (iconType == IconType::user)
        image = readImage(fileInside(AppPaths::resourcesDirectory(), path), size);
    else if (iconType == IconType::plugin)
        image = readImage(fileInside(pluginFolder(pluginId.value_or(QString())), path), size);
    else
        return std::nullopt;

    // Only a type that names a source gets here, so iconType holds a value. A record with no type
    // or another one has left above without a warning.
    if (image.isNull())
        Log::warning("[IconLoader] No image '", path, "' (", *iconType, ") for '", title, "'");
    return unlessNull(image);
}

QImage IconLoader::loadFile(const QString& file, int size)
{
    // The prefix sets these entries apart from those of load, which use the same cache and begin
    // with an icon type.
    const auto key = QStringList { "file", file, sizeKey(size) }.join(':');
    // One that can't be read is remembered, too: lists ask at each painting.
    const auto icon = cache().value(key, [&]() -> std::optional<QImage> {
        const auto image = readImage(std::optional(file), size);
        return image.isNull() ? image : squared(image, size);
    });
    return icon.value_or(QImage());
}

bool IconLoader::isSymbol(const QImage& icon) { return !icon.text(symbolMark).isEmpty(); }

std::optional<QImage> IconLoader::fallbackIcon(const QString& actionType, int size)
{
    static const QHash<QString, QString> names { { ActionType::submenu, "Folder" },
        { ActionType::openFolder, "Folder" }, { ActionType::copyTo, "Folder" },
        { ActionType::moveTo, "Folder" }, { ActionType::newFile, "NewFile" },
        { ActionType::openWith, "OpenWith" }, { ActionType::script, "CustomScript" },
        { ActionType::plugin, "PluginItem" } };
    // An action without an entry here has no substitute, and load then answers nothing.
    const auto name = names.constFind(actionType);
    if (name == names.constEnd())
        return std::nullopt;
    return unlessNull(Pictures::image(*name, size, pixelRatio()));
}

std::optional<QString> IconLoader::fileInside(const QString& folder, const QString& path)
{
    const auto file = folder + '/' + path;
    return isInside(file, folder) ? std::optional(file) : std::nullopt;
}

void IconLoader::clearCache()
{
    cache().clear();
    Log::info("[IconLoader] Cache cleared");
}

QString IconLoader::importIcon(const QString& file)
{
    const auto image = readIconImage(file, importedSize);
    if (image.isNull())
        throw ImportError(ImportError::Unreadable, QFileInfo(file).fileName());
    return store(image, file);
}

QString IconLoader::importAppIcon(const QString& file)
{
    // The ratio of 1 makes these 256 real pixels, whatever the screen.
    const auto image = themeIcon(file).pixmap(QSize(importedSize, importedSize), 1).toImage();
    // Else the item would keep the icon of the application that it opened before.
    return store(image.isNull() ? Pictures::image("OpenWith", importedSize, 1) : image, file);
}

void IconLoader::shrinkImportedIcons()
{
    const auto folder = AppPaths::iconsDirectory();
    // Behind links lie pictures that nobody has imported.
    if (Files::isLink(folder))
        return;
    for (const auto& file :
        QDir(folder).entryInfoList({ "*.png" }, QDir::Files | QDir::NoSymLinks)) {
        const auto path = file.filePath();
        // A file whose size can't be found gets an invalid size of -1 x -1, which passes as small
        // enough and is left alone.
        const auto size = PictureFile::size(path).value_or(QSize());
        if (std::max(size.width(), size.height()) <= importedSize)
            continue;
        const auto image = readIconImage(path, importedSize);
        if (image.isNull())
            continue;
        try {
            // The file keeps its name, so the icon paths stored in menu items stay valid. A
            // failure is logged and the next picture gets its turn.
            replaceOwnFile(path, encoded(image));
            Log::info("[IconLoader] Made smaller: ", file.fileName());
        } catch (const std::exception& error) {
            Log::warning("[IconLoader] Failed to make ", file.fileName(), " smaller: ", error);
        }
    }
}
