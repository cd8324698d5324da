/*
 * Reads a plugin's folder and writes to stderr what looks wrong in it, without a result that would
 * tell the caller whether anything was found. The manifest is parsed once and walked from its
 * top-level keys down to menu entries, settings and permissions. Tables of known keys, a
 * description of each setting and the registry of permissions decide what fits. Ids and keys met
 * on the way are kept in lists, so that a second use is noticed. After that the Lua files are
 * searched as text, by patterns made from the permissions and the registry of Lua functions.
 */
#include "Tests/Trial/ManifestHints.h"

#include "Core/Data/IconLoader.h"
#include "Core/Data/MenuItem.h"
#include "Core/Data/StoredTexts.h"
#include "Core/LuaAPI/LuaAPIRegistry.h"
#include "Core/Plugins/PluginMetadata.h"
#include "Core/Plugins/PluginPermissionRegistry.h"
#include "Core/UI/FormField.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/Json.h"
#include "Platform/Base/Values/RegularExpression.h"
#include "Platform/Base/Values/WrittenText.h"
#include "Platform/Images/Symbols.h"

#include <cstdio>
#include <QDirIterator>
#include <QRegularExpression>

namespace {

// Any is for keys that are known but whose value isn't looked at, such as “manifestVersion”.
enum class Kind { Text, Flag, Count, List, Table, Any };

using Keys = QMap<QString, Kind>;

void print(const QString& hint, const QString& file = "plugin.json")
{
    fprintf(stderr, "%s: %s\n", qUtf8Printable(file), qUtf8Printable(hint));
}

void printUnknown(const QString& what, const QString& word)
{
    print("unknown " + what + " “" + word + "”");
}

/// What the value should be; nothing when it is that.
QString expected(Kind kind, const Value& value)
{
    switch (kind) {
    case Kind::Text: return value.text() ? "" : "a text";
    case Kind::Flag: return value.boolean() ? "" : "true or false";
    case Kind::Count: return value.wholeNumber() ? "" : "a whole number";
    case Kind::List: return value.list() ? "" : "a list";
    case Kind::Table: return value.dictionary() ? "" : "an object";
    // Leaves the switch for the empty text at the end, which the caller takes as “it fits”.
    case Kind::Any: break;
    }
    return {};
}

// Gives at most one hint for an entry: unknown key, else wrong kind, else unknown word. Settings
// don't come through here, as their “type”, such as “select”, is none of the choices below.
void check(const Value& table, const Keys& known)
{
    static const QMap<QString, QStringList> choices { { "type", { "context", "resident" } },
        { "category", { "image", "development", "system", "file", "other" } },
        { "fileMatchType", { "none", "extension", "regex" } },
        { "folderMatchType", { "none", "extension", "regex" } },
        { "notifyType", { "none", "notification" } } };
    // What is no object counts as an empty one and gives no hint here.
    const auto entries = table.dictionary().value_or(Value::Dictionary());
    for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
        const auto key = entry.key().text().value_or(QString());
        const auto word = entry.value().text();
        // Has to be asked first: for a missing key, known[key] would give the default Kind, which
        // is Text, and the hint would be about the wrong thing.
        if (!known.contains(key))
            printUnknown("key", key);
        else if (const auto right = expected(known[key], *entry); !right.isEmpty())
            print("“" + key + "” has to be " + right);
        else if (word && choices.contains(key) && !choices[key].contains(*word))
            printUnknown(key, *word);
    }
}

// A path for which fileInside gives nothing gets the same hint as a file that doesn't exist.
void checkPicture(const QString& icon, const QString& folder)
{
    const auto file = IconLoader::fileInside(folder, icon);
    if (!file || !Files::exists(*file))
        print("the plugin's folder has no picture “" + icon + "”");
}

// “type” and “patterns” are the names of two keys, so that files and folders share this check.
void checkPatterns(const Value& entry, const QString& type, const QString& patterns)
{
    // A missing type counts as “none”, so patterns alone are enough for the hint.
    if (entry.find(patterns) && entry[type].text().value_or(MatchType::none) == MatchType::none)
        print("“" + patterns + "” does nothing without a “" + type + "”");
    if (entry[type].text() != MatchType::regex)
        return;
    for (const auto& pattern : entry[patterns].textList().value_or(QStringList())) {
        if (!RegularExpression::compile(pattern))
            print("“" + pattern + "” is no regular expression");
    }
}

// A limit of 0, or none at all, counts as no limit: a least of 3 with a most of 0 is fine, with a
// most of 2 it gives the hint.
void checkNumbers(const Value& entry, const QString& least, const QString& most)
{
    const auto limit = entry[most].wholeNumber().value_or(0);
    if (limit > 0 && entry[least].wholeNumber().value_or(0) > limit)
        print("“" + least + "” is more than “" + most + "”");
}

