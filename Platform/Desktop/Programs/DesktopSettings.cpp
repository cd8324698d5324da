#include "Platform/Desktop/Programs/DesktopSettings.h"

#include "Platform/Base/Processes/ChildProcess.h"

#include <QStandardPaths>

bool openDesktopSettings()
{
    for (const auto* name :
        { "gnome-control-center", "systemsettings", "xfce4-settings-manager" }) {
        const auto program = QStandardPaths::findExecutable(name);
        if (program.isEmpty())
            continue;
        ChildProcess::start({ .program = program,
                                .capturesOutput = false,
                                .leads = ChildProcess::Options::Leads::Session },
            {});
        return true;
    }
    return false;
}
