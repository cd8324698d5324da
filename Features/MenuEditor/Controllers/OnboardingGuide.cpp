/*
 * Leads through the three panes of an editor, with a mask over it and one bubble for each step.
 * start() sets the state and shows the first step; a bubble then leads to nextStep(), which comes
 * back to showCurrentStep() after a short pause, or to finish(). That removes the mask and either
 * runs the completion or passes it on to the closing alert. Both ways take the completion out of
 * its member first, so it can't run twice.
 */
#include "Features/MenuEditor/Controllers/OnboardingGuide.h"

#include "Core/UI/ApplicationShell.h"
#include "Core/UI/FileManagerMenu.h"
#include "Features/MenuEditor/Views/Onboarding/OnboardingBubble.h"
#include "Features/MenuEditor/Views/Onboarding/OnboardingMask.h"
#include "Platform/Base/Files/FoldersInReach.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Programs/Workspace.h"

#include <QTimer>

using namespace std::chrono_literals;

namespace {

constexpr auto pauseBetweenSteps = 150ms;

void showDownloads()
{
    const auto inReach = foldersInReach({ standardFolder(StandardFolder::Downloads) });
    // When foldersInReach() leaves Downloads out, the list is empty and value() falls back to the
    // home folder.
    Workspace::shared().open(inReach.value(0, standardFolder(StandardFolder::Home)));
}

}

// The mask is built on the editor, so a guide that goes in the middle of a tour has to remove it.
// If the mask is already gone, the QPointer is null.
OnboardingGuide::~OnboardingGuide()
{
    if (m_mask)
        m_mask->deleteLater();
}

void OnboardingGuide::start(QWidget* editor, const Panes& panes, MenuDisplayType menuType,
    bool endsWithGetStarted, std::function<void()> completion)
{
    m_editor = editor;
    m_panes = panes;
    m_steps = stepsFor(menuType);
    // The closing alert is about the context menu, so a tour of the status bar menu ends without
    // it even when the caller asks for it.
    m_endsWithGetStarted = endsWithGetStarted && menuType == MenuDisplayType::ContextMenu;
    m_completion = std::move(completion);

    m_currentStep = 0;
    m_mask = new OnboardingMask(editor);
    m_mask->setFocus();
    showCurrentStep();
}

// The steps stand in the same order as Panes, because one index is used for both. Only the middle
// one depends on the menu type.
std::array<OnboardingGuide::Step, 3> OnboardingGuide::stepsFor(MenuDisplayType menuType)
{
    const Step menu = menuType == MenuDisplayType::ContextMenu
        ? Step { localized("右键菜单"),
              localized("这里是 Finder 右键菜单的实际内容\n"
                        "拖拽排序、右键添加新项\n"
                        "将菜单项拖出窗口即可删除"),
              Qt::BottomEdge }
        : Step { localized("状态栏菜单"),
              localized("这里是状态栏菜单的实际内容\n"
                        "拖拽排序、右键添加新项\n"
                        "将菜单项拖出窗口即可删除"),
              Qt::BottomEdge };
    return { {
        { localized("模板库"),
            localized("这里是所有可添加的菜单项和脚本\n双击或拖拽到右侧即可添加到菜单"),
            Qt::RightEdge },
        menu,
        { localized("属性面板"),
            localized("选中菜单项后在此编辑详细设置\n包括标题、图标、匹配规则、脚本等"),
            Qt::LeftEdge },
    } };
}

void OnboardingGuide::showCurrentStep()
{
    // The panes and the mask may be destroyed during the pause between two steps. The tour then
    // ends in the usual way, so the completion isn't lost.
    auto* pane = m_panes[m_currentStep].data();
    if (!m_mask || !pane)
        return finish();

    const auto& step = m_steps[m_currentStep];
    // With three steps, index 0 shows "1 / 3" and can be skipped, while index 2 shows "3 / 3" and
    // can't. The last button still promises a next step if the alert follows.
    const auto isLast = m_currentStep == m_steps.size() - 1;
    auto* bubble = new OnboardingBubble(
        { .title = step.title,
            .body = step.body,
            .counter = QStringLiteral("%1 / %2").arg(m_currentStep + 1).arg(m_steps.size()),
            .nextTitle = isLast && !m_endsWithGetStarted ? localized("完成") : localized("下一步"),
            .canSkip = !isLast },
        step.side, m_mask);
    connect(bubble, &OnboardingBubble::nextTapped, this, &OnboardingGuide::nextStep);
    connect(bubble, &OnboardingBubble::skipTapped, this, &OnboardingGuide::finish);
    m_mask->showStep(pane, bubble);
}

void OnboardingGuide::nextStep()
{
    // The index is raised before it is compared: from 2 it becomes 3, the size, and the tour ends
    // before a step beyond the array is asked for.
    if (++m_currentStep == m_steps.size())
        return finish();
    if (m_mask)
        m_mask->closeBubble();
    // With the guide as its context, the timer doesn't fire once the guide has been deleted.
    QTimer::singleShot(pauseBetweenSteps, this, &OnboardingGuide::showCurrentStep);
}

void OnboardingGuide::finish()
{
    if (m_mask) {
        m_mask->hide();
        // Deleted later, because this may be running in a signal from a bubble on the mask.
        m_mask->deleteLater();
        m_mask = nullptr;
    }
    if (m_endsWithGetStarted)
        showGetStartedAlert();
    else if (const auto completion = std::exchange(m_completion, {}))
        completion();
}

void OnboardingGuide::showGetStartedAlert()
{
    enum Answer { OpenFileManager, OpenSettings, Close };
    // Runs parallel to the alert's buttons, so an index means the same in both. Closing is 1 at
    // first, and 2 once the settings button has been inserted.
    QList<Answer> answers { OpenFileManager, Close };
    Alert alert {
        .message = localized("开始使用 Tevolta Pro"),
        .detail
        = localized("在 Finder 里右键一个文件，或者窗口的空白处，就能看到 Tevolta Pro 的菜单。"),
        .buttons = { localized("打开 Finder 试试"), localized("好") },
    };
    const bool needsRestart = FileManagerMenu::needsRestart();
    if (needsRestart)
        alert.detail += localized("\n\nFinder 现在还没有这个菜单，会先重新启动。");
    if (!FileManagerMenu::isPossible()) {
        // Replaces the whole text, also a note about restarting that was just appended.
        alert.detail = FileManagerMenu::wayWithoutIt();
        if (FileManagerMenu::canBeReplaced()) {
            alert.buttons.insert(1, localized("打开高级设置"));
            answers.insert(1, OpenSettings);
        }
    }
    alert.dismissingButton = int(answers.indexOf(Close));
    // The handler captures values and not the guide, so it still works if the guide is gone when
    // the answer comes.
    alert.ask(m_editor,
        [answers, needsRestart, completion = std::exchange(m_completion, {})](int button) {
            if (answers[button] == OpenFileManager && needsRestart)
                FileManagerMenu::restart(showDownloads);
            else if (answers[button] == OpenFileManager)
                showDownloads();
            else if (auto* shell = ApplicationShell::current();
                     shell && answers[button] == OpenSettings)
                shell->showAdvancedPreferences();
            if (completion)
                completion();
        });
}
