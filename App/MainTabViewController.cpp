#include "App/MainTabViewController.h"

#include "Common/Views/MessageView.h"
#include "Features/MenuEditor/Controllers/MenuEditorSplitViewController.h"
#include "Platform/Base/Localized.h"
#include "Platform/Images/Pictures.h"
#include "Platform/Images/WindowsImages.h"

#include <QStackedWidget>

namespace {

/// A tab whose contents this version doesn't have.
class UnavailableViewController : public ViewController {
public:
    UnavailableViewController(const ImageResource& picture, QString title, QString sentence)
        : m_picture(picture)
        , m_title(std::move(title))
        , m_sentence(std::move(sentence))
    {
    }

protected:
    QWidget* makeView() override
    {
        return new MessageView(Pictures::icon(m_picture), m_title, m_sentence);
    }

private:
    const ImageResource& m_picture;
    const QString m_title;
    const QString m_sentence;
};

}

MainTabViewController::MainTabViewController()
    : m_controllers {
        std::make_unique<MenuEditorSplitViewController>(MenuDisplayType::ContextMenu),
        std::make_unique<MenuEditorSplitViewController>(MenuDisplayType::StatusBarMenu),
        std::make_unique<UnavailableViewController>(
            Images::TabPlugin(), localized("插件管理"), localized("此版本还不能管理插件。")),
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
    selectTab(m_selectedTab);
}

void MainTabViewController::commitPendingEdits() { selectedController().commitPendingEdits(); }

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
