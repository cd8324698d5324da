/*
 * Turns a file address into a local path, or into nothing when its form or its decoding fails.
 */
#include "Tevolta_Plugin/FileAddress.h"

#include <QStringDecoder>

std::optional<QString> FileAddress::localPath(const QString& address)
{
    const QString scheme = "file://";
    if (!address.startsWith(scheme + '/'))
        return std::nullopt;

    const auto bytes = QByteArray::fromPercentEncoding(address.mid(scheme.size()).toUtf8());
    QStringDecoder decoder(QStringDecoder::Utf8);
    QString path = decoder(bytes);
    if (decoder.hasError() || path.contains(QChar::Null))
        return std::nullopt;
    // The root "/" keeps its only slash.
    while (path.size() > 1 && path.endsWith('/'))
        path.chop(1);
    return path;
}
