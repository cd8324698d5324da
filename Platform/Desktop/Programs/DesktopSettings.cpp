/*
 * Starts the first installed settings program from a fixed list, after moving those of the running
 * desktop to its front.
 */
#include "Platform/Desktop/Programs/DesktopSettings.h"

#include "Platform/Base/Processes/ChildProcess.h"
#include "Platform/Base/Session/CurrentDesktop.h"

#include <algorithm>
#include <QStandardPaths>

bool openDesktopSettings(const QString& page)
{
    struct Settings {
        QString desktop;
        QString program;
        QStringList arguments = {};
    };
    QList<Settings> known {
        { "GNOME", "gnome-control-center", page.isEmpty() ? QStringList() : QStringList(page) },
        { "KDE", "systemsettings" },
        { "XFCE", "xfce4-settings-manager" },
        { "X-Cinnamon", "cinnamon-settings" },
        { "MATE", "mate-control-center" },
    };
    // Several desktops may be installed, and those of another one change nothing here.
    const auto desktops = currentDesktop();
    // Stable, so that the others keep their order as a fallback: under XFCE the list becomes XFCE,
    // GNOME, KDE, X-Cinnamon, MATE.
    std::ranges::stable_partition(
        known, [&](const Settings& settings) { return desktops.contains(settings.desktop); });
    for (const auto& settings : known) {
        const auto program = QStandardPaths::findExecutable(settings.program);
        if (program.isEmpty())
            continue;
        ChildProcess::start({ .program = program,
                                .arguments = settings.arguments,
                                .capturesOutput = false,
                                .leads = ChildProcess::Options::Leads::Session },
            {});
        // The first hit ends the search, so one program starts at most. True doesn't tell whether
        // it has shown the page.
        return true;
    }
    return false;
}
