#pragma once

#include <functional>
#include <QPointer>
#include <QString>
#include <vector>

/// What the user can take back, one action after the other, and do again. Main thread only.
///
/// The steps registered while one click, key press or drop is handled belong together: they are
/// undone at once, the last one first. What a step registers when it runs becomes the way back.
class UndoManager {
public:
    /// Answers false when it couldn't do its work. It stays where it was then, to be tried again.
    using Step = std::function<bool()>;

    UndoManager();
    ~UndoManager();
    UndoManager(const UndoManager&) = delete;
    UndoManager& operator=(const UndoManager&) = delete;

    void registerUndo(const QString& actionName, Step step);
    void undo();
    void redo();

    std::size_t undoCount() const { return m_undoActions.size(); }
    bool canUndo() const { return !m_undoActions.empty(); }
    bool canRedo() const { return !m_redoActions.empty(); }
    /// Empty when there is nothing to undo.
    QString undoActionName() const;
    QString redoActionName() const;
    bool isUndoing() const { return m_activity == Activity::Undoing; }
    bool isRedoing() const { return m_activity == Activity::Redoing; }

    void removeAllActions();
    /// Removes those that have come since there were so many: the user has taken them back in
    /// another way.
    void removeActionsSince(std::size_t undoCount);

private:
    enum class Activity { None, Undoing, Redoing };
    class UserEvent;
    struct Action {
        QString name;
        std::vector<Step> steps;
    };
    using Actions = std::vector<Action>;

    void closeAction();
    void perform(Activity activity, Actions& from, Actions& to);
    void runSteps();

    Actions m_undoActions;
    Actions m_redoActions;
    Activity m_activity = Activity::None;
    /// What is being undone or redone, and the steps registered by it.
    Action m_current;
    Action m_wayBack;
    /// Steps registered during it join the last action.
    QPointer<UserEvent> m_event;
};
