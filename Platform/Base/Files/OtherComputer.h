#pragma once

#include <chrono>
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
    struct Usual {
        QString path;
        /// Of the place there that holds it.
        qsizetype length = 0;
    };
    Usual usualPath(const QString& path) const;
    QString syncedPath(const QString& path) const;
    bool isThere(const QString& path);

    QStringList m_places;
    const bool m_isThisOne;
    QStringList m_own;
    /// For shares that have stopped answering. Hundreds of paths may lead there.
    std::chrono::milliseconds m_patience { 2000 };
};
