/*
 * Fills the plugins folder of a test container with small files, then times two ways of copying
 * that tree in three rounds: first cp, then the backup into a cloud folder. One timer serves both,
 * and each round prints a line with the two times and the error text the backup gave.
 */
#include "Core/Data/AppPaths.h"
#include "Features/Preferences/CloudStorage.h"
#include "Platform/Base/Files/CloudFolder.h"
#include "Platform/Base/Files/Files.h"
#include "Tests/Support/Background.h"
#include "Tests/Support/TestContainer.h"

#include <cstdio>
#include <QApplication>
#include <QElapsedTimer>
#include <QProcess>

namespace {

constexpr int files = 5000;

void fill(const QString& folder)
{
    const QByteArray contents(4096, 'x');
    // Spreads the files a hundred to a folder, which gives 50 folders: file 0 goes to 0/0 and file
    // 4999 to 49/4999.
    for (int number = 0; number < files; ++number) {
        const auto inner = folder + '/' + QString::number(number / 100);
        Files::makeFolder(inner);
        Files::createFile(inner + '/' + QString::number(number), contents);
    }
}

QString backUp()
{
    // Blocks until the outcome handler has given its text, so the time main reads afterwards
    // covers the whole awaited upload.
    return inBackground([] {
        const Answer<QString> failure;
        CloudStorage::shared().backup(
            CloudStorage::Upload::Awaited, [](const QString&) {},
            [failure](const Outcome<void>& outcome) { failure.give(outcome.errorText()); });
        return failure.wait();
    });
}

}

/// Times a backup of many files beside the system's own copy of the same folders.
int main(int argumentCount, char** arguments)
{
    const TestContainer container;
    const QApplication application(argumentCount, arguments);
    fill(AppPaths::pluginsDirectory());
    const auto cloud = container.path("cloud");
    Files::makeFolder(cloud);
    CloudFolder::shared().pick(cloud);

    QElapsedTimer timer;
    for (int round = 0; round < 3; ++round) {
        timer.start();
        // The target is a new name in each round, since cp would put the tree inside a folder that
        // already exists.
        QProcess::execute(
            "cp", { "-a", AppPaths::pluginsDirectory(), container.path(QString::number(round)) });
        const auto copy = timer.restart();
        const auto failure = backUp();
        std::printf(
            "cp -a: %lld ms, backup: %lld ms %s\n", copy, timer.elapsed(), qUtf8Printable(failure));
    }
    return 0;
}
