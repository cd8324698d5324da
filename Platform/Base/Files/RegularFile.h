#pragma once

#include "Platform/Base/Files/FolderReader.h"

#include <functional>
#include <QByteArrayView>
#include <QString>

using LastLink = FolderReader::LastLink;

/// Hands over what a file holds, piece by piece. Throws FileError, also for what is no regular
/// file: a named pipe could hold the reader up, and a device might never end.
void readRegularFile(const QString& path, const std::function<void(QByteArrayView)>& take,
    LastLink lastLink = LastLink::Follow);
