#include "Features/MenuEditor/Controllers/InspectorViewController.h"

#include "Features/MenuEditor/Views/Inspector/EmptyInspectorView.h"
#include "Features/MenuEditor/Views/Inspector/MenuInspector.h"
#include "Features/MenuEditor/Views/Inspector/StatusBarMenuInspector.h"
#include "Platform/Desktop/Look/ScreenReader.h"

#include <algorithm>
#include <QLineEdit>
#include <QScrollArea>
#include <QScrollBar>
#include <QTextEdit>
#include <QVBoxLayout>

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
    NewPart(const QString& text, const QString& before)
        : start(int(std::ranges::mismatch(text, before).in1 - text.begin()))
        , end(int(text.size()))
    {
        auto endBefore = before.size();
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

InspectorViewController::InspectorViewController(Clock& clock)
    : m_viewModel(clock)
{
}

void InspectorViewController::showMenuItem(const std::optional<MenuItem>& item)
{
    endEditing();
    m_viewModel.showMenuItem(item);
}

void InspectorViewController::showSelectedCount(int count)
{
    view();
    m_emptyInspector->showSelectedCount(count);
}

void InspectorViewController::commitPendingEdits()
{
    endEditing();
    m_viewModel.flushPendingEdits();
}

void InspectorViewController::editTitle()
{
    if (m_currentInspector)
        m_currentInspector->editTitle();
}

QWidgetList InspectorViewController::textFields() const
{
    return m_currentInspector ? m_currentInspector->textFields() : QWidgetList();
}

QWidget* InspectorViewController::fieldInUse() const
{
    auto* focused = m_currentInspector ? m_currentInspector->window()->focusWidget() : nullptr;
    return textFields().contains(focused) ? focused : nullptr;
}

InspectorViewController::Typing InspectorViewController::typing() const
{
    Typing now;
    if (!m_currentInspector)
        return now;
    const auto fields = textFields();
    for (const auto* field : fields)
        now.texts << textOf(field);
    now.pageScrolled = m_currentInspector->shownPage().verticalScrollBar()->value();
    now.wayBackFromTitle = m_currentInspector->wayBackFromTitle;
    now.control
        = m_currentInspector->controls().indexOf(m_currentInspector->window()->focusWidget());
    auto* field = fieldInUse();
    now.field = fields.indexOf(field);
    if (const auto* line = qobject_cast<QLineEdit*>(field)) {
        now.position = line->cursorPosition();
    } else if (const auto* area = qobject_cast<QTextEdit*>(field)) {
        now.position = area->textCursor().position();
        now.scrolled = area->verticalScrollBar()->value();
    }
    return now;
}

void InspectorViewController::goOnTyping(const Typing& before)
{
    if (!m_currentInspector)
        return;
    m_currentInspector->wayBackFromTitle = before.wayBackFromTitle;
    const auto fields = textFields();
    const auto hasChanged
        = [&](qsizetype index) { return textOf(fields.value(index)) != before.texts.value(index); };
    auto index = before.field;
    for (qsizetype other = 0; other < fields.size() && !hasChanged(index); ++other) {
        if (hasChanged(other))
            index = other;
    }
    auto* field = fields.value(index);
    if (field)
        m_currentInspector->showPageOf(*field);
    auto& page = m_currentInspector->shownPage();
    page.verticalScrollBar()->setValue(before.pageScrolled);
    if (field)
        page.ensureWidgetVisible(field);
    if (before.field < 0) {
        auto* control = m_currentInspector->controls().value(before.control);
        if (control && control->isVisible())
            control->setFocus();
        return;
    }

    field->setFocus();
    const NewPart change(textOf(field), before.texts.value(index));
    const auto position = hasChanged(index) ? change.end : before.position;
    if (auto* line = qobject_cast<QLineEdit*>(field)) {
        line->setCursorPosition(position);
        // Another name may follow, as it did the first time.
        if (change.hasReplaced && change.start == 0)
            line->selectAll();
        return;
    }
    auto* area = qobject_cast<QTextEdit*>(field);
    // A new area knows how long its text is only once it has shown the end.
    area->moveCursor(QTextCursor::End);
    area->verticalScrollBar()->setValue(before.scrolled);
    auto cursor = area->textCursor();
    cursor.setPosition(position);
    area->setTextCursor(cursor);
}

bool InspectorViewController::hasChangedSince(const Typing& before) const
{
    return textOf(textFields().value(before.field)) != before.texts.value(before.field);
}

bool InspectorViewController::isTyping() const
{
    const auto* field = fieldInUse();
    if (const auto* line = qobject_cast<const QLineEdit*>(field))
        return line->isUndoAvailable();
    const auto* area = qobject_cast<const QTextEdit*>(field);
    return area && area->document()->isUndoAvailable();
}

void InspectorViewController::viewDidLoad()
{
    auto* layout = new QVBoxLayout(view());
    layout->setContentsMargins(0, 0, 0, 0);
    m_emptyInspector = new EmptyInspectorView;
    layout->addWidget(m_emptyInspector);

    m_viewModel.inspectorToShow()
        .bind([this](const InspectorContainerViewModel::InspectorType& type) {
            const QuietChange quiet;
            if (const auto* form = std::get_if<std::shared_ptr<MenuInspectorViewModel>>(&type))
                install(new MenuInspector(*form));
            else if (const auto* form
                = std::get_if<std::shared_ptr<StatusBarMenuInspectorViewModel>>(&type))
                install(new StatusBarMenuInspector(*form));
            else
                install(nullptr);
        })
        .disposedBy(m_disposeBag);
}

void InspectorViewController::install(BaseInspectorView* inspector)
{
    m_emptyInspector->setVisible(!inspector);
    if (inspector) {
        view()->layout()->addWidget(inspector);
        inspector->show();
    }
    if (m_currentInspector) {
        m_currentInspector->hide();
        m_currentInspector->deleteLater();
    }
    m_currentInspector = inspector;
}

void InspectorViewController::endEditing()
{
    auto* focused = m_currentInspector ? m_currentInspector->window()->focusWidget() : nullptr;
    if (focused && m_currentInspector->isAncestorOf(focused))
        focused->clearFocus();
}
