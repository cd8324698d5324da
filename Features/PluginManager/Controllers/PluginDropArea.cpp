#include "Features/PluginManager/Controllers/PluginDropArea.h"

#include "Core/PluginHost/PluginPackage.h"
#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/Background.h"

#include <QDropEvent>
#include <QMimeData>

using namespace std::chrono_literals;

namespace {

/// Empty without one. The first file alone counts.
QString packageIn(const QMimeData& data)
{
    const auto path = FileAddress::localPaths(data.urls()).value(0);
    const auto isFolder = [path] { return Files::exists(path + "/plugin.json"); };
    const bool isPackage
        = PluginPackage::isArchive(path) || answerWithin(1s, isFolder).value_or(false);
    return isPackage ? path : QString();
}

}

PluginDropArea::PluginDropArea() { setAcceptDrops(true); }

void PluginDropArea::dragEnterEvent(QDragEnterEvent* event)
{
    m_package = packageIn(*event->mimeData());
    accept(*event);
}

void PluginDropArea::dragMoveEvent(QDragMoveEvent* event) { accept(*event); }

void PluginDropArea::dropEvent(QDropEvent* event)
{
    accept(*event);
    if (event->isAccepted())
        Q_EMIT packageDropped(m_package);
}

void PluginDropArea::accept(QDropEvent& event) const
{
    if (m_package.isEmpty())
        return event.ignore();
    event.setDropAction(Qt::CopyAction);
    event.accept();
}
