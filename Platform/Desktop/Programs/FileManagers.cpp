/*
 * Finds the desktop entry of the file manager in use, and tells which file managers load
 * libraries. Entries are first reduced to those that open folders without a terminal, then ranked
 * by Xfce's own setting, the default for folders and what runs on the session's bus. An entry is
 * matched with the table of hosts by the name of its executable, not by its id.
 */
#include "Platform/Desktop/Programs/FileManagers.h"

#include "Platform/Base/Session/CurrentDesktop.h"
#include "Platform/Base/Session/SessionService.h"
#include "Platform/Desktop/Programs/DefaultApplication.h"
#include "Platform/Desktop/Programs/ThunarLibrary.h"

#include <algorithm>
#include <QFileInfo>
#include <QSettings>
#include <QStandardPaths>

namespace {

const QString folderType = QStringLiteral("inode/directory");

// A command that begins with "/usr/bin/thunar" gives "thunar", and an empty one gives an empty
// name.
QString programOf(const DesktopEntry& entry)
{
    return QFileInfo(entry.command({}).value(0)).fileName();
}

/// The program in Xfce's own settings, which don't name desktop entries.
QString chosenInXfce()
{
    if (!currentDesktop().contains("XFCE"))
        return {};
    QString chosen;
    // The user's file may name only other programs.
    for (const auto& path :
        QStandardPaths::locateAll(QStandardPaths::GenericConfigLocation, "xfce4/helpers.rc")) {
        // The user's own file comes first in the list, so a later one only fills in what is still
        // missing.
        if (chosen.isEmpty())
            chosen = QSettings(path, QSettings::IniFormat).value("FileManager").toString();
    }
    if (chosen != "custom-FileManager")
        return chosen;
    const QSettings custom(QStandardPaths::locate(QStandardPaths::GenericDataLocation,
                               "xfce4/helpers/" + chosen + ".desktop"),
        QSettings::IniFormat);
    const auto command = custom.value("Desktop Entry/X-XFCE-Commands").toString();
    return QFileInfo(command.section(' ', 0, 0)).fileName();
}

// Their order is the order of preference, because the smallest one wins.
enum class Rank { ChosenInXfce, Default, Running, Other };

}

std::optional<FileManagers::Host> FileManagers::hostNamed(const QString& program)
{
    static const QList<Host> hosts {
        { "thunar", ThunarLibrary::service, "thunarx-3", "xfdesktop" },
        { "nautilus", "org.gnome.Nautilus", "nautilus/extensions-4" },
        { "nemo", "org.Nemo", "nemo/extensions-3.0", "nemo-desktop", false },
        { "caja", "org.mate.Caja", "caja/extensions-2.0", "caja", false },
    };
    // Only the name that is asked for is made lower case, so those in the table have to be so
    // already.
    const auto host = std::ranges::find(hosts, program.toLower(), &Host::program);
    return host == hosts.end() ? std::nullopt : std::optional(*host);
}

std::optional<FileManagers::Host> FileManagers::hostBehind(const std::optional<DesktopEntry>& entry)
{
    return entry ? hostNamed(programOf(*entry)) : std::nullopt;
}

std::optional<DesktopEntry> FileManagers::ofThisDesktop()
{
    auto entries = DesktopEntries::all();
    entries.removeIf([](const DesktopEntry& entry) {
        return !entry.mimeTypes.contains(folderType) || entry.needsTerminal
            || !(entry.categories.contains("FileManager") || hostBehind(entry));
    });
    // Both are captured here, so that they are looked up once and not again for each entry.
    const auto rank = [chosen = chosenInXfce(), standard = defaultApplicationId(folderType)](
                          const DesktopEntry& entry) {
        if (programOf(entry) == chosen)
            return Rank::ChosenInXfce;
        if (entry.id == standard)
            return Rank::Default;
        const auto host = hostBehind(entry);
        return host && SessionService::process(host->service) ? Rank::Running : Rank::Other;
    };
    // An entry that is the default (1) beats a host that is running (2). Among equals the first in
    // the list wins.
    const auto best = std::ranges::min_element(entries, {}, rank);
    return best == entries.end() ? std::nullopt : std::optional(*best);
}
