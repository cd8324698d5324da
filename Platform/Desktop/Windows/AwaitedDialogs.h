#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <QList>

class QDialog;

/// The dialogs that are open for one asker, code of another thread that waits for their answers.
/// So they can be found again when they lie behind other windows. From any thread.
class AwaitedDialogs : public std::enable_shared_from_this<AwaitedDialogs> {
public:
    /// From now on the calling thread asks for this object, or for none.
    static void setCurrent(std::shared_ptr<AwaitedDialogs> dialogs);
    /// A task for the main thread: the dialogs that it opens are those of the calling thread.
    static std::function<void()> opening(std::function<void()> task);

    /// For a question that is asked without a dialog, until what this answers is gone.
    std::shared_ptr<void> askWithoutDialog();
    bool areOpen() const { return m_count > 0; }
    /// On the main thread.
    const QList<QDialog*>& open() const { return m_dialogs; }
    /// When the last one was closed; long ago before there was any.
    std::chrono::steady_clock::time_point lastEnd() const { return m_lastEnd; }
    /// False when none is open.
    bool bringToFront();
    /// Ends them without an answer, also the one that is just opening.
    void dismiss();
    bool areUnwanted() const { return m_areUnwanted; }
    /// Lets new ones open again.
    void welcome() { m_areUnwanted = false; }

private:
    friend class DesktopWindows;
    /// On the main thread, when a dialog opens.
    static void didOpen(QDialog& dialog);

    void didClose();
    void forEach(std::function<void(QDialog& dialog)> work);

    std::atomic<int> m_count = 0;
    std::atomic<std::chrono::steady_clock::time_point> m_lastEnd {};
    std::atomic<bool> m_areUnwanted = false;
    /// Used on the main thread only.
    QList<QDialog*> m_dialogs;
};
