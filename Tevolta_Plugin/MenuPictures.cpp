#include "Tevolta_Plugin/MenuPictures.h"

#include "Core/Data/AppPaths.h"
#include "Core/Data/IconLoader.h"
#include "Core/Data/Leftovers.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Log.h"

#include <cerrno>
#include <QBuffer>
#include <QCoreApplication>
#include <QCryptographicHash>
#include <QFileInfo>
#include <QPainter>

namespace {

/// GTK draws files with this ending, which are black, in the colour of the text beside them.
constexpr QLatin1String symbolEnding(".symbolic.png");
/// Nemo and Caja draw each file as it is. Their libraries take these for dark menus.
constexpr QLatin1String whiteSymbolEnding(".white.png");

QString whiteSymbol(const QString& symbol)
{
    return symbol.chopped(symbolEnding.size()) + whiteSymbolEnding;
}

QImage inColor(QImage symbol, Qt::GlobalColor color)
{
    QPainter painter(&symbol);
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.fillRect(symbol.rect(), color);
    return symbol;
}

/// Named by what it shows: equal pictures share a file, and one that changes gets a new name, so
/// the file manager never shows an old one.
QString fileName(const QImage& picture)
{
    QCryptographicHash digest(QCryptographicHash::Sha1);
    digest.addData(
        QByteArray::number(picture.width()) + ' ' + QByteArray::number(picture.format()));
    digest.addData(QByteArrayView(picture.constBits(), picture.sizeInBytes()));
    return QString::fromLatin1(digest.result().toHex())
        + (IconLoader::isSymbol(picture) ? symbolEnding : QLatin1String(".png"));
}

bool isWritten(const QImage& picture, const QString& path)
{
    // After a power failure a file can be there without its contents.
    if (QFileInfo(path).size() > 0)
        return true;
    // Renamed when complete: the file manager may read it at any moment.
    const auto unfinished = path + '.' + QString::number(QCoreApplication::applicationPid());
    try {
        // QImage would take the file for written even when its disk has no room.
        QBuffer contents;
        picture.save(&contents, "PNG");
        Files::writeContents(unfinished, contents.data());
        if (rename(pathBytes(unfinished).constData(), pathBytes(path).constData()) != 0)
            throw FileError::fromSystem(FileError::Access::Writing, errno, path);
        return true;
    } catch (const FileError& error) {
        Log::error("[FinderSync] Can't write menu picture: ", error);
        return false;
    }
}

}

QString MenuPictures::file(const QImage& picture)
{
    auto& file = m_files[picture.cacheKey()];
    if (!file.isEmpty())
        return file;

    const auto path = AppPaths::menuIconsDirectory() + '/' + fileName(picture);
    const auto areWritten = IconLoader::isSymbol(picture)
        ? isWritten(inColor(picture, Qt::black), path)
            && isWritten(inColor(picture, Qt::white), whiteSymbol(path))
        : isWritten(picture, path);
    if (!areWritten)
        return {};
    return file = path;
}

void MenuPictures::removeOthers() const
{
    auto files = m_files.values();
    for (const auto& file : m_files) {
        if (file.endsWith(symbolEnding))
            files.append(whiteSymbol(file));
    }
    removeLeftovers(AppPaths::menuIconsDirectory(), files);
}
