/*
 * Each message goes to standard error behind its time, a name and the process number, and as bare
 * text to syslog. A log file that has grown too long is cut down first, under the same lock, so
 * that no other thread's line falls between the cut and the rewriting.
 */
#include "TevoltaHelper/Service/ServiceLog.h"

#include "Platform/Base/Files/Files.h"
#include "TevoltaHelper/Protocol/HelperService.h"

#include <mutex>
#include <sys/stat.h>
#include <syslog.h>
#include <unistd.h>

namespace {

constexpr qint64 greatestSize = 10'000'000;

void write(const QByteArray& text)
{
    [[maybe_unused]] const auto written = ::write(STDERR_FILENO, text.constData(), text.size());
}

void dropOldLines()
{
    struct stat file;
    if (::fstat(STDERR_FILENO, &file) != 0 || !S_ISREG(file.st_mode) || file.st_size < greatestSize)
        return;
    // At 10,000,000 bytes the last 5,000,000 are kept, less the partial line at their start.
    // Without a newline indexOf gives -1, and mid(0) keeps them whole.
    const auto newest = Files::contents("/proc/self/fd/2").right(greatestSize / 2);
    if (::ftruncate(STDERR_FILENO, 0) == 0)
        write(newest.mid(newest.indexOf('\n') + 1));
}

}

void writeServiceLog(const Log::Message& message)
{
    // The text goes in last, so that a "%1" in it isn't taken for a place to fill.
    const auto line
        = QStringLiteral("%1 %2[%3] %4\n")
              .arg(message.time.toString("yyyy-MM-dd HH:mm:ss.zzz"), HelperService::name)
              .arg(getpid())
              .arg(message.text)
              .toUtf8();
    // Never deleted, so it can still be locked while static objects are being destroyed.
    static auto* const mutex = new std::mutex;
    {
        std::scoped_lock lock(*mutex);
        try {
            dropOldLines();
        } catch (const std::exception&) {
            // It stays too long until the next line.
        }
        write(line);
    }
    ::syslog(
        message.level == Log::Error ? LOG_ERR : LOG_INFO, "%s", message.text.toUtf8().constData());
}
