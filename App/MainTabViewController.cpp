/*
 * Holds the controllers of the tabs from the start, but puts a tab's view into the stack only when
 * that tab is selected. The selected tab is remembered apart from the stack, so it can be chosen
 * before the view exists, and viewDidLoad() then applies it. Edit commands go to the selected tab,
 * pending edits concern all of them.
 */
#include "App/MainTabViewController.h"

#include "Features/MenuEditor/Controllers/MenuEditorSplitViewController.h"
#include "Features/PluginManager/Controllers/PluginManagerSplitViewController.h"

#include <algorithm>
#include <QStackedWidget>

// The order has to match the Tab enum, whose values are the indices.
MainTabViewController::MainTabViewController()
    : m_controllers {
        std::make_unique<MenuEditorSplitViewController>(MenuDisplayType::ContextMenu),
        std::make_unique<MenuEditorSplitViewController>(MenuDisplayType::StatusBarMenu),
        std::make_unique<PluginManagerSplitViewController>(),
    }
{
}

void MainTabViewController::selectTab(Tab tab)
{
    m_selectedTab = tab;
    if (!m_stack)
        return;
    auto* view = selectedController().view();
    if (m_stack->indexOf(view) < 0)
        m_stack->addWidget(view);
    m_stack->setCurrentWidget(view);
}

void MainTabViewController::setController(Tab tab, std::unique_ptr<ViewController> controller)
{
    m_controllers[tab] = std::move(controller);
    // Brings the new view in if its tab is the one shown. Another tab gets its view when it is
    // next selected.
    selectTab(m_selectedTab);
}

void MainTabViewController::removeMenuItem(const MenuItem& item)
{
    const auto tab = item.menuLocation == MenuLocation::statusBar ? StatusBarMenu : ContextMenu;
    // setController() may have put something other than an editor here; then nothing is removed.
    if (auto* editor = qobject_cast<MenuEditorSplitViewController*>(m_controllers[tab].get()))
        editor->removeMenuItem(item);
}

void MainTabViewController::commitPendingEdits()
{
    // Also what couldn't be stored when its tab was left.
    for (const auto& controller : m_controllers)
        controller->commitPendingEdits();
}

bool MainTabViewController::hasUnsavedEdits() const
{
    return std::ranges::any_of(m_controllers, [](const auto& controller) {
        auto* editor = qobject_cast<MenuEditorSplitViewController*>(controller.get());
        return editor && editor->inspector().viewModel().hasUnsavedEdits();
    });
}

std::optional<EditCommandTarget::State> MainTabViewController::editCommandState(
    EditCommand command) const
{
    return selectedController().editCommandState(command);
}

void MainTabViewController::performEditCommand(EditCommand command)
{
    selectedController().performEditCommand(command);
}

QWidget* MainTabViewController::makeView()
{
    m_stack = new QStackedWidget;
    return m_stack;
}

void MainTabViewController::viewDidLoad() { selectTab(m_selectedTab); }
