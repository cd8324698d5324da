// Prints how long plugins need to search a large tree and to pack one, beside the system's tools,
// and how long many items take to be shown again.

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/HiddenFlag.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/TestContainer.h"
#include "Tests/Support/Timing.h"

#include <QApplication>

int main(int argumentCount, char** arguments)
{
    const QApplication application(argumentCount, arguments);
    const TestContainer container;
    PluginSandbox sandbox;
    // Both find the files in the system's memory.
    runTool("find", { "/usr/share", "/usr/include", "-size", "1" });

    measure("find", [] { runTool("find", { "/usr/share" }); });
    measure("app.file", [&] { sandbox.run("app.file.find('/usr/share', { limit = 1e9 })"); });
    measure("zip", [&] { runTool("zip", { "-qr", container.path("tool.zip"), "/usr/include" }); });
    measure("app.archive", [&] {
        sandbox.run(
            "assert(app.archive.compress('/usr/include', '" + container.path("own.zip") + "'))");
    });

    QByteArray hidden;
    QStringList items;
    for (int number = 0; number < 100'000; ++number) {
        hidden += QByteArray::number(number) + '\n';
        items.append(container.path(QString::number(number)));
    }
    Files::createFile(container.path(".hidden"), hidden);
    measure("setHiddenItems", [&] { setHiddenItems(items, false); });
}
