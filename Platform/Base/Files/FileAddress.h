#pragma once

#include <optional>
#include <QList>
#include <QStringList>
#include <QUrl>

/// The addresses by which file managers name files, such as `file:///tmp/b%20c.txt`.
namespace FileAddress {

QByteArray ofPath(const QString& path);

/// The path, without a slash at its end. Nothing for what lies on another machine or in no real
/// folder, such as the trash. An address without a scheme is the name of something in the folder.
std::optional<QString> localPath(QStringView address, const QString& folder = {});

/// The paths among addresses that were copied or dragged.
QStringList localPaths(const QList<QUrl>& addresses);

}
