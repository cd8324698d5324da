/*
 * Appends lines to a file whose name tells when it was begun, and checks before each line whether
 * that file still serves. If not, open() goes on with the program's newest file, or begins another
 * when that is too old, and removes the oldest ones. As the age comes from the name, a restarted
 * program continues its last file.
 */
#include "Platform/Base/Files/RollingLogFile.h"

#include "Platform/Base/Files/OpenFilePlace.h"

#include <QDir>

namespace {

constexpr int filesKept = 3;
constexpr qint64 lifetimeInSeconds = 86400;
// From the largest unit to the smallest, so that sorting by name also sorts by time.
const QString timeFormat = QStringLiteral("yyyy-MM-dd HH-mm-ss");

}

RollingLogFile::RollingLogFile(QString folder, QString program, qint64 largestSize)
    : m_folder(std::move(folder))
    , m_program(std::move(program))
    , m_largestSize(largestSize)
{
}

void RollingLogFile::write(const QString& line, const QDateTime& time)
{
    // The user may have deleted the file, or the whole folder.
    if (!m_file.isOpen() || isDue(time) || !isStillAtItsPath(m_file))
        open(time);
    // Looks at the size before the line is added, so the file may exceed the limit until the next
    // call.
    if (m_file.size() > m_largestSize)
        dropOldLines();
    const auto bytes = (line + '\n').toUtf8();
    if (m_file.write(bytes) >= 0)
        return;
    // A share that was away doesn't know the open file any more.
    open(time);
    m_file.write(bytes);
}

void RollingLogFile::open(const QDateTime& time)
{
    m_file.close();
    QDir().mkpath(m_folder);

    auto files = ownFiles();
    m_beginning = files.isEmpty() ? QDateTime() : beginning(files.last());
    // The first check is needed: secsTo() gives 0 for an invalid time, which would never be due.
    if (!m_beginning.isValid() || isDue(time)) {
        m_beginning = time;
        files.append(m_program + ' ' + time.toString(timeFormat) + ".log");
    }
    m_file.setFileName(m_folder + '/' + files.last());
    // Unbuffered, so that write() learns of a failure at once and can try again.
    m_file.open(QIODevice::Append | QIODevice::Unbuffered);

    while (files.size() > filesKept)
        QFile::remove(m_folder + '/' + files.takeFirst());
}

void RollingLogFile::dropOldLines()
{
    QFile file(m_file.fileName());
    if (!file.open(QIODevice::ReadOnly) || !file.seek(file.size() - m_largestSize / 2))
        return;
    // The first of them is hardly whole.
    file.readLine();
    // Has to be in memory before the file is emptied. With a limit of 1000 bytes, at most the last
    // 500 remain.
    const auto newest = file.readAll();
    m_file.resize(0);
    m_file.write(newest);
}

bool RollingLogFile::isDue(const QDateTime& time) const
{
    return m_beginning.secsTo(time) >= lifetimeInSeconds;
}

/// From the oldest to the newest.
QStringList RollingLogFile::ownFiles() const
{
    auto files = QDir(m_folder).entryList({ "*.log" }, QDir::Files, QDir::Name);
    // Keeps the logs of other programs in this folder from being continued or removed.
    files.removeIf([this](const QString& name) { return !beginning(name).isValid(); });
    return files;
}

/// Invalid for a file that isn't this program's.
QDateTime RollingLogFile::beginning(const QString& fileName) const
{
    const auto prefix = m_program + ' ';
    if (!fileName.startsWith(prefix) || !fileName.endsWith(".log"))
        return {};
    return QDateTime::fromString(fileName.mid(prefix.size()).chopped(4), timeFormat);
}
