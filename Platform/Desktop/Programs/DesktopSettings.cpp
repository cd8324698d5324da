#include "Platform/Desktop/Programs/DesktopSettings.h"

#include "Platform/Base/Processes/ChildProcess.h"

#include <QStandardPaths>

bool openDesktopSettings(const QString& page)
{
    struct Settings {
        const char* name;
        QStringList arguments;
    };
    const Settings known[] { { "gnome-control-center",
                                 page.isEmpty() ? QStringList() : QStringList(page) },
        { "systemsettings", {} }, { "xfce4-settings-manager", {} } };
    for (const auto& [name, arguments] : known) {
        const auto program = QStandardPaths::findExecutable(name);
        if (program.isEmpty())
            continue;
        ChildProcess::start({ .program = program,
                                .arguments = arguments,
                                .capturesOutput = false,
                                .leads = ChildProcess::Options::Leads::Session },
            {});
        return true;
    }
    return false;
}
