#include "Core/Data/Notifications.h"
#include "Core/Logging/LogManager.h"
#include "Core/LuaAPI/PluginWork.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginEnvironment.h"
#include "Core/PluginHost/PluginHostLimits.h"
#include "Core/PluginHost/PluginLoadError.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/PluginHost/PluginPackage.h"
#include "Core/Plugins/PluginConsentQuestion.h"
#include "Core/Plugins/PluginFolder.h"
#include "Core/Plugins/PluginLocalization.h"
#include "Core/Plugins/PluginMetadata.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Core/UI/RemoteForms.h"
#include "Core/UI/WebPages.h"
#include "Platform/Base/Files/ContainerFolder.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/InsideFolder.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Processes/EndProcess.h"
#include "Platform/Base/Values/Json.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"
#include "Platform/Desktop/Windows/UserRequest.h"
#include "Platform/Desktop/Windows/XwaylandPreference.h"
#include "Tests/Support/Background.h"
#include "Tests/Support/PermissionAnswers.h"
#include "Tests/Support/PluginMessages.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/SigningKey.h"
#include "Tests/Trial/ManifestHints.h"

#include <algorithm>
#include <cstdio>
#include <QApplication>
#include <QClipboard>
#include <QCommandLineParser>
#include <QDialog>
#include <QDir>
#include <QEventLoop>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <QTimer>

using namespace std::chrono_literals;

