#pragma once

#include <QString>

/// The folders of the container. Each call makes its folder when it is missing.
namespace AppPaths {

QString container();
QString logsDirectory();
/// Own sounds, templates and icons of the user.
QString resourcesDirectory();
QString templatesDirectory();
QString iconsDirectory();
QString pluginsDirectory();
QString pluginDataDirectory();
/// The id may be any text; the folder always lies directly in `pluginDataDirectory()`.
QString pluginDataDirectory(const QString& pluginId);
/// Has the plugin this folder? Doesn't make it.
bool hasPluginData(const QString& pluginId);
/// Holds what people type into the password fields of the plugin's settings. It lies apart from its
/// data, since backups copy those.
QString pluginSecretsFile(const QString& pluginId);
/// What its web pages keep, such as logins. No backup copies it.
QString pluginPagesDirectory(const QString& pluginId);
/// Can a folder be called like this plugin?
bool isFolderName(const QString& pluginId);
/// For files that no other user may read or plant.
QString tmpDirectory();
/// Where running copies are noted, so that the next start finds what a killed program has left.
QString copyNotesDirectory();
/// The pictures that the file manager shows in the menu.
QString menuIconsDirectory();

}
