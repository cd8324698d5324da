#include "Platform/Base/AppError.h"
#include "TevoltaHelper/Installer/HelperInstallation.h"

#include <cstdio>
#include <QFileInfo>
#include <sys/stat.h>

/// Runs as root on the administrator's word, so it takes nothing from its caller but the user's
/// number. All it works on lies in its own folder.
int main()
{
    ::umask(022);
    try {
        HelperInstallation(QFileInfo(QFileInfo("/proc/self/exe").symLinkTarget()).path()).run();
        return EXIT_SUCCESS;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", errorText(error).toUtf8().constData());
        return EXIT_FAILURE;
    }
}
