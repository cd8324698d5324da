#pragma once

#include "Platform/Base/Files/FolderReader.h"
#include "Platform/Base/Queues/TimeLimit.h"

#include <functional>
#include <optional>
#include <QByteArrayView>
#include <QString>

using LastLink = FolderReader::LastLink;

/// Opens a file for reading. Throws FileError, also for what is no regular file: a named pipe could
/// hold the reader up, and a device might never end.
FileDescriptor openRegularFile(const QString& path, LastLink lastLink = LastLink::Follow);

/// How much can be read from the beginning of an open file. Mounted cloud drives tell the size 0 of
/// some documents, or too small a one, so what lies behind it is read to learn the true one. Below
/// 0, with errno set, when that fails.
qint64 readableSize(const FileDescriptor& file, const TimeLimit& time = {});

/// Hands over what such a file holds, piece by piece.
void readRegularFile(const QString& path, const std::function<void(QByteArrayView)>& take,
    LastLink lastLink = LastLink::Follow);

/// All that the file holds. Throws also, with EFBIG, when that is more than `largest` bytes: more
/// than a gigabyte isn't for the memory.
QByteArray regularFileContents(const QString& path, qint64 largest = 1 << 30);
/// The same, or nothing when the file is missing. What only can't be read throws, so that nobody
/// takes it for empty and replaces it.
std::optional<QByteArray> contentsIfThere(
    const QString& path, LastLink lastLink = LastLink::Follow);
