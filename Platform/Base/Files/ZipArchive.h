#pragma once

#include <chrono>
#include <functional>
#include <QMap>
#include <QString>

/// Writes zip archives whose names every program reads, with dates, modes and links, and reads
/// single files. An archive takes its place when it is complete; failures are thrown as FileError.
class ZipArchive {
public:
    /// Packs the folder itself while others write in it. What vanishes or can't be read is left
    /// out, and so are links.
    static void packFolderInUse(const QString& archive, const QString& folder);
    /// Packs what the folder holds, all of it.
    static void packContents(const QString& archive, const QString& folder);
    /// Of the archive's disk. A slow stick may keep it waiting at the end. A test can lower it.
    inline static std::chrono::milliseconds longestStandstill { 60'000 };

    /// The files in the archive whose names are wanted. What can't be read is left out, and so is
    /// what would make them larger than this together.
    static QMap<QString, QByteArray> contents(const QString& archive,
        const std::function<bool(const QString& name)>& isWanted, qint64 mostBytes);
};
