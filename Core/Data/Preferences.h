#pragma once

#include "Core/Data/PreferencesManager.h"

/// Who reads menus and preferences anew after a change.
enum class Tells { Nobody, EveryProcess };

/// One setting of the user, with what holds until it is set. A new type of value needs the two
/// functions for its texts.
template <class T> struct Preference {
    QString key;
    T standard;
    Tells tells = Tells::Nobody;

    T value(PreferencesManager& preferences = PreferencesManager::shared()) const
    {
        const auto text = preferences.getString(key);
        return text ? read(*text).value_or(standard) : standard;
    }

    void setValue(
        const T& value, PreferencesManager& preferences = PreferencesManager::shared()) const
    {
        preferences.setString(key, stored(value));
        if (tells == Tells::EveryProcess)
            preferences.postSettingDidChanged();
    }

    static QString stored(const T& value);
    static std::optional<T> read(const QString& text);
};

/// What the log holds, from nothing to everything.
enum class LogLevel { Nothing, Errors, Warnings, Information, Debug, Everything };
/// For Log::setLevels.
constexpr int mask(LogLevel level) { return (1 << int(level)) - 1; }

/// Where the file manager's own menu stands in ours.
enum class SystemMenuPosition { None, Top, Bottom };

template <> QString Preference<bool>::stored(const bool& value);
template <> std::optional<bool> Preference<bool>::read(const QString& text);
template <> QString Preference<QString>::stored(const QString& value);
template <> std::optional<QString> Preference<QString>::read(const QString& text);
template <> QString Preference<LogLevel>::stored(const LogLevel& value);
template <> std::optional<LogLevel> Preference<LogLevel>::read(const QString& text);
template <> QString Preference<SystemMenuPosition>::stored(const SystemMenuPosition& value);
template <>
std::optional<SystemMenuPosition> Preference<SystemMenuPosition>::read(const QString& text);

namespace Preferences {
inline const Preference<bool> finderSyncEnabled { "finder.syncEnabled", true, Tells::EveryProcess };
inline const Preference<bool> externalDevicesEnabled { "devices.external.enabled", false,
    Tells::EveryProcess };
inline const Preference<bool> launchAtLogin { "app.launchAtLogin", true, Tells::EveryProcess };
inline const Preference<bool> showStatusBarIcon { "app.showStatusBarIcon", true,
    Tells::EveryProcess };
inline const Preference<LogLevel> logLevel { "logging.level", LogLevel::Information,
    Tells::EveryProcess };

inline const Preference<bool> middleButtonMenu { "accessibility.middleButton.enabled", false };
inline const Preference<bool> overrideRightClick { "accessibility.rightClick.override", false };
inline const Preference<SystemMenuPosition> systemMenuPosition {
    "accessibility.systemMenu.position", SystemMenuPosition::Bottom
};

/// Lines KEY=VALUE for scripts.
inline const Preference<QString> shellEnvironment { "shell.environment", {} };
inline const Preference<bool> allowUnsignedPlugins { "allow_unsigned_plugins", false,
    Tells::EveryProcess };
}

/// Those that no backup brings to another computer: whoever can write in the cloud folder has no
/// say in unsigned plugins, and another desktop may show no icons or need no start at login.
inline const QStringList preferencesOfThisComputer { Preferences::allowUnsignedPlugins.key,
    Preferences::showStatusBarIcon.key, Preferences::launchAtLogin.key };
