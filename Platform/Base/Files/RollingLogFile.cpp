#include "Platform/Base/Files/RollingLogFile.h"

#include <QDir>

namespace {

constexpr int filesKept = 3;
constexpr qint64 lifetimeInSeconds = 86400;
const QString timeFormat = QStringLiteral("yyyy-MM-dd HH-mm-ss");

}

RollingLogFile::RollingLogFile(QString folder, QString program)
    : m_folder(std::move(folder))
    , m_program(std::move(program))
{
}

void RollingLogFile::write(const QString& line, const QDateTime& time)
{
    // The user may have deleted the file, or the whole folder.
    if (!m_file.isOpen() || isDue(time) || !QFile::exists(m_file.fileName()))
        open(time);
    m_file.write((line + '\n').toUtf8());
}

void RollingLogFile::open(const QDateTime& time)
{
    m_file.close();
    QDir().mkpath(m_folder);

    auto files = ownFiles();
    m_beginning = files.isEmpty() ? QDateTime() : beginning(files.last());
    if (!m_beginning.isValid() || isDue(time)) {
        m_beginning = time;
        files.append(m_program + ' ' + time.toString(timeFormat) + ".log");
    }
    m_file.setFileName(m_folder + '/' + files.last());
    m_file.open(QIODevice::Append | QIODevice::Unbuffered);

    while (files.size() > filesKept)
        QFile::remove(m_folder + '/' + files.takeFirst());
}

bool RollingLogFile::isDue(const QDateTime& time) const
{
    return m_beginning.secsTo(time) >= lifetimeInSeconds;
}

/// From the oldest to the newest.
QStringList RollingLogFile::ownFiles() const
{
    auto files = QDir(m_folder).entryList({ "*.log" }, QDir::Files, QDir::Name);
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
