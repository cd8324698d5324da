/*
 * Writes the same 200,000 records as CSV and as JSON and has a plugin function and a Python module
 * read each file. The string functions then work on a global `text`, which one script sets for the
 * next, so all scripts must run in the same sandbox. Python starts anew for each call, and its
 * times include that.
 */
#include "Platform/Base/Files/Files.h"
#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/TestContainer.h"
#include "Tests/Support/Timing.h"

#include <QGuiApplication>

namespace {

void runPython(const QString& code) { runTool("python3", { "-c", code }); }

}

/// Prints how long plugins take to read files of some 15 MB, beside Python's own modules, and to
/// search such a text and go through a short one.
int main(int argumentCount, char** arguments)
{
    const QGuiApplication application(argumentCount, arguments);
    const TestContainer container;
    const auto csv = container.path("a.csv");
    const auto json = container.path("a.json");
    QByteArray rows("name,city,text\n");
    QByteArray objects;
    for (int number = 0; number < 200'000; ++number) {
        const auto name = "Name " + QByteArray::number(number);
        // The last field holds a comma and doubled quotes, so a reader can't just split at commas.
        // It reads: quoted, with "signs" and more of it.
        rows += name + ",北京,\"quoted, with \"\"signs\"\" and more of it\"\n";
        objects += (objects.isEmpty() ? "" : ",") + QByteArray("{\"name\":\"") + name
            + "\",\"city\":\"北京\",\"numbers\":[1,2.5,true],\"text\":\"some text\"}";
    }
    Files::createFile(csv, rows);
    Files::createFile(json, '[' + objects + ']');

    PluginSandbox sandbox;
    const auto time = [&](const char* title, const QString& code) {
        measure(title, [&] { sandbox.run(code); });
    };
    time("app.json.readFile", "app.json.readFile('" + json + "')");
    measure("Python's json", [&] { runPython("import json; json.load(open('" + json + "'))"); });
    time("app.csv.parseFile", "app.csv.parseFile('" + csv + "')");
    measure(
        "Python's csv", [&] { runPython("import csv; list(csv.reader(open('" + csv + "')))"); });

    // Reading the file into `text` isn't measured.
    sandbox.run("text = io.open('" + csv + "'):read('*a')");
    time("app.string.length", "app.string.length(text)");
    // The word doesn't occur in the text, so the search has to go through all of it.
    time("app.string.indexOf", "app.string.indexOf(text, 'nowhere')");
    time("app.string.split", "app.string.split(text, '\\n')");
    // 7 characters repeated 2000 times make 14,000 characters, but 26,000 bytes in UTF-8, so a
    // character's position isn't its byte offset.
    sandbox.run("text = string.rep('Привет ', 2000)");
    time("app.string.charAt",
        "for index = 0, app.string.length(text) - 1 do app.string.charAt(text, index) end");
    return 0;
}
