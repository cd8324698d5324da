#pragma once

#include "Common/Views/EditCommand.h"

#include <functional>
#include <QMenu>
#include <QPointer>

/// The Edit menu. A command goes to the widget that has the keys, then up its parents, last to the
/// contents of the main window; the first that knows it takes it.
class EditMenu : public QMenu {
    Q_OBJECT
public:
    explicit EditMenu(std::function<EditCommandTarget*()> lastTarget);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    /// What would take the command now.
    struct Receiver {
        EditCommandTarget::State state;
        std::function<void()> perform;
    };
    std::optional<Receiver> receiver(EditCommand command) const;

    void add(EditCommand command, const QString& title, const QKeySequence& shortcut = {});
    void perform(EditCommand command);
    void showStates();
    void enableAll();

    struct Entry {
        EditCommand command;
        QString title;
        QAction* action;
    };
    QList<Entry> m_entries;
    std::function<EditCommandTarget*()> m_lastTarget;
    /// The menu bar takes the focus while it is used with the keyboard.
    QPointer<QWidget> m_focusWidget;
};
