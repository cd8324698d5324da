#include "Core/Data/Notifications.h"
#include "Core/Logging/LogManager.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/PluginHost/PluginEnvironment.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/PluginHost/PluginPackage.h"
#include "Core/Plugins/PluginFolder.h"
#include "Core/Plugins/PluginLocalization.h"
#include "Core/Plugins/PluginMetadata.h"
#include "Core/Plugins/PluginPermissionRegistry.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Processes/EndProcess.h"
#include "Platform/Base/Values/Json.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Windows/UserRequest.h"
#include "Tests/Support/Background.h"
#include "Tests/Support/PermissionAnswers.h"
#include "Tests/Support/PluginMessages.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/SigningKey.h"

#include <cstdio>
#include <QApplication>
#include <QCommandLineParser>
#include <QDir>
#include <QDirIterator>
#include <QRegularExpression>
#include <QTemporaryDir>

namespace {

const auto editorFile = QStringLiteral("/.luarc.json");

/// Begins a plugin with the template, an id of its own and the way to its definitions for editors.
int create(const QString& folder)
{
    const auto documents = qEnvironmentVariable("TEVOLTA_SOURCES") + "/Docs";
    Files::copy(documents + "/template", folder);
    const auto name = QFileInfo(folder).fileName();
    auto idPart = name.toLower();
    idPart.remove(QRegularExpression("[^a-z0-9]"));
    auto manifest = Files::contents(folder + "/plugin.json");
    manifest.replace(
        "com.example.count", "com.example." + (idPart.isEmpty() ? "plugin" : idPart).toUtf8());
    manifest.replace("\"Count\"", Json::text(name).toUtf8());
    Files::replaceContents(folder + "/plugin.json", manifest);
    const auto settings = Value::dictionary({ { "runtime.version", "LuaJIT" },
        { "workspace.library", QStringList { documents + "/api" } } });
    Files::createFile(
        folder + editorFile, Json::text(settings, Json::Layout::Indented).toUtf8() + '\n');
    puts(qUtf8Printable(PluginMetadata::loadFromDirectory(folder).id));
    return 0;
}

/// A signed copy of the folder, without the file that tells the editor of this machine's folders.
QString signedCopy(const QString& folder, const QTemporaryDir& copies, const QString& keyFile = {})
{
    const auto copy = copies.filePath("plugin");
    Files::copy(QFileInfo(folder).canonicalFilePath(), copy);
    PluginFolder::makeWritable(copy);
    QFile::remove(copy + editorFile);
    if (!PluginSignatureVerifier::signPlugin(copy, signingKey(keyFile)))
        throw AppError("TrialPlugin", 1, "The plugin couldn't be signed.");
    return copy;
}

int sign(const QString& folder, const QString& keyFile)
{
    const QTemporaryDir copies;
    const auto copy = signedCopy(folder, copies, keyFile);
    Files::replaceContents(folder + "/plugin.sig", Files::contents(copy + "/plugin.sig"));
    puts(qPrintable(PluginSignatureVerifier::shared().verify(folder).description()));
    return 0;
}

/// The store of the menu items waits for more news before it tells any, and this program has ended
/// by then.
void announceNewMenus()
{
    DistributedNotificationCenter::shared().post(Notifications::settingDidChanged);
    DistributedNotificationCenter::finishPosting();
}

/// Throws what keeps the script from loading, which the application only writes into its logs.
void checkScript(const Plugin& plugin)
{
    inBackground([&] {
        const auto metadata = PluginMetadata::loadFromDirectory(plugin.installPath);
        const auto queue = LuaEngine::makeQueue("net.brenlow.Tevolta.trial");
        const auto api = PluginEnvironment::makeAPI(queue, metadata);
        const Answer<Outcome<void>> outcome;
        queue->post([&] {
            outcome.give(
                Outcome<void>::of([&] { PluginEnvironment::load(api, plugin, metadata); }));
        });
        outcome.wait().value();
    });
}

/// The application passes over what it doesn't know.
void nameMisspelt(const Value& manifest)
{
    static const QStringList keys { "id", "name", "version", "author", "description", "main",
        "icon", "locale", "homepage", "permissions", "type", "category", "manifestVersion",
        "minEngineVersion", "private", "menus", "settings" };
    static const QStringList entryKeys { "id", "title", "description", "primaryMenu", "shortcut",
        "icon", "showOnFiles", "fileMatchType", "fileMatchPatterns", "fileExecutableOnly",
        "minFiles", "maxFiles", "showOnFolders", "folderMatchType", "folderMatchPatterns",
        "minFolders", "maxFolders", "dynamic", "notifyType", "requireConfirm", "playSound",
        "soundPath", "showInContextMenu", "showInStatusBar" };
    static const QMap<QString, QStringList> choices { { "type", { "context", "resident" } },
        { "fileMatchType", { "none", "extension", "regex" } },
        { "folderMatchType", { "none", "regex" } }, { "notifyType", { "none", "notification" } } };

    const auto name = [](const QString& key, const QString& word) {
        fprintf(
            stderr, "plugin.json: unknown %s “%s”\n", qUtf8Printable(key), qUtf8Printable(word));
    };
    const auto check = [&](const Value& table, const QStringList& known) {
        const auto entries = table.dictionary().value_or(Value::Dictionary());
        for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
            const auto key = entry.key().text().value_or(QString());
            const auto word = entry.value().text();
            if (!known.contains(key))
                name("key", key);
            else if (word && choices.contains(key) && !choices[key].contains(*word))
                name(key, *word);
        }
    };
    check(manifest, keys);
    for (const auto& entry : manifest["menus"].list().value_or(Value::List()))
        check(entry, entryKeys);
    for (const auto& permission : manifest["permissions"].textList().value_or(QStringList())) {
        if (permission != "*" && !PluginPermissionRegistry::permissionNamed(permission))
            name("permission", permission);
    }
}

