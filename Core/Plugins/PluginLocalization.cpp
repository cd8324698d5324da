/*
 * Picks one of the JSON files in a plugin's folder `locales`, loads it into a map and fills texts
 * from it. The constructor lists the files, matches them against the user's languages and loads
 * the winner; `interpolate()` and `localizeDictionary()` then look up their keys through
 * `translate()`. Failures are logged rather than thrown: without a usable file the map stays empty
 * and the keys themselves appear.
 */
#include "Core/Plugins/PluginLocalization.h"

#include "Core/Plugins/PluginFolder.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/Json.h"

#include <QLocale>
#include <QRegularExpression>

namespace {

QString localesFolder(const QString& pluginFolder) { return pluginFolder + "/locales"; }

QStringList localesIn(const QString& pluginFolder)
{
    const auto folder = localesFolder(pluginFolder);
    QStringList locales;
    if (!PluginLocalization::exists(pluginFolder))
        return locales;
    try {
        for (const auto& name : Files::list(folder)) {
            // "de.json" gives "de": the ending has five characters.
            if (name.endsWith(".json"))
                locales.append(name.chopped(5));
        }
    } catch (const FileError& error) {
        // Windows that show the plugin open nevertheless, as when one of the files can't be read.
        Log::error("[PluginLocalization] Failed to read ", folder, ": ", error);
    }
    // `resolveLocale()` takes the first of several matches, which must not depend on the order in
    // which the folder is listed.
    locales.sort();
    return locales;
}

}

QStringList preferredLanguages()
{
    QStringList languages;
    for (const auto& tag : QLocale::system().uiLanguages()) {
        // "en-US" becomes "en", as "US" is too short for a script. "zh-Hans-CN" becomes "zh-Hans",
        // and "sr-Latn-RS" keeps "Latn", because Serbian is usually Cyrillic.
        const auto parts = tag.split('-', Qt::SkipEmptyParts);
        if (parts.isEmpty())
            continue;
        // Only Chinese has texts of its own for each way of writing it in common use.
        const bool hasScript = parts.size() > 1 && parts[1].size() == 4 && parts[1][0].isUpper()
            && (parts[0] == "zh" || QLocale(parts[0]).script() != QLocale::codeToScript(parts[1]));
        auto language = hasScript ? parts[0] + '-' + parts[1] : parts[0];
        if (language == "C")
            language = "en";
        // The system lists "zh" before "zh-Hans", which says more.
        if (!languages.isEmpty() && language.startsWith(languages.last() + '-'))
            languages.insert(languages.size() - 1, language);
        else if (!languages.contains(language))
            languages.append(language);
    }
    return languages;
}

bool PluginLocalization::exists(const QString& pluginFolder)
{
    return Files::isFolder(localesFolder(pluginFolder));
}

PluginLocalization::PluginLocalization(
    const QString& pluginFolder, const std::optional<QString>& defaultLocale)
    : m_availableLocales(localesIn(pluginFolder))
{
    const auto folder = localesFolder(pluginFolder);
    // Leaves `m_currentLocale` at "en". `resolveLocale()` must not be called then, as it may end
    // with the first of the list.
    if (m_availableLocales.isEmpty()) {
        Log::debug("[PluginLocalization] No locale files found in ", folder);
        return;
    }
    m_currentLocale = resolveLocale(defaultLocale);
    loadLocaleFile(folder + '/' + m_currentLocale + ".json");
}

QList<PluginLocalization> PluginLocalization::inAllLanguages(const QString& pluginFolder)
{
    QList<PluginLocalization> languages;
    // A file that can't be used still adds an entry, one without texts. These objects serve for
    // their texts only: their current locale and list of locales aren't set.
    for (const auto& locale : localesIn(pluginFolder)) {
        PluginLocalization language;
        language.loadLocaleFile(localesFolder(pluginFolder) + '/' + locale + ".json");
        languages.append(language);
    }
    languages.append(PluginLocalization());
    return languages;
}

