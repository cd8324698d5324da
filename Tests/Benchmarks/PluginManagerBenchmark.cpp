// How long the plugin manager takes to make its rows, to search them, to show and to scroll them.

#include "Core/PluginHost/PluginStoreService.h"
#include "Features/PluginManager/Controllers/PluginManagerSplitViewController.h"
#include "Features/PluginManager/Controllers/PluginTableView.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Tests/Support/InstalledPlugin.h"
#include "Tests/Support/StoreServer.h"
#include "Tests/Support/Substitute.h"
#include "Tests/Support/TestContainer.h"
#include "Tests/Support/Timing.h"

#include <cstdio>
#include <QApplication>
#include <QScrollBar>
#include <QTest>

namespace {

// Besides deciding how many plugins are made, these are the counts that waitForRows expects in the
// lists. "number100" in the search keyword needs more than 100 plugins to match one.
constexpr int pluginCount = 200;
constexpr int listingCount = 20;

using Plugins = std::vector<std::unique_ptr<InstalledPlugin>>;

void measure(const char* name, const std::function<void(int round)>& work)
{
    measureRounds(name, 20, work);
}

// Saves the same 512 × 512 picture into each plugin's folder under the name that its manifest
// gives, so each row has an icon file. The caller keeps the result for as long as the plugins are
// needed.
Plugins installPlugins()
{
    Plugins plugins;
    QImage icon(512, 512, QImage::Format_RGB32);
    icon.fill(Qt::darkCyan);
    for (int number = 0; number < pluginCount; ++number) {
        const auto id = QStringLiteral("com.example.number%1").arg(number);
        plugins.push_back(
            std::make_unique<InstalledPlugin>(id, QByteArray(), R"(, "icon": "icon.png")"));
        icon.save(plugins.back()->path("icon.png"));
    }
    return plugins;
}

// Joins the entries "com.example.offered0" to "com.example.offered19", each with an empty object,
// into one JSON object for the store.
QByteArray listings()
{
    QByteArrayList listings;
    for (int number = 0; number < listingCount; ++number)
        listings << R"("com.example.offered)" + QByteArray::number(number) + R"(": {})";
    return '{' + listings.join(',') + '}';
}

// Lists fill while the event loop runs, which qWaitFor keeps going until the count is right. If it
// never is, qFatal ends the program, as times for a partly filled list would mean nothing.
void waitForRows(const PluginListViewModel& list, PluginDisplayCategory category, int count)
{
    if (!QTest::qWaitFor([&] { return list.itemCount(category) == count; }))
        qFatal("The plugins are missing");
}

void measureRows()
{
    PluginListViewModel list;
    list.loadAllPlugins();
    waitForRows(list, PluginDisplayCategory::Installed, pluginCount);
    waitForRows(list, PluginDisplayCategory::All, listingCount);

    measure("Making the rows", [&](int) { list.refreshDisplayItems(); });
    const QString keyword = "com.example.number100";
    // Round 0 sends "c", round 1 "co" and so on, like a person typing. The keyword has 21
    // characters, enough for 20 rounds.
    measure("One more letter",
        [&](int round) { list.searchKeywordInput.send(keyword.first(round + 1)); });
}

void measureWindow()
{
    PluginManagerSplitViewController manager;
    manager.view()->resize(1000, 600);
    manager.view()->show();
    auto& list = manager.list().viewModel();
    waitForRows(list, PluginDisplayCategory::Installed, pluginCount);

    // Unlike "Making the rows", this includes drawing them, as the whole window is grabbed after
    // the refresh.
    measure("New list", [&](int) {
        list.refreshDisplayItems();
        manager.view()->grab();
    });
    auto& table = manager.list().table();
    // The position follows from the round: with a single step of 20, round 3 scrolls to 60. Each
    // round thus moves one step further and draws the table there.
    measure("Step of scrolling", [&](int round) {
        table.verticalScrollBar()->setValue(round * table.verticalScrollBar()->singleStep());
        table.grab();
    });
}

}

int main(int argumentCount, char** arguments)
{
    // Requests to the local store server must not go through a proxy that the environment names.
    qputenv("no_proxy", "127.0.0.1");
    const TestContainer container;
    const QApplication application(argumentCount, arguments);
    Appearance::shared().install();

    const QTemporaryDir offered;
    Files::replaceContents(offered.filePath("store.json"), listings());
    const StoreServer server(offered.path());
    PluginStoreService store({ .baseURL = server.address() });
    // Locals are destroyed in reverse order, so the substitute goes before the store it was given,
    // and the store before its server.
    const Substitute<PluginStoreService> substitute(store);
    const auto plugins = installPlugins();
    std::printf("%d plugins, %d listings\n", pluginCount, listingCount);
    measureRows();
    measureWindow();
}
