// Prints how long it takes to watch all of /usr, beside the time in which `find` lists its folders.

#include "Platform/Base/Files/FileWatcher.h"
#include "Platform/Base/Processes/ProcessRunner.h"

#include <cstdio>
#include <QCoreApplication>
#include <QElapsedTimer>

int main(int argumentCount, char** arguments)
{
    const QCoreApplication application(argumentCount, arguments);
    const auto find = [] { runProcessSync("/usr/bin/find", { "/usr", "-type", "d" }); };
    // The first time the disk is slow.
    find();
    QElapsedTimer timer;
    timer.start();
    find();
    printf("find: %lld ms\n", static_cast<long long>(timer.restart()));
    const auto watch = FileWatcher::shared().watch("/usr", [](const auto&, const auto&) {});
    printf("watch: %lld ms\n", static_cast<long long>(timer.restart()));
    watch.dispose();
    printf("end of the watch: %lld ms\n", static_cast<long long>(timer.elapsed()));
}