QString PluginLocalization::resolveLocale(const std::optional<QString>& defaultLocale) const
{
    // Tries everything for one language before the next. With "zh-Hant" and "en" preferred and
    // files for "en" and "zh-Hans", neither "zh-Hant" nor "zh" is found, but "zh-Hans" is related
    // and wins over "en".
    for (const auto& language : preferredLanguages()) {
        if (m_availableLocales.contains(language))
            return language;
        const auto withoutScript = language.section('-', 0, 0);
        if (m_availableLocales.contains(withoutScript))
            return withoutScript;
        // Who reads traditional Chinese finds the program in simplified Chinese, too.
        const auto related
            = m_availableLocales.filter(QRegularExpression('^' + withoutScript + '-'));
        if (!related.isEmpty())
            return related.first();
    }
    // What the manifest names counts only when none of the user's languages has a file.
    if (defaultLocale && m_availableLocales.contains(*defaultLocale))
        return *defaultLocale;
    // As the program itself.
    return m_availableLocales.contains("en") ? "en" : m_availableLocales.first();
}

void PluginLocalization::loadLocaleFile(const QString& path)
{
    QByteArray contents;
    try {
        contents = PluginFolder::text(path);
    } catch (const AppError&) {
        Log::error("[PluginLocalization] Failed to read locale file: ", path);
        return;
    }
    try {
        // Collected apart and taken over at the end, so that a file with a single value that isn't
        // text contributes nothing at all.
        QMap<QString, QString> translations;
        const auto entries = Json::parse(contents).dictionary().value_or(Value::Dictionary());
        for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
            const auto text = entry.value().text();
            // Such a file is for another program, or for another version of this one.
            if (!text)
                return;
            // JSON has only strings as keys, so there is a text to take.
            translations.insert(*entry.key().text(), *text);
        }
        m_translations = translations;
    } catch (const AppError& error) {
        Log::error("[PluginLocalization] Failed to parse locale file: ", error);
    }
}

QString PluginLocalization::translate(const QString& key, const QStringList& arguments,
    const std::optional<QString>& defaultValue) const
{
    const auto translation = m_translations.find(key);
    if (translation == m_translations.end())
        return defaultValue.value_or(key);
    auto text = *translation;
    // Replaces every occurrence: "{0} of {1}" with "3" and "7" gives "3 of 7". Placeholders beyond
    // the arguments stay.
    for (qsizetype position = 0; position < arguments.size(); ++position)
        text.replace('{' + QString::number(position) + '}', arguments[position]);
    return text;
}

// Copies the text between the placeholders and puts translations in their place: with "Clock" for
// `name`, "{{name}} 2" gives "Clock 2". Translations aren't searched again, so one that contains
// its own placeholder can't go round for ever. Spaces within the braces belong to the key.
QString PluginLocalization::interpolate(const QString& text) const
{
    static const QRegularExpression placeholder("\\{\\{([^}]+)\\}\\}");
    // A small package could hold a name that fills the memory before anybody has agreed to it.
    constexpr qsizetype longest = 1'000'000;
    QString result;
    qsizetype end = 0;
    for (auto matches = placeholder.globalMatch(text);
         matches.hasNext() && result.size() < longest;) {
        const auto match = matches.next();
        result += QStringView(text).mid(end, match.capturedStart() - end);
        result += translate(match.captured(1));
        end = match.capturedEnd();
    }
    // Adds what follows the last replaced placeholder. Once the limit is reached, this includes
    // the remaining placeholders as they stand.
    result += QStringView(text).mid(end);
    return result;
}

// Builds a copy by calling itself for each item. Numbers, booleans and other values without text
// come back unchanged.
Value PluginLocalization::localizeDictionary(const Value& value) const
{
    if (const auto text = value.text())
        return interpolate(*text);
    if (const auto list = value.list()) {
        Value::List items;
        for (const auto& item : *list)
            items.append(localizeDictionary(item));
        return items;
    }
    if (const auto dictionary = value.dictionary()) {
        Value::Dictionary entries;
        for (auto entry = dictionary->begin(); entry != dictionary->end(); ++entry)
            entries.insert(entry.key(), localizeDictionary(entry.value()));
        return entries;
    }
    return value;
}
