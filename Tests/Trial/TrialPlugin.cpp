#include "Core/Plugins/LuaPluginManager.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Platform/Base/AppError.h"
#include "Tests/Support/Background.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/SigningKey.h"

#include <cstdio>
#include <QApplication>
#include <QCommandLineParser>
#include <QDir>

namespace {

int sign(const QString& folder, const QString& keyFile)
{
    if (!PluginSignatureVerifier::signPlugin(folder, signingKey(keyFile)))
        throw AppError("TrialPlugin", 1, "The plugin couldn't be signed.");
    puts(qPrintable(PluginSignatureVerifier::shared().verify(folder).description()));
    return 0;
}

/// Runs a handler on these files, in a host of its own.
int run(QStringList words, bool refuses)
{
    ScriptedAlerts answers;
    answers.answerAll(refuses ? "拒绝" : "允许");
    const auto pluginId = words.takeFirst();
    const auto menuId = words.takeFirst();
    QStringList files;
    for (const auto& file : words)
        files.append(QDir::current().absoluteFilePath(file));
    const auto result = inBackground([&] {
        return LuaPluginManager::shared().executePlugin(pluginId, menuId, {}, files, "user");
    });
    puts(qUtf8Printable(lineOfJson(result)));
    return 0;
}

}

/// Signs and runs plugins, for trying them out.
int main(int argumentCount, char** arguments)
{
    if (qEnvironmentVariableIsEmpty("TEVOLTA_BUNDLE"))
        qputenv("TEVOLTA_BUNDLE", TEVOLTA_BUNDLE);
    if (qEnvironmentVariableIsEmpty("DISPLAY") && qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argumentCount, arguments);

    QCommandLineParser parser;
    parser.addPositionalArgument("sign FOLDER", "Writes plugin.sig and checks it.");
    parser.addPositionalArgument("run ID MENU [FILE…]", "Runs a handler and prints its result.");
    const QCommandLineOption refuse("refuse", "Answers questions about permissions with no.");
    parser.addOption(refuse);
    const QCommandLineOption key("key", "Signs with this key instead of this build's.", "file");
    parser.addOption(key);
    parser.addHelpOption();
    parser.process(application);
    const auto words = parser.positionalArguments();
    try {
        if (words.size() == 2 && words[0] == "sign")
            return sign(QDir::current().absoluteFilePath(words[1]), parser.value(key));
        if (words.size() >= 3 && words[0] == "run")
            return run(words.mid(1), parser.isSet(refuse));
    } catch (const std::exception& error) {
        fprintf(stderr, "%s\n", qPrintable(errorText(error)));
        return 1;
    }
    parser.showHelp(2);
}
