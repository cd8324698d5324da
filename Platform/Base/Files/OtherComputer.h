#pragma once

#include <chrono>
#include <optional>
#include <QStringList>

/// Knows where things lie here whose paths come from another computer: what was in its "Downloads"
/// is in ours, also when that is called "下载".
class OtherComputer {
public:
    /// These are its `placesOfUser()`. Without them all paths stay. It may also have been this one:
    /// then only what has gone since is looked for elsewhere.
    explicit OtherComputer(QStringList places, bool isThisOne = false);

    QString pathHere(const QString& path);

private:
    struct Place {
        QString there;
        QString here;

        bool contains(const QString& path) const { return (path + '/').startsWith(there + '/'); }
        QString pathHere(const QString& path) const { return here + path.sliced(there.size()); }
    };
    void findSynced(Place synced);
    /// By the places that hold it, without the synced folder.
    QStringList usualPaths(const QString& path) const;
    /// False when its disk doesn't answer.
    bool holds(bool (*question)(const QString& path), const QString& path);

    const bool m_isThisOne;
    QString m_home;
    /// The innermost first.
    QList<Place> m_places;
    std::optional<Place> m_synced;
    /// Is it the same folder, and no copy?
    bool m_isSyncedHere = false;
    /// For shares that have stopped answering. Hundreds of paths may lead there.
    std::chrono::milliseconds m_patience { 2000 };
};
