/*
 * Builds the Edit menu and finds out for each command who would take it at that moment. receiver()
 * walks from the remembered focus widget up its parents and ends at the last target; showStates()
 * and perform() both ask it anew, so no answer is kept. TextControl gives the toolkit's text
 * controls one face. The menu also filters the events of the remembered widget, so that undo and
 * redo keys for which a field has no use arrive as shortcuts.
 */
#include "App/EditMenu.h"

#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Input/ClipboardOwner.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QClipboard>
#include <QInputMethod>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenuBar>
#include <QMimeData>
#include <QPlainTextEdit>
#include <QTextEdit>

using namespace std::chrono_literals;

namespace {

bool clipboardHasText()
{
    const auto* clipboard = QApplication::clipboard();
    // The menu is about to open. Our own answer would come from this thread.
    if (!clipboard->ownsClipboard() && !ClipboardOwner::isAnswering(100ms))
        return false;
    const auto* contents = clipboard->mimeData();
    return contents && contents->hasText();
}

bool takesSeveral(const QAbstractItemView& list)
{
    return list.selectionMode() != QAbstractItemView::NoSelection
        && list.selectionMode() != QAbstractItemView::SingleSelection;
}

/// What the toolkit's three text controls have in common.
struct TextControl {
    // A snapshot: the flags are read once in of() and don't follow the control, so it has to be
    // made, asked and dropped within one command. The widget isn't owned.
    QWidget* widget;
    bool canUndo;
    bool canRedo;
    bool hasSelection;
    bool isReadOnly;
    bool isEmpty;
    std::function<void()> removeSelection;

    // QTextEdit and QPlainTextEdit share these calls but no base class that has them, hence the
    // template. textCursor() returns a copy, yet removing through it changes the document itself.
    template <class Edit> static TextControl ofDocument(Edit* edit)
    {
        const auto* document = edit->document();
        return { edit, document->isUndoAvailable(), document->isRedoAvailable(),
            edit->textCursor().hasSelection(), edit->isReadOnly(), document->isEmpty(),
            [edit] { edit->textCursor().removeSelectedText(); } };
    }

    static std::optional<TextControl> of(QWidget* widget)
    {
        if (auto* edit = qobject_cast<QTextEdit*>(widget))
            return ofDocument(edit);
        if (auto* edit = qobject_cast<QPlainTextEdit*>(widget))
            return ofDocument(edit);
        auto* field = qobject_cast<QLineEdit*>(widget);
        if (!field) {
            // Number fields and editable lists hold the focus for the text field inside them.
            field = widget->findChild<QLineEdit*>({}, Qt::FindDirectChildrenOnly);
            // A spin box makes itself the focus proxy of its inner field, so it passes. A panel
            // that merely contains a search field doesn't; it would otherwise take commands for a
            // field without the focus.
            if (!field || field->focusProxy() != widget)
                return std::nullopt;
        }
        // Without a selection, del() would delete the character after the cursor. can() therefore
        // asks for a selection before Delete.
        return TextControl { field, field->isUndoAvailable(), field->isRedoAvailable(),
            field->hasSelectedText(), field->isReadOnly(), field->text().isEmpty(),
            [field] { field->del(); } };
    }

    /// A field with nothing to undo leaves that to what lies around it, and so with redo.
    bool takes(EditCommand command) const
    {
        // Only undo and redo can be passed on. With nothing selected, Copy is still taken and
        // shown greyed, so it doesn't go to a list around the field.
        const auto isHistory = command == EditCommand::Undo || command == EditCommand::Redo;
        return !isHistory || (can(command) && !hasOuterHistory());
    }

    /// Once something was typed, the field keeps the keys for both: who holds them down in a search
    /// has no other changes in mind. The menu says what it would take back.
    bool keepsHistoryKeys() const { return (canUndo || canRedo) && !hasOuterHistory(); }

    bool hasOuterHistory() const { return widget->property(outerHistoryProperty).toBool(); }

    bool can(EditCommand command) const
    {
        switch (command) {
        case EditCommand::Undo: return canUndo && !isReadOnly;
        case EditCommand::Redo: return canRedo && !isReadOnly;
        case EditCommand::Cut:
        case EditCommand::Delete: return hasSelection && !isReadOnly;
        case EditCommand::Copy: return hasSelection;
        case EditCommand::Paste: return !isReadOnly && clipboardHasText();
        case EditCommand::SelectAll: return !isEmpty;
        }
        Q_UNREACHABLE();
    }

    void perform(EditCommand command) const
    {
        // The three controls have slots of the same names, though no common base declares them, so
        // they are called by name. A misspelt one would compile and only warn at run time.
        const auto call = [this](const char* slot) { QMetaObject::invokeMethod(widget, slot); };
        switch (command) {
        case EditCommand::Undo: return call("undo");
        case EditCommand::Redo: return call("redo");
        case EditCommand::Cut: return call("cut");
        case EditCommand::Copy: return call("copy");
        case EditCommand::Paste: return call("paste");
        case EditCommand::Delete: return removeSelection();
        case EditCommand::SelectAll: return call("selectAll");
        }
    }
};

}

