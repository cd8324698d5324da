#include "Features/MenuEditor/Controllers/OnboardingGuide.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/RecordingShell.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "Tests/Support/ScriptedDesktopServices.h"
#include "Tests/Support/ScriptedPrivacy.h"
#include "Tests/Support/UserActs.h"

#include <QHBoxLayout>
#include <QPushButton>
#include <QTest>

namespace {

/// An editor with a button in each pane, and a tour in it.
class TouredEditor {
public:
    // Each pane is a button labelled "Pane", so a lookup by title can't mistake it for a button of
    // the tour.
    TouredEditor(MenuDisplayType menu, bool endsWithGetStarted)
    {
        auto* layout = new QHBoxLayout(&window);
        OnboardingGuide::Panes panes;
        for (auto& pane : panes) {
            auto* button = new QPushButton("Pane");
            QObject::connect(button, &QPushButton::clicked, &window, [this] { ++clicksOnPanes; });
            layout->addWidget(button);
            pane = button;
        }
        window.resize(900, 500);
        window.show();
        // The completion handler destroys the guide that is calling it, so the guide must not
        // touch its own members after this call. A second call would show up as a count of two.
        guide->start(&window, panes, menu, endsWithGetStarted, [this] {
            ++completions;
            guide.reset();
        });
    }

    // The key goes to whichever widget has the focus in the window, so a press works only if the
    // tour has put the focus there itself.
    void press(Qt::Key key) { QTest::keyClick(window.focusWidget(), key); }
    // Searches all descendants of the window and returns the first visible button with exactly
    // this title, or null. Hidden buttons are skipped.
    QPushButton* visibleButton(const QString& title) const
    {
        for (auto* button : window.findChildren<QPushButton*>()) {
            if (button->isVisible() && button->text() == title)
                return button;
        }
        return nullptr;
    }

    QWidget window;
    // Declared after the window, so a guide that is still running is destroyed before the widgets
    // it was started on.
    std::unique_ptr<OnboardingGuide> guide = std::make_unique<OnboardingGuide>();
    int completions = 0;
    int clicksOnPanes = 0;
};

}

