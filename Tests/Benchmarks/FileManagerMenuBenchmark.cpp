// How long the file manager waits for our menu.

#include "Platform/Base/Session/ExtensionRegistry.h"
#include "Tests/Support/SessionBus.h"
#include "Tests/Support/StatementCounter.h"
#include "Tests/Support/TestContainer.h"
#include "Tevolta_Plugin/FileManagerObject.h"

#include <algorithm>
#include <cstdio>
#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QElapsedTimer>
#include <QFile>
#include <QProcess>

namespace {

const QString extension = "net.brenlow.Tevolta.pro.FinderSync";

/// Milliseconds until the answer is there.
double ask(const QString& folder, const QStringList& selection)
{
    auto call = QDBusMessage::createMethodCall(
        extension, "/net/brenlow/Tevolta/pro/FinderSync", extension, "Menu");
    call << "items" << folder << selection;
    QElapsedTimer time;
    time.start();
    const auto answer = QDBusConnection::sessionBus().call(call);
    const double needed = static_cast<double>(time.nsecsElapsed()) / 1e6;
    if (answer.type() != QDBusMessage::ReplyMessage)
        qFatal("%s", qPrintable(answer.errorMessage()));
    return needed;
}

}

int main(int argc, char** argv)
{
    qputenv("TEVOLTA_BUNDLE", TEVOLTA_BUNDLE);
    const TestContainer container;
    const QTemporaryDir folder;
    const SessionBus bus(folder.filePath("data"));
    const QCoreApplication application(argc, argv);
    QProcess::execute(
        Bundle::main().helperPrograms() + "/pluginkit", { "-e", "use", "-i", extension });

    const auto address = "file://" + folder.path();
    QStringList files;
    for (int i = 0; i < 1000; ++i) {
        const auto name = QString("/%1.txt").arg(i);
        if (QFile file(folder.path() + name); file.open(QIODevice::WriteOnly))
            files.append(address + name);
    }

    // The very first start also makes the database.
    ask(address, {});
    ExtensionRegistry::endRunning(extension);
    std::printf("First call, which starts the extension: %.0f ms\n", ask(address, {}));

    std::printf("Menu for a selection, limit 100 ms:\n");
    for (const int count : { 1, 100, 1000 }) {
        QList<double> times;
        for (int i = 0; i < 200; ++i)
            times.append(ask(address, files.first(count)));
        std::ranges::sort(times);
        std::printf(
            "%5d files: median %.2f ms, slowest %.2f ms\n", count, times[100], times.last());
    }

    // The same objects in this process, where the statements can be counted.
    const StatementCounter statements;
    MenuPictures pictures;
    FileManagerHost host;
    FinderSync finderSync(host, pictures);
    FileManagerObject object(host, finderSync, pictures);
    const int whileLoading = statements.count();
    const auto rows = object.Menu("items", address, files);
    std::printf("Database statements: %d while loading, %d for a menu of %d rows\n", whileLoading,
        statements.count() - whileLoading, static_cast<int>(rows.size()));
    ExtensionRegistry::endRunning(extension);
}
