/*
 * Picks one installed terminal by rank. On Xfce the entry that starts the user's choice wins
 * outright if it is found. Otherwise the program named in the desktop's settings is looked up, and
 * the entries that count as terminals are ranked against it. The lowest rank wins; with no
 * terminal at all the result is empty.
 */
#include "Platform/Base/Session/DesktopTerminal.h"

#include "Platform/Base/Processes/ProcessRunner.h"
#include "Platform/Base/Session/CurrentDesktop.h"

#include <algorithm>
#include <QMap>

namespace {

/// Starts the one in Xfce's settings.
const QString terminalOfXfce = "xfce4-terminal-emulator";

/// The program in the settings of the desktop; empty when it has none.
QString chosenProgram()
{
    static const QMap<QString, QString> settings {
        { "GNOME", "org.gnome.desktop.default-applications.terminal" },
        { "X-Cinnamon", "org.cinnamon.desktop.default-applications.terminal" },
        { "MATE", "org.mate.applications-terminal" },
    };
    // The first desktop with a known setting decides, even when its answer is empty; later ones
    // aren't asked.
    for (const auto& desktop : currentDesktop()) {
        if (!settings.contains(desktop))
            continue;
        constexpr auto limit = 2.0;
        const auto answer = runProcessSync(
            "/usr/bin/gsettings", { "get", settings[desktop], "exec" }, {}, {}, limit);
        // gsettings prints a text in quotes and with a line end: 'kgx' becomes kgx.
        return answer.stdout.value_or(QString()).trimmed().remove('\'');
    }
    return {};
}

// The order is the preference, as the smallest value wins.
enum class Rank { Chosen, OfThisDesktop, Other, Plain };

Rank rankOf(const DesktopEntry& terminal, const QString& chosen)
{
    // With arguments it would only show its settings.
    if (terminal.command({}) == QStringList { chosen })
        return Rank::Chosen;
    for (const auto& desktop : currentDesktop()) {
        if (terminal.categories.contains(desktop))
            return Rank::OfThisDesktop;
    }
    return terminal.id.contains("xterm") ? Rank::Plain : Rank::Other;
}

}

std::optional<DesktopEntry> desktopTerminal()
{
    if (currentDesktop().contains("XFCE")) {
        if (const auto entry = DesktopEntries::withId(terminalOfXfce))
            return entry;
    }
    // Asked once, because ranking may run repeatedly for an entry and each question starts a
    // process.
    const auto chosen = chosenProgram();
    const auto rank = [&](const DesktopEntry& entry) { return rankOf(entry, chosen); };
    auto terminals = DesktopEntries::all();
    // Cinnamon uses the terminal of GNOME, which hides itself there.
    terminals.removeIf([&](const DesktopEntry& entry) {
        return !isTerminal(entry) || (entry.isHiddenInMenus && rank(entry) != Rank::Chosen);
    });
    // Among equal ranks the first in the list wins.
    const auto best = std::ranges::min_element(terminals, {}, rank);
    return best == terminals.end() ? std::nullopt : std::optional(*best);
}

bool isTerminal(const DesktopEntry& application)
{
    return application.categories.contains("TerminalEmulator")
        || application.shortId() == terminalOfXfce;
}
