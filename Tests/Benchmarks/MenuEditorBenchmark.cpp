// How long an edit in the menu editor takes, from the person's act to the drawn row.

#include "Core/Data/AppDatabase.h"
#include "Features/MenuEditor/Controllers/MenuEditorSplitViewController.h"
#include "Features/MenuEditor/Controllers/OnboardingGuide.h"
#include "Features/MenuEditor/ViewModels/MenuDataSource.h"
#include "Features/MenuEditor/Views/Designer/MenuDesignerView.h"
#include "Features/MenuEditor/Views/DragPayload.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Tests/Support/ManualClock.h"
#include "Tests/Support/TestContainer.h"
#include "Tests/Support/Timing.h"

#include <cstdio>
#include <QApplication>
#include <QDragMoveEvent>
#include <QLineEdit>
#include <QMimeData>
#include <QTest>
#include <QTreeView>

namespace {

/// `prepare` isn't measured.
void measure(
    const char* name, QWidget& window, const std::function<void(int round)>& work,
    const std::function<void()>& prepare = [] {})
{
    // grab() renders the window at once, so layout and painting fall into the measured round
    // instead of waiting for a paint event.
    const auto workAndDraw = [&](int round) {
        work(round);
        window.grab();
    };
    measureRounds(name, 20, workAndDraw, prepare);
}

void measureEditor()
{
    // The editor runs on this clock, so the searches below can let a second pass without spending
    // it in the measurement.
    ManualClock clock;
    MenuEditorSplitViewController editor(MenuDisplayType::ContextMenu, clock);
    auto& window = *editor.view();
    window.resize(1000, 600);
    window.show();
    auto& tree = *editor.designer().dataSource();
    std::printf("%d items\n", int(tree.allMenuItems().size()));

    // The number goes in front of the current title, so each call makes a real change: "Item"
    // becomes "1Item", then "21Item". The row has to be reloaded separately after the data source
    // has the new title.
    const auto rename = [&](int round) {
        auto item = tree.displayedTopLevelItems().first();
        item.title = QString::number(round) + item.title;
        tree.updateMenuItem(item);
        editor.designer().designerView().reloadItem(item);
    };
    // Changes between which nothing returns to an event loop would be undone together.
    const auto endUserEvent
        = [] { QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete); };
    measure("Rename", window, rename, endUserEvent);
    measure(
        "Undo", window, [&](int) { editor.performEditCommand(EditCommand::Undo); },
        [&] {
            // Each round needs a fresh edit to take back. The previous user event is closed first,
            // so that this rename is undone alone. All of it happens in the unmeasured
            // preparation.
            endUserEvent();
            rename(1);
            QApplication::processEvents();
        });
    const std::pair<const char*, ViewController*> searches[] {
        { "One letter in the library", &editor.templates() },
        { "One letter in the menu", &editor.designer() },
    };
    for (const auto& [name, pane] : searches) {
        auto* field = pane->view()->findChild<QLineEdit*>();
        measure(name, window, [&](int round) {
            // Odd rounds set "a", even ones "ab". Setting the same text again would emit no
            // change, and there would be no search to measure.
            field->setText(round % 2 ? "a" : "ab");
            clock.advance(std::chrono::seconds(1));
        });
        // The pane gets its full list back before the next measurement, as the clicks and drags
        // below need unfiltered rows.
        field->clear();
        clock.advance(std::chrono::seconds(1));
    }

    auto* outline = editor.designer().view()->findChild<QTreeView*>();
    // Goes through the first five top rows in turn, so that no round aims at the row of the round
    // before.
    const auto place = [&](int round) {
        return outline->visualRect(outline->model()->index(round % 5, 0)).center();
    };
    outline->collapseAll();
    measure("From a click to the form", window, [&](int round) {
        QTest::mouseClick(outline->viewport(), Qt::LeftButton, {}, place(round));
    });
    // A drag event only points to its data, so this object has to outlive all the rounds.
    const std::unique_ptr<QMimeData> dragged(DragPayload::mimeData(
        { DragPayload::ofItem(*tree.allMenuItems().last().id, MenuDisplayType::ContextMenu) }));
    measure("One step of a drag", window, [&](int round) {
        QDragMoveEvent step(place(round), Qt::MoveAction, dragged.get(), Qt::LeftButton, {});
        QApplication::sendEvent(outline->viewport(), &step);
    });
}

}

int main(int argumentCount, char** arguments)
{
    const TestContainer container;
    const QApplication application(argumentCount, arguments);
    Appearance::shared().install();
    UserDefaults::standard().setValue(OnboardingGuide::hasShownKey, true);

    measureEditor();
    // After the run with the initial menu come two more with 500 items added each time.
    // measureEditor makes a new editor on each call, so nothing is left over from the run before.
    for (int round = 0; round < 2; ++round) {
        QList<MenuItem> items;
        while (items.size() < 500)
            items.append(MenuItem("Item " + QString::number(items.size()), ActionType::script));
        MenuManager::shared().save(items);
        measureEditor();
    }
    return 0;
}
