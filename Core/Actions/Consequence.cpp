#include "Core/Actions/Consequence.h"

#include "Core/Data/MenuItem.h"
#include "Core/Data/OpenWithAppLocator.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Desktop/Look/PlainText.h"

#include <algorithm>

namespace {

/// Several folders may have the same name, such as one for each customer.
QString whichTarget(const MenuItem& item)
{
    const auto path = item.targetPath.value_or(QString());
    return path.isEmpty() ? QString()
                          : '\n' + localized("目标文件夹：%@", abbreviatingWithTilde(path));
}

/// The innermost folder that has them all, with a slash at its end. What a search finds comes from
/// many.
QString folderAround(const QStringList& items)
{
    auto folder = items.first().left(items.first().lastIndexOf('/') + 1);
    for (const auto& item : items) {
        while (!item.startsWith(folder))
            folder.truncate(folder.lastIndexOf('/', -2) + 1);
    }
    return folder;
}

/// Must the item's application start once for each file, also when nobody has asked for that?
bool startsForEachFile(const MenuItem& item)
{
    constexpr std::chrono::seconds longestLook(1);
    const auto look = [openType = item.openType, target = item.actionTarget.value_or(QString())] {
        const auto application = OpenWithAppLocator::applicationURL(openType, target);
        return application && OpenWithAppLocator::startsForEachFile(*application);
    };
    return answerWithin(longestLook, look).value_or(false);
}

}

bool isPermanentDeletion(const MenuItem& item)
{
    return item.actionType == ActionType::builtin
        && item.actionTarget == BuiltinOperation::deletePermanently;
}

bool opensVeryMany(const MenuItem& item, qsizetype count)
{
    constexpr qsizetype mostInstances = 20;
    constexpr qsizetype mostFiles = 500;
    if (item.actionType != ActionType::openWith || item.openType == OpenType::service)
        return false;
    return count > mostFiles
        || (count > mostInstances && (item.openEachSeparately || startsForEachFile(item)));
}

QString consequence(const MenuItem& item, qsizetype count)
{
    const auto folder = PlainText::isolated(
        item.targetPath.value_or(QString()).section('/', -1, -1, QString::SectionSkipEmpty));
    if (item.actionType == ActionType::moveTo)
        return localized("将移动 %d 个项目到「%@」，原位置的文件会被移走。", count, folder)
            + whichTarget(item);
    if (item.actionType == ActionType::copyTo)
        return localized("将复制 %d 个项目到「%@」。", count, folder) + whichTarget(item);
    if (isPermanentDeletion(item))
        return localized("将永久删除 %d 个项目，不经过废纸篓，无法恢复。", count);
    const bool makesItem = item.actionType == ActionType::newFile
        || (item.actionType == ActionType::builtin
            && item.actionTarget == BuiltinOperation::newFolder);
    if (makesItem)
        return localized("将新建一个项目。");
    return count > 0 ? localized("将对 %d 个选中项目执行此操作。", count) : QString();
}

QString firstLines(const QStringList& texts)
{
    auto lines = texts.mid(0, mostLines);
    std::ranges::transform(lines, lines.begin(), PlainText::onOneLine);
    if (texts.size() > mostLines)
        lines.last() = PlainText::isolated(lines.last()) + localized("等 %d 项", texts.size());
    return lines.join('\n');
}

QString whichItems(const QStringList& items)
{
    const auto folder = folderAround(items);
    QStringList names;
    if (folder.size() <= 1) {
        std::ranges::transform(items, std::back_inserter(names), abbreviatingWithTilde);
        return firstLines(names);
    }
    for (const auto& path : items)
        names.append(path.sliced(folder.size()));
    return firstLines(names) + '\n'
        + localized("位置：%@", abbreviatingWithTilde(folder.chopped(1)));
}
