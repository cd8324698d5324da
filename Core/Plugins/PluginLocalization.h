#pragma once

#include "Platform/Base/Values/Value.h"

/// The user's languages as "zh-Hans" or "en", the preferred one first.
QStringList preferredLanguages();

/// The texts that a plugin brings in its folder `locales`, in the language that suits the user
/// best. Loaded once; afterwards any thread may read.
class PluginLocalization {
public:
    /// `defaultLocale` is what the manifest names.
    explicit PluginLocalization(
        const QString& pluginFolder, const std::optional<QString>& defaultLocale = {});
    /// Has the plugin any translations?
    static bool exists(const QString& pluginFolder);
    /// Its texts in every language that it has. One more has none: there the keys stand, as where a
    /// translation is missing.
    static QList<PluginLocalization> inAllLanguages(const QString& pluginFolder);

    const QString& currentLocale() const { return m_currentLocale; }
    const QStringList& availableLocales() const { return m_availableLocales; }

    /// `{0}`, `{1}` … are filled with the arguments. Without a translation it is the default text
    /// as it stands, else the key.
    QString translate(const QString& key, const QStringList& arguments = {},
        const std::optional<QString>& defaultValue = {}) const;
    bool hasTranslation(const QString& key) const { return m_translations.contains(key); }
    /// True when the texts haven't arrived, as in a part of a backup.
    bool isEmpty() const { return m_translations.isEmpty(); }

    /// Replaces each `{{key}}` by its translation.
    QString interpolate(const QString& text) const;
    /// The same for all texts in a dictionary or list, at any depth; its keys stay.
    Value localizeDictionary(const Value& value) const;

private:
    PluginLocalization() = default;
    QString resolveLocale(const std::optional<QString>& defaultLocale) const;
    void loadLocaleFile(const QString& path);

    QString m_currentLocale = QStringLiteral("en");
    QStringList m_availableLocales;
    QMap<QString, QString> m_translations;
};
