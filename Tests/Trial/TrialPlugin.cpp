#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Platform/Base/AppError.h"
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

}

/// Signs plugins, for trying them out.
int main(int argumentCount, char** arguments)
{
    if (qEnvironmentVariableIsEmpty("TEVOLTA_BUNDLE"))
        qputenv("TEVOLTA_BUNDLE", TEVOLTA_BUNDLE);
    if (qEnvironmentVariableIsEmpty("DISPLAY") && qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argumentCount, arguments);

    QCommandLineParser parser;
    parser.addPositionalArgument("sign", "Writes plugin.sig and checks it.");
    parser.addPositionalArgument("FOLDER", "The plugin.");
    const QCommandLineOption key("key", "Signs with this key instead of this build's.", "file");
    parser.addOption(key);
    parser.addHelpOption();
    parser.process(application);
    const auto words = parser.positionalArguments();
    try {
        if (words.size() == 2 && words[0] == "sign")
            return sign(QDir::current().absoluteFilePath(words[1]), parser.value(key));
    } catch (const std::exception& error) {
        fprintf(stderr, "%s\n", qPrintable(errorText(error)));
        return 1;
    }
    parser.showHelp(2);
}
