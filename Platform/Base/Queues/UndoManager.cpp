/*
 * Collects registered steps into actions and moves an action between the undo and redo lists by
 * running its steps. A living UserEvent that isn't over marks the last action as open, so
 * registerUndo adds to it; otherwise a new action begins. While perform runs, registered steps go
 * to m_wayBack instead, which then lands on the opposite list.
 */
#include "Platform/Base/Queues/UndoManager.h"

#include <QCoreApplication>
#include <QEvent>
#include <QThread>
#include <utility>

/// Lives until control is back in the event loop that the present event came from. A question that
/// the handler asks meanwhile runs a loop of its own and doesn't end it.
class UndoManager::UserEvent : public QObject {
public:
    UserEvent()
        : m_loopLevel(thread()->loopLevel())
    {
        QCoreApplication::instance()->installEventFilter(this);
        // Qt deletes it once control is back in the loop of this level, and the manager's QPointer
        // turns null by itself.
        deleteLater();
    }

    bool isOver() const { return m_isOver; }

    /// Clicks and keys that have piled up are handled without a return to the loop.
    bool eventFilter(QObject*, QEvent* event) override
    {
        if (event->spontaneous() && event->isInputEvent() && thread()->loopLevel() <= m_loopLevel)
            m_isOver = true;
        return false;
    }

private:
    const int m_loopLevel;
    bool m_isOver = false;
};

UndoManager::UndoManager() = default;
UndoManager::~UndoManager() { closeAction(); }

void UndoManager::registerUndo(const QString& actionName, Step step)
{
    if (m_activity != Activity::None) {
        m_wayBack.steps.push_back(std::move(step));
        return;
    }
    // What could be redone no longer fits the state after a new change.
    m_redoActions.clear();
    if (!m_event || m_event->isOver()) {
        closeAction();
        m_event = new UserEvent;
        m_undoActions.emplace_back();
    }
    m_undoActions.back().name = actionName;
    m_undoActions.back().steps.push_back(std::move(step));
}

void UndoManager::undo() { perform(Activity::Undoing, m_undoActions, m_redoActions); }
void UndoManager::redo() { perform(Activity::Redoing, m_redoActions, m_undoActions); }

void UndoManager::perform(Activity activity, Actions& from, Actions& to)
{
    // A step that itself calls undo or redo has no effect.
    if (m_activity != Activity::None || from.empty())
        return;
    closeAction();
    m_activity = activity;
    m_current = std::move(from.back());
    from.pop_back();
    m_wayBack.name = m_current.name;
    runSteps();
    m_activity = Activity::None;

    // After a failed step both can hold steps. If the second of three fails, the way back of the
    // first goes to `to`, and the two that remain return to `from`.
    for (auto& [action, actions] : { std::pair(&m_wayBack, &to), std::pair(&m_current, &from) }) {
        if (!action->steps.empty())
            actions->push_back(std::exchange(*action, {}));
    }
}

void UndoManager::runSteps()
{
    while (!m_current.steps.empty()) {
        // A copy, since removeAllActions called within the step would destroy the function while
        // it runs.
        const auto step = m_current.steps.back();
        const bool isDone = step();
        // All actions may have been removed meanwhile.
        if (!isDone || m_current.steps.empty())
            return;
        m_current.steps.pop_back();
    }
}

QString UndoManager::undoActionName() const
{
    return canUndo() ? m_undoActions.back().name : QString();
}

QString UndoManager::redoActionName() const
{
    return canRedo() ? m_redoActions.back().name : QString();
}

void UndoManager::removeAllActions()
{
    closeAction();
    m_undoActions.clear();
    m_redoActions.clear();
    m_current.steps.clear();
    m_wayBack.steps.clear();
}

void UndoManager::removeActionsSince(std::size_t undoCount)
{
    closeAction();
    if (undoCount < m_undoActions.size())
        m_undoActions.resize(undoCount);
}

// Deleting also takes back the pending deleteLater and the event filter; a null pointer is fine.
void UndoManager::closeAction() { delete m_event; }
