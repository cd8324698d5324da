#include "Core/Actions/Consequence.h"

#include "Core/Data/MenuItem.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"

#include <QFileInfo>

bool isPermanentDeletion(const MenuItem& item)
{
    return item.actionType == ActionType::builtin
        && item.actionTarget == BuiltinOperation::deletePermanently;
}

QString consequence(const MenuItem& item, qsizetype count)
{
    const auto folder
        = item.targetPath.value_or(QString()).section('/', -1, -1, QString::SectionSkipEmpty);
    if (item.actionType == ActionType::moveTo)
        return localized("将移动 %d 个项目到「%@」，原位置的文件会被移走。", count, folder);
    if (item.actionType == ActionType::copyTo)
        return localized("将复制 %d 个项目到「%@」。", count, folder);
    if (isPermanentDeletion(item))
        return localized("将永久删除 %d 个项目，不经过废纸篓，无法恢复。", count);
    const bool makesItem = item.actionType == ActionType::newFile
        || (item.actionType == ActionType::builtin
            && item.actionTarget == BuiltinOperation::newFolder);
    if (makesItem)
        return localized("将新建一个项目。");
    return count > 0 ? localized("将对 %d 个选中项目执行此操作。", count) : QString();
}

QString whichItems(const QStringList& items)
{
    constexpr int longestList = 5;
    QStringList lines;
    for (const auto& path : items.first(std::min<qsizetype>(items.size(), longestList)))
        lines.append(QFileInfo(path).fileName().replace('\n', ' '));
    if (items.size() > longestList)
        lines.last() += localized("等 %d 项", items.size());
    lines.append(localized("位置：%@", abbreviatingWithTilde(QFileInfo(items.first()).path())));
    return lines.join('\n');
}
