// How long menus and edits take in the user's database. A query that takes longer than 20 ms
// counts as slow.

#include "Core/Data/AppDatabase.h"
#include "Core/Data/MenuManager.h"
#include "Tests/Support/TestContainer.h"
#include "Tests/Support/Timing.h"

#include <QCoreApplication>

namespace {

void measure(const char* name, const std::function<void()>& work)
{
    measureRounds(name, 200, [&](int) { work(); });
}

}

int main(int argumentCount, char** arguments)
{
    const QCoreApplication application(argumentCount, arguments);
    TestContainer container;
    MenuManager menus(container.database());

    measure("Open an existing database", [&] {
        AppDatabase(container.path("Tevolta.db"), {}, [](const MenuTemplate&) { return false; });
    });
    measure("Top level with all submenus", [&] {
        for (const auto& item : menus.fetchTopLevel(MenuLocation::context)) {
            if (item.isSubmenu())
                menus.fetchSubmenu(*item.id);
        }
    });
    auto item = menus.save(MenuItem("Edited", ActionType::script));
    measure("Save an edit", [&] { item = menus.save(item); });
    return 0;
}
