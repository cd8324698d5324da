#include "Features/MenuEditor/Controllers/InspectorViewController.h"

#include "Features/MenuEditor/Views/Inspector/EmptyInspectorView.h"
#include "Features/MenuEditor/Views/Inspector/MenuInspector.h"
#include "Features/MenuEditor/Views/Inspector/StatusBarMenuInspector.h"
#include "Platform/Desktop/Look/ScreenReader.h"

#include <QLineEdit>
#include <QTextEdit>
#include <QVBoxLayout>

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
    if (auto* inspector = qobject_cast<BaseInspectorView*>(m_currentInspector))
        inspector->editTitle();
}

QWidgetList InspectorViewController::textFields() const
{
    auto fields = m_currentInspector ? m_currentInspector->findChildren<QWidget*>() : QWidgetList();
    fields.removeIf([](const QWidget* widget) {
        return !qobject_cast<const QLineEdit*>(widget) && !qobject_cast<const QTextEdit*>(widget);
    });
    return fields;
}

QWidget* InspectorViewController::fieldInUse() const
{
    auto* focused = m_currentInspector ? m_currentInspector->window()->focusWidget() : nullptr;
    return textFields().contains(focused) ? focused : nullptr;
}

std::optional<InspectorViewController::TypingPlace> InspectorViewController::typingPlace() const
{
    auto* field = fieldInUse();
    if (!field)
        return std::nullopt;
    const auto* line = qobject_cast<QLineEdit*>(field);
    return TypingPlace { textFields().indexOf(field),
        line ? line->cursorPosition() : qobject_cast<QTextEdit*>(field)->textCursor().position() };
}

void InspectorViewController::typeAt(const TypingPlace& place)
{
    auto* field = textFields().value(place.field);
    if (!field || !field->isVisible())
        return;
    field->setFocus();
    if (auto* line = qobject_cast<QLineEdit*>(field))
        return line->setCursorPosition(place.position);
    auto* area = qobject_cast<QTextEdit*>(field);
    auto cursor = area->textCursor();
    cursor.setPosition(std::min(place.position, area->document()->characterCount() - 1));
    area->setTextCursor(cursor);
}

void InspectorViewController::redoTyping()
{
    auto* field = fieldInUse();
    if (auto* line = qobject_cast<QLineEdit*>(field)) {
        while (line->isRedoAvailable())
            line->redo();
    } else if (auto* area = qobject_cast<QTextEdit*>(field)) {
        while (area->document()->isRedoAvailable()) {
            area->redo();
            m_viewModel.saveRedoneTyping();
        }
    }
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

void InspectorViewController::install(QWidget* inspector)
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
