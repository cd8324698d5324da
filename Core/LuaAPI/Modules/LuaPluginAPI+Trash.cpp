#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/PathText.h"
#include "Platform/Base/Files/OutermostItems.h"
#include "Platform/Base/Files/Trash.h"

#include <QHash>

namespace {

QString take(const QString& path)
{
    requireWholePath(path);
    return Trash::take(path);
}

/// One failure doesn't keep the others from going; only the first is told. What lies in a folder of
/// the list goes with it.
LuaResult moveAll(const QStringList& paths)
{
    QStringList moved;
    std::optional<QString> failure;
    const auto folders = outermostFolders(paths);
    QHash<QString, QString> places;
    for (qsizetype index = 0; index < paths.size(); ++index) {
        const auto& folder = folders[index];
        try {
            if (!places.contains(folder))
                places.insert(folder, take(folder));
            moved.append(places[folder] + paths[index].mid(folder.size()));
        } catch (const AppError& error) {
            if (!failure)
                failure = error.text();
        }
    }
    if (!failure)
        return moved;
    return LuaResult::failure(
        *failure, LuaErrorCode::OperationFailed, moved.isEmpty() ? Value() : Value(moved));
}

LuaResult moveToTrash(LuaPluginAPI&, const LuaArguments& arguments)
{
    if (const auto path = arguments.text(0))
        return take(*path);
    if (const auto paths = arguments.texts(0))
        return moveAll(*paths);
    return LuaResult::failure(
        "Usage: trash.moveToTrash(path) or trash.moveToTrash({path1, path2})");
}

}

const LuaAPIModule& trashModule()
{
    static const LuaAPIModule module {
        .path = "app.trash",
        .permission = "trash",
        .functions = { { .name = "moveToTrash", .handler = moveToTrash } },
    };
    return module;
}
