/*
 * Builds a chooser panel with 100,000 items, then times one search after another, from the change
 * of the field to a finished picture of the panel.
 */
#include "Core/UI/ChooserPanel.h"
#include "Platform/Desktop/Look/Appearance.h"

#include <cstdio>
#include <QApplication>
#include <QElapsedTimer>
#include <QLineEdit>

/// Prints the time from a letter in the search field to the painted list.
int main(int argc, char** argv)
{
    QApplication application(argc, argv);
    Appearance::shared().install();
    constexpr int count = 100'000;
    Value::List items;
    for (int number = 1; number <= count; ++number)
        items.append(Value::dictionary({ { "text", "Entry " + QString::number(number) },
            { "subText", "/files/" + QString::number(number) } }));
    ChooserPanel panel("Find", {}, items, true, 500);
    panel.show();
    // Paints once before the loop, so the first query doesn't pay for the first layout.
    panel.grab();
    auto* field = panel.findChild<QLineEdit*>();
    for (const auto* query : { "9", "99", "999", "9999", "99999", "" }) {
        QElapsedTimer timer;
        timer.start();
        field->setText(query);
        // Renders at once without an event loop, so the time includes the painting.
        panel.grab();
        std::printf("%d items, search for \"%s\": %.1f ms\n", count, query,
            double(timer.nsecsElapsed()) / 1e6);
    }
    return 0;
}
