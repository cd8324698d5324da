#include "Core/Logging/LogManager.h"
#include "Core/PluginHost/PluginListViewModel.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/PluginHost/PluginStoreService.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Processes/EndProcess.h"
#include "Tests/Support/StoreServer.h"
#include "Tests/Support/Substitute.h"

#include <cstdio>
#include <QApplication>
#include <QCommandLineParser>
#include <QDir>

namespace {

AppError failure(const QString& text) { return AppError("TrialStore", 1, text); }

void print(const QStringList& words)
{
    puts(qUtf8Printable(words.join("  ")));
    fflush(stdout);
}

StoreServer::Fault faultNamed(const QString& name)
{
    using enum StoreServer::Fault;
    static const QMap<QString, StoreServer::Fault> faults { { "", None }, { "status", Status },
        { "code", Code }, { "data", Data }, { "entry", Entry }, { "text", Text },
        { "silence", Silence }, { "cut", Cut } };
    if (!faults.contains(name))
        throw failure("Faults: status code data entry text silence cut");
    return faults[name];
}

int serve(const QString& folder, const QCommandLineParser& options)
{
    Files::requireFolder(folder);
    const StoreServer server(QDir::current().absoluteFilePath(folder),
        {
            .port = options.value("port").toInt(),
            .packageTime = std::chrono::seconds(options.value("seconds").toInt()),
            .fault = faultNamed(options.value("fault")),
            .log = [](const QString& line) { print({ line }); },
        });
    print({ server.address() });
    return QCoreApplication::exec();
}

/// Plays the window.
int list(const QStringList& words)
{
    const auto category = PluginDisplayCategory::fromRawValue(words.value(0, "installed"));
    if (!category)
        throw failure("No category: " + words.value(0));

    PluginListViewModel model;
    DisposeBag bag;
    QString storeError;
    int waiting = 2;
    const auto arrive = [&] {
        if (--waiting == 0)
            QCoreApplication::quit();
    };
    const auto askStore = [&] {
        model.storeLoadingState
            .subscribe([&](const StoreLoadingState& state) {
                if (state.kind == StoreLoadingState::Error)
                    storeError = state.message;
                if (state.kind != StoreLoadingState::Idle
                    && state.kind != StoreLoadingState::Loading)
                    MainQueue::post(arrive);
            })
            .disposedBy(bag);
        model.loadStorePlugins();
        PluginManager::shared().checkForUpdates(true, [&](const auto& updates) {
            if (updates)
                model.setAvailableUpdates(updates.value());
            MainQueue::post(arrive);
        });
    };
    model.reloadCategories
        .subscribe([&, isFirst = true](auto) mutable {
            if (std::exchange(isFirst, false))
                MainQueue::post(askStore);
        })
        .disposedBy(bag);
    model.loadInstalledPlugins();
    QCoreApplication::exec();

    model.categorySelected.send(*category);
    model.searchKeywordInput.send(words.value(1));
    for (const auto& item : model.filteredItems.value())
        print({ item->id, item->version, displayText(item->installationStatus()),
            item->localizedName() });
    if (!storeError.isEmpty())
        fprintf(stderr, "%s\n", qUtf8Printable(storeError));
    return storeError.isEmpty() ? 0 : 1;
}

/// Runs the application until the work has called `end`; throws its failure.
void waitFor(const std::function<void(std::function<void(const std::exception_ptr&)>)>& work)
{
    std::exception_ptr error;
    MainQueue::post([&] {
        work([&](const std::exception_ptr& failure) {
            error = failure;
            MainQueue::post([] { QCoreApplication::quit(); });
        });
    });
    QCoreApplication::exec();
    if (error)
        std::rethrow_exception(error);
}

int updates()
{
    waitFor([](const auto& end) {
        PluginManager::shared().checkForUpdates(true, [end](const auto& updates) {
            if (updates) {
                for (const auto& update : updates.value())
                    print({ update.pluginId, update.currentVersion, update.latestVersion });
            }
            end(updates.error());
        });
    });
    return 0;
}

/// Looks for the plugin on this page and all that follow.
void download(const QString& id, const QString& file, int page,
    const std::function<void(const std::exception_ptr&)>& end)
{
    auto& store = PluginStoreService::shared();
    store.fetchPlugins({}, page, 20, [=, &store](const auto& answer) {
        if (!answer)
            return end(answer.error());
        const auto& plugins = answer.value().plugins;
        if (plugins.isEmpty())
            return end(std::make_exception_ptr(failure("The store doesn't offer " + id)));
        const auto plugin = std::ranges::find(plugins, id, &PluginStoreItem::id);
        if (plugin == plugins.end())
            return download(id, file, page + 1, end);
        store.downloadPlugin(
            plugin->downloadURL, QDir::current().absoluteFilePath(file),
            [](double part) { print({ QString::number(part * 100, 'f', 0) + '%' }); },
            [end](const auto& package) { end(package.error()); });
    });
}

int get(const QString& id, const QString& file)
{
    waitFor([&](const auto& end) { download(id, file, 1, end); });
    return 0;
}

int runCommand(int argumentCount, char** arguments)
{
    const QApplication application(argumentCount, arguments);

    QCommandLineParser parser;
    parser.addPositionalArgument(
        "serve FOLDER", "Offers the plugins in the folder.", "serve FOLDER |");
    parser.addPositionalArgument(
        "list", "Prints the rows of the plugin manager.", "list [CATEGORY [KEYWORD]] |");
    parser.addPositionalArgument("updates", "Asks for newer versions.", "updates |");
    parser.addPositionalArgument("get ID FILE", "Downloads a package.", "get ID FILE");
    parser.addOptions({ { "port", "Of the server.", "number", "8377" },
        { "seconds", "The time that each package takes.", "number", "0" },
        { "fault", "Breaks the answers: status, code, data, entry, text, silence or cut.", "name" },
        { "store", "Asks this store instead of the build's.", "address" } });
    parser.addHelpOption();
    parser.process(application);
    const auto words = parser.positionalArguments();

    auto settings = PluginStoreService::Settings::ofBundle();
    if (parser.isSet("store"))
        settings.baseURL = parser.value("store");
    PluginStoreService store(settings);
    const Substitute<PluginStoreService> substitute(store);
    try {
        if (words.size() == 2 && words[0] == "serve")
            return serve(words[1], parser);
        if (!words.isEmpty() && words.size() <= 3 && words[0] == "list")
            return list(words.mid(1));
        if (words == QStringList("updates"))
            return updates();
        if (words.size() == 3 && words[0] == "get")
            return get(words[1], words[2]);
    } catch (const std::exception& error) {
        fprintf(stderr, "%s\n", qUtf8Printable(errorText(error)));
        return 1;
    }
    parser.showHelp(2);
}

}

/// Offers plugins as a store does, and asks one as the application does.
int main(int argumentCount, char** arguments) { endProcess(runCommand(argumentCount, arguments)); }
