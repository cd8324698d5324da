#pragma once

#include <array>
#include <optional>
#include <QString>

// The texts that stand in the database. Records hold them as plain QStrings, so that a text of a
// newer version survives being read and written.

/// The menu that an item belongs to.
namespace MenuLocation {
inline const QString context = QStringLiteral("context");
inline const QString statusBar = QStringLiteral("status_bar");
}

/// What a click does; the last two carry no action.
namespace ActionType {
inline const QString newFile = QStringLiteral("new_file");
inline const QString openFolder = QStringLiteral("open_folder");
inline const QString copyTo = QStringLiteral("copy_to");
inline const QString moveTo = QStringLiteral("move_to");
inline const QString script = QStringLiteral("script");
inline const QString plugin = QStringLiteral("plugin");
inline const QString builtin = QStringLiteral("builtin");
inline const QString openWith = QStringLiteral("open_with");
inline const QString submenu = QStringLiteral("submenu");
inline const QString separator = QStringLiteral("separator");
}

/// The target of an item whose action type is "builtin".
namespace BuiltinOperation {
inline const QString copyPath = QStringLiteral("copy_path");
inline const QString copyFilename = QStringLiteral("copy_filename");
inline const QString cutFile = QStringLiteral("cut_file");
inline const QString newFolder = QStringLiteral("new_folder");
inline const QString pasteImageAsPng = QStringLiteral("paste_image_as_png");
inline const QString deletePermanently = QStringLiteral("delete_permanently");
inline const QString toggleHidden = QStringLiteral("toggle_hidden");
inline const QString totalSize = QStringLiteral("total_size");
}

/// How the target of an open-with item names its application.
namespace OpenType {
inline const QString service = QStringLiteral("service");
inline const QString appName = QStringLiteral("app_name");
inline const QString bundleId = QStringLiteral("bundle_id");
inline const QString appPath = QStringLiteral("app_path");
}

/// Which files or folders an item is shown for.
namespace MatchType {
inline const QString none = QStringLiteral("none");
inline const QString general = QStringLiteral("general");
inline const QString executable = QStringLiteral("executable");
inline const QString extension = QStringLiteral("extension");
inline const QString regex = QStringLiteral("regex");
}

/// Where an icon path leads.
namespace IconType {
inline const QString sfSymbol = QStringLiteral("sf_symbol");
inline const QString builtin = QStringLiteral("builtin");
inline const QString user = QStringLiteral("user");
inline const QString plugin = QStringLiteral("plugin");
inline const QString defaultIcon = QStringLiteral("default");
}

/// As whom an action runs.
namespace ExecPrivilege {
inline const QString user = QStringLiteral("user");
inline const QString root = QStringLiteral("root");
inline const QString ask = QStringLiteral("ask");
}

/// How the user hears of an action's end.
namespace NotifyType {
inline const QString none = QStringLiteral("none");
inline const QString notification = QStringLiteral("notification");
inline const QString resultDialog = QStringLiteral("result_dialog");
}

/// What this computer remembers of its backups, a row among the preferences.
namespace BackupNote {
inline const QString key = QStringLiteral("backup.last");
/// Of a new database. It may have followed one that was lost, and must not replace its backup
/// unasked.
inline const QString none = QStringLiteral("{}");
}

/// The groups of the template library, in the order they are shown.
enum class MenuGroup {
    newFile,
    folders,
    copyTo,
    moveTo,
    builtinActions,
    openWith,
    customScripts,
    plugins,
};

inline constexpr std::array allMenuGroups { MenuGroup::newFile, MenuGroup::folders,
    MenuGroup::copyTo, MenuGroup::moveTo, MenuGroup::builtinActions, MenuGroup::openWith,
    MenuGroup::customScripts, MenuGroup::plugins };

/// The group that a template's category names; none for any other text.
std::optional<MenuGroup> menuGroup(const QString& rawValue);
/// The text stored as a template's category.
QString rawValue(MenuGroup group);
/// The stored title of the group's submenu in the factory menus.
QString storedTitle(MenuGroup group);
/// The group's name in the user's language.
QString displayName(MenuGroup group);
/// The name of the picture that stands for the group.
QString iconName(MenuGroup group);
