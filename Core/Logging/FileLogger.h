#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <QString>

class QFile;

/// Text logs that the user reads: one file per key in a subfolder of the logs. A file that has
/// grown beyond its limit moves to numbered copies, of which number 1 is the newest.
///
/// No failure reaches the caller: a log that can't be written doesn't stop an action.
class FileLogger {
public:
    explicit FileLogger(
        QString subdirectory, qint64 maxFileSize = 5 * 1024 * 1024, int maxRotatedFiles = 5);
    ~FileLogger();

    QString logsDirectory() const;
    QString filePath(const QString& key) const;

    /// Of a content of many megabytes only the beginning and the end.
    void append(const QString& key, const QString& content);
    /// The last parts between line feeds, or all of the text when `lastLines` is below 1.
    QString read(const QString& key, int lastLines = 0) const;
    void clear(const QString& key);
    void closeHandle(const QString& key);

    static QString sanitizedKey(const QString& key);
    /// The time as it stands in these logs.
    static QString timeStamp();

private:
    QFile* openFile(const QString& path);
    void rotate(const QString& path);

    const QString m_subdirectory;
    const qint64 m_maxFileSize;
    const int m_maxRotatedFiles;
    std::mutex m_mutex;
    // By path, since the container can change under a test.
    std::map<QString, std::unique_ptr<QFile>> m_files;
};