/// A closed module fails when it is called, perhaps in a callback whose errors nobody reads.
void nameMissingPermissions(const QString& folder)
{
    const auto permissions = PluginMetadata::loadFromDirectory(folder).permissions;
    auto closed = PluginPermissionRegistry::restrictedModules(permissions).values();
    closed.removeAll(QString());
    closed.sort();
    QDirIterator scripts(folder, { "*.lua" }, QDir::Files, QDirIterator::Subdirectories);
    while (scripts.hasNext()) {
        const auto code = QString::fromUtf8(Files::contents(scripts.next()));
        for (const auto& module : closed) {
            const QRegularExpression call(
                "(?<![\\w.\"'])" + QRegularExpression::escape(module) + "[.(]");
            if (call.match(code).hasMatch())
                fprintf(stderr, "plugin.json: no permission for %s, which %s uses\n",
                    qUtf8Printable(module), qUtf8Printable(scripts.fileName()));
        }
    }
}

/// The application shows the keys instead.
void checkTranslations(const QString& folder)
{
    if (!PluginLocalization::exists(folder))
        return;
    for (const auto& name : Files::list(folder + "/locales")) {
        try {
            Json::parse(Files::contents(folder + "/locales/" + name));
        } catch (const AppError& error) {
            throw AppError("TrialPlugin", 1, "locales/" + name + ": " + error.text());
        }
    }
}

/// Installs a folder, signed with the key of this build, or an archive as it is. An installed
/// plugin is updated.
int add(const QString& path)
{
    const QTemporaryDir copies;
    auto source = path;
    if (Files::isFolder(path))
        source = signedCopy(path, copies);
    auto& plugins = PluginManager::shared();
    Plugin offered;
    const PluginPackage package(source);
    offered.installPath = package.folder();
    const auto metadata = offered.metadata();
    const bool isUpdate = metadata && plugins.getPlugin(metadata->id);
    const auto plugin
        = isUpdate ? plugins.updatePlugin(metadata->id, source) : plugins.installPlugin(source);
    announceNewMenus();
    nameMisspelt(Json::parse(Files::contents(plugin.installPath + "/plugin.json")));
    nameMissingPermissions(plugin.installPath);
    checkScript(plugin);
    checkTranslations(plugin.installPath);
    puts(qUtf8Printable(plugin.id + ' ' + plugin.version));
    return 0;
}

int remove(const QString& pluginId)
{
    PluginManager::shared().uninstallPlugin(pluginId);
    announceNewMenus();
    return 0;
}

/// Runs a handler on these files, in a host of its own. This folder counts as the one that is
/// shown.
int run(QStringList words, bool refuses)
{
    const PermissionAnswers answers(!refuses);
    const auto pluginId = words.takeFirst();
    const auto menuId = words.takeFirst();
    const PluginMessages messages(pluginId);
    QStringList files;
    for (const auto& file : words)
        files.append(QDir::current().absoluteFilePath(file));
    // Its windows get the keys that the terminal had.
    UserRequest::note();
    const auto result = inBackground([&] {
        return LuaPluginManager::shared().executePlugin(
            pluginId, menuId, QDir::currentPath(), files, "user");
    });
    puts(qUtf8Printable(lineOfJson(result)));
    return 0;
}

int runCommand(int argumentCount, char** arguments)
{
    // Never destroyed: an installed plugin may still be at work here while the program ends.
    auto& application = *new QApplication(argumentCount, arguments);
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
    parser.process(application);
    const auto words = parser.positionalArguments();
    // It tells why a plugin doesn't load.
    LogManager::shared().setup();
    try {
        if (words.size() == 2 && words[0] == "new")
            return create(QDir::cleanPath(QDir::current().absoluteFilePath(words[1])));
        if (words.size() == 2 && words[0] == "sign")
            return sign(QDir::current().absoluteFilePath(words[1]), parser.value(key));
        if (words.size() == 2 && words[0] == "add")
            return add(QDir::current().absoluteFilePath(words[1]));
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
