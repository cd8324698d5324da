/*
 * Builds the inspectors of menu items outside the main window and saves a picture of each of their
 * tabs, then pictures the shortcut fields and the pickers. One sample item feeds all inspectors,
 * varied only by action type and location. Everything lives in temporary widgets that go at the
 * end of their scope, and no step depends on an earlier one.
 */
#include "Tests/Gallery/InspectorPictures.h"

#include "Common/Views/SegmentedControl.h"
#include "Common/Views/ShortcutRecorderField.h"
#include "Features/MenuEditor/Views/Inspector/EmptyInspectorView.h"
#include "Features/MenuEditor/Views/Inspector/IconGridPicker.h"
#include "Features/MenuEditor/Views/Inspector/MenuInspector.h"
#include "Features/MenuEditor/Views/Inspector/StatusBarMenuInspector.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Desktop/Dialogs/ApplicationPanel.h"
#include "Tests/Gallery/WindowPictures.h"

#include <QApplication>
#include <QDialog>
#include <QListView>
#include <QTest>
#include <QVBoxLayout>

namespace {

constexpr QSize paneSize(280, 560);

// Fills in the fields for all action types at once, so each inspector finds the ones it shows.
MenuItem itemOf(const QString& actionType, const QString& location = MenuLocation::context)
{
    const auto isChinese = Bundle::preferredLanguage() == QLatin1String("zh");
    MenuItem item(isChinese ? "统计字数" : "Count Words", actionType, location);
    item.iconType = IconType::sfSymbol;
    item.iconPath = "list.number";
    item.targetPath = "/home/user/Documents/Projects/Tevolta";
    item.scriptContent = "for file in \"$@\"; do\n\twc -w \"$file\"\ndone";
    item.scriptEnvPath = "/usr/local/bin:/usr/bin";
    item.fileMatchType = MatchType::regex;
    // The first pattern is a valid regular expression; the second has an open bracket and isn't,
    // so both cases are in the picture.
    item.setFileMatchPatternList(QStringList { "\\.txt$", "[abc" });
    item.showOnFolders = false;
    item.playSound = true;
    item.shortcutKey = "⌥⌘K";
    if (actionType == ActionType::plugin)
        item.pluginId = "com.example.wordcount";
    return item;
}

// The inspector must contain a segmented control. Three tabs would give files ending in -0, -1 and
// -2, and the first tab is selected again at the end.
void saveTabs(QWidget& inspector, const QString& name)
{
    inspector.resize(paneSize);
    inspector.show();
    auto* tabs = inspector.findChild<SegmentedControl*>();
    for (int index = 0; index < tabs->count(); ++index) {
        tabs->setCurrentIndex(index);
        savePicture(inspector, name + '-' + QString::number(index) + ".png");
    }
    tabs->setCurrentIndex(0);
}

void saveInspectors(const QString& prefix)
{
    for (const auto& actionType : { ActionType::script, ActionType::newFile, ActionType::openWith,
             ActionType::copyTo, ActionType::plugin }) {
        // The weak pointer is empty, so the view model has no data source to reach and the user's
        // menu stays as it is.
        MenuInspector inspector(std::make_shared<MenuInspectorViewModel>(
            itemOf(actionType), std::weak_ptr<MenuDataSource>()));
        saveTabs(inspector, prefix + "inspector-" + actionType);
    }
    StatusBarMenuInspector inspector(std::make_shared<StatusBarMenuInspectorViewModel>(
        itemOf(ActionType::script, MenuLocation::statusBar), std::weak_ptr<MenuDataSource>()));
    saveTabs(inspector, prefix + "inspector-status-bar");
    EmptyInspectorView empty;
    empty.resize(paneSize);
    empty.show();
    savePicture(empty, prefix + "inspector-empty.png");
}

void saveRecorder(const QString& prefix)
{
    QWidget window;
    auto* layout = new QVBoxLayout(&window);
    ShortcutRecorderField* fields[3];
    // The reference to the pointer fills the array while the layout gives each field to the
    // window, which deletes them.
    for (auto*& field : fields)
        layout->addWidget(field = new ShortcutRecorderField);
    fields[1]->setShortcutString("⌥⌘K");
    window.resize(268, 120);
    window.show();
    // The three fields show no shortcut, a set one and one just clicked. The click needs the
    // window to be shown first.
    QTest::mouseClick(fields[2], Qt::LeftButton);
    savePicture(window, prefix + "shortcut-recorder.png");
}

void savePickers(const QString& prefix)
{
    QWidget owner;
    owner.show();
    const auto save = [&](const QString& name) {
        // The picker is found as a child of the owner, so it must have opened without blocking.
        auto* dialog = owner.findChild<QDialog*>();
        // Makes the third entry current. A dialog without a list is pictured as it is.
        if (auto* grid = dialog->findChild<QListView*>())
            grid->setCurrentIndex(grid->model()->index(2, 0));
        savePicture(*dialog, prefix + name);
        // Has to go before the next picker opens, or the search among the owner's children could
        // find this one again.
        delete dialog;
    };
    IconGridPicker::symbolPicker(&owner)->show([](const auto&) {});
    save("icon-symbols.png");
    IconGridPicker::builtinIconPicker(&owner)->show([](const auto&) {});
    save("icon-builtin.png");
    ApplicationPanel { .title = "Tevolta" }.choose(&owner, [](const auto&) {});
    save("application-panel.png");
}

}

void saveInspectorPictures(const QString& prefix)
{
    saveInspectors(prefix);
    saveRecorder(prefix);
    savePickers(prefix);
}
