// How long the plugin manager takes to show a new list, and to scroll it.

#include "Features/PluginManager/Controllers/PluginManagerSplitViewController.h"
#include "Features/PluginManager/Controllers/PluginTableView.h"
#include "Platform/Desktop/Appearance.h"
#include "Tests/Support/InstalledPlugin.h"
#include "Tests/Support/TestContainer.h"

#include <algorithm>
#include <cstdio>
#include <QApplication>
#include <QElapsedTimer>
#include <QScrollBar>
#include <QTest>

namespace {

constexpr int pluginCount = 200;
constexpr int rounds = 20;

void measure(const char* name, QWidget& window, const std::function<void(int round)>& work)
{
    QList<double> times;
    for (int round = 0; round < rounds; ++round) {
        QElapsedTimer timer;
        timer.start();
        work(round);
        window.grab();
        times.append(double(timer.nsecsElapsed()) / 1e6);
    }
    std::ranges::sort(times);
    std::printf(
        "  %-16s median %7.1f ms   slowest %7.1f ms\n", name, times[rounds / 2], times.last());
}

void measureList()
{
    std::vector<std::unique_ptr<InstalledPlugin>> plugins;
    QImage icon(512, 512, QImage::Format_RGB32);
    icon.fill(Qt::darkCyan);
    for (int number = 0; number < pluginCount; ++number) {
        const auto id = QStringLiteral("com.example.number%1").arg(number);
        plugins.push_back(
            std::make_unique<InstalledPlugin>(id, QByteArray(), R"(, "icon": "icon.png")"));
        icon.save(plugins.back()->path("icon.png"));
    }
    PluginManagerSplitViewController manager;
    manager.view()->resize(1000, 600);
    manager.view()->show();
    auto& list = manager.list().viewModel();
    if (!QTest::qWaitFor([&] { return list.filteredItems.value().size() == pluginCount; }))
        qFatal("No plugins");

    std::printf("%d plugins\n", pluginCount);
    measure("New list", *manager.view(), [&](int) { list.refreshDisplayItems(); });
    auto& table = manager.list().table();
    measure("Step of scrolling", table, [&](int round) {
        table.verticalScrollBar()->setValue(round * table.verticalScrollBar()->singleStep());
    });
}

}

int main(int argumentCount, char** arguments)
{
    qputenv("TEVOLTA_BUNDLE", TEVOLTA_BUNDLE);
    if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    const TestContainer container;
    const QApplication application(argumentCount, arguments);
    Appearance::shared().install();
    measureList();
}
