#include "Core/PluginHost/LuaPluginMenuItem.h"

#include "Core/Data/MenuTemplate.h"
#include "Platform/Base/Files/Extension.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/RegularExpression.h"

#include <algorithm>
#include <vector>

namespace {

QString nameOf(const QString& path) { return path.section('/', -1, -1, QString::SectionSkipEmpty); }

void keepMatches(QStringList& paths, const QStringList& patterns)
{
    std::vector<RegularExpression> expressions;
    for (const auto& pattern : patterns) {
        if (auto expression = RegularExpression::compile(pattern))
            expressions.push_back(std::move(*expression));
    }
    paths.removeIf([&](const QString& path) {
        const auto name = nameOf(path);
        return std::ranges::none_of(expressions,
            [&](RegularExpression& expression) { return expression.isFoundIn(name) == true; });
    });
}

bool isExecutable(const QString& path)
{
    const auto attributes = Files::attributes(path);
    return attributes && (attributes->permissions & 0111);
}

QStringList unlessOutOfBounds(const QStringList& paths, int minimum, int maximum)
{
    const bool isOutOfBounds
        = (minimum > 0 && paths.size() < minimum) || (maximum > 0 && paths.size() > maximum);
    return isOutOfBounds ? QStringList() : paths;
}

}

LuaPluginMenuItem::LuaPluginMenuItem(const MenuTemplate& menuTemplate)
    : id(menuTemplate.pluginMenuId.value_or(menuTemplate.identifier.value_or(QString())))
    , title(menuTemplate.title)
    , iconPath(menuTemplate.iconPath)
    , showOnFiles(menuTemplate.showOnFiles)
    , fileMatchType(menuTemplate.fileMatchType)
    , fileMatchPatterns(menuTemplate.getFileMatchPatterns())
    , fileExecutableOnly(menuTemplate.fileExecutableOnly)
    , minFiles(menuTemplate.minFiles)
    , maxFiles(menuTemplate.maxFiles)
    , showOnFolders(menuTemplate.showOnFolders)
    , folderMatchType(menuTemplate.folderMatchType)
    , folderMatchPatterns(menuTemplate.getFolderMatchPatterns())
    , minFolders(menuTemplate.minFolders)
    , maxFolders(menuTemplate.maxFolders)
    , isDynamic(menuTemplate.isDynamic)
{
}

QStringList LuaPluginMenuItem::matchingItems(const QStringList& selection) const
{
    if (!showOnFiles && !showOnFolders)
        return selection;
    QStringList files;
    QStringList folders;
    for (const auto& path : selection) {
        if (const auto attributes = Files::attributes(path)) {
            const bool isFolder = attributes->type == FileAttributes::Type::Folder;
            (isFolder ? folders : files).append(path);
        }
    }
    return (showOnFiles ? matchesFiles(files) : QStringList())
        + (showOnFolders ? matchesFolders(folders) : QStringList());
}

QStringList LuaPluginMenuItem::matchesFiles(QStringList files) const
{
    const auto patterns = fileMatchPatterns.value_or(QStringList());
    if (!patterns.isEmpty() && fileMatchType == MatchType::extension)
        files.removeIf([&](const auto& file) {
            return !patterns.contains(extensionOf(nameOf(file)).toLower());
        });
    else if (!patterns.isEmpty() && fileMatchType == MatchType::regex)
        keepMatches(files, patterns);
    if (fileExecutableOnly)
        files.removeIf([](const auto& file) { return !isExecutable(file); });
    return unlessOutOfBounds(files, minFiles, maxFiles);
}

QStringList LuaPluginMenuItem::matchesFolders(QStringList folders) const
{
    const auto patterns = folderMatchPatterns.value_or(QStringList());
    if (!patterns.isEmpty() && folderMatchType == MatchType::regex)
        keepMatches(folders, patterns);
    return unlessOutOfBounds(folders, minFolders, maxFolders);
}
