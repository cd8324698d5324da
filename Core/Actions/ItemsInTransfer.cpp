#include "Core/Actions/ItemsInTransfer.h"

#include "Core/Actions/MenuActionError.h"
#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Localized.h"

#include <mutex>
#include <QFileInfo>
#include <QHash>

namespace {

struct Transfers {
    std::mutex mutex;
    /// How many work on it.
    QHash<QString, int> places;
};

Transfers& transfers()
{
    // Never destroyed: background queues may still copy while the process exits.
    static auto* transfers = new Transfers;
    return *transfers;
}

/// The items without a link on the way to them. Thousands may lie in one folder.
QStringList placesOf(const QStringList& paths)
{
    QHash<QString, QString> folders;
    QStringList places;
    for (const auto& path : paths) {
        const QFileInfo item(path);
        auto folder = folders.constFind(item.path());
        if (folder == folders.constEnd())
            folder = folders.insert(item.path(), behindLinks(item.path()));
        places.append(*folder + '/' + item.fileName());
    }
    return places;
}

/// Is the place in the list, or a folder that holds it?
template <class List> bool coversPlace(const List& list, const QString& place)
{
    return list.contains(place)
        || (place.contains('/') && coversPlace(list, place.left(place.lastIndexOf('/'))));
}

}

ItemsInTransfer::ItemsInTransfer(const QStringList& paths)
    : m_places(placesOf(paths))
{
    std::scoped_lock lock(transfers().mutex);
    for (const auto& place : m_places)
        ++transfers().places[place];
}

ItemsInTransfer::~ItemsInTransfer()
{
    std::scoped_lock lock(transfers().mutex);
    auto& places = transfers().places;
    for (const auto& place : m_places) {
        if (--places[place] == 0)
            places.remove(place);
    }
}

void ItemsInTransfer::refuseRemoval(const QStringList& paths)
{
    const auto removed = placesOf(paths);
    const QSet<QString> removedPlaces(removed.begin(), removed.end());
    std::scoped_lock lock(transfers().mutex);
    const auto& places = transfers().places;
    const auto refuse = [](const QString& place) {
        throw MenuActionError(MenuActionError::OperationFailed,
            localized("「%@」还在复制或移动。请等它完成后再删除。如果您已取消，它还在等待磁盘响应。",
                QFileInfo(place).fileName()));
    };
    for (const auto& place : removed) {
        if (coversPlace(places, place))
            refuse(place);
    }
    for (auto place = places.keyBegin(); place != places.keyEnd(); ++place) {
        if (coversPlace(removedPlaces, *place))
            refuse(*place);
    }
}
