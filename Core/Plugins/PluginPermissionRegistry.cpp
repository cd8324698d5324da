/*
 * Keeps one fixed table of permissions and answers questions about it. A look-up compares exact
 * text from the top and takes the first match. A plugin's declared names first go through
 * `declared()`, which turns them into table entries; `restrictedModules()` and `highestLevel()`
 * build on what it returns, so a change to how names are read reaches both. Nothing here is
 * written to after the table is made, so no lock is needed.
 */
#include "Core/Plugins/PluginPermissionRegistry.h"

#include "Platform/Base/Localized.h"

#include <algorithm>

namespace {

// The key is its own fallback, so a permission without a translation shows up as text like
// "permission.name.log" rather than as nothing.
QString textOf(const QString& key) { return localized(key, Fallback { key }); }

// Answers with a copy, so a caller can change it without touching the table. Order counts where a
// value occurs twice: "notification" stands for `app.notification` (Safe) and further down for
// `app.notification.observe` (Standard), and a look-up by name finds the Safe one.
std::optional<PluginPermissionDef> first(auto fits)
{
    const auto& all = PluginPermissionRegistry::all();
    const auto found = std::ranges::find_if(all, fits);
    return found == all.end() ? std::nullopt : std::optional(*found);
}

}

QString PluginPermissionDef::localizedName() const { return textOf("permission.name." + name); }

QString PluginPermissionDef::localizedDescription() const
{
    return textOf("permission.desc." + name);
}

const QList<PluginPermissionDef>& PluginPermissionRegistry::all()
{
    using enum PluginPermissionLevel;
    // Made at the first call and never deleted, so references to the list stay good until the
    // process ends.
    static const auto* all = new QList<PluginPermissionDef> {
        { "log", Safe, "app.log" },
        { "context", Safe, "app.context" },
        { "dialog", Safe, "app.dialog" },
        { "progress", Safe, "app.progress" },
        { "path", Safe, "app.path" },
        { "i18n", Safe, "app.i18n" },
        { "json", Safe, "app.json" },
        { "string", Safe, "app.string" },
        { "date", Safe, "app.date" },
        { "regex", Safe, "app.regex" },
        { "notification", Safe, "app.notification" },
        { "settings", Safe, "app.settings" },
        { "thread", Safe, "app.thread" },
        { "uti", Safe, "app.uti" },
        { "url", Safe, "app.url" },
        { "csv", Safe, "app.csv" },
        { "xml", Safe, "app.xml" },
        { "color", Safe, "app.color" },
        { "file", Standard, "app.file" },
        { "http", Standard, "app.http" },
        { "archive", Standard, "app.archive" },
        { "plist", Standard, "app.plist" },
        { "defaults", Standard, "app.defaults" },
        { "image", Standard, "app.image" },
        { "crypto", Standard, "app.crypto" },
        { "clipboard", Standard, "app.clipboard" },
        { "finder", Standard, "app.finder" },
        { "system", Standard, "app.system" },
        { "keychain", Standard, "app.keychain" },
        { "xattr", Standard, "app.xattr" },
        { "trash", Standard, "app.trash" },
        { "metadata", Standard, "app.metadata" },
        { "pdf", Standard, "app.pdf" },
        { "network", Standard, "app.network" },
        { "power", Standard, "app.power" },
        { "screen", Standard, "app.screen" },
        { "audio", Standard, "app.audio" },
        { "ocr", Standard, "app.ocr" },
        { "qrcode", Standard, "app.qrcode" },
        { "wakelock", Standard, "app.wakelock" },
        { "watcher", Standard, "app.watcher" },
        { "share", Standard, "app.share" },
        { "shortcuts", Standard, "app.shortcuts" },
        { "timer", Standard, "app.timer" },
        { "notification", Standard, "app.notification.observe" },
        { "websocket", Standard, "app.websocket" },
        { "chooser", Standard, "app.chooser" },
        { "shell", Sensitive, "app.shell" },
        { "database", Sensitive, "app.database" },
        { "process", Sensitive, "app.process" },
        { "application", Sensitive, "app.application" },
        { "webview", Sensitive, "app.webview" },
        { "dock", Standard, "app.dock" },
        { "statusbar", Sensitive, "app.statusbar" },
        { "window", Sensitive, "app.window" },
        { "location", Sensitive, "app.location" },
        { "bluetooth", Sensitive, "app.bluetooth" },
        { "hardware_id", Sensitive, "" },
        { "login_item", Sensitive, "" },
        { "applescript", Dangerous, "app.applescript" },
        { "keyboard", Dangerous, "app.keyboard" },
        { "mouse", Dangerous, "app.mouse" },
        { "hotkey", Dangerous, "app.hotkey" },
    };
    return *all;
}

std::optional<PluginPermissionDef> PluginPermissionRegistry::permissionNamed(const QString& name)
{
    return first([&](const PluginPermissionDef& permission) { return permission.name == name; });
}

std::optional<PluginPermissionDef> PluginPermissionRegistry::permissionForModule(
    const QString& path)
{
    // The whole path has to match: "app.file" finds "file", but a longer path such as
    // "app.file.read" finds nothing.
    return first(
        [&](const PluginPermissionDef& permission) { return permission.modulePath == path; });
}

QList<PluginPermissionDef> PluginPermissionRegistry::declared(
    const std::optional<QStringList>& names)
{
    if (!names)
        return {};
    // One "*" is enough, wherever it stands: { "log", "*" } gives the whole table.
    if (names->contains("*"))
        return all();
    // Follows the order of the names, not that of the table. Unknown names are dropped silently,
    // and a name given twice gives its entry twice.
    QList<PluginPermissionDef> permissions;
    for (const auto& name : *names) {
        if (const auto permission = permissionNamed(name))
            permissions.append(*permission);
    }
    return permissions;
}

QSet<QString> PluginPermissionRegistry::restrictedModules(const std::optional<QStringList>& names)
{
    // Names are compared here rather than entries, so declaring "notification" opens both modules
    // of that name.
    QSet<QString> granted;
    for (const auto& permission : declared(names))
        granted.insert(permission.name);
    QSet<QString> closed;
    for (const auto& permission : all()) {
        // Safe modules are open even when nobody declares them. With { "file" }, `app.file` and
        // `app.log` stay open while `app.http` and `app.shell` are closed. Permissions without a
        // module, such as "hardware_id", add an empty string when they aren't declared.
        if (permission.level != PluginPermissionLevel::Safe && !granted.contains(permission.name))
            closed.insert(permission.modulePath);
    }
    return closed;
}

PluginPermissionLevel PluginPermissionRegistry::highestLevel(
    const std::optional<QStringList>& names)
{
    // The lowest level is the start, so a plugin that declares nothing, or only unknown names,
    // comes out as Safe. Levels compare by their numbers: "file" (10) with "shell" (20) gives
    // Sensitive.
    auto highest = PluginPermissionLevel::Safe;
    for (const auto& permission : declared(names))
        highest = std::max(highest, permission.level);
    return highest;
}
