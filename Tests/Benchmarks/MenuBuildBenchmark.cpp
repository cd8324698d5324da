/*
 * Times two jobs and prints the results: building the whole context menu for selections of 1, 100
 * and 1000 files, and adding up the disk space of 100,000 small files. main creates 1000 files
 * named by number first, and the menu part selects them from 0 upwards, so the selected paths
 * exist. The size part fills a temporary folder of its own.
 */
#include "Core/Actions/AllocatedSize.h"
#include "Core/Actions/MenuBuilder.h"
#include "Core/Actions/PerformanceMonitor.h"
#include "Core/Data/MenuContext.h"
#include "Core/Data/MenuItem.h"
#include "Core/Data/MenuManager.h"
#include "Core/UI/ProgressPanel.h"
#include "Platform/Base/Files/Files.h"
#include "Tests/Support/ScriptedProgressPanels.h"
#include "Tests/Support/TestContainer.h"

#include <cstdio>
#include <QElapsedTimer>
#include <QGuiApplication>
#include <QTemporaryDir>

namespace {

void printMenuTimes(const QTemporaryDir& folder)
{
    const auto [items, submenus] = MenuManager::shared().fetchTree(MenuLocation::context);
    const MenuBuilder builder(submenus, {}, {});

    for (const int count : { 1, 100, 1000 }) {
        QStringList paths;
        for (int number = 0; number < count; ++number)
            paths.append(folder.filePath(QString::number(number)));
        // The timer starts once the paths are made, and the menu tree was fetched before the loop,
        // so the time covers only the context and the items.
        QElapsedTimer timer;
        timer.start();
        const MenuContext context(folder.path(), paths);
        for (const auto& item : items)
            builder.buildMenuItem(item, &context);
        // The limits are printed for comparison, and a slower run doesn't fail. A measured
        // 2,500,000 ns is printed as 2.50 ms.
        std::printf(
            "Factory menu, %4d files selected: %6.2f ms (limits: build %.0f ms, menu %.0f ms)\n",
            count, double(timer.nsecsElapsed()) / 1e6,
            PerformanceMonitor::Thresholds::menuBuild.count() * 1000,
            PerformanceMonitor::Thresholds::menuLoad.count() * 1000);
    }
}

void printSizeWalk()
{
    constexpr int count = 100'000;
    const QTemporaryDir folder;
    for (int number = 0; number < count; ++number)
        Files::createFile(folder.filePath(QString::number(number)), "x");

    const ScriptedProgressPanels panels;
    const ProgressPanel panel("Counting", {});
    QElapsedTimer timer;
    timer.start();
    QStringList unreadable;
    allocatedSize({ folder.path() }, panel, unreadable);
    std::printf("Size of %d files: %.2f ms\n", count, double(timer.nsecsElapsed()) / 1e6);
}

}

/// Prints how long menus take for small and large selections.
int main(int argc, char** argv)
{
    QGuiApplication application(argc, argv);
    const TestContainer container;
    QTemporaryDir folder;
    for (int number = 0; number < 1000; ++number)
        Files::createFile(folder.filePath(QString::number(number)), {});
    printMenuTimes(folder);
    printSizeWalk();
    return 0;
}
