/*
 * Puts the live menu designer of the main window into one state after another and saves a picture
 * of each. All steps work on the same data source and view, so each one puts back what it changed
 * before the next begins. A change goes into the data source first, and the view is then reloaded
 * to show it. The tour comes last and is clicked through to its closing alert.
 */
#include "Tests/Gallery/DesignerPictures.h"

#include "App/MainWindowController.h"
#include "Features/MenuEditor/Controllers/MenuEditorSplitViewController.h"
#include "Features/MenuEditor/ViewModels/MenuDataSource.h"
#include "Features/MenuEditor/Views/Designer/MenuDesignerView.h"
#include "Features/MenuEditor/Views/DragPayload.h"
#include "Features/MenuEditor/Views/Onboarding/OnboardingBubble.h"
#include "Platform/Base/Localized.h"
#include "Tests/Gallery/WindowPictures.h"
#include "Tests/Support/UserActs.h"

#include <QApplication>
#include <QDragMoveEvent>
#include <QMenu>
#include <QMimeData>
#include <QPushButton>
#include <QTest>
#include <QTreeView>

namespace {

/// Takes a picture while the item is held over this row, at this part of its height.
void saveDrag(
    const QString& path, MenuDesignerView& designer, const MenuItem& item, int row, double part)
{
    // The row counts among the children of the first top-level row. A part of 0.1 lies near the
    // upper edge: in a row 40 pixels high the pointer is 4 pixels below its top.
    auto* outline = designer.findChild<QTreeView*>();
    auto* rows = outline->model();
    const auto place = outline->visualRect(rows->index(row, 0, rows->index(0, 0)));
    const QPoint pointer(place.left() + 60, place.top() + int(part * place.height()));
    const std::unique_ptr<QMimeData> data(
        DragPayload::mimeData({ DragPayload::ofItem(*item.id, MenuDisplayType::ContextMenu) }));

    // Qt passes moves on to the widget that accepted the enter event, so the enter has to come
    // first. The events hold only a plain pointer to the data, which must outlive them.
    QDragEnterEvent enter(pointer, Qt::MoveAction, data.get(), Qt::LeftButton, {});
    QApplication::sendEvent(outline->viewport(), &enter);
    QDragMoveEvent move(pointer, Qt::MoveAction, data.get(), Qt::LeftButton, {});
    QApplication::sendEvent(outline->viewport(), &move);
    // Taken before the leave event, which ends the drag for the view.
    savePicture(designer, path);
    QDragLeaveEvent leave;
    QApplication::sendEvent(outline->viewport(), &leave);
}

/// The steps of the first tour, and the alert after it.
void saveTour(const QString& prefix, MenuEditorSplitViewController& editor, QWidget& window)
{
    editor.showOnboardingIfNeeded(true);
    for (int step = 1; step <= 3; ++step) {
        auto* bubble = window.findChild<OnboardingBubble*>();
        // The bubble is looked up again in each round, as the one of the last step may be gone.
        // There is no time limit.
        while (!bubble || !bubble->isVisible()) {
            QTest::qWait(20);
            bubble = window.findChild<OnboardingBubble*>();
        }
        savePicture(window, prefix + "tour-" + QString::number(step) + ".png");
        bubble->buttons().last()->click();
    }
    auto* alert = UserActs::openAlert(localized("开始使用 Tevolta Pro"));
    savePicture(*alert, prefix + "tour-end.png");
    UserActs::press(*alert, localized("好"));
}

}

void saveDesignerPictures(const QString& prefix, MainWindowController& mainWindow)
{
    // Throws std::bad_cast unless the menu editor is the selected tab.
    auto& editor = dynamic_cast<MenuEditorSplitViewController&>(
        mainWindow.tabViewController().selectedController());
    auto& designer = editor.designer().designerView();
    auto& tree = *designer.dataSource();

    // These are copies, so a change shows only after updateMenuItem and a reload. The top level
    // must not be empty.
    auto group = tree.siblings({}).first();
    const auto dragged = tree.siblings({}).last();
    group.enabled = false;
    tree.updateMenuItem(group);
    designer.reloadItem(group);
    saveDrag(prefix + "designer-gap.png", designer, dragged, 2, 0.1);
    group.enabled = true;
    tree.updateMenuItem(group);
    designer.reloadItem(group);

    for (const auto& [name, keyword] : { std::pair("search", "p"), std::pair("no-match", "xyz") }) {
        tree.setSearchFilter(keyword);
        designer.reloadAndExpandAll();
        savePicture(designer, prefix + "designer-" + name + ".png");
    }
    tree.setSearchFilter({});
    designer.reloadAndExpandAll();

    // Released from its smart pointer, so it's deleted by hand below. popup returns at once, which
    // leaves time for the picture.
    auto* menu = designer.makeContextMenu().release();
    menu->popup({ 40, 40 });
    savePicture(*menu, prefix + "designer-menu.png");
    delete menu;

    tree.removeMenuItems(tree.allMenuItems());
    designer.reloadAndExpandAll();
    savePicture(designer, prefix + "designer-empty.png");
    // A single undo has to bring back all items, so their removal must count as one step.
    tree.undoManager().undo();
    designer.reloadAndExpandAll();

    saveTour(prefix, editor, mainWindow.window());
}
