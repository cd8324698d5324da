// Prints how long it takes to load five plugins whose main scripts need a second each. Four load
// at once.

#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Tests/Support/Background.h"
#include "Tests/Support/InstalledPlugin.h"
#include "Tests/Support/TestContainer.h"

#include <cstdio>
#include <QApplication>
#include <QElapsedTimer>

int main(int argumentCount, char** arguments)
{
    const QApplication application(argumentCount, arguments);
    const TestContainer container;
    PluginSignatureVerifier::shared().setAllowUnsignedPlugins(true);
    std::vector<std::unique_ptr<InstalledPlugin>> plugins;
    for (int number = 1; number <= 5; ++number)
        plugins.push_back(std::make_unique<InstalledPlugin>(
            "com.example.slow" + QString::number(number), R"(os.execute("sleep 1"))"));

    LuaPluginManager host;
    QElapsedTimer timer;
    timer.start();
    inBackground([&] { host.reloadAllPlugins(); });
    printf("%lld plugins in %.1f s\n", static_cast<long long>(host.allLoadedPlugins().size()),
        timer.elapsed() / 1000.0);
}
