/*
 * Turns the `menus` of a plugin's manifest into menu templates. The manifest is parsed, run
 * through the plugin's own translations if it has them, and then taken entry by entry, the
 * position in the list becoming the sort order. Of an entry's keys, only a missing or mistyped
 * `id` or `title` counts as a fault, and it fails the whole list with a message that names the
 * entry. The other keys fall back to a default or stay empty.
 */
#include "Core/PluginHost/PluginMenuReader.h"

#include "Core/PluginHost/PluginManager.h"
#include "Core/Plugins/PluginFolder.h"
#include "Core/Plugins/PluginLocalization.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/Json.h"

#include <algorithm>
#include <limits>

namespace {

// The error names only the key. The loop over the entries catches it and adds which entry it was.
QString requiredText(const Value& entry, const QString& key)
{
    const auto text = entry[key].text();
    if (!text)
        throw PluginManager::makeError(localized("「%@」缺失或类型不正确。", key));
    return *text;
}

// A missing, mistyped, negative or too large number becomes 0, so a faulty limit doesn't fail the
// entry. Without the range check the cast would wrap, and 4294967297 would become 1.
int count(const Value& entry, const char* key)
{
    const auto number = entry[key].wholeNumber().value_or(0);
    const bool fits = number >= 0 && number <= std::numeric_limits<int>::max();
    return fits ? static_cast<int>(number) : 0;
}

// The prefix decides the type and is cut off: "sf:star" is stored as an `sfSymbol` with the path
// "star". Without a known prefix, as in "icons/a.png", the text is kept whole as the plugin's own
// icon. Prefixes are case-sensitive, so "SF:star" ends up there too. An entry without an icon
// takes the `builtin` branch with "PluginItem".
void readIcon(const Value& entry, MenuTemplate& menuTemplate)
{
    const auto icon = entry["icon"].text().value_or("builtin:PluginItem");
    const QString symbolPrefix = "sf:";
    const QString builtinPrefix = "builtin:";
    if (icon.startsWith(symbolPrefix)) {
        menuTemplate.iconType = IconType::sfSymbol;
        menuTemplate.iconPath = icon.mid(symbolPrefix.size());
    } else if (icon.startsWith(builtinPrefix)) {
        menuTemplate.iconType = IconType::builtin;
        menuTemplate.iconPath = icon.mid(builtinPrefix.size());
    } else {
        menuTemplate.iconType = IconType::plugin;
        menuTemplate.iconPath = icon;
    }
}

/// Which files and folders the entry is for.
void readSelectionRules(const Value& entry, MenuTemplate& menuTemplate)
{
    // An entry with none of these keys is shown on files and on folders, with the match type
    // `none` and 0 for the four counts.
    menuTemplate.showOnFiles = entry["showOnFiles"].boolean().value_or(true);
    menuTemplate.fileMatchType = entry["fileMatchType"].text().value_or(MatchType::none);
    menuTemplate.setFileMatchPatterns(entry["fileMatchPatterns"].textList());
    menuTemplate.fileExecutableOnly = entry["fileExecutableOnly"].boolean().value_or(false);
    menuTemplate.minFiles = count(entry, "minFiles");
    menuTemplate.maxFiles = count(entry, "maxFiles");
    menuTemplate.showOnFolders = entry["showOnFolders"].boolean().value_or(true);
    menuTemplate.folderMatchType = entry["folderMatchType"].text().value_or(MatchType::none);
    menuTemplate.setFolderMatchPatterns(entry["folderMatchPatterns"].textList());
    menuTemplate.minFolders = count(entry, "minFolders");
    menuTemplate.maxFolders = count(entry, "maxFolders");
}

// An unknown word costs the entry its notifications but not its place in the menu. The title is
// needed for the log alone.
QString notifyType(const Value& entry, const QString& title)
{
    const auto type = entry["notifyType"].text().value_or(NotifyType::none);
    if (type == NotifyType::none || type == NotifyType::notification)
        return type;
    Log::warning("[PluginManager] Plugin menu '", title, "' declared invalid notifyType='", type,
        "', falling back to none");
    return NotifyType::none;
}

}

