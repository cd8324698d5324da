// How long menus and edits take in the user's database. A query that takes longer than 20 ms
// counts as slow.

#include "Core/Data/AppDatabase.h"
#include "Core/Data/MenuManager.h"
#include "Tests/Support/TestContainer.h"
#include "Tests/Support/Timing.h"

#include <QCoreApplication>

int main(int argumentCount, char** arguments)
{
    const QCoreApplication application(argumentCount, arguments);
    TestContainer container;
    MenuManager menus(container.database());
    constexpr auto rounds = 200;

    measureRounds("Open an existing database", rounds, [&](int) {
        AppDatabase(container.path("Tevolta.db"), {}, [](const MenuTemplate&) { return false; });
    });
    measureRounds("Top level with all submenus", rounds, [&](int) {
        for (const auto& item : menus.fetchTopLevel(MenuLocation::context)) {
            if (item.isSubmenu())
                menus.fetchSubmenu(*item.id);
        }
    });
    auto item = menus.save(MenuItem("Edited", ActionType::script));
    measureRounds("Save an edit", rounds, [&](int) { item = menus.save(item); });
    return 0;
}
