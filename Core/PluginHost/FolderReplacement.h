#pragma once

#include <QString>

/// Puts a new folder in the place of an old one, around the transaction that belongs to it. Until
/// then the new one has a hidden name and the old one waits as the backup, so that a kill leaves
/// nothing half-done: `finish()` and `undo()` serve the next start as well.
class FolderReplacement {
public:
    struct Paths {
        QString place;
        /// Hidden, beside the place.
        QString incoming;
        QString backup;
    };

    /// A folder that is in its place stays there.
    FolderReplacement(const QString& newFolder, Paths paths);
    /// Undoes what isn't finished.
    ~FolderReplacement();
    FolderReplacement(const FolderReplacement&) = delete;
    FolderReplacement& operator=(const FolderReplacement&) = delete;

    /// The last step of the transaction. A backup that is there already is left over from another
    /// replacement and goes.
    void makeRoom();
    /// After the transaction.
    void finish();
    /// Throws when the old folder can't be brought back.
    void undo();

    static void finish(const Paths& paths);
    static void undo(const Paths& paths);

private:
    const Paths m_paths;
    bool m_isUnderWay = false;
};