void checkEntry(const Value& entry, const QString& folder)
{
    static const Keys keys { { "id", Kind::Text }, { "title", Kind::Text },
        { "description", Kind::Text }, { "primaryMenu", Kind::Flag }, { "shortcut", Kind::Text },
        { "icon", Kind::Text }, { "showOnFiles", Kind::Flag }, { "fileMatchType", Kind::Text },
        { "fileMatchPatterns", Kind::List }, { "fileExecutableOnly", Kind::Flag },
        { "minFiles", Kind::Count }, { "maxFiles", Kind::Count }, { "showOnFolders", Kind::Flag },
        { "folderMatchType", Kind::Text }, { "folderMatchPatterns", Kind::List },
        { "minFolders", Kind::Count }, { "maxFolders", Kind::Count }, { "dynamic", Kind::Flag },
        { "notifyType", Kind::Text }, { "requireConfirm", Kind::Flag }, { "playSound", Kind::Flag },
        { "soundPath", Kind::Text }, { "showInContextMenu", Kind::Flag },
        { "showInStatusBar", Kind::Flag } };
    check(entry, keys);
    // An entry without an icon is treated like one with a built-in icon, for which nothing is
    // looked up.
    const auto icon = entry["icon"].text().value_or("builtin:");
    // Three sources: “sf:” names a drawing, looked up without these three letters, “builtin:” is
    // passed over, and anything else is a path in the plugin's folder.
    if (icon.startsWith("sf:")) {
        if (!Symbols::exists(icon.sliced(3)))
            printUnknown("drawing", icon);
    } else if (!icon.startsWith("builtin:")) {
        checkPicture(icon, folder);
    }
    checkPatterns(entry, "fileMatchType", "fileMatchPatterns");
    checkPatterns(entry, "folderMatchType", "folderMatchPatterns");
    checkNumbers(entry, "minFiles", "maxFiles");
    checkNumbers(entry, "minFolders", "maxFolders");
    if (entry["fileMatchType"].text() != MatchType::extension)
        return;
    for (const auto& ending : entry["fileMatchPatterns"].textList().value_or(QStringList())) {
        // The menu takes “.jpg” and “*.jpg” for the same. Some write “image/jpeg”.
        static const QRegularExpression impossible("[*/]");
        // Looks at the normalized ending, as the star in a plain “*.jpg” would give a hint
        // although the menu takes it. The slash in “image/jpeg” is what gives it away.
        if (MenuItem::normalizeExtension(ending).contains(impossible))
            print("no file fits the ending “" + ending + "”. Write it like “jpg”");
    }
}

// Adds the setting's key to the list that the caller hands from one setting to the next. A setting
// that is incomplete or of an unknown type returns early and leaves its key out.
void checkSetting(const Value& properties, QStringList& keys)
{
    constexpr int anyWidth = 400;
    const FormFieldDescription description(properties, anyWidth);
    const auto type = description.type.value_or(QString());
    if (!description.isComplete())
        return print("a setting lacks its “key” or “label”");
    // Makes the real field, though nobody sees it: it tells whether the type exists, and later
    // which value it takes from the default.
    const std::unique_ptr<FormField> field(FormField::make(description));
    if (!field)
        return printUnknown("type of a setting", type);
    const auto unread = description.unreadKeys();
    for (auto entry = unread.begin(); entry != unread.end(); ++entry) {
        // The flag of an unread key chooses the words: true for a value that can't be used, false
        // for a key that this type passes over.
        const auto* isOfNoUse
            = entry.value() ? "” can't use the value of its “" : "” doesn't use its “";
        print("a setting of the type “" + type + isOfNoUse + entry.key() + "”");
    }
    if (type == "select" && !properties.find("options"))
        print("a setting of the type “select” lacks its “options”");
    // With the options “a” and “b” and the default “c”, the field's value differs from “c”, and
    // that gives the hint. Options already named in the loop above are left out, or one mistake
    // would give two hints.
    const auto choice = writtenText(properties["default"]);
    if (type == "select" && choice && field->value() != choice && !unread.contains("options"))
        print("“" + *choice + "” is none of the “options” of its setting");
    const auto key = description.id.value_or(QString());
    if (!key.isEmpty() && keys.contains(key))
        print("two settings have the key “" + key + "”, so only one of them is stored");
    keys.append(key);
}