PluginMenuReader::Templates PluginMenuReader::parseMenuTemplatesFromPluginJson(
    const QString& path, const QString& pluginId, const QString& pluginDirectory)
{
    auto manifest = Json::parse(PluginFolder::text(path));
    // Valid JSON with something else at the top, such as a list, fails here. Otherwise it would
    // pass for a plugin without menus.
    if (!manifest.dictionary())
        throw PluginManager::makeError(localized("plugin.json 的格式不正确。"));
    if (PluginLocalization::exists(pluginDirectory)) {
        // The locale has to come from the untranslated manifest, as the translation depends on it.
        // The whole dictionary is then replaced, so the lookups below see the translated one.
        const PluginLocalization localization(pluginDirectory, manifest["locale"].text());
        manifest = localization.localizeDictionary(manifest);
        Log::debug("[PluginManager] Applied i18n to plugin.json (locale: ",
            localization.currentLocale(), ")");
    }

    const auto entries = manifest["menus"].list();
    const auto isEntry = [](const Value& entry) { return entry.dictionary().has_value(); };
    // One element that isn't a dictionary makes the whole list count as absent: the result is
    // empty, and no error is raised. An empty list passes this test and gives the same result
    // through the loop.
    if (!entries || !std::ranges::all_of(*entries, isEntry)) {
        Log::info("[PluginManager] No menus found in plugin.json");
        return {};
    }
    const auto pluginType = manifest["type"].text().value_or("context");
    Templates templates;
    for (int index = 0; index < entries->size(); ++index) {
        try {
            templates.append(
                parseMenuTemplateFromPluginJson(entries->at(index), pluginId, index, pluginType));
        } catch (const AppError& error) {
            // The log counts from 0 and the message from 1: a fault in the second entry is logged
            // as index 1 and reported as item 2. Templates made before it are dropped.
            Log::error(
                "[PluginManager] Failed to parse menu template at index ", index, ": ", error);
            throw PluginManager::makeError(localized("plugin.json 中第 %@ 个菜单项有错误：%@",
                QString::number(index + 1), error.text()));
        }
    }
    return templates;
}

std::shared_ptr<MenuTemplate> PluginMenuReader::parseMenuTemplateFromPluginJson(
    const Value& entry, const QString& pluginId, int sortOrder, const QString& pluginType)
{
    const auto menuId = requiredText(entry, "id");
    const auto title = requiredText(entry, "title");
    auto menuTemplate = std::make_shared<MenuTemplate>(title, ActionType::plugin, false, sortOrder);
    menuTemplate->pluginId = pluginId;
    menuTemplate->pluginMenuId = menuId;
    menuTemplate->description = entry["description"].text();
    menuTemplate->primaryMenu = entry["primaryMenu"].boolean().value_or(false);
    menuTemplate->shortcutKey = entry["shortcut"].text();
    readIcon(entry, *menuTemplate);
    readSelectionRules(entry, *menuTemplate);
    menuTemplate->isDynamic = entry["dynamic"].boolean().value_or(false);
    menuTemplate->notifyType = notifyType(entry, title);
    menuTemplate->requireConfirm = entry["requireConfirm"].boolean().value_or(false);
    menuTemplate->playSound = entry["playSound"].boolean().value_or(false);
    menuTemplate->soundPath = entry["soundPath"].text();

    // For a resident plugin the two keys are ignored: its entries are in the status bar and not in
    // the context menu. For other types the keys decide, and an entry without them is in the
    // context menu only.
    const bool isResident = pluginType == "resident";
    menuTemplate->showInContextMenu
        = !isResident && entry["showInContextMenu"].boolean().value_or(true);
    menuTemplate->showInStatusBar
        = isResident || entry["showInStatusBar"].boolean().value_or(false);
    menuTemplate->category = rawValue(MenuGroup::plugins);
    return menuTemplate;
}
