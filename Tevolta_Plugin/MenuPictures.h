#pragma once

#include <QHash>
#include <QImage>

/// The menu's pictures as files, since the file manager lives in another process.
class MenuPictures {
public:
    /// The path of a PNG file with this picture. Empty when it can't be written.
    QString file(const QImage& picture);
    /// Looks for each file anew from now on. Call it when the pictures are loaded again.
    void clear() { m_files.clear(); }
    /// Removes the files that only earlier menus needed.
    void removeOthers() const;

private:
    QHash<qint64, QString> m_files;
};
