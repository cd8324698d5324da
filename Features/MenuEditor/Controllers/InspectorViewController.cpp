#include "Features/MenuEditor/Controllers/InspectorViewController.h"

#include "Features/MenuEditor/Views/Inspector/EmptyInspectorView.h"
#include "Features/MenuEditor/Views/Inspector/MenuInspector.h"
#include "Features/MenuEditor/Views/Inspector/StatusBarMenuInspector.h"
#include "Platform/Desktop/Look/ScreenReader.h"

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
    if (m_currentInspector)
        m_currentInspector->editTitle();
}

InspectorViewController::Typing InspectorViewController::typing() const
{
    return m_currentInspector ? m_currentInspector->typing() : Typing();
}

void InspectorViewController::goOnTyping(const Typing& before)
{
    if (m_currentInspector)
        m_currentInspector->goOnTyping(before);
}

bool InspectorViewController::hasChangedSince(const Typing& before) const
{
    return m_currentInspector && m_currentInspector->hasChangedSince(before);
}

void InspectorViewController::showChangeSince(const MenuItem& before, const Typing& typingBefore)
{
    if (m_currentInspector)
        m_currentInspector->showChangeSince(before, typingBefore);
}

bool InspectorViewController::isTyping() const
{
    return m_currentInspector && m_currentInspector->isTyping();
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
