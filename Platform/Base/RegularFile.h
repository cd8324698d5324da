#pragma once

#include <functional>
#include <QByteArrayView>
#include <QString>

/// Hands over what a file holds, piece by piece; links are followed. Throws FileError, also for
/// what is no regular file: a named pipe could hold the reader up, and a device might never end.
void readRegularFile(const QString& path, const std::function<void(QByteArrayView)>& take);
