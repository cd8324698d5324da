#pragma once

#include <QDateTime>
#include <QFile>
#include <QString>

/// The log of one program: a new file each day, of which the newest few stay. One that grows too
/// large within its day loses its oldest lines.
///
/// The files are called `<program> yyyy-MM-dd HH-mm-ss.log`. A program that starts again goes on
/// with its newest file until that is a day old.
class RollingLogFile {
public:
    RollingLogFile(QString folder, QString program, qint64 largestSize = 10'000'000);

    /// The line is in the file when this returns; a line feed is added.
    void write(const QString& line, const QDateTime& time);
    /// Empty before the first line.
    QString path() const { return m_file.fileName(); }

private:
    void open(const QDateTime& time);
    void dropOldLines();
    bool isDue(const QDateTime& time) const;
    QStringList ownFiles() const;
    QDateTime beginning(const QString& fileName) const;

    const QString m_folder;
    const QString m_program;
    const qint64 m_largestSize;
    QFile m_file;
    QDateTime m_beginning;
};
