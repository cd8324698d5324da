/*
 * Runs one Lua file, or standard input, in a plugin sandbox and prints the result as JSON. The
 * words of the command line decide which permissions the code declares and whether requests for
 * them are allowed or refused. The source is run first, then finish() if the file has defined it,
 * and the result is printed before the program waits for coroutines and open forms. The exit code
 * is 0 for success, 1 for a failure and 2 for a wrong number of files.
 */
#include "Core/Logging/LogManager.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Processes/EndProcess.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Windows/UserRequest.h"
#include "Platform/Desktop/Windows/XwaylandPreference.h"
#include "Tests/Support/PermissionAnswers.h"
#include "Tests/Support/PluginMessages.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/TestContainer.h"

#include <cstdio>
#include <QApplication>
#include <QCommandLineParser>
#include <QFile>
#include <QTimer>

namespace {

QString readSource(const QString& path)
{
    if (path != "-")
        return QString::fromUtf8(Files::contents(path));
    QFile input;
    if (!input.open(stdin, QIODevice::ReadOnly))
        throw AppError("LuaSnippet", 1, input.errorString());
    return QString::fromUtf8(input.readAll());
}

/// An open form keeps its plugin, until the last of its functions has been called.
void waitForForms(PluginSandbox& sandbox)
{
    // A weak pointer, as a shared one would itself keep the plugin alive and the loop below would
    // not end.
    const auto plugin = sandbox.api().weak_from_this();
    sandbox.unload();
    while (!plugin.expired()) {
        // Forms need a running event loop to react. It is left after 50 milliseconds to look
        // whether the plugin is gone.
        QEventLoop events;
        QTimer::singleShot(50, &events, &QEventLoop::quit);
        events.exec();
    }
    sandbox.onQueue([] {});
}

int runFile(int argumentCount, char** arguments)
{
    QStringList words;
    for (int index = 0; index < argumentCount; ++index)
        words.append(QString::fromLocal8Bit(arguments[index]));
    // Qt would take "--plugin" for an option of its own.
    int count = 1;
    // Held in an optional so that it can be ended right after the application has been
    // constructed, and not at the end of the function.
    std::optional<XwaylandPreference> platform(std::in_place);
    QApplication application(count, arguments);
    platform.reset();
    readNamesAsUtf8();
    application.setQuitOnLastWindowClosed(false);
    Appearance::shared().install();

    QCommandLineParser parser;
    parser.setApplicationDescription(
        "Runs a Lua file in the plugin engine and prints the last value that it returns as JSON. "
        "With a global function finish(), waits for all coroutines and prints what it returns.");
    parser.addPositionalArgument("file", "Lua file, or - for standard input.");
    const QCommandLineOption permissions("permissions",
        "What the code declares, such as file,shell; everything unless given.", "names");
    const QCommandLineOption plugin(
        "plugin", "Uses the record, permissions and translations of this plugin.", "folder");
    const QCommandLineOption refuse("refuse", "Refuses permissions instead of allowing them.");
    parser.addOptions({ permissions, plugin, refuse });
    parser.addHelpOption();
    parser.process(words);
    // showHelp() ends the program, so there is exactly one file from here on.
    if (parser.positionalArguments().size() != 1)
        parser.showHelp(2);

    std::optional<TestContainer> container;
    if (qEnvironmentVariableIsEmpty("TEVOLTA_CONTAINER"))
        container.emplace();
    LogManager::shared().setup();
    // Its windows get the keys that the terminal had.
    UserRequest::note();
    const PermissionAnswers answers(!parser.isSet(refuse));
    try {
        const auto source = readSource(parser.positionalArguments().first());
        // Permissions that are given win over those of the plugin folder. With a folder alone they
        // stay unset, and with neither the code gets "*". Empty parts are dropped: "file,,shell"
        // gives two names.
        PluginSandbox::Plugin description { .folder = parser.value(plugin) };
        if (parser.isSet(permissions))
            description.permissions = parser.value(permissions).split(',', Qt::SkipEmptyParts);
        else if (!parser.isSet(plugin))
            description.permissions = QStringList { "*" };

        PluginSandbox sandbox(description);
        const PluginMessages messages(sandbox.api().pluginId());
        Value result;
        // A failure of the Lua code is explained here because that needs the sandbox, which is
        // already destroyed in the outer handler.
        try {
            result = sandbox.run(source);
            if (sandbox.run("return finish ~= nil").boolean() == true) {
                sandbox.waitForCoroutines();
                // The inner parentheses cut the values to one: a finish() that returns 1, 2 gives
                // 1.
                result = sandbox.run("return (finish())");
            }
        } catch (const LuaError& error) {
            throw sandbox.api().explained(error);
        }
        // Printed and flushed before the waiting, so that a reader at the other end of a pipe has
        // the result while a form is still open.
        puts(qPrintable(readableJson(result)));
        fflush(stdout);
        sandbox.waitForCoroutines();
        waitForForms(sandbox);
        return 0;
    } catch (const std::exception& error) {
        fprintf(stderr, "%s\n", qPrintable(errorText(error)));
        return 1;
    }
}

}

/// Runs a Lua file in the engine that plugins run in, and prints what it returns.
int main(int argumentCount, char** arguments) { endProcess(runFile(argumentCount, arguments)); }
