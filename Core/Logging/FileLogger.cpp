#include "Core/Logging/FileLogger.h"

#include "Core/Data/AppPaths.h"
#include "Platform/Base/Files/OpenFilePlace.h"

#include <climits>
#include <QDateTime>
#include <QDir>
#include <QFile>

namespace {

QString copyPath(const QString& path, int number) { return path + '.' + QString::number(number); }

/// Scripts may print whole files. The log would fill the disk, and no editor could open it.
QString withoutMiddle(const QString& content)
{
    constexpr qsizetype longestPart = 5'000'000;
    return content.size() <= 2 * longestPart
        ? content
        : content.first(longestPart) + "\n[…]\n" + content.last(longestPart);
}

}

FileLogger::FileLogger(QString subdirectory, qint64 maxFileSize, int maxRotatedFiles)
    : m_subdirectory(std::move(subdirectory))
    , m_maxFileSize(maxFileSize)
    , m_maxRotatedFiles(maxRotatedFiles)
{
}

FileLogger::~FileLogger() = default;

QString FileLogger::logsDirectory() const
{
    const auto path = AppPaths::logsDirectory() + '/' + m_subdirectory;
    QDir().mkpath(path);
    return path;
}

QString FileLogger::filePath(const QString& key) const
{
    return logsDirectory() + '/' + sanitizedKey(key) + ".log";
}

void FileLogger::append(const QString& key, const QString& content)
{
    const auto bytes = withoutMiddle(content).toUtf8();
    const auto path = filePath(key);
    std::scoped_lock lock(m_mutex);
    auto* file = openFile(path);
    // The size counts before the write: an entry is never split.
    if (file && file->size() > m_maxFileSize) {
        rotate(path);
        file = openFile(path);
    }
    if (!file || file->write(bytes) >= 0)
        return;
    // A share that was away doesn't know the open file any more.
    m_files.erase(path);
    if (auto* reopened = openFile(path))
        reopened->write(bytes);
}

QString FileLogger::read(const QString& key, int lastLines) const
{
    QFile file(filePath(key));
    if (!file.open(QIODevice::ReadOnly))
        return {};
    const auto text = QString::fromUtf8(file.readAll());
    return lastLines < 1 ? text : text.section('\n', -lastLines);
}

void FileLogger::clear(const QString& key)
{
    const auto path = filePath(key);
    // All of it under the lock: nothing may be written to a file that is about to go.
    std::scoped_lock lock(m_mutex);
    m_files.erase(path);
    QFile::remove(path);
    for (int number = 1; number <= m_maxRotatedFiles; ++number)
        QFile::remove(copyPath(path, number));
}

void FileLogger::closeHandle(const QString& key)
{
    const auto path = filePath(key);
    std::scoped_lock lock(m_mutex);
    m_files.erase(path);
}

QString FileLogger::sanitizedKey(const QString& key)
{
    QString name;
    // ".log.5" still has to fit behind it.
    qsizetype room = NAME_MAX - 10;
    for (const char32_t character : key.toStdU32String()) {
        const bool isKept = QChar::isLetterOrNumber(character) || QChar::isMark(character)
            || character == '.' || character == '-' || character == '_';
        const auto piece = isKept ? QString::fromUcs4(&character, 1) : QStringLiteral("_");
        room -= piece.toUtf8().size();
        if (room < 0)
            break;
        name += piece;
    }
    return name.isEmpty() ? "unknown" : name;
}

QString FileLogger::timeStamp()
{
    return QDateTime::currentDateTime().toString("yyyy/MM/dd HH:mm:ss.zzz");
}

/// Stays open for the next entry, unless somebody has deleted or replaced it meanwhile.
QFile* FileLogger::openFile(const QString& path)
{
    auto& file = m_files[path];
    if (file && isStillAtItsPath(*file))
        return file.get();
    file = std::make_unique<QFile>(path);
    if (file->open(QIODevice::Append | QIODevice::Unbuffered))
        return file.get();
    m_files.erase(path);
    return nullptr;
}

/// A file that can't be moved stays and grows on.
void FileLogger::rotate(const QString& path)
{
    m_files.erase(path);
    QFile::remove(copyPath(path, m_maxRotatedFiles));
    for (int number = m_maxRotatedFiles - 1; number >= 1; --number)
        QFile::rename(copyPath(path, number), copyPath(path, number + 1));
    QFile::rename(path, copyPath(path, 1));
}
