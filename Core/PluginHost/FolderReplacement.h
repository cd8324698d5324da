#pragma once

#include <QString>

/// Moves a new folder to its place, while the old one waits beside it. Unless that is confirmed,
/// the old one comes back in the end.
class FolderReplacement {
public:
    /// What lies at the backup's place already is left over from another replacement and goes. A
    /// folder that is in its place stays there.
    FolderReplacement(const QString& newFolder, const QString& place, const QString& backup);
    ~FolderReplacement();
    FolderReplacement(const FolderReplacement&) = delete;
    FolderReplacement& operator=(const FolderReplacement&) = delete;

    /// Deletes the old folder.
    void confirm();
    /// Throws when the old folder can't be brought back.
    void undo();

private:
    void undoOrLog();

    const QString m_place;
    const QString m_backup;
    bool m_isMoved = false;
    bool m_hasBackup = false;
};
