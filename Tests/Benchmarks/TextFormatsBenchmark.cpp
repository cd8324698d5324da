#include "Platform/Base/Files/Files.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/TestContainer.h"

#include <cstdio>
#include <QElapsedTimer>
#include <QGuiApplication>
#include <QProcess>

namespace {

void print(const char* name, const QElapsedTimer& timer)
{
    std::printf("%-40s %6.2f s\n", name, double(timer.elapsed()) / 1000);
}

void time(PluginSandbox& sandbox, const char* name, const QString& code)
{
    QElapsedTimer timer;
    timer.start();
    sandbox.run(code);
    print(name, timer);
}

void timePython(const char* name, const QString& code)
{
    QElapsedTimer timer;
    timer.start();
    if (QProcess::execute("python3", { "-c", code }) == 0)
        print(name, timer);
}

}

/// Prints how long plugins take to read files of some 15 MB, beside Python's own modules, and to
/// search such a text.
int main(int argumentCount, char** arguments)
{
    qputenv("TEVOLTA_BUNDLE", TEVOLTA_BUNDLE);
    const QGuiApplication application(argumentCount, arguments);
    const TestContainer container;
    const auto csv = container.path("a.csv");
    const auto json = container.path("a.json");
    QByteArray rows("name,city,text\n");
    QByteArray objects;
    for (int number = 0; number < 200'000; ++number) {
        const auto name = "Name " + QByteArray::number(number);
        rows += name + ",北京,\"quoted, with \"\"signs\"\" and more of it\"\n";
        objects += (objects.isEmpty() ? "" : ",") + QByteArray("{\"name\":\"") + name
            + "\",\"city\":\"北京\",\"numbers\":[1,2.5,true],\"text\":\"some text\"}";
    }
    Files::createFile(csv, rows);
    Files::createFile(json, '[' + objects + ']');

    PluginSandbox sandbox;
    time(sandbox, "app.json.readFile", "app.json.readFile('" + json + "')");
    timePython("Python's json", "import json; json.load(open('" + json + "'))");
    time(sandbox, "app.csv.parseFile", "app.csv.parseFile('" + csv + "')");
    timePython("Python's csv", "import csv; list(csv.reader(open('" + csv + "')))");

    sandbox.run("text = io.open('" + csv + "'):read('*a')");
    time(sandbox, "app.string.length", "app.string.length(text)");
    time(sandbox, "app.string.indexOf", "app.string.indexOf(text, 'nowhere')");
    time(sandbox, "app.string.split", "app.string.split(text, '\\n')");
    return 0;
}
