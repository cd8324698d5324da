#include "Tevolta_Plugin/MenuPictures.h"

#include "Core/Data/AppPaths.h"
#include "Core/Data/IconLoader.h"
#include "Core/Data/Leftovers.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Log.h"

#include <QCoreApplication>
#include <QCryptographicHash>
#include <QFileInfo>
#include <QPainter>

namespace {

/// GTK draws files with this ending in the colour of the text beside them.
constexpr auto symbolEnding = ".symbolic.png";

/// The form in which GTK expects them.
QImage inBlack(QImage symbol)
{
    QPainter painter(&symbol);
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.fillRect(symbol.rect(), Qt::black);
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
        + (IconLoader::isSymbol(picture) ? symbolEnding : ".png");
}

}

QString MenuPictures::file(const QImage& picture)
{
    auto& file = m_files[picture.cacheKey()];
    if (!file.isEmpty())
        return file;

    const auto path = AppPaths::menuIconsDirectory() + '/' + fileName(picture);
    // After a power failure a file can be there without its contents.
    if (QFileInfo(path).size() == 0) {
        // Renamed when complete: the file manager may read it at any moment.
        const auto unfinished = path + '.' + QString::number(QCoreApplication::applicationPid());
        const auto drawn = IconLoader::isSymbol(picture) ? inBlack(picture) : picture;
        if (!drawn.save(unfinished, "PNG")
            || rename(pathBytes(unfinished).constData(), pathBytes(path).constData()) != 0) {
            Log::error("[FinderSync] Can't write menu picture ", path);
            return {};
        }
    }
    return file = path;
}

void MenuPictures::removeOthers() const
{
    removeLeftovers(AppPaths::menuIconsDirectory(), m_files.values());
}