/// The tour of a menu editor, walked through and left early.
class OnboardingGuideTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void everyWayEndsItOnce_data()
    {
        QTest::addColumn<MenuDisplayType>("menu");
        QTest::addColumn<bool>("isFirstTour");
        QTest::addColumn<bool>("skips");
        QTest::addColumn<bool>("hasMenu");
        // An empty answer means that no question is expected; "opened" is the first word of the
        // first recorded call.
        QTest::addColumn<QString>("answer");
        QTest::addColumn<QString>("opened");

        // clang-format off
        const auto context = MenuDisplayType::ContextMenu;
        const auto statusBar = MenuDisplayType::StatusBarMenu;
        QTest::newRow("shown again") << context << false << false << true << "" << "";
        QTest::newRow("first, then to the file manager") << context << true << false << true << "打开文件管理器试试" << "open";
        QTest::newRow("first, skipped, another file manager") << context << true << true << false << "打开高级设置" << "advanced";
        QTest::newRow("first, closed at the end") << context << true << false << false << "好" << "";
        QTest::newRow("first, of the other menu") << statusBar << true << false << true << "" << "";
        QTest::newRow("skipped") << statusBar << false << true << true << "" << "";
        // clang-format on
    }
    void everyWayEndsItOnce()
    {
        QFETCH(MenuDisplayType, menu);
        QFETCH(bool, isFirstTour);
        QFETCH(bool, skips);
        QFETCH(bool, hasMenu);
        QFETCH(QString, answer);
        ScriptedDesktop desktop;
        desktop.hasMenu = hasMenu;
        const GrantedPrivacy privacy;
        ScriptedAlerts alerts;
        if (!answer.isEmpty())
            alerts.answerNext(answer);
        RecordingShell shell;
        RecordingWorkspace workspace;

        TouredEditor editor(menu, isFirstTour);
        if (skips) {
            editor.visibleButton("跳过")->click();
        } else {
            // The tour takes three presses. Its last button reads 完成 when nothing follows, but 下一步
            // when the question about the file manager is still to come.
            for (const auto* next : { "下一步", "下一步", answer.isEmpty() ? "完成" : "下一步" }) {
                QTRY_VERIFY(editor.visibleButton(next));
                editor.press(Qt::Key_Return);
            }
        }
        QTRY_COMPARE(editor.completions, 1);
        QCOMPARE(alerts.asked().size(), answer.isEmpty() ? 0 : 1);
        // Joins what the shell and the workspace recorded and keeps the text before the first
        // space. With no calls at all this is empty.
        QTEST((shell.shown + workspace.takeCalls()).join(' ').section(' ', 0, 0), "opened");
        QVERIFY(!editor.visibleButton("下一步"));
    }

    void restartsAFileManagerWithoutTheMenu_data()
    {
        QTest::addColumn<bool>("isCopying");
        QTest::newRow("idle") << false;
        QTest::newRow("in the middle of a copy") << true;
    }
    // The first answer agrees to try the file manager. During a copy a second question follows,
    // and declining it must leave the restart count at zero while the workspace still gets a call.
    void restartsAFileManagerWithoutTheMenu()
    {
        QFETCH(bool, isCopying);
        ScriptedDesktop desktop;
        desktop.isOutdated = true;
        desktop.isCopying = isCopying;
        ScriptedAlerts alerts;
        alerts.answerNext("打开文件管理器试试");
        if (isCopying)
            alerts.answerNext("取消");
        RecordingWorkspace workspace;
        TouredEditor editor(MenuDisplayType::ContextMenu, true);
        editor.visibleButton("跳过")->click();
        QTRY_COMPARE(editor.completions, 1);
        QTRY_VERIFY(!workspace.takeCalls().isEmpty());
        QCOMPARE(desktop.restarts, isCopying ? 0 : 1);
    }

    void nothingReachesThePanes()
    {
        TouredEditor editor(MenuDisplayType::ContextMenu, false);
        // The click goes to the window's handle and not to the button, so Qt decides which widget
        // lies under that point. Sent to the button directly, it would pass by whatever covers the
        // pane.
        for (const auto* pane :
            editor.window.findChildren<QPushButton*>("", Qt::FindDirectChildrenOnly))
            QTest::mouseClick(editor.window.windowHandle(), Qt::LeftButton, {},
                pane->mapTo(&editor.window, QPoint(5, pane->height() - 5)));
        QCOMPARE(editor.clicksOnPanes, 0);

        auto* next = editor.visibleButton("下一步");
        QCOMPARE(editor.window.focusWidget(), next);
        // Tab goes round between the tour's two buttons and so never gets to a pane.
        editor.press(Qt::Key_Tab);
        QCOMPARE(editor.window.focusWidget(), editor.visibleButton("跳过"));
        editor.press(Qt::Key_Tab);
        QCOMPARE(editor.window.focusWidget(), next);
        editor.press(Qt::Key_Return);
        QTRY_VERIFY(editor.visibleButton("下一步"));
        QCOMPARE(editor.completions, 0);
        editor.press(Qt::Key_Escape);
        QTRY_COMPARE(editor.completions, 1);
    }

    // Only the first pane is given. Return leads on to a step that has none, and the tour must
    // then complete instead of stopping there.
    void aMissingPaneEndsIt()
    {
        QWidget window;
        int completions = 0;
        OnboardingGuide guide;
        guide.start(
            &window, { &window }, MenuDisplayType::StatusBarMenu, true, [&] { ++completions; });
        QTest::keyClick(window.focusWidget(), Qt::Key_Return);
        QTRY_COMPARE(completions, 1);
    }
};

QTEST_MAIN(OnboardingGuideTest)
#include "OnboardingGuideTest.moc"
