/*
 * Turns paths into percent-encoded file addresses and reads such addresses, or names relative to a
 * folder, back into paths.
 */
#include "Platform/Base/Files/FileAddress.h"

#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/JoinedPath.h"
#include "Platform/Base/Files/PathBytes.h"

namespace {

constexpr QStringView scheme = u"file://";

std::optional<QString> decoded(QStringView encoded)
{
    const auto path = pathText(QByteArray::fromPercentEncoding(encoded.toUtf8()));
    // An encoded %00 becomes a null character, at which the system would end the path and so reach
    // another item.
    if (path.contains(QChar::Null))
        return std::nullopt;
    return withoutLastSlash(path);
}

}

QByteArray FileAddress::ofPath(const QString& path)
{
    return "file://" + pathBytes(absolutePath(path)).toPercentEncoding("/!$&'()*+,;=:@");
}

std::optional<QString> FileAddress::localPath(QStringView address, const QString& folder)
{
    if (address.startsWith(scheme) && address.sliced(scheme.size()).startsWith('/'))
        return decoded(address.sliced(scheme.size()));
    if (address.isEmpty() || address.contains(u"://") || folder.isEmpty())
        return std::nullopt;
    const auto name = decoded(address);
    return name ? std::optional(joinedPath(folder, *name)) : std::nullopt;
}

QStringList FileAddress::localPaths(const QList<QUrl>& addresses)
{
    QStringList paths;
    for (const auto& address : addresses) {
        if (const auto path = localPath(QString::fromLatin1(address.toEncoded())))
            paths.append(*path);
    }
    return paths;
}
