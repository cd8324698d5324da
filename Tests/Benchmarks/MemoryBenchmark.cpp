// Prints how much memory the program takes for good when the same things happen again and again. A
// few bytes each time are caches and logs; what grows with every round is a leak. Of these things
// only those are measured that are named as arguments, if any.

#include "App/MainWindowController.h"
#include "Core/Data/MenuManager.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Core/UI/ChooserPanel.h"
#include "Core/UI/FormDialogController.h"
#include "Core/Updates/UpdaterService.h"
#include "Core/Updates/UpdateWindow.h"
#include "Features/MenuEditor/Controllers/OnboardingGuide.h"
#include "Features/Preferences/Controllers/PreferencesWindowController.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Dialogs/FilePanel.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Windows/WebPanels.h"
#include "Tests/Support/ActionRunner.h"
#include "Tests/Support/Background.h"
#include "Tests/Support/InstalledPlugin.h"
#include "Tests/Support/Processes.h"
#include "Tevolta_Plugin/FileManagerObject.h"

#include <cstdio>
#include <malloc.h>
#include <QApplication>
#include <QFileDialog>
#include <QPixmapCache>

namespace {

/// Memory that no other process shares, with what Lua and libraries take past the allocator.
qint64 ownKilobytes()
{
    // Returns free memory of the allocator to the system first; otherwise pages that are merely
    // kept for reuse would look like growth.
    malloc_trim(0);
    return kilobytesOf(getpid(), "Private_Dirty");
}

void handleEvents()
{
    // processEvents alone leaves out objects marked with deleteLater while no event loop runs.
    // They would pile up over the rounds and look like a leak.
    QApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    QApplication::processEvents();
}

// Runs the work in two equal series and reports the growth across the second. With 200 rounds the
// work happens 400 times; 64,000 bytes more after the second series print as 320 bytes each time.
// The kilobytes are the growth of the whole series, not divided.
void measure(const char* name, int rounds, const std::function<void()>& work)
{
    // Drops the program's own name. The rest must match the printed names exactly, so one with
    // spaces has to be passed as a single argument.
    const auto wanted = QCoreApplication::arguments().mid(1);
    if (!wanted.isEmpty() && !wanted.contains(QLatin1String(name)))
        return;
    const auto runAll = [&] {
        for (int round = 0; round < rounds; ++round) {
            work();
            handleEvents();
        }
        // Its size has a limit of its own.
        QPixmapCache::clear();
        // The two figures complement each other: uordblks counts bytes handed out by malloc and
        // not freed, while the private pages also show what was taken past it.
        return std::pair(ownKilobytes(), qint64(mallinfo2().uordblks));
    };
    // The first rounds fill caches.
    const auto [ownBefore, usedBefore] = runAll();
    const auto [own, used] = runAll();
    std::printf("%4d × %-28s %6lld kB more, %6lld bytes each time in use\n", rounds, name,
        static_cast<long long>(own - ownBefore),
        static_cast<long long>((used - usedBefore) / rounds));
    // Shows each result at once, and keeps it if a later measurement ends the program early.
    std::fflush(stdout);
}

void measureMenuRequests()
{
    MenuPictures pictures;
    FileManagerHost host;
    FinderSync finderSync(host, pictures);
    FileManagerObject extension(host, finderSync, pictures);
    // The objects above serve all the rounds, so growth comes from the requests and not from
    // setting up. The two files travel as one string, parted by a line break.
    measure("menu request", 1000,
        [&] { extension.Menu("items", "file:///tmp", { "file:///tmp/a\nfile:///tmp/b/" }); });
    measure("changed menu", 200, [&] {
        MenuManager::shared().notifyChange();
        handleEvents();
    });
}

void measureActions(ActionRunner& runner)
{
    MenuItem script("Script", ActionType::script);
    script.scriptContent = "echo done";
    script.notifyType = NotifyType::none;
    measure("script", 1000, [&] { runner.run(script, { "/tmp" }); });
    MenuItem folder("Size", ActionType::builtin);
    folder.actionTarget = BuiltinOperation::copyPath;
    measure("built-in operation", 1000, [&] { runner.run(folder, { "/tmp" }); });
}

void measurePlugins()
{
    PluginSignatureVerifier::shared().setAllowUnsignedPlugins(true);
    // The plugin starts a timer when it is loaded, so a reload may meet one that hasn't fired yet.
    const InstalledPlugin plugin(
        "com.example.resident", "app.timer.after(1000, function() end)", R"(, "type": "resident")");
    measure("reload of a plugin", 200,
        [] { inBackground([] { LuaPluginManager::shared().reloadAllPlugins(); }); });
}

template <class Window> void closeAll()
{
    // Goes through a copy of the list, so closing a window doesn't disturb the loop. The cast also
    // accepts derived classes: closeAll<QDialog> takes file dialogs too.
    for (auto* widget : QApplication::topLevelWidgets()) {
        if (auto* window = dynamic_cast<Window*>(widget))
            window->close();
    }
}

void measureWindows()
{
    // Set before the main window exists, so the guide counts as already shown and doesn't join the
    // measurement.
    UserDefaults::standard().setValue(OnboardingGuide::hasShownKey, true);
    MainWindowController mainWindow;
    // The same window is shown and closed again, so this finds what showing leaves behind, not
    // what creating does.
    measure("main window", 200, [&] {
        mainWindow.showWindow();
        handleEvents();
        mainWindow.window().close();
    });
    // The counter lives in the lambda and goes on from round to round, giving the tabs 1, 2, 0, 1
    // and so on. The window stays open between rounds.
    measure("tab of it", 200, [&, tab = 0]() mutable {
        mainWindow.showWindow();
        mainWindow.switchTab(MainTabViewController::Tab(++tab % 3));
    });
    PreferencesWindowController preferences;
    measure("preferences", 200, [&] {
        preferences.showGeneralPane();
        handleEvents();
        preferences.showAboutPane();
        handleEvents();
        preferences.window().close();
    });
    measure("alert", 200, [] {
        Alert { .message = "Alert", .buttons = { "OK", "Cancel" } }.ask(nullptr);
        handleEvents();
        // The Alert is a temporary value and gone by now, so its window has to be found by the
        // object name.
        for (auto* window : QApplication::topLevelWidgets()) {
            if (window->objectName() == Alert::windowName)
                window->close();
        }
    });
    measure("form", 200, [] {
        const Value field
            = Value::dictionary({ { "type", "text" }, { "id", "a" }, { "label", "A" } });
        const auto form = std::make_shared<FormDialogController>("Form", Value::List { field });
        form->showNonBlocking();
        handleEvents();
        form->close();
    });
    measure("list", 200, [] {
        // A local panel, destroyed at the end of each round without a call to close.
        ChooserPanel list("List", "Search", { Value::dictionary({ { "text", "A" } }) }, false, 400);
        list.show();
        handleEvents();
    });
    measure("file panel", 200, [] {
        FilePanel { .directory = "/usr/bin" }.choose(nullptr, [](const QStringList&) {});
        handleEvents();
        closeAll<QFileDialog>();
    });
    // The address is on this machine, so the rounds don't depend on a network.
    UpdaterService updater({ .appcastURL = "http://127.0.0.1:9", .key = "key", .interval = {} });
    measure("update window", 200, [&] {
        updater.checkForUpdates();
        handleEvents();
        closeAll<UpdateWindow>();
        // The check may have failed by now.
        closeAll<QDialog>();
    });
}

/// The program with the pages runs all the while.
void measureWebPanels()
{
    const auto open = [] {
        // Makes opening synchronous: the loop runs until the page has loaded. A panel that closes
        // before that ends the wait too, which would otherwise go on forever.
        QEventLoop events;
        auto panel = WebPanels::shared().open({ .html = "<p>Page" },
            { .opened = [] {},
                .loaded = [&] { events.quit(); },
                .closed = [&] { events.quit(); } });
        events.exec();
        return panel;
    };
    // Held until the function ends, so a panel is there throughout and the rounds don't include
    // starting the program with the pages. The panels of the rounds are dropped at once, as
    // measure ignores what the work returns.
    const auto first = open();
    measure("web page", 200, open);
}

}

int main(int argumentCount, char** arguments)
{
    const QApplication application(argumentCount, arguments);
    Appearance::shared().install();
    {
        // The block destroys the runner before plugins and windows are measured, so they don't run
        // beside it.
        ActionRunner runner;
        measureMenuRequests();
        measureActions(runner);
    }
    measurePlugins();
    measureWindows();
    measureWebPanels();
    return 0;
}
