/*
 * Keeps count of the dialogs and other questions that a piece of work has open, and can bring the
 * dialogs to the front or dismiss them. Each thread has a current group; opening() carries it into
 * a task that runs later, and didOpen() adds a dialog to it. Work on the dialogs themselves is
 * posted to the main queue.
 */
#include "Platform/Desktop/Windows/AwaitedDialogs.h"

#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"

#include <QDialog>
#include <QPointer>
#include <QScopeGuard>

namespace {

thread_local std::shared_ptr<AwaitedDialogs> current;

}

void AwaitedDialogs::setCurrent(std::shared_ptr<AwaitedDialogs> dialogs)
{
    current = std::move(dialogs);
}

std::function<void()> AwaitedDialogs::opening(std::function<void()> task)
{
    // Takes the group that is current now, not the one at the time of the run. The guard puts the
    // former one back even if the task throws.
    return [dialogs = current, task = std::move(task)] {
        const auto before = std::exchange(current, dialogs);
        const auto end = qScopeGuard([&] { current = before; });
        task();
    };
}

void AwaitedDialogs::didOpen(QDialog& dialog)
{
    if (!current)
        return;
    ++current->m_count;
    current->m_dialogs.append(&dialog);
    // Both signals may come for one dialog. Only the first finds it in the list, so it is counted
    // down once.
    const auto close = [dialogs = current, closed = &dialog] {
        if (dialogs->m_dialogs.removeOne(closed))
            dialogs->didClose();
    };
    // A file panel may live on for as long as it still reads a folder.
    QObject::connect(&dialog, &QDialog::finished, close);
    QObject::connect(&dialog, &QObject::destroyed, close);
    // One that opens after dismiss() has to go as well.
    if (current->m_areUnwanted)
        current->dismiss();
}

std::shared_ptr<void> AwaitedDialogs::askWithoutDialog()
{
    ++m_count;
    // The pointer is null, yet its deleter runs when the last copy goes, and keeps the group alive
    // until then.
    return { nullptr, [self = shared_from_this()](void*) { self->didClose(); } };
}

void AwaitedDialogs::didClose()
{
    m_lastEnd = std::chrono::steady_clock::now();
    --m_count;
}

void AwaitedDialogs::forEach(std::function<void(QDialog& dialog)> work)
{
    MainQueue::post([self = shared_from_this(), work = std::move(work)] {
        const auto& open = self->m_dialogs;
        // The work may close others of them.
        for (const auto& dialog : QList<QPointer<QDialog>>(open.begin(), open.end())) {
            // Those deleted since the copy was made are null here.
            if (dialog && dialog->isVisible())
                work(*dialog);
        }
    });
}

bool AwaitedDialogs::bringToFront()
{
    if (!areOpen())
        return false;
    forEach([](QDialog& dialog) { DesktopWindows::activate(dialog); });
    return true;
}

void AwaitedDialogs::dismiss()
{
    m_areUnwanted = true;
    // Some refuse Escape, since none of their buttons means it.
    forEach([](QDialog& dialog) { dialog.done(QDialog::Rejected); });
}
