/*
 * Takes the menu editor through its smallest size, library searches, a hint and three alerts,
 * saving a picture of each. It works on the real window, preferences and database, so temporary
 * changes are reversed as it goes. Where the views follow with a delay, the code waits before the
 * picture. Alerts are found by comparing the windows before and after the action that brings them.
 */
#include "Tests/Gallery/EditorPictures.h"

#include "App/MainWindowController.h"
#include "Common/Views/OutlineView.h"
#include "Common/Views/SearchField.h"
#include "Core/Data/AppDatabase.h"
#include "Core/Data/Preferences.h"
#include "Features/MenuEditor/Controllers/MenuEditorSplitViewController.h"
#include "Features/MenuEditor/ViewModels/MenuDataSource.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Tests/Gallery/WindowPictures.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QMenu>
#include <QTest>
#include <SQLiteCpp/Database.h>

namespace {

/// Searches begin after a pause in typing, and preferences travel over the bus.
void waitForFollowers()
{
    QElapsedTimer timer;
    timer.start();
    while (!timer.hasExpired(400))
        QApplication::processEvents(QEventLoop::AllEvents, 20);
}

/// Acts, takes the picture of the alert that this brings, and dismisses it.
void saveAlert(const QString& path, const std::function<void()>& act)
{
    // Alerts that are open already are left alone. The action must return while its alert is still
    // open, since the picture is taken afterwards.
    const auto earlier = QApplication::topLevelWidgets();
    act();
    for (const auto& window : presentWindows()) {
        if (!window || window->objectName() != QLatin1String(Alert::windowName)
            || earlier.contains(window.data()))
            continue;
        savePicture(*window, path);
        window->close();
    }
    QApplication::processEvents();
}

/// The menu of a template that the user has made.
void saveLibraryMenu(const QString& prefix, MenuTemplateViewController& library)
{
    const QString title = "xyz";
    MenuTemplate ownTemplate(title, ActionType::script, false, 0);
    ownTemplate.category = rawValue(MenuGroup::customScripts);
    // The template is captured by reference, so what insert changes in it is kept. The copy for
    // the library is made after that, and the removal below needs the id.
    AppDatabase::shared().write([&](SQLite::Database& database) { ownTemplate.insert(database); });
    library.loadTemplates({ std::make_shared<MenuTemplate>(ownTemplate) });

    auto* outline = library.view()->findChild<OutlineView*>();
    const auto row = outline->model()->index(0, 0, outline->model()->index(0, 0));
    const auto place = outline->visualRect(row).center();
    // The click comes before the menu is made, at the row the menu is meant for. The menu then
    // opens at the same point, converted to screen coordinates.
    QTest::mouseClick(outline->viewport(), Qt::RightButton, {}, place);
    auto* menu = library.makeContextMenu().release();
    outline->popUp(menu, outline->viewport()->mapToGlobal(place));
    savePicture(*menu, prefix + "library-menu.png");
    savePicture(*library.view(), prefix + "library-clicked.png");
    menu->close();

    // Takes the sample out of the database again and fills the library with what is really there.
    MenuTemplateManager::shared().remove(*ownTemplate.id);
    library.loadTemplates(MenuTemplateManager::shared().fetchAll());
}

// While an object of this class lives, SQLite refuses every update of a row in menu_items;
// inserting and deleting still work. Two can't exist at once, because the trigger has a fixed
// name.
class DiskFull {
public:
    DiskFull()
    {
        execute("CREATE TRIGGER refuse BEFORE UPDATE ON menu_items "
                "BEGIN SELECT RAISE(ABORT, 'disk full'); END");
    }
    ~DiskFull() { execute("DROP TRIGGER refuse"); }

private:
    static void execute(const char* statement)
    {
        AppDatabase::shared().write([=](SQLite::Database& database) { database.exec(statement); });
    }
};

}

void saveEditorPictures(const QString& prefix, MainWindowController& mainWindow)
{
    auto& window = mainWindow.window();
    const auto normalSize = window.size();
    // What a small screen leaves.
    window.setMinimumSize(960, 540);
    // The minimum has been lowered above, so the window can shrink to 960 by 540.
    window.resize(window.minimumSize());
    savePicture(window, prefix + "editor-smallest.png");
    window.resize(normalSize);

    // Throws std::bad_cast unless the menu editor is the selected tab.
    auto& editor = dynamic_cast<MenuEditorSplitViewController&>(
        mainWindow.tabViewController().selectedController());
    auto* library = editor.templates().view();
    auto* search = library->findChild<SearchField*>();
    for (const auto& [name, keyword] :
        { std::pair("search", "py"), std::pair("no-match", "xyz") }) {
        search->setText(keyword);
        waitForFollowers();
        savePicture(*library, prefix + "library-" + name + ".png");
    }
    // Has to run before the search is cleared: the field still holds "xyz" from the last round,
    // which is the title of the sample template.
    saveLibraryMenu(prefix, editor.templates());
    search->clear();
    waitForFollowers();

    Preferences::finderSyncEnabled.setValue(false);
    waitForFollowers();
    savePicture(*editor.designer().view(), prefix + "editor-hint.png");
    Preferences::finderSyncEnabled.setValue(true);
    waitForFollowers();

    saveAlert(prefix + "alert-restore.png",
        [&] { editor.designer().viewModel().restoreDefaultsTapped.send({}); });
    saveAlert(prefix + "alert-refused.png", [&] {
        const auto resident
            = std::make_shared<MenuTemplate>("Clipboard", ActionType::plugin, false, 0);
        // This is what sets the template apart from one that could be added to the menu.
        resident->showInContextMenu = false;
        editor.templates().viewModel().addToEditorTapped.send(resident);
    });
    saveAlert(prefix + "alert-not-saved.png", [&] {
        // Must be alive during the update below. It goes at the end of the lambda, so the table
        // can be written again before the alert is pictured.
        const DiskFull diskFull;
        auto& tree = *editor.designer().dataSource();
        auto item = tree.displayedTopLevelItems().first();
        item.title += "!";
        tree.updateMenuItem(item);
    });
}
