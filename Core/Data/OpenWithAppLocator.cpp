/*
 * Finds the application that a menu item opens things with, from the kind of its target and the
 * text stored for it. applicationURL trims the text, lets candidate choose the way to search, and
 * accepts the result only if it exists and doesn't lie in the trash. Ids and names are looked up
 * among the desktop entries, while a path is taken directly. The remaining functions tell how an
 * application is started, whether it is a terminal and what to call it.
 */
#include "Core/Data/OpenWithAppLocator.h"

#include "Core/Data/StoredTexts.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Files/TypedPath.h"
#include "Platform/Base/Session/DesktopEntries.h"
#include "Platform/Base/Session/DesktopTerminal.h"

#include <algorithm>
#include <QFileInfo>
#include <QRegularExpression>

namespace {

/// The services that open a terminal at a folder, with the application behind each.
struct TerminalService {
    // The text that an item of the type `service` has as its target.
    QString name;
    QString applicationName;
    QString bundleId;
};
const TerminalService* terminalService(const QString& name)
{
    // Static, so the returned pointer stays valid after the call.
    static const QList<TerminalService> services {
        { "New Terminal at Folder", "Terminal", "com.apple.Terminal" },
        { "New Terminal Tab at Folder", "Terminal", "com.apple.Terminal" },
        { "New iTerm2 Window Here", "iTerm2", "com.googlecode.iterm2" },
    };
    for (const auto& service : services) {
        if (service.name == name)
            return &service;
    }
    return nullptr;
}

std::optional<QString> pathOf(const std::optional<DesktopEntry>& entry)
{
    return entry ? std::optional(entry->path) : std::nullopt;
}

std::optional<QString> applicationWithId(const QString& id)
{
    // This id stands for the terminal of the desktop, whichever that is; other ids are looked up
    // as they are.
    return pathOf(id == "com.apple.Terminal" ? desktopTerminal() : DesktopEntries::withId(id));
}

std::optional<QString> applicationAt(const QString& path)
{
    if (path.endsWith(".desktop"))
        return pathOf(DesktopEntries::read(path));
    // AppImages and the like have no desktop file.
    const QFileInfo program(path);
    // A relative path would depend on the working folder, and folders can have the executable bit
    // too, so both are ruled out.
    const bool canRun = program.isAbsolute() && program.isFile() && program.isExecutable();
    return canRun ? std::optional(path) : std::nullopt;
}

/// "PyCharm" is installed as "PyCharm Community Edition".
bool isEditionOf(const QString& name, const DesktopEntry& entry)
{
    // The leading space and the word boundary want a whole word right behind the name: " Community
    // Edition" fits, " Communityware" doesn't.
    static const QRegularExpression edition("^ (Community|Professional|Ultimate)\\b");
    // Has to be checked first, because sliced may not start beyond the end of the entry's name.
    return entry.name.startsWith(name, Qt::CaseInsensitive)
        && edition.match(entry.name.sliced(name.size())).hasMatch();
}

// Goes from the strictest comparison to the loosest. A looser one counts only when no entry at all
// has passed those before it.
std::optional<QString> applicationNamed(const QString& name, OpenWithAppLocator::Names names)
{
    const auto entries = DesktopEntries::all();
    // std::invoke lets `property` be a field, a method or a lambda. Among several matches the
    // first in the list wins.
    const auto firstWith = [&](auto property, Qt::CaseSensitivity caseSensitivity) {
        const auto entry = std::ranges::find_if(entries, [&](const DesktopEntry& entry) {
            return std::invoke(property, entry).compare(name, caseSensitivity) == 0;
        });
        return entry == entries.end() ? std::nullopt : std::optional(entry->path);
    };
    // All three properties are compared exactly before case is ignored. For "Code", an entry of
    // that name wins over an earlier "code", and even an exact shortId wins over a name that
    // differs in case.
    for (const auto caseSensitivity : { Qt::CaseSensitive, Qt::CaseInsensitive }) {
        if (const auto path = firstWith(&DesktopEntry::name, caseSensitivity))
            return path;
        if (const auto path = firstWith(&DesktopEntry::localizedName, caseSensitivity))
            return path;
        if (const auto path = firstWith(&DesktopEntry::shortId, caseSensitivity))
            return path;
    }
    // Many know "org.gnome.Evince", whose name is "Document Viewer", by its command.
    const auto endOfId = [](const DesktopEntry& entry) { return entry.shortId().section('.', -1); };
    // The part behind the last dot is compared, so "evince" finds "org.gnome.Evince".
    if (const auto path = firstWith(endOfId, Qt::CaseInsensitive))
        return path;
    const auto edition = std::ranges::find_if(
        entries, [&](const DesktopEntry& entry) { return isEditionOf(name, entry); });
    if (edition != entries.end())
        return edition->path;
    // Translated names come last, so they never displace a match from above, and are skipped for
    // callers who don't want them.
    if (names == OpenWithAppLocator::Names::HereAndInEnglish)
        return std::nullopt;
    // The item may come from a computer with another language.
    const auto entry = std::ranges::find_if(entries, [&](const DesktopEntry& entry) {
        return DesktopEntries::translatedNames(entry).contains(name, Qt::CaseInsensitive);
    });
    return entry == entries.end() ? std::nullopt : std::optional(entry->path);
}

std::optional<QString> candidate(
    const std::optional<QString>& openType, const QString& target, OpenWithAppLocator::Names names)
{
    // An unknown service gives nothing; its text isn't tried as a name.
    if (openType == OpenType::service) {
        const auto* service = terminalService(target);
        return service ? applicationWithId(service->bundleId) : std::nullopt;
    }
    if (openType == OpenType::bundleId)
        return applicationWithId(target);
    if (openType == OpenType::appPath)
        return applicationAt(typedPath(target));
    // People also write a path where names are expected.
    const auto path = typedPath(target);
    // Every other type ends up here, also none at all. A name is looked up as it was given, not as
    // typedPath returned it.
    return QFileInfo(path).isAbsolute() ? applicationAt(path) : applicationNamed(target, names);
}

// None for a program without a desktop file, so both questions below are answered with no.
std::optional<DesktopEntry> entryOf(const QString& application)
{
    return application.endsWith(".desktop") ? DesktopEntries::read(application) : std::nullopt;
}

bool isInTrash(const QString& path)
{
    // Finds trash folders on other drives too, such as "/media/disk/.Trash-1000/files/x". The
    // slashes on both sides keep out a folder like ".Trash-old".
    static const QRegularExpression trashFolder("/\\.(Trash|Trashes|Trash-\\d+)/");
    // The user's own trash folder may have a name without a dot, which the pattern misses. The
    // added slash keeps out a neighbour such as "Trash2".
    return path.contains(trashFolder)
        || path.startsWith(standardFolder(StandardFolder::Trash) + '/');
}

}

