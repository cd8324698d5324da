#pragma once

#include <QHash>
#include <QImage>

/// The menu's pictures as files, since the file manager lives in another process.
class MenuPictures {
public:
    /// The path of a PNG file with this picture. Empty when it can't be written.
    QString file(const QImage& picture);

private:
    QHash<qint64, QString> m_files;
};
