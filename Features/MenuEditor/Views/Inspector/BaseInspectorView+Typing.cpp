/*
 * Keeps the user's place when the inspector's contents change. typing() notes the texts, the
 * focus, the cursor and the scroll positions; goOnTyping() brings them back and turns to the field
 * whose text has changed, and showChangeSince() brings a differing row into sight. Fields and
 * controls are noted by their index, so a note only fits a view that lists them in the same order.
 */
#include "Common/Views/SegmentedControl.h"
#include "Features/MenuEditor/Views/Inspector/BaseInspectorView.h"

#include <algorithm>
#include <QLineEdit>
#include <QScrollArea>
#include <QScrollBar>
#include <QStackedWidget>
#include <QTextEdit>

namespace {

QString textOf(const QWidget* field)
{
    if (const auto* line = qobject_cast<const QLineEdit*>(field))
        return line->text();
    const auto* area = qobject_cast<const QTextEdit*>(field);
    return area ? area->toPlainText() : QString();
}

/// The part of a text that an earlier one didn't have.
struct NewPart {
    // Skips what both texts share at the beginning, then what they share at the end. From "cat" to
    // "cart" start is 2 and end is 3, the "r"; nothing was replaced. After a deletion start and
    // end are equal and mark the gap.
    NewPart(const QString& text, const QString& before)
        : start(int(std::ranges::mismatch(text, before).in1 - text.begin()))
        , end(int(text.size()))
    {
        auto endBefore = before.size();
        // The bound keeps the end from running into the shared beginning: from "aa" to "aaa" both
        // letters are already used up, and the last "a" counts as new.
        while (
            std::min<qsizetype>(end, endBefore) > start && text[end - 1] == before[endBefore - 1])
            --end, --endBefore;
        hasReplaced = end > start && endBefore > start;
    }

    int start;
    int end;
    bool hasReplaced;
};

}

BaseInspectorView::Typing BaseInspectorView::typing() const
{
    Typing now;
    for (const auto* field : m_textFields)
        now.texts << textOf(field);
    now.pageScrolled = shownPage().verticalScrollBar()->value();
    now.wayBackFromTitle = m_wayBackFromTitle;
    auto* focused = window()->focusWidget();
    // Both indexes are -1 when the focus is elsewhere, and readers of the note rely on that.
    now.control = m_controls.indexOf(focused);
    now.field = m_textFields.indexOf(focused);
    if (now.field < 0)
        return now;
    if (const auto* line = qobject_cast<QLineEdit*>(focused)) {
        now.position = line->cursorPosition();
    } else if (const auto* area = qobject_cast<QTextEdit*>(focused)) {
        now.position = area->textCursor().position();
        now.scrolled = area->verticalScrollBar()->value();
    }
    return now;
}

void BaseInspectorView::goOnTyping(const Typing& before)
{
    m_wayBackFromTitle = before.wayBackFromTitle;
    const auto index = changedField(before);
    auto* field = m_textFields.value(index);
    if (field)
        showPageOf(*field);
    auto& page = shownPage();
    // The old scroll position comes first, so that the page moves on from there only as far as the
    // field needs.
    page.verticalScrollBar()->setValue(before.pageScrolled);
    if (field)
        page.ensureWidgetVisible(field);
    // The focus was in a text field, so the index isn't negative either, and `field` may be used
    // without a check.
    if (before.field >= 0) {
        field->setFocus();
        placeCursor(index, before);
        return;
    }
    auto* control = m_controls.value(before.control);
    if (control && control->isVisible())
        control->setFocus();
}

void BaseInspectorView::showChangeSince(const MenuItem& before, const Typing& typingBefore)
{
    const auto rowOn = [&](int index) {
        const auto* area = qobject_cast<const QScrollArea*>(m_pages->widget(index));
        const auto* page = qobject_cast<const InspectorPage*>(area->widget());
        return page->rowThatDiffers(before, m_viewModel->formData.value());
    };
    // The page in view goes first; the others are searched in order only if it has no differing
    // row.
    auto* row = rowOn(m_pages->currentIndex());
    // A field that goes on being typed in is in sight, if not its whole row.
    if (row && shownPage().verticalScrollBar()->value() > 0
        && hasChanged(m_textFields.indexOf(window()->focusWidget()), typingBefore))
        return;
    for (int index = 0; !row && index < m_pages->count(); ++index) {
        row = rowOn(index);
        if (!row)
            continue;
        // Else the keys would go on in the first field of the page.
        if (m_pages->isAncestorOf(window()->focusWidget()))
            m_tabs->setFocus();
        showPage(index);
    }
    if (row)
        shownPage().ensureWidgetVisible(row);
    // A long one shows only its beginning.
    if (m_script && !m_script->hasFocus()) {
        // Takes a note of the present state and puts the script's earlier text into it, so that
        // placeCursor() finds the change and moves there.
        auto scriptBefore = typing();
        const auto field = m_textFields.indexOf(m_script);
        scriptBefore.texts[field] = before.scriptContent.value_or(QString());
        if (hasChanged(field, scriptBefore))
            placeCursor(field, scriptBefore);
    }
}

// An index of -1 counts as unchanged, since both sides then give an empty text.
bool BaseInspectorView::hasChanged(qsizetype field, const Typing& before) const
{
    return textOf(m_textFields.value(field)) != before.texts.value(field);
}

qsizetype BaseInspectorView::changedField(const Typing& before) const
{
    // The field with the focus wins over earlier ones in the list, and is also the answer when
    // none has changed.
    if (hasChanged(before.field, before))
        return before.field;
    for (qsizetype field = 0; field < m_textFields.size(); ++field) {
        if (hasChanged(field, before))
            return field;
    }
    return before.field;
}

// Puts the cursor behind the new part, or back where it was if the text is the same. The field
// must be a valid index here, as it is used unchecked.
void BaseInspectorView::placeCursor(qsizetype field, const Typing& before) const
{
    auto* control = m_textFields[field];
    const NewPart change(textOf(control), before.texts.value(field));
    const auto position = hasChanged(field, before) ? change.end : before.position;
    if (auto* line = qobject_cast<QLineEdit*>(control)) {
        line->setCursorPosition(position);
        // Another name may follow, as it did the first time.
        if (change.hasReplaced && change.start == 0)
            line->selectAll();
        return;
    }
    auto* area = qobject_cast<QTextEdit*>(control);
    // A new area knows how long its text is only once it has shown the end.
    area->moveCursor(QTextCursor::End);
    // The move to the end has scrolled the area, so the old position is restored before the cursor
    // is set.
    area->verticalScrollBar()->setValue(before.scrolled);
    auto cursor = area->textCursor();
    cursor.setPosition(position);
    area->setTextCursor(cursor);
}

// Goes by the undo history of the focused field itself: focus alone, without an edit to take back,
// isn't typing.
bool BaseInspectorView::isTyping() const
{
    auto* focused = window()->focusWidget();
    if (!m_textFields.contains(focused))
        return false;
    if (const auto* line = qobject_cast<const QLineEdit*>(focused))
        return line->isUndoAvailable();
    const auto* area = qobject_cast<const QTextEdit*>(focused);
    return area && area->document()->isUndoAvailable();
}