void checkManifest(const Value& manifest, const QString& folder)
{
    static const Keys keys { { "id", Kind::Text }, { "name", Kind::Text },
        { "version", Kind::Text }, { "author", Kind::Text }, { "description", Kind::Text },
        { "main", Kind::Text }, { "icon", Kind::Text }, { "locale", Kind::Text },
        { "homepage", Kind::Text }, { "permissions", Kind::List }, { "type", Kind::Text },
        { "category", Kind::Text }, { "manifestVersion", Kind::Any },
        { "minEngineVersion", Kind::Text }, { "private", Kind::Any }, { "menus", Kind::List },
        { "settings", Kind::Table } };
    check(manifest, keys);
    if (const auto icon = manifest["icon"].text())
        checkPicture(*icon, folder);
    if (manifest["name"].text().value_or(QString()).trimmed().isEmpty())
        print("“name” is empty");
    // “1.10.2” fits; “v2”, “1.0-beta” and a missing version don't. Unlike $, \z also refuses a
    // line break at the end.
    static const QRegularExpression numbers(R"(\A\d+(\.\d+)*\z)");
    if (!numbers.match(manifest["version"].text().value_or(QString())).hasMatch())
        print("“version” has to be of numbers and dots, or nobody knows which one is newer");
    QStringList ids;
    for (const auto& entry : manifest["menus"].list().value_or(Value::List())) {
        // Entries before the wrong one have had their hints by now, those after it get none.
        if (!entry.dictionary()) {
            print("all “menus” are passed over, as one of them is no object");
            break;
        }
        checkEntry(entry, folder);
        // Entries without an id count as having the empty one, so two of them give the hint as
        // well.
        const auto id = entry["id"].text().value_or(QString());
        if (ids.contains(id))
            print("two entries have the id “" + id + "”, so both do the same");
        ids.append(id);
    }
    // Stays silent without “settings”. If they are no object, the check of the keys has said so.
    if (manifest["settings"].dictionary() && !manifest["settings"]["fields"].list())
        print("the “settings” lack a list of “fields”");
    QStringList keysOfSettings;
    for (const auto& setting : manifest["settings"]["fields"].list().value_or(Value::List())) {
        if (!setting.dictionary()) {
            print("all “settings” are passed over, as one of them is no object");
            break;
        }
        checkSetting(setting, keysOfSettings);
    }
    for (const auto& permission : manifest["permissions"].textList().value_or(QStringList())) {
        if (permission != "*" && !PluginPermissionRegistry::permissionNamed(permission))
            printUnknown("permission", permission);
    }
}

/// A closed module or a misspelt function fails when it is called, perhaps in a callback whose
/// errors nobody reads.
void checkCalls(const QString& folder)
{
    const auto permissions = PluginMetadata::loadFromDirectory(folder).permissions;
    auto closed = PluginPermissionRegistry::restrictedModules(permissions).values();
    // An empty name would make a pattern below that fits the beginning of almost any word.
    closed.removeAll(QString());
    for (const auto& module : LuaAPIRegistry::modules()) {
        const auto gate = module.gatingPath.value_or(module.path);
        // A module whose path begins with its closed gate needs no entry of its own: the pattern
        // for “app.a” also finds “app.a.b”. If the gate lies elsewhere, its functions are added
        // one by one.
        if (!closed.contains(gate) || module.path.startsWith(gate))
            continue;
        // It shares its table with functions that are open.
        for (const auto& function : module.functions)
            closed.append(module.path + '.' + function.name);
    }
    closed.removeDuplicates();
    closed.sort();
    QDirIterator scripts(folder, { "*.lua" }, QDir::Files, QDirIterator::Subdirectories);
    while (scripts.hasNext()) {
        const auto code = QString::fromUtf8(Files::contents(scripts.next()));
        for (const auto& module : closed) {
            // The part in front passes over longer names such as “myapp.a”, fields of other tables
            // and names right after a quote. The \b at the end keeps “app.a” from fitting
            // “app.ab”.
            const QRegularExpression call(
                "(?<![\\w.\"'])" + QRegularExpression::escape(module) + "\\b");
            if (call.match(code).hasMatch())
                print("no permission for " + module + ", which " + scripts.fileName() + " uses");
        }
        // Wants two names or more after “app”, then a bracket: “app.a.b(” and “app.a.b {” fit,
        // “app.a(” doesn't. The bracket is only looked at, so what is captured is the bare name
        // that the index is asked for.
        static const QRegularExpression anyCall("(?<![\\w.\"'])app(\\.\\w+){2,}(?=\\s*[({])");
        QStringList missing;
        for (const auto& call : anyCall.globalMatch(code)) {
            if (!LuaAPIRegistry::functionIndex().contains(call.captured()))
                missing.append(call.captured());
        }
        // A function that is called ten times in a script gives one hint.
        missing.removeDuplicates();
        for (const auto& function : missing)
            print("there is no function " + function, scripts.fileName());
    }
}

}

void printManifestHints(const QString& folder)
{
    checkManifest(Json::parse(Files::contents(folder + "/plugin.json")), folder);
    checkCalls(folder);
}
