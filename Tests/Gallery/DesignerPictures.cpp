#include "Tests/Gallery/DesignerPictures.h"

#include "Features/MenuEditor/ViewModels/MenuDataSource.h"
#include "Features/MenuEditor/Views/Designer/MenuDesignerView.h"
#include "Features/MenuEditor/Views/DragPayload.h"
#include "Tests/Gallery/WindowPictures.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QDragMoveEvent>
#include <QMimeData>

namespace {

/// Holds the item over this place of the outline, and takes it away at the end of the scope.
class HeldItem {
public:
    HeldItem(QWidget* viewport, const QPoint& place, const MenuItem& item)
        : m_viewport(viewport)
        , m_data(DragPayload::mimeData(
              { DragPayload::ofItem(*item.id, MenuDisplayType::ContextMenu) }))
    {
        QDragEnterEvent enter(place, Qt::MoveAction, m_data.get(), Qt::LeftButton, {});
        QApplication::sendEvent(m_viewport, &enter);
        QDragMoveEvent move(place, Qt::MoveAction, m_data.get(), Qt::LeftButton, {});
        QApplication::sendEvent(m_viewport, &move);
    }
    ~HeldItem()
    {
        QDragLeaveEvent leave;
        QApplication::sendEvent(m_viewport, &leave);
    }

private:
    QWidget* m_viewport;
    std::unique_ptr<QMimeData> m_data;
};

}

void saveDesignerPictures(const QString& prefix)
{
    auto source = std::make_shared<MenuDataSource>(MenuLocation::context);
    MenuDesignerView designer(MenuDisplayType::ContextMenu);
    designer.setDataSource(source);
    designer.resize(430, 600);
    designer.show();
    const auto first = source->siblings({}).first();
    designer.selectAndReveal(first);
    savePicture(designer, prefix + "designer.png");

    auto off = first;
    off.enabled = false;
    source->updateMenuItem(off);
    designer.reloadItem(off);
    auto* outline = designer.findChild<QAbstractItemView*>();
    {
        const HeldItem held(outline->viewport(), { 100, 84 }, source->siblings({}).last());
        savePicture(designer, prefix + "designer-gap.png");
    }
    {
        const HeldItem held(outline->viewport(), { 100, 14 }, source->siblings({}).last());
        savePicture(designer, prefix + "designer-onto.png");
    }
    source->setSearchFilter("zzz");
    designer.reloadAndExpandAll();
    savePicture(designer, prefix + "designer-none.png");
    source->setSearchFilter({});
    off.enabled = true;
    source->updateMenuItem(off);
}