std::optional<QString> OpenWithAppLocator::applicationURL(
    const std::optional<QString>& openType, const QString& target, Names names)
{
    // What was copied from elsewhere often has a space behind it.
    const auto path = candidate(openType, target.trimmed(), names);
    // The path may come from an item whose application has since gone, and one in the trash counts
    // as gone too.
    return path && Files::exists(*path) && !isInTrash(*path) ? path : std::nullopt;
}

bool OpenWithAppLocator::startsForEachFile(const QString& application)
{
    // Programs without a desktop file get all of them.
    const auto entry = entryOf(application);
    // Without the leading colons the name would mean the member function, which takes a path and
    // not an entry.
    return entry && entry->startsForEachFile && !::isTerminal(*entry);
}

bool OpenWithAppLocator::isTerminal(const QString& application)
{
    const auto entry = entryOf(application);
    return entry && ::isTerminal(*entry);
}

QString OpenWithAppLocator::displayName(
    const std::optional<QString>& openType, const QString& target)
{
    // Only the last extension is dropped: "org.gnome.Evince.desktop" gives "org.gnome.Evince".
    // Nothing is looked up, so this also works for an application that isn't installed.
    if (openType == OpenType::appPath)
        return QFileInfo(target).completeBaseName();
    const auto* service = openType == OpenType::service ? terminalService(target) : nullptr;
    // Ids, names and unknown services are shown just as they are stored.
    return service ? service->applicationName : target;
}

bool OpenWithAppLocator::isTerminalService(const QString& target)
{
    return terminalService(target);
}
