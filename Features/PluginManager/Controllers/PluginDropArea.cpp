#include "Features/PluginManager/Controllers/PluginDropArea.h"

#include "Core/PluginHost/PluginPackage.h"
#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Base/Files/Files.h"

#include <QDropEvent>
#include <QMimeData>

namespace {

/// Empty without one. The first file alone counts.
QString packageIn(const QMimeData& data)
{
    const auto path = FileAddress::localPaths(data.urls()).value(0);
    const bool isPackage = PluginPackage::isArchive(path)
        || (Files::isFolder(path) && Files::exists(path + "/plugin.json"));
    return isPackage ? path : QString();
}

void acceptPackage(QDropEvent& event)
{
    if (packageIn(*event.mimeData()).isEmpty())
        return event.ignore();
    event.setDropAction(Qt::CopyAction);
    event.accept();
}

}

PluginDropArea::PluginDropArea() { setAcceptDrops(true); }

void PluginDropArea::dragEnterEvent(QDragEnterEvent* event) { acceptPackage(*event); }

void PluginDropArea::dragMoveEvent(QDragMoveEvent* event) { acceptPackage(*event); }

void PluginDropArea::dropEvent(QDropEvent* event)
{
    acceptPackage(*event);
    if (event->isAccepted())
        Q_EMIT packageDropped(packageIn(*event->mimeData()));
}
