/*
 * Splits a text file into titled cases and adds them as data rows to the running Qt test.
 */
#include "Tests/Support/LuaCases.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/Json.h"

#include <QTest>

void addLuaCases(const QString& file)
{
    QTest::addColumn<QString>("code");
    QTest::addColumn<QString>("result");
    const auto cases = QString::fromUtf8(
        Files::contents(qEnvironmentVariable("TEVOLTA_SOURCES") + "/Tests/" + file));
    // What stands before the first separator is no case and is dropped.
    for (const auto& text : cases.split("\n---- ").sliced(1)) {
        const auto code = text.section('\n', 1).section("\n--> ", 0, 0);
        const auto result = Json::parse(text.section("\n--> ", 1));
        // Parsed and written again, so the spacing in the file doesn't matter for the comparison.
        QTest::newRow(qPrintable(text.section('\n', 0, 0))) << code << Json::text(result);
    }
}
