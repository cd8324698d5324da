/*
 * Prints the menu for a folder and a selection as indented text, or sends a choice from it as a
 * “menuExecute” message. Both ways begin with the same absolute paths. The choice is sent without
 * building the menu first.
 */
#include "Core/Actions/MenuBuilder.h"
#include "Core/Data/MenuContext.h"
#include "Core/Data/MenuItem.h"
#include "Core/Data/MenuManager.h"
#include "Core/IPC/Wormhole.h"
#include "Core/Plugins/PluginAvailabilityChecker.h"

#include <cstdio>
#include <QCommandLineParser>
#include <QCoreApplication>
#include <QFileInfo>

namespace {

// Goes down into submenus, four spaces further in at each level.
void print(const MenuEntry& entry, int depth)
{
    const auto indent = QString(depth * 4, ' ');
    const auto line = entry.kind == MenuEntry::Kind::Separator
        ? indent + "--------"
        : indent + QString::number(entry.tag) + "  " + entry.title;
    std::puts(qUtf8Printable(line));
    if (entry.submenu) {
        for (const auto& child : entry.submenu->entries)
            print(child, depth + 1);
    }
}

}

/// Plays the file manager's extension: prints the menu for a selection, or chooses from it.
int main(int argc, char** argv)
{
    QCoreApplication application(argc, argv);
    QCommandLineParser arguments;
    const QCommandLineOption choose("choose", "Sends the click on this entry.", "id");
    arguments.addHelpOption();
    arguments.addOption(choose);
    arguments.addPositionalArgument("folder", "The folder that is shown.");
    arguments.addPositionalArgument("items", "What is selected in it.", "[items...]");
    arguments.process(application);
    if (arguments.positionalArguments().isEmpty())
        arguments.showHelp(1);

    // The receiver may run in another folder, where relative paths would lead elsewhere.
    QStringList paths;
    for (const auto& path : arguments.positionalArguments())
        paths.append(QFileInfo(path).absoluteFilePath());
    // The first path is the shown folder; what remains is the selection, which may be empty.
    const auto folder = paths.takeFirst();

    if (arguments.isSet(choose)) {
        Wormhole::shared().passMessage(
            Value::dictionary({ { "itemId", arguments.value(choose).toLongLong() },
                { "files", paths }, { "currentDirectory", folder } }),
            "menuExecute");
        return 0;
    }

    auto tree = MenuManager::shared().fetchTree(MenuLocation::context);
    // Changes the tree in place, so it has to come before the builder gets the submenus.
    PluginAvailabilityChecker::removeRefused(tree);
    const MenuBuilder builder(tree.submenus, {}, {});
    const MenuContext context(folder, paths);
    Menu menu;
    for (const auto& item : tree.topLevel) {
        // Items for which the builder gives no entry in this context are left out.
        if (auto entry = builder.buildMenuItem(item, &context))
            menu.entries.append(std::move(*entry));
    }
    // Has to wait for the whole menu, as left-out items can bring separators together.
    MenuBuilder::removeRedundantSeparators(menu);
    for (const auto& entry : menu.entries)
        print(entry, 0);
    return 0;
}