EditMenu::EditMenu(std::function<EditCommandTarget*()> lastTarget)
    : QMenu(localized("编辑"))
    , m_lastTarget(std::move(lastTarget))
{
    add(EditCommand::Undo, localized("撤销"), QKeySequence("Ctrl+Z"));
    // Has to be the last one added when the shortcuts are set below, because they are set through
    // m_entries.last().
    add(EditCommand::Redo, localized("重做"), QKeySequence("Ctrl+Shift+Z"));
    // Many people know only this one.
    m_entries.last().action->setShortcuts({ QKeySequence("Ctrl+Shift+Z"), QKeySequence("Ctrl+Y") });
    addSeparator();
    add(EditCommand::Cut, localized("剪切"), QKeySequence("Ctrl+X"));
    add(EditCommand::Copy, localized("拷贝"), QKeySequence("Ctrl+C"));
    add(EditCommand::Paste, localized("粘贴"), QKeySequence("Ctrl+V"));
    add(EditCommand::Delete, localized("删除"));
    add(EditCommand::SelectAll, localized("全选"), QKeySequence("Ctrl+A"));

    connect(this, &QMenu::aboutToShow, this, &EditMenu::showStates);
    // A greyed entry's shortcut is dead, and the next selection may well be copied.
    connect(this, &QMenu::aboutToHide, this, &EditMenu::enableAll, Qt::QueuedConnection);
    // The focus goes to nothing when the program loses it, and to a menu while that is used. In
    // both cases the earlier widget remains the one for which commands are meant.
    connect(qApp, &QApplication::focusChanged, this, [this](QWidget*, QWidget* now) {
        if (!now || qobject_cast<QMenuBar*>(now) || qobject_cast<QMenu*>(now))
            return;
        if (m_focusWidget)
            m_focusWidget->removeEventFilter(this);
        m_focusWidget = now;
        now->installEventFilter(this);
    });
}

bool EditMenu::eventFilter(QObject* watched, QEvent* event)
{
    if (event->type() != QEvent::ShortcutOverride || watched != m_focusWidget)
        return QMenu::eventFilter(watched, event);
    const auto* key = static_cast<QKeyEvent*>(event);
    const auto text = TextControl::of(m_focusWidget);
    // Text fields claim these keys also when they have nothing to take back.
    const bool isHistory = key->matches(QKeySequence::Undo) || key->matches(QKeySequence::Redo);
    // After one word is typed and undone, canUndo is false and canRedo true: the field still keeps
    // Ctrl+Z, though the menu's Undo already looks further out.
    if (!text || !isHistory || text->keepsHistoryKeys())
        return false;
    // An accepted override would send the key to the field as ordinary input. Left unaccepted and
    // kept from the field, it can go on as a shortcut and trigger the menu's action.
    event->ignore();
    return true;
}

std::optional<EditMenu::Receiver> EditMenu::receiver(EditCommand command) const
{
    // No state means that the target doesn't know the command, and the search goes on. A disabled
    // state ends it: the entry is greyed, and nobody further out is asked.
    const auto receiverFor = [command](EditCommandTarget* target) -> std::optional<Receiver> {
        const auto state = target ? target->editCommandState(command) : std::nullopt;
        if (!state)
            return std::nullopt;
        return Receiver { *state, [target, command] { target->performEditCommand(command); } };
    };
    for (auto* widget = m_focusWidget.data(); widget; widget = widget->parentWidget()) {
        if (const auto receiver = receiverFor(dynamic_cast<EditCommandTarget*>(widget)))
            return receiver;
        if (const auto text = TextControl::of(widget); text && text->takes(command))
            return Receiver { { .isEnabled = text->can(command) },
                [text, command] { text->perform(command); } };
        if (auto* list = qobject_cast<QAbstractItemView*>(widget);
            list && command == EditCommand::SelectAll && takesSeveral(*list))
            return Receiver { { .isEnabled = list->model() && list->model()->hasChildren() },
                [list] { list->selectAll(); } };
    }
    return receiverFor(m_lastTarget());
}

void EditMenu::add(EditCommand command, const QString& title, const QKeySequence& shortcut)
{
    auto* action = addAction(title, shortcut, this, [this, command] { perform(command); });
    m_entries.append({ command, title, action });
}

void EditMenu::perform(EditCommand command)
{
    // A shortcut comes without the menu having opened, and enableAll() also enables entries that
    // nobody would take, so the state is asked here again.
    if (const auto receiver = this->receiver(command); receiver && receiver->state.isEnabled)
        receiver->perform();
}

void EditMenu::showStates()
{
    // A word that is being composed stays when the menu opens, and can be undone.
    QGuiApplication::inputMethod()->commit();
    for (const auto& entry : m_entries) {
        const auto receiver = this->receiver(entry.command);
        entry.action->setEnabled(receiver && receiver->state.isEnabled);
        entry.action->setText(receiver ? receiver->state.title.value_or(entry.title) : entry.title);
    }
}

void EditMenu::enableAll()
{
    for (const auto& entry : m_entries)
        entry.action->setEnabled(true);
}
