#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Disposable.h"
#include "TevoltaHelper/Protocol/HelperService.h"
#include "TevoltaHelper/Service/RootHelper.h"

#include <clocale>
#include <QDateTime>
#include <sys/stat.h>
#include <syslog.h>
#include <unistd.h>

// The helper carries both property lists in its own file: its version and the description of its
// job. The sections have no flag "a": nothing refers to them, so the linker would drop them.
asm(".pushsection .info_plist,\"\",%progbits\n"
    ".incbin \"" INFO_PLIST "\"\n"
    ".popsection\n"
    ".pushsection .launchd_plist,\"\",%progbits\n"
    ".incbin \"" LAUNCHD_PLIST "\"\n"
    ".popsection\n");

namespace {

/// To standard error, which the starter sends to the log file, and to the system's log.
void writeLogLine(const Log::Message& message)
{
    const auto line
        = QStringLiteral("%1 %2[%3] %4\n")
              .arg(message.time.toString("yyyy-MM-dd HH:mm:ss.zzz"), HelperService::name)
              .arg(getpid())
              .arg(message.text)
              .toUtf8();
    // One call for the whole line, so that lines of several threads don't mix.
    [[maybe_unused]] const auto written = ::write(STDERR_FILENO, line.constData(), line.size());
    ::syslog(
        message.level == Log::Error ? LOG_ERR : LOG_INFO, "%s", message.text.toUtf8().constData());
}

int helperMain()
{
    // Names in archives are only readable with a locale that knows more than ASCII.
    std::setlocale(LC_CTYPE, "C.UTF-8");
    ::umask(022);
    ::openlog("net.brenlow.Tevolta.pro.Helper", LOG_PID, LOG_DAEMON);
    Log::addSink(writeLogLine);

    static RootHelper helper;
    try {
        helper.run();
    } catch (const std::exception& error) {
        Log::error("[RootHelper] ", error);
    }
    return EXIT_FAILURE;
}

}

int main() { return helperMain(); }