namespace {

const auto editorFile = QStringLiteral("/.luarc.json");

/// Begins a plugin with the template, an id of its own and the way to its definitions for editors.
int create(const QString& folder)
{
    const auto documents = qEnvironmentVariable("TEVOLTA_SOURCES") + "/Docs";
    Files::copy(documents + "/template", folder);
    const auto name = QFileInfo(folder).fileName();
    QString id = "com.example.";
    for (const auto letter : name.toLower()) {
        // Without the others, two plugins with Chinese names would be one.
        if (letter.isLetterOrNumber())
            id += letter.unicode() < 128 ? letter : QString::number(letter.unicode(), 16);
    }
    // Many name the folder like the plugin's id.
    if (PluginMetadata::isValidId(name))
        id = name;
    else if (id.endsWith('.'))
        id += "plugin";
    auto manifest = Files::contents(folder + "/plugin.json");
    manifest.replace("com.example.count", id.toUtf8());
    manifest.replace("\"Count\"", Json::text(name).toUtf8());
    Files::replaceContents(folder + "/plugin.json", manifest);
    const auto settings = Value::dictionary({ { "runtime.version", "LuaJIT" },
        { "workspace.library", QStringList { documents + "/api" } } });
    Files::createFile(
        folder + editorFile, Json::text(settings, Json::Layout::Indented).toUtf8() + '\n');
    puts(qUtf8Printable(PluginMetadata::loadFromDirectory(folder).id));
    return 0;
}

/// A signed copy of the folder, without what is for its author alone: the file that tells the
/// editor of this machine's folders, and Git's history, which goes on after the signature.
QString signedCopy(const QString& folder, const QTemporaryDir& copies, const QString& keyFile)
{
    const auto copy = copies.filePath("plugin");
    Files::copy(QFileInfo(folder).canonicalFilePath(), copy);
    PluginFolder::makeWritable(copy);
    for (const auto& path : { copy + editorFile, copy + "/.git" }) {
        if (Files::isTaken(path))
            Files::remove(path);
    }
    // They would lead nowhere where the plugin is installed.
    if (const auto links = linksToOutside(copy); !links.isEmpty())
        throw AppError("TrialPlugin", 1,
            "These links lead out of the plugin's folder. Put what they lead to in their place: "
                + links.join(", "));
    if (!PluginSignatureVerifier::signPlugin(copy, signingKey(keyFile)))
        throw AppError("TrialPlugin", 1, "The plugin couldn't be signed.");
    return copy;
}

int sign(const QString& folder, const QString& keyFile)
{
    // Whoever reads that an archive isn't signed may try to sign that.
    if (Files::exists(folder) && !Files::isFolder(folder))
        throw AppError("TrialPlugin", 1,
            "Only folders can be signed. Sign the plugin's folder, then pack what is in it.");
    // Throws for any other folder.
    PluginMetadata::loadFromDirectory(folder);
    const QTemporaryDir copies;
    const auto copy = signedCopy(folder, copies, keyFile);
    Files::replaceContents(folder + "/plugin.sig", Files::contents(copy + "/plugin.sig"));
    const auto signature = PluginSignatureVerifier::shared().verify(folder);
    if (!keyFile.isEmpty() && signature.kind == PluginSignatureResult::InvalidSignature) {
        puts("Signed with another key than this build's, which refuses it.");
        return 0;
    }
    puts(qPrintable(signature.description()));
    return signature.isValid() ? 0 : 1;
}

/// The store of the menu items waits for more news before it tells any, and this program has ended
/// by then.
void announceNewMenus()
{
    DistributedNotificationCenter::shared().post(Notifications::settingDidChanged);
    DistributedNotificationCenter::finishPosting();
}

/// For whoever wonders why nothing happens after a click, or where a title stays.
void nameMissingFunctions(PluginEnvironment& environment)
{
    auto& engine = environment.api().engine();
    const auto handlers = engine.execute("local ids = {} for id in pairs(_PluginInstance."
                                         "handlers) do ids[#ids + 1] = id end return ids");
    const auto known = handlers.textList().value_or(QStringList());
    const bool hasTitles = engine.call("__hasMethod", { "getMenuTitle" }) == Value(true);
    bool isAskedForTitles = false;
    for (const auto& entry : environment.menuItems()) {
        if (!known.contains(entry.id))
            fprintf(
                stderr, "No function is registered for the entry “%s”\n", qUtf8Printable(entry.id));
        if (entry.isDynamic && !hasTitles)
            fprintf(stderr, "The entry “%s” is “dynamic”, but the script has no getMenuTitle\n",
                qUtf8Printable(entry.id));
        isAskedForTitles = isAskedForTitles || entry.isDynamic;
    }
    if (hasTitles && !isAskedForTitles)
        fprintf(stderr, "No entry is “dynamic”, so getMenuTitle is never asked\n");
}

/// The application finds `onLoad` by its name, and passes over an `onload`.
void nameMisspeltFunctions(LuaEngine& engine)
{
    // Some plugins make their instance themselves.
    const auto own = engine.execute("local class = (getmetatable(_PluginInstance) or {}).__index "
                                    "local names = {} for name in pairs(type(class) == 'table' "
                                    "and class or _PluginInstance) do "
                                    "names[#names + 1] = tostring(name) end return names");
    const auto names = own.textList().value_or(QStringList());
    static const QStringList calledNames { "init", "onLoad", "onUnload", "onInstall", "onUpdate",
        "onUninstall", "getMenuTitle" };
    for (const auto& called : calledNames) {
        // Others like it may be the plugin's own.
        if (names.contains(called))
            continue;
        for (const auto& name : names) {
            if (name.compare(called, Qt::CaseInsensitive) == 0)
                fprintf(stderr, "The function “%s” never runs. It has to be called “%s”\n",
                    qUtf8Printable(name), qUtf8Printable(called));
        }
    }
}

/// Throws what keeps the script from loading, which the application only writes into its logs.
void checkScript(const Plugin& plugin)
{
    const PluginMessages messages(plugin.id);
    inBackground([&] {
        const auto metadata = PluginMetadata::loadFromDirectory(plugin.installPath);
        const auto queue = LuaEngine::makeQueue("net.brenlow.Tevolta.trial");
        const auto api = PluginEnvironment::makeAPI(queue, metadata);
        const Answer<Outcome<void>> outcome;
        queue->post([=] {
            outcome.give(Outcome<void>::of([&] {
                const auto environment = PluginEnvironment::load(api, plugin, metadata);
                nameMissingFunctions(*environment);
                nameMisspeltFunctions(environment->api().engine());
            }));
        });
        const auto end = std::chrono::steady_clock::now() + PluginHostLimits::load;
        while (std::chrono::steady_clock::now() < end) {
            if (const auto loaded = outcome.wait(100ms))
                return loaded->value();
            if (api->dialogs()->areOpen() || bringPluginConsentToFront(plugin.id))
                throw AppError("TrialPlugin", 1,
                    "The script asks something while it is being loaded. The place for questions "
                    "is onLoad. Functions called 'create' and 'new' load the plugin, too: give "
                    "yours another name.");
        }
        throw AppError("TrialPlugin", 1, "The script takes too long to load.");
    });
}

/// The keys that the manifest wants translated, but for those with escaped letters.
QStringList translatedKeys(const QString& folder)
{
    static const QRegularExpression placeholder(R"(\{\{([^}\\]+)\}\})");
    const auto manifest = QString::fromUtf8(Files::contents(folder + "/plugin.json"));
    QStringList keys;
    for (auto matches = placeholder.globalMatch(manifest); matches.hasNext();)
        keys.append(matches.next().captured(1));
    keys.removeDuplicates();
    return keys;
}

/// The application shows the keys instead.
void checkTranslations(const QString& folder)
{
    const auto keys = translatedKeys(folder);
    if (!keys.isEmpty() && PluginLocalization(folder).availableLocales().isEmpty())
        fprintf(stderr,
            "plugin.json: “{{%s}}” stands for a translation, but there is no “locales/en.json”\n",
            qUtf8Printable(keys.first()));
    if (!PluginLocalization::exists(folder))
        return;
    static const QRegularExpression language("^[a-z]{2,3}(-[A-Z][a-z]{3})?\\.json$");
    for (const auto& name : Files::list(folder + "/locales")) {
        if (!name.endsWith(".json"))
            continue;
        if (!language.match(name).hasMatch()) {
            fprintf(stderr,
                "locales/%s: no language is called so. Names are like “en” or “zh-Hans”, without a "
                "country\n",
                qUtf8Printable(name));
        }
        try {
            const auto translations = Json::parse(Files::contents(folder + "/locales/" + name));
            const auto texts = translations.dictionary().value_or(Value::Dictionary()).values();
            const auto isText
                = [](const Value& value) { return value.kind() == Value::Kind::Text; };
            if (!std::ranges::all_of(texts, isText))
                throw AppError("TrialPlugin", 1, "Each translation must be a text");
            for (const auto& key : keys) {
                if (!translations.find(key))
                    fprintf(stderr, "locales/%s: no text for “%s”, which plugin.json uses\n",
                        qUtf8Printable(name), qUtf8Printable(key));
            }
        } catch (const AppError& error) {
            throw AppError("TrialPlugin", 1, "locales/" + name + ": " + error.text());
        }
    }
}

/// Null when it can't be read: people also change the installed one.
Value manifestIn(const QString& folder)
{
    try {
        return Json::parse(Files::contents(folder + "/plugin.json"));
    } catch (const AppError&) {
        return {};
    }
}

/// Tells whoever has copied another plugin and kept its id, or looks for a new entry in the menu.
void printChanges(const QString& oldName, const Value& oldManifest, const Plugin& plugin)
{
    if (oldManifest.isNull())
        return;
    if (oldName != plugin.localizedName())
        fprintf(stderr,
            "It has taken the place of “%s”. If that was another plugin, this one needs an id of "
            "its own\n",
            qUtf8Printable(oldName));
    if (oldManifest["menus"] != manifestIn(plugin.installPath)["menus"])
        fprintf(stderr,
            "What has changed in “menus” waits in the library at the left of the main window\n");
}

/// Installs a folder, signed with the key, or an archive as it is. An installed plugin is
/// updated.
int add(const QString& path, const QString& keyFile)
{
    const QTemporaryDir copies;
    auto source = path;
    if (Files::isFolder(path)) {
        // Throws for any other folder, however much is in it.
        PluginMetadata::loadFromDirectory(path);
        source = signedCopy(path, copies, keyFile);
    }
    auto& plugins = PluginManager::shared();
    Plugin offered;
    const PluginPackage package(source);
    offered.installPath = package.folder();
    const auto metadata = offered.metadata();
    // Else the menu would go on with the keys when they are mended.
    checkTranslations(offered.installPath);
    const auto installed = metadata ? plugins.getPlugin(metadata->id) : std::nullopt;
    const auto oldManifest = installed ? manifestIn(installed->installPath) : Value();
    const auto oldName = installed ? installed->localizedName() : QString();
    const auto plugin
        = installed ? plugins.updatePlugin(metadata->id, source) : plugins.installPlugin(source);
    announceNewMenus();
    puts(qUtf8Printable(plugin.id + ' ' + plugin.version));
    printChanges(oldName, oldManifest, plugin);
    // As after a crash. Its entries don't appear then.
    if (!plugin.enabled) {
        const PluginLoadError disabled(plugin.id, PluginLoadError::Disabled);
        fprintf(stderr, "%s\n", qUtf8Printable(disabled.explanation()));
    }
    printManifestHints(plugin.installPath);
    try {
        checkScript(plugin);
    } catch (const AppError& error) {
        // Whoever reads only the mistake would go on with the old version in mind.
        throw AppError("TrialPlugin", 1, "Installed, but not ready for use: " + error.text());
    }
    return 0;
}

int remove(const QString& pluginId)
{
    PluginManager::shared().uninstallPlugin(pluginId);
    announceNewMenus();
    return 0;
}

/// The desktop keeps what a program has copied at its end, but only comes after all the programs
/// that look at it at once.
void serveClipboard()
{
    if (!QGuiApplication::clipboard()->ownsClipboard())
        return;
    QEventLoop events;
    QTimer::singleShot(500, &events, &QEventLoop::quit);
    events.exec();
}

/// Lets go on what the function has left to tasks, forms and pages.
void waitForRest(const QString& pluginId)
{
    const auto isOpenDialog
        = [](QWidget* window) { return qobject_cast<QDialog*>(window) && window->isVisible(); };
    const auto goesOn = [&] {
        return PluginWork::exists() || RemoteForms::shared().isAnyOpen(pluginId)
            || WebPages::shared().isAnyOpen(pluginId)
            || std::ranges::any_of(QApplication::topLevelWidgets(), isOpenDialog);
    };
    QEventLoop events;
    QTimer timer;
    timer.callOnTimeout([&] {
        if (!goesOn())
            events.quit();
    });
    timer.start(100ms);
    events.exec();
}

/// Runs a handler on these files, in a host of its own. This folder counts as the one that is
/// shown.
int run(QStringList words, bool refuses)
{
    const PermissionAnswers answers(!refuses);
    const auto pluginId = words.takeFirst();
    const auto menuId = words.takeFirst();
    if (!Plugin::installed(pluginId))
        throw PluginManager::makeError(localized("插件「%@」没有安装。", pluginId));
    const PluginMessages messages(pluginId);
    QStringList files;
    for (const auto& file : words)
        files.append(QDir::cleanPath(QDir::current().absoluteFilePath(file)));
    const auto shownFolder = QDir::currentPath();
    // In the application relative paths and commands begin in the home folder. Here they find
    // nothing, so that their author notices before something is lost there.
    qputenv("TEVOLTA_CONTAINER", pathBytes(containerFolder()));
    const QTemporaryDir emptyFolder;
    QDir::setCurrent(emptyFolder.path());
    // Its windows get the keys that the terminal had.
    UserRequest::note();
    try {
        const auto result = inBackground([&] {
            return LuaPluginManager::shared().executePlugin(
                pluginId, menuId, shownFolder, files, "user");
        });
        puts(qUtf8Printable(readableJson(result)));
        fflush(stdout);
        waitForRest(pluginId);
        serveClipboard();
    } catch (const PluginLoadError& error) {
        throw PluginManager::makeError(error.explanation());
    }
    return 0;
}

int runCommand(int argumentCount, char** arguments)
{
    std::optional<XwaylandPreference> platform(std::in_place);
    // Its end hands over the clipboard.
    const QApplication application(argumentCount, arguments);
    platform.reset();
    readNamesAsUtf8();
    Appearance::shared().install();

    QCommandLineParser parser;
    parser.addPositionalArgument(
        "new FOLDER", "Begins a plugin and prints its id.", "new FOLDER |");
    parser.addPositionalArgument(
        "sign FOLDER", "Writes plugin.sig and checks it.", "sign FOLDER |");
    parser.addPositionalArgument("add PATH", "Installs or updates a plugin.", "add PATH |");
    parser.addPositionalArgument("remove ID", "Uninstalls a plugin.", "remove ID |");
    parser.addPositionalArgument(
        "run ID MENU", "Runs a handler and prints its result.", "run ID MENU [FILE…]");
    const QCommandLineOption refuse("refuse", "Answers questions about permissions with no.");
    parser.addOption(refuse);
    const QCommandLineOption key("key", "Signs with this key instead of this build's.", "file");
    parser.addOption(key);
    parser.addHelpOption();
    // Qt's own list garbles names that aren't UTF-8.
    QStringList words;
    std::transform(arguments, arguments + argumentCount, std::back_inserter(words), pathText);
    parser.process(words);
    words = parser.positionalArguments();
    // It tells why a plugin doesn't load.
    LogManager::shared().setup();
    try {
        if (words.size() == 2 && words[0] == "new")
            return create(QDir::cleanPath(QDir::current().absoluteFilePath(words[1])));
        if (words.size() == 2 && words[0] == "sign")
            return sign(QDir::current().absoluteFilePath(words[1]), parser.value(key));
        if (words.size() == 2 && words[0] == "add")
            return add(QDir::current().absoluteFilePath(words[1]), parser.value(key));
        if (words.size() == 2 && words[0] == "remove")
            return remove(words[1]);
        if (words.size() >= 3 && words[0] == "run")
            return run(words.mid(1), parser.isSet(refuse));
    } catch (const std::exception& error) {
        fprintf(stderr, "%s\n", qPrintable(errorText(error)));
        return 1;
    }
    parser.showHelp(2);
}

}

/// Begins, signs, installs, runs and removes plugins, for trying them out.
int main(int argumentCount, char** arguments) { endProcess(runCommand(argumentCount, arguments)); }
