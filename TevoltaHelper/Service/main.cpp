#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Disposable.h"
#include "TevoltaHelper/Service/RootHelper.h"
#include "TevoltaHelper/Service/ServiceLog.h"

#include <clocale>
#include <sys/stat.h>
#include <syslog.h>

// The helper carries both property lists in its own file: its version and the description of its
// job. The sections have no flag "a": nothing refers to them, so the linker would drop them.
asm(".pushsection .info_plist,\"\",%progbits\n"
    ".incbin \"" INFO_PLIST "\"\n"
    ".popsection\n"
    ".pushsection .launchd_plist,\"\",%progbits\n"
    ".incbin \"" LAUNCHD_PLIST "\"\n"
    ".popsection\n");

namespace {

int helperMain()
{
    // Names in archives are only readable with a locale that knows more than ASCII.
    std::setlocale(LC_CTYPE, "C.UTF-8");
    ::umask(022);
    ::openlog("net.brenlow.Tevolta.pro.Helper", LOG_PID, LOG_DAEMON);
    Log::addSink(writeServiceLog);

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
