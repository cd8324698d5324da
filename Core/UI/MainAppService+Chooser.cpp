/*
 * Shows a chooser panel from the main queue while the caller waits for its answer. The panel's
 * finished signal gives that answer: the chosen positions, or nothing when it was cancelled or
 * accepted without a choice.
 */
#include "Core/UI/MainAppService.h"

#include "Core/UI/ChooserPanel.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"

std::optional<QList<int>> MainAppService::showChooser(const QString& title,
    const QString& placeholder, const Value::List& items, bool multiSelect, double width)
{
    Log::info("[MainAppService] showChooser: items=", items.size(), ", multi=", int(multiSelect));
    const Answer<std::optional<QList<int>>> answer;
    MainQueue::post(AwaitedDialogs::opening([=] {
        auto* panel = new ChooserPanel(title, placeholder, items, multiSelect, width);
        panel->setAttribute(Qt::WA_DeleteOnClose);
        // The positions are read in this handler because the panel deletes itself on closing. The
        // answer is captured by value, so it does not depend on the panel.
        QObject::connect(panel, &QDialog::finished, panel, [panel, answer](int result) {
            const auto positions
                = result == QDialog::Accepted ? panel->selectedPositions() : QList<int>();
            answer.give(positions.isEmpty() ? std::nullopt : std::optional(positions));
        });
        DesktopWindows::openPanel(*panel);
    }));
    return answer.wait();
}
