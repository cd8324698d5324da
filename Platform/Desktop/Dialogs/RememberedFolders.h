#pragma once

#include <QMap>
#include <QString>
#include <QStringList>

class QFileDialog;

/// The folders that the toolkit remembers for all its programs: the last ones, and those that users
/// put beside the list. It looks at each of them when it makes a dialog or offers them there, and
/// would wait for ever for a share that is gone. While this object lives it knows only those in
/// reach.
class RememberedFolders {
public:
    static QStringList paths();

    explicit RememberedFolders(const QStringList& inReach);
    ~RememberedFolders();
    RememberedFolders(const RememberedFolders&) = delete;
    RememberedFolders& operator=(const RememberedFolders&) = delete;

    /// When it goes, the dialog stores the folders that it knows.
    void outlive(const QFileDialog& dialog) const;

private:
    /// By their keys in the toolkit's settings.
    QMap<QString, QStringList> m_hidden;
};
