/*
 * Ties each template group to its stored text, its title and its picture. texts() holds the one
 * table that the other functions read; menuGroup() goes the other way and searches it by stored
 * text.
 */
#include "Core/Data/StoredTexts.h"

#include "Platform/Base/Localized.h"

namespace {

struct GroupTexts {
    MenuGroup group;
    QString rawValue;
    QString title;
    QString icon;
};

const GroupTexts& texts(MenuGroup group)
{
    static const std::array groups {
        GroupTexts { MenuGroup::newFile, "new_file", "新建文件", "NewFile" },
        GroupTexts { MenuGroup::folders, "open_folder", "常用目录", "FavoriteFolder" },
        GroupTexts { MenuGroup::copyTo, "copy_to", "复制到", "CopyTo" },
        GroupTexts { MenuGroup::moveTo, "move_to", "移动到", "MoveTo" },
        GroupTexts { MenuGroup::builtinActions, "builtin", "内置功能", "Others" },
        GroupTexts { MenuGroup::openWith, "open_with", "打开方式", "OpenWith" },
        GroupTexts { MenuGroup::customScripts, "scripts", "脚本", "CustomScript" },
        GroupTexts { MenuGroup::plugins, "plugins", "插件", "Plugin" },
    };
    // The enum's value is the index, so the rows must stand in the order of MenuGroup: copyTo is 2
    // and gets the third row. A row out of place would give a group another one's texts.
    return groups[static_cast<size_t>(group)];
}

}

std::optional<MenuGroup> menuGroup(const QString& rawValue)
{
    for (const auto group : allMenuGroups) {
        if (texts(group).rawValue == rawValue)
            return group;
    }
    return std::nullopt;
}

QString rawValue(MenuGroup group) { return texts(group).rawValue; }
QString storedTitle(MenuGroup group) { return texts(group).title; }
QString displayName(MenuGroup group) { return localized(texts(group).title); }
QString iconName(MenuGroup group) { return texts(group).icon; }
