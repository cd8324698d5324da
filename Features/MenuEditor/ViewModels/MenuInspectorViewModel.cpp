/*
 * Changes the form's item and saves it, mostly in one step: formData.change edits the copy in the
 * form, and saveFormData stores it. The pattern lists take a longer way: a helper works out the
 * new list or answers nothing, and only a new list is set and saved. The two plain setters for
 * patterns don't save, so their callers have to.
 */
#include "Features/MenuEditor/ViewModels/MenuInspectorViewModel.h"

namespace {

/// The list with the pattern as it is stored; nothing when it is empty or there already.
std::optional<QStringList> withPattern(
    QStringList patterns, const QString& pattern, const QString& matchType)
{
    // Extensions are brought into their stored form before the comparison, so another spelling of
    // one that is there already isn't added twice.
    const auto stored = matchType == MatchType::extension ? MenuItem::normalizeExtension(pattern)
                                                          : pattern.trimmed();
    if (stored.isEmpty() || patterns.contains(stored))
        return std::nullopt;
    patterns.append(stored);
    return patterns;
}

std::optional<QStringList> withoutPattern(QStringList patterns, int index)
{
    // With two patterns only 0 and 1 are valid; an index such as -1 for no selection leaves the
    // list alone.
    if (index < 0 || index >= patterns.size())
        return std::nullopt;
    patterns.removeAt(index);
    return patterns;
}

}

MenuInspectorViewModel::MenuInspectorViewModel(
    const MenuItem& item, std::weak_ptr<MenuDataSource> dataSource)
    : InspectorViewModel(item, std::move(dataSource))
{
    // Other items create no files, so the template folder isn't read for them.
    if (isNewFile())
        loadTemplateList();
}

bool MenuInspectorViewModel::needsTargetPath() const
{
    const auto type = actionType();
    return type == ActionType::openFolder || type == ActionType::copyTo
        || type == ActionType::moveTo;
}

const InspectorViewModel::ActionTypeNames& MenuInspectorViewModel::actionTypeNames() const
{
    // Made once and shared by all forms; being static, it outlives the reference that is answered.
    static const ActionTypeNames names {
        { ActionType::newFile, "新建文件" },
        { "new_folder", "新建文件夹" },
        { ActionType::openFolder, "打开文件夹" },
        { ActionType::copyTo, "复制到" },
        { ActionType::moveTo, "移动到" },
        { ActionType::openWith, "打开方式" },
        { ActionType::plugin, "插件菜单" },
        { ActionType::builtin, "内置功能" },
        { ActionType::submenu, "子菜单" },
        { ActionType::separator, "分隔符" },
    };
    return names;
}

void MenuInspectorViewModel::setDisplayTiming(bool showOnFiles, bool showOnFolders)
{
    // Both flags go into one change and are stored together.
    formData.change([&](MenuItem& item) {
        item.showOnFiles = showOnFiles;
        item.showOnFolders = showOnFolders;
    });
    saveFormData();
}

void MenuInspectorViewModel::applyOpenWithApp(const std::optional<QString>& openType,
    const std::optional<QString>& actionTarget, const std::optional<QString>& iconPath)
{
    formData.change([&](MenuItem& item) {
        // Without a type the present one stays, whereas the target is always replaced, even by
        // nothing.
        if (openType)
            item.openType = openType;
        item.actionTarget = actionTarget;
        // The icon type has to change along with the path, which would otherwise be read as that
        // of another kind of icon.
        if (iconPath) {
            item.iconType = IconType::user;
            item.iconPath = iconPath;
        }
    });
    saveFormData();
}

QStringList MenuInspectorViewModel::filePatterns() const
{
    // An item without a list gives an empty one, so the callers can append and count without
    // asking.
    return formData.value().fileMatchPatternList().value_or(QStringList());
}

QStringList MenuInspectorViewModel::folderPatterns() const
{
    return formData.value().folderMatchPatternList().value_or(QStringList());
}

void MenuInspectorViewModel::setFilePatterns(const std::optional<QStringList>& patterns)
{
    // Changes the form only; saveFilePatterns stores it.
    formData.change([&](MenuItem& item) { item.setFileMatchPatternList(patterns); });
}

void MenuInspectorViewModel::setFolderPatterns(const std::optional<QStringList>& patterns)
{
    formData.change([&](MenuItem& item) { item.setFolderMatchPatternList(patterns); });
}

void MenuInspectorViewModel::addFilePattern(const QString& pattern)
{
    // The match type decides how the pattern is stored: as an extension or just trimmed.
    saveFilePatterns(withPattern(filePatterns(), pattern, formData.value().fileMatchType));
}

void MenuInspectorViewModel::removeFilePattern(int index)
{
    saveFilePatterns(withoutPattern(filePatterns(), index));
}

void MenuInspectorViewModel::addFolderPattern(const QString& pattern)
{
    saveFolderPatterns(withPattern(folderPatterns(), pattern, formData.value().folderMatchType));
}

void MenuInspectorViewModel::removeFolderPattern(int index)
{
    saveFolderPatterns(withoutPattern(folderPatterns(), index));
}

void MenuInspectorViewModel::saveFilePatterns(const std::optional<QStringList>& changed)
{
    // An empty, repeated or missing pattern ends here, without a needless save. An emptied list is
    // still a change: removing the last pattern goes on and is stored.
    if (!changed)
        return;
    setFilePatterns(changed);
    saveFormData();
}

void MenuInspectorViewModel::saveFolderPatterns(const std::optional<QStringList>& changed)
{
    if (!changed)
        return;
    // Set before saving, because saveFormData takes no list of its own.
    setFolderPatterns(changed);
    saveFormData();
}
