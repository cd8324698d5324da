/*
 * Works out which symbol names the running system can draw. The bundled JSON file is decoded into
 * a catalog of names by system version; when it is missing, unreadable or empty, a built-in list
 * takes its place. From either catalog, the names whose version isn't newer than the system's are
 * gathered and sorted. The result is computed at the first call and kept for the life of the
 * process.
 */
#include "Core/Data/SFSymbolCatalog.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/Json.h"

namespace SFSymbolCatalog {

namespace {

// The common names pass through the same version filter as the file's, so they need a version:
// below 10.15 none of them would be offered.
Catalog fallbackCatalog() { return { { QStringLiteral("10.15"), commonSymbols() } }; }

/// "13" is 13.0.0, and so is "13.x".
SystemVersion parseVersion(const QString& text)
{
    auto parts = text.split(u'.', Qt::SkipEmptyParts);
    // Fills up with empty parts, which toInt reads as 0, and cuts off a fourth part. "10.15"
    // becomes 10, 15, 0, and an empty text 0.0.0, which is no later than any system.
    parts.resize(3);
    return { parts[0].toInt(), parts[1].toInt(), parts[2].toInt() };
}

AppError unexpected(const QString& text)
{
    return AppError(QStringLiteral("SFSymbolCatalog"), 1, text);
}

// One entry that isn't a list of names rejects the whole file, not just that entry; bundledCatalog
// then answers the common names.
Catalog decode(const Value& value)
{
    const auto entries = value.dictionary();
    if (!entries)
        throw unexpected(QStringLiteral("The top level is not an object"));

    Catalog catalog;
    // In the loop, `value` is the entry's list and hides the parameter. A key that isn't text
    // counts as an empty version.
    for (const auto& [key, value] : entries->asKeyValueRange()) {
        const auto version = key.text().value_or(QString());
        const auto names = value.textList();
        if (!names)
            throw unexpected(QStringLiteral("\"%1\" is not a list of names").arg(version));
        catalog.insert(version, *names);
    }
    return catalog;
}

}

const QStringList& availableSymbols()
{
    // The first call reads the file, and calls from other threads wait until it is done. The
    // catalog is freed afterwards; only the names for this system stay.
    static const auto names = [] {
        const auto catalog = bundledCatalog();
        const auto version = SystemVersion::running();
        const auto available = symbols(catalog, version);

        qsizetype total = 0;
        for (const auto& names : catalog)
            total += names.size();
        Log::info("[SFSymbolCatalog] ", available.size(), "/", total,
            " symbols available on macOS ", version.text());
        return available;
    }();
    return names;
}

Catalog bundledCatalog(const Bundle& bundle)
{
    const auto path = bundle.resource(QStringLiteral("SFSymbolNames.json"));
    if (!path) {
        Log::error("[SFSymbolCatalog] SFSymbolNames.json missing from bundle, "
                   "falling back to common set");
        return fallbackCatalog();
    }
    try {
        const auto catalog = decode(Json::parse(Files::contents(*path)));
        // An empty object decodes without an error but would leave the picker with nothing to
        // offer, so it counts as a failure, too.
        if (!catalog.isEmpty())
            return catalog;
        Log::error("[SFSymbolCatalog] SFSymbolNames.json is empty, falling back to common set");
    } catch (const std::exception& error) {
        Log::error("[SFSymbolCatalog] Failed to read SFSymbolNames.json: ", error);
    }
    return fallbackCatalog();
}

QStringList symbols(const Catalog& catalog, const SystemVersion& version)
{
    QStringList available;
    for (const auto& [since, names] : catalog.asKeyValueRange()) {
        // Compared as numbers, since as text "9.0" would come after "10.15". With entries for
        // "10.15", "11.0" and "13", a system 12.6 gets the names of the first two.
        if (parseVersion(since) <= version)
            available += names;
    }
    // The map goes through versions in the order of their texts, and each brings its own run of
    // names; sorting makes one list of them. The order of commonSymbols gets lost here as well:
    // "archivebox" then stands before "doc".
    available.sort();
    return available;
}

const QStringList& commonSymbols()
{
    static const QStringList names { "doc", "doc.text", "doc.fill", "doc.plaintext", "doc.richtext",
        "folder", "folder.fill", "folder.badge.plus", "folder.badge.minus", "archivebox",
        "archivebox.fill", "tray", "tray.fill", "externaldrive", "externaldrive.fill", "pencil",
        "pencil.circle", "pencil.circle.fill", "square.and.pencil", "trash", "trash.fill",
        "scissors", "doc.on.clipboard", "doc.on.clipboard.fill", "arrow.right", "arrow.left",
        "arrow.up", "arrow.down", "arrow.up.right", "arrow.clockwise", "arrow.counterclockwise",
        "arrow.triangle.2.circlepath", "arrow.down.circle", "arrow.up.circle", "chevron.right",
        "chevron.left", "chevron.up", "chevron.down", "star", "star.fill", "heart", "heart.fill",
        "bookmark", "bookmark.fill", "tag", "tag.fill", "flag", "flag.fill", "bell", "bell.fill",
        "checkmark", "checkmark.circle", "checkmark.circle.fill", "xmark", "xmark.circle",
        "xmark.circle.fill", "plus", "plus.circle", "minus", "minus.circle", "play", "play.fill",
        "pause", "pause.fill", "stop", "stop.fill", "photo", "photo.fill", "camera", "camera.fill",
        "music.note", "film", "video", "video.fill", "square.and.arrow.up", "square.and.arrow.down",
        "link", "paperplane", "paperplane.fill", "envelope", "envelope.fill", "message",
        "message.fill", "gear", "gearshape", "gearshape.fill", "wrench", "hammer",
        "slider.horizontal.3", "magnifyingglass", "lock", "lock.fill", "lock.open", "key", "eye",
        "eye.fill", "eye.slash", "terminal", "terminal.fill",
        "chevron.left.forwardslash.chevron.right", "curlybraces", "doc.text.magnifyingglass",
        "list.bullet", "list.number" };
    return names;
}

}
