/*
 * Opens, hides, closes and ends the program's real windows, and checks what becomes of them and of
 * texts still being edited. Most tests build an AppDelegate or a single window controller, act on
 * it as a user or window manager would, and read the state from the widgets. Window managers and
 * posted work answer later, so a test waits for activation, lets the main queue settle or repeats
 * a check before it goes on. Each test and data row gets a container of its own, which is dropped
 * only after the test's local objects have gone.
 */
#include "App/AppDelegate.h"
#include "App/MainWindowController.h"
#include "App/WaitingClicks.h"
#include "App/WindowMenu.h"
#include "Common/Views/Label.h"
#include "Common/Views/PlaceholderTextView.h"
#include "Core/Actions/MenuActionExecutor.h"
#include "Core/Actions/WorkElsewhere.h"
#include "Core/Data/AppDatabase.h"
#include "Core/Data/MenuContext.h"
#include "Core/Data/MenuItem.h"
#include "Core/Data/Preferences.h"
#include "Core/Data/Sql.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/LuaAPI/PluginWork.h"
#include "Core/UI/FormDialogController.h"
#include "Core/UI/RemoteProgress.h"
#include "Features/MenuEditor/Controllers/MenuEditorSplitViewController.h"
#include "Features/Preferences/Controllers/PreferencesWindowController.h"
#include "Platform/Base/Files/RunningCopies.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/WindowPlaces.h"
#include "Tests/Support/LetteredMenu.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/ScriptedAlerts.h"
#include "Tests/Support/ScriptedDesktopServices.h"
#include "Tests/Support/TestContainer.h"
#include "Tests/Support/UserActs.h"

#include <QAbstractItemView>
#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QFileDialog>
#include <QLineEdit>
#include <QListWidget>
#include <QMenuBar>
#include <QMoveEvent>
#include <QScopeGuard>
#include <QScrollArea>
#include <QScrollBar>
#include <QStackedWidget>
#include <QTest>
#include <QTextEdit>
#include <QToolBar>
#include <QToolButton>
#include <QWindow>

using namespace std::chrono_literals;
using Policy = WindowRules::ActivationPolicy;

namespace {

/// Contents with a text that is saved a little later than it is typed.
class EditingController : public ViewController {
public:
    // The count lives outside, because the controller is handed over to the tabs and may be gone
    // when the test reads it.
    explicit EditingController(int& commits)
        : m_commits(commits)
    {
    }
    void commitPendingEdits() override { ++m_commits; }

    std::optional<State> editCommandState(EditCommand command) const override
    {
        // Undo is offered, without a title of its own. For the other commands this controller has
        // no state at all, which is different from a disabled one.
        return command == EditCommand::Undo ? std::optional(State { true, {} }) : std::nullopt;
    }
    // Counts whatever command arrives, so a redo that ended up here by mistake would be noticed as
    // well.
    void performEditCommand(EditCommand) override { ++undone; }
    int undone = 0;

private:
    int& m_commits;
};

/// A dialog that can't be closed while its work goes on.
class BusyDialog : public QDialog {
public:
    // Escape and the dialog's own way out end in reject, and closing the window ends in
    // closeEvent. With both refused, a quit that waits for all windows to close would be held up.
    void reject() override { }
    void closeEvent(QCloseEvent* event) override { event->ignore(); }
};

}

/// When the program is an ordinary application, and that nothing typed is lost when it ends.
class WindowRulesTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    // A new container for each test and each data row, so preferences and menus written by one
    // don't reach the next.
    void init() { m_container = std::make_unique<TestContainer>(); }
    void cleanup() { m_container.reset(); }

    void policyFollowsNormalWindows()
    {
        AppDelegate delegate({});
        auto& main = delegate.mainWindowController().window();
        auto& preferences = delegate.preferencesWindowController().window();
        QDialog alert;
        // The rules get a plain dialog here; this name is what it has in common with the program's
        // alerts.
        alert.setObjectName(Alert::windowName);
        QFileDialog filePanel;
        QWidget palette(nullptr, Qt::Tool);

        struct Step {
            const char* name;
            QWidget& window;
            bool opens;
            Policy policy;
        };
        // Each step starts from the windows that the earlier ones left. The alert and the file
        // panel stay open throughout, so closing the preferences leaves only panels and the policy
        // falls back to Accessory.
        const Step steps[] = {
            { "an alert alone", alert, true, Policy::Accessory },
            { "a file panel alone", filePanel, true, Policy::Accessory },
            { "main window", main, true, Policy::Regular },
            { "preferences", preferences, true, Policy::Regular },
            { "main window closed, preferences open", main, false, Policy::Regular },
            { "a palette", palette, true, Policy::Regular },
            { "only panels are left", preferences, false, Policy::Accessory },
            { "a palette gets the keys again", palette, true, Policy::Accessory },
            { "main window again", main, true, Policy::Regular },
        };
        QCOMPARE(delegate.windowRules().activationPolicy(), Policy::Accessory);
        for (const auto& step : steps) {
            if (step.opens) {
                step.window.show();
                step.window.activateWindow();
                // The window manager activates windows in its own time, and the policy is only
                // compared after it has.
                QVERIFY2(QTest::qWaitForWindowActive(&step.window, patience), step.name);
            } else {
                step.window.close();
            }
            // The rule for closed windows is posted.
            settle();
            QVERIFY2(delegate.windowRules().activationPolicy() == step.policy, step.name);
        }
    }

    /// After the program had halted, whoever went on clicking saw everything happen later for good.
    void onlyClicksThatWaitedTogetherKeepTheirDistance()
    {
        WaitingClicks clicks;
        // Makes a click that happened the given time ago, written as the ticks of the clock that
        // WaitingClicks uses.
        const auto clicked = [](std::chrono::seconds age) {
            const auto time = WaitingClicks::Clock::now() - age;
            return Value::dictionary({ { "clicked", qint64(time.time_since_epoch().count()) } });
        };
        // Clicks 7 and 3 seconds old were 4 seconds apart. Taken together, the first runs at once
        // and the second keeps most of that distance.
        const auto waited = clicks.turnsOf({ clicked(7s), clicked(3s) });
        QCOMPARE(waited.first().delay, 0ms);
        QVERIFY(waited.last().delay > 3s);
        // These clicks arrive one by one and are new. Were the earlier distance added to each, the
        // delay would grow from click to click and pass 5 seconds.
        for (int next = 0; next < 3; ++next)
            QVERIFY(clicks.turnsOf({ clicked(0s) }).first().delay < 5s);
    }

    void hidingLeavesTheIconInThePanel()
    {
        WindowRules rules;
        QWidget window;
        // Frameless and outside the window manager's control, as an icon drawn into a panel is.
        // Hiding all windows has to leave it alone, since it is the way back.
        QWidget icon(nullptr, Qt::FramelessWindowHint | Qt::BypassWindowManagerHint);
        window.show();
        icon.show();

        // An entry in the taskbar exists only for a window that is still shown, so here windows
        // are minimised. With the program's own icon as the way back they can vanish altogether.
        rules.hideAll(WindowRules::WayBack::Taskbar);
        QVERIFY(window.isMinimized());
        rules.showHidden();
        QVERIFY(!window.isMinimized());

        rules.hideAll(WindowRules::WayBack::OurIcon);
        QVERIFY(!window.isVisible());
        QVERIFY(icon.isVisible());
        rules.showHidden();
        QVERIFY(window.isVisible());

        // Hidden, it would come back without its normal size.
        window.showMaximized();
        rules.hideAll(WindowRules::WayBack::OurIcon);
        QVERIFY(window.isVisible() && window.isMinimized());
        rules.showHidden();
        QVERIFY(window.isMaximized() && !window.isMinimized());

        // Xfce's window manager would make it small.
        const auto place = window.pos();
        // Centring has to leave a maximised window as it is.
        WindowPlaces::center(window);
        QCOMPARE(window.pos(), place);
    }

    /// They have no entry in the menu, and may lie hidden behind the main window.
    void questionsComeToTheFrontWithAllWindows()
    {
        class Front : public QObject {
        public:
            QObject* window = nullptr;

            bool eventFilter(QObject* watched, QEvent* event) override
            {
                // Qt sends this event to a widget that is raised. Each one overwrites the last, so
                // in the end window is the widget that was raised last and lies in front.
                if (event->type() == QEvent::ZOrderChange)
                    window = watched;
                // Only watches; the event still reaches the widget.
                return false;
            }
        };
        Front front;
        QWidget window;
        QDialog question;
        for (auto* widget : { &window, static_cast<QWidget*>(&question) }) {
            widget->installEventFilter(&front);
            widget->show();
        }
        // A progress panel that was clicked is among them.
        for (const auto& used : { QList<QWidget*> { &window }, { &window, &question } }) {
            // The question has to come last in both rounds: when the list of used windows lacks
            // it, and when it is listed like any other.
            front.window = nullptr;
            WindowMenu menu([&] { return used; });
            const auto entries = menu.actions();
            const auto entry = std::ranges::find(entries, "前置全部窗口", &QAction::text);
            QVERIFY(entry != entries.end());
            (*entry)->trigger();
            QCOMPARE(front.window, &question);
        }
    }

    /// GNOME has no icon in a panel, and its dock only shows the open main window.
    void allToFrontBringsBackAPanelThatWasPutAway()
    {
        auto& progress = RemoteProgress::shared();
        progress.showUnasked("script", "Script", {}, ProgressPanel::Cancelling::AskedFor);
        // The shared progress outlives the test, so the panel is closed on every way out, also
        // after a failed check.
        const auto end = qScopeGuard([&] { progress.close("script"); });
        const auto windows = QApplication::topLevelWidgets();
        // The panel is reached only through the list of top-level widgets, by the title it was
        // given above.
        const auto panel = std::ranges::find(windows, "Script", &QWidget::windowTitle);
        QVERIFY(panel != windows.end());
        ScriptedAlerts alerts;
        // Closing the panel asks first. This answer lets the script go on, so the panel is merely
        // put away and not yet cancelled.
        alerts.answerNext("继续执行");
        (*panel)->close();
        QTRY_VERIFY(!(*panel)->isVisible());
        // The list of used windows is empty, so the panel has to be found in some other way than
        // through it.
        WindowMenu menu([] { return QList<QWidget*>(); });
        const auto entries = menu.actions();
        const auto entry = std::ranges::find(entries, "前置全部窗口", &QAction::text);
        (*entry)->trigger();
        QVERIFY((*panel)->isVisible());
        // The same question again, now answered with stopping, which cancels the script.
        alerts.answerNext("停止");
        (*panel)->close();
        QTRY_VERIFY(progress.isCancelled("script"));
    }

    void hiddenWindowsKeepTheirPlace()
    {
        WindowRules rules;
        QWidget window;
        const QRect place(300, 200, 400, 300);
        window.setGeometry(place);
        window.show();
        QVERIFY(QTest::qWaitForWindowExposed(&window, patience));

        rules.hideAll(WindowRules::WayBack::OurIcon);
        // As some window managers do.
        const auto above = place.topLeft() - QPoint(1, 32);
        window.windowHandle()->setPosition(above);
        QMoveEvent move(above, place.topLeft());
        QCoreApplication::sendEvent(window.windowHandle(), &move);
        // The move reached the hidden window's handle, yet the widget must keep the place that it
        // had when it was hidden.
        QCOMPARE(window.geometry(), place);
        rules.showHidden();
        // The handle was really moved away, so it has to be put back, which may happen a little
        // after showing.
        QTRY_COMPARE(window.windowHandle()->geometry(), place);
    }

    void quittingWritesWhatIsBeingEdited_data()
    {
        QTest::addColumn<std::function<void(AppDelegate&)>>("quit");
        const auto row = [](const char* name, std::function<void(AppDelegate&)> quit) {
            QTest::newRow(name) << quit;
        };
        // Takes the last entry of the first menu, so quitting has to stay at that place.
        row("menu", [](AppDelegate& delegate) {
            const auto menus = delegate.mainWindowController().window().menuBar()->actions();
            menus.first()->menu()->actions().last()->trigger();
        });
        row("the toolkit's own way", [](AppDelegate&) { QCoreApplication::quit(); });
    }

    void quittingWritesWhatIsBeingEdited()
    {
        QFETCH(std::function<void(AppDelegate&)>, quit);
        AppDelegate delegate({});
        delegate.setupMainMenu();
        int commits = 0;
        delegate.mainWindowController().tabViewController().setController(
            MainTabViewController::ContextMenu, std::make_unique<EditingController>(commits));
        delegate.mainWindowController().showWindow();
        auto& settings = delegate.preferencesWindowController().window();
        // The text differs from row to row, so a value left by another row can't pass for this
        // one.
        const QString variable = QString("QUIT_BY=") + QTest::currentDataTag();
        settings.findChild<PlaceholderTextView*>()->setPlainText(variable);
        BusyDialog dialog;

        // Quitting is posted before the dialog starts its own event loop, and so runs inside that
        // loop while the dialog refuses to close. Posted after exec, it would have to wait for the
        // dialog's end.
        MainQueue::post([&] {
            MainQueue::post([&] { quit(delegate); });
            dialog.exec();
        });
        // Returns only if quitting gets past the busy dialog; what was being edited is checked
        // after that.
        QCOMPARE(QCoreApplication::exec(), 0);
        // Quitting may commit more than once on its way. What matters is that it did so at all.
        QVERIFY(commits > 0);
        QCOMPARE(Preferences::shellEnvironment.value(), variable);
    }

    void quittingAsksWhenTheMenuCannotBeSaved()
    {
        const LetteredMenu menu("a", MenuDisplayType::ContextMenu);
        ScriptedAlerts alerts;
        AppDelegate delegate({});
        auto& window = delegate.mainWindowController();
        window.showWindow();
        // Cast to a reference, so another controller in this tab would throw instead of giving a
        // null pointer.
        auto& editor = dynamic_cast<MenuEditorSplitViewController&>(
            window.tabViewController().selectedController());
        editor.inspector().showMenuItem(menu.item("a"));
        const auto& form = editor.inspector().viewModel().inspectorToShow().value();
        // Changes the title in the inspector's model, which leaves an edit that still has to be
        // saved.
        std::get<std::shared_ptr<MenuInspectorViewModel>>(form)->update(&MenuItem::title, "b");
        // From here each update of a menu item fails as on a full disk, while reading goes on
        // working. Set up after the edit, so that the edit is what can't be saved.
        AppDatabase::shared().write([](SQLite::Database& database) {
            database.exec("CREATE TRIGGER refuse BEFORE UPDATE ON menu_items "
                          "BEGIN SELECT RAISE(ABORT, 'disk full'); END");
        });

        alerts.answerNext("好");
        // Leaving the tab saves the edit, which fails and is reported in a first alert.
        window.tabViewController().selectTab(MainTabViewController::PluginManager);
        alerts.answerNext("取消");
        // The window tries once more when it goes.
        alerts.answerAll("好");
        delegate.quit();
        QCOMPARE(alerts.lastMessage(), "菜单没能保存，要退出吗？");
        // The answer comes later, and wants the delegate.
        settle();
    }

    void quittingAsksOnlyWhileSomethingIsAtWork()
    {
        // The questions have to be real windows here, since the test looks for them on the desktop
        // and watches them go away.
        const Substitute<AlertPresenter> realWindows(AlertPresenter::real());
        AppDelegate delegate({});
        RemoteProgress::shared().show("photos", "Photos", {}, false, false);
        delegate.quit();
        QVERIFY(UserActs::openAlert("有插件正在工作，要退出吗？"));
        RemoteProgress::shared().close("photos");
        // The question closes by itself once its reason has gone. The same is checked for the
        // other reasons below.
        QTRY_VERIFY(!UserActs::openAlert("有插件正在工作，要退出吗？"));
        const auto field = Value::dictionary({ { "type", "textarea" }, { "id", "letter" },
            { "label", "Letter" }, { "default", "Dear" } });
        const auto form = std::make_shared<FormDialogController>("Letter", Value::List { field });
        form->showNonBlocking();
        // The default text "Dear" doesn't count as filled in; only what was typed would be lost.
        QVERIFY(!FormDialogController::isAnyFilledIn());
        QTest::keyClicks(form->panel().findChild<QTextEdit*>(), "Ada");
        delegate.quit();
        QVERIFY(UserActs::openAlert("有表单还没有提交，要退出吗？"));
        form->close();
        QTRY_VERIFY(!UserActs::openAlert("有表单还没有提交，要退出吗？"));
        // Lives until the end of the test. Its question can therefore only go away because the
        // time allowed for plugins runs out, and work that hangs doesn't bring up a question later
        // on.
        const PluginWork unshown(std::make_shared<AwaitedDialogs>());
        delegate.quit();
        QVERIFY(UserActs::openAlert("有插件正在工作，要退出吗？"));
        // It hangs.
        OperationTimeout::pluginExecution = {};
        QTRY_VERIFY(!UserActs::openAlert("有插件正在工作，要退出吗？"));
        {
            // The copy counts as running while this object lives, so the end of the block is the
            // end of the copy.
            const RunningCopies::Entry copy;
            delegate.quit();
            QVERIFY(UserActs::openAlert("正在复制、移动或备份文件，要退出吗？"));
            // Quitting again while the question is open must not leave a second one behind when
            // the copy ends.
            delegate.quit();
        }
        QTRY_VERIFY(!UserActs::openAlert("正在复制、移动或备份文件，要退出吗？"));
        // With two reasons at once they are asked one after the other: agreeing to quit during the
        // copy leads to the question about the script.
        const RunningCopies::Entry copy;
        const WorkElsewhere script("Script");
        delegate.quit();
        auto* question = UserActs::openAlert("正在复制、移动或备份文件，要退出吗？");
        QVERIFY(question);
        QTRY_VERIFY(UserActs::press(*question, "退出"));
        QTRY_VERIFY(UserActs::openAlert("有操作还在执行，要退出吗？"));
    }

    void closingTheWindowWritesWhatIsBeingEdited()
    {
        AppDelegate delegate({});
        int commits = 0;
        auto& controller = delegate.mainWindowController();
        controller.tabViewController().setController(
            MainTabViewController::ContextMenu, std::make_unique<EditingController>(commits));
        controller.showWindow();
        controller.window().close();
        // Exactly one, unlike when quitting: closing the window commits a single time.
        QCOMPARE(commits, 1);
    }

    /// Such a question would bring its window in front of the file manager.
    void answersDontBelongToAnOpenQuestion()
    {
        QWidget window;
        window.show();
        UserRequest::note();
        QDialog question;
        // The question belongs to the window and is modal, so anything opened after it could
        // easily be tied to it.
        DesktopWindows::openPanel(question, &window);
        QDialog answer;
        // Opened without an owner. It must neither take the question's place as the modal window
        // nor become a child of it for the window manager.
        DesktopWindows::openPanel(answer, nullptr);
        QCOMPARE(QApplication::activeModalWidget(), &question);
        QVERIFY(!answer.windowHandle()->transientParent());
    }

    void newDialogsHideNoOthers_data()
    {
        QTest::addColumn<QSize>("earlier");
        // The second dialog is 300 by 100. Centred like the first, it would hide all but the edge
        // of one of 304 by 101, and the whole of one of 200 by 90.
        QTest::newRow("about as big") << QSize(304, 101);
        QTest::newRow("smaller") << QSize(200, 90);
    }

    void newDialogsHideNoOthers()
    {
        QFETCH(const QSize, earlier);
        QDialog first;
        QDialog second;
        first.resize(earlier);
        second.resize(300, 100);
        for (auto* dialog : { &first, &second }) {
            DesktopWindows::openPanelWithoutKeys(*dialog);
            QVERIFY(QTest::qWaitForWindowExposed(dialog));
        }
        // A lower place for the second leaves the upper edge of the first in sight.
        QVERIFY(second.y() > first.y());
    }

    void escapeClosesTheSettings()
    {
        PreferencesWindowController settings;
        auto& window = settings.window();
        settings.showAdvancedPane();
        window.show();
        QVERIFY(QTest::qWaitForWindowActive(&window, patience));
        // The list is found as the first combo box in the window, whose pane with the advanced
        // settings was opened for it.
        auto* list = window.findChild<QComboBox*>();
        list->showPopup();
        // The first Escape goes to the open list and may close only that. The second, sent to the
        // window, closes the settings.
        QTest::keyClick(list->view(), Qt::Key_Escape);
        QVERIFY(!list->view()->isVisible());
        QVERIFY(window.isVisible());
        QTest::keyClick(&window, Qt::Key_Escape);
        QVERIFY(!window.isVisible());
    }

    void theSettingsGrowWithTheirTexts()
    {
        PreferencesWindowController settings;
        auto& window = settings.window();
        window.show();
        // Taken before the texts change, for comparison with the height after the new layout.
        const auto height = window.height();
        // Only wrapping labels on the visible pane take part, each made two lines longer.
        for (auto* label : window.findChildren<Label*>()) {
            if (label->isVisible() && label->wordWrap())
                label->setText(label->text() + "\n\n");
        }
        QTRY_VERIFY(window.height() > height);
    }

    /// Larger texts on the whole desktop may leave less room for them.
    void theSettingsScrollInALowerWindow()
    {
        PreferencesWindowController settings;
        auto& window = settings.window();
        window.show();
        const auto* pane = window.findChild<QStackedWidget*>()->currentWidget();
        const auto* scrollBar = qobject_cast<const QScrollArea*>(pane)->verticalScrollBar();
        QVERIFY(!scrollBar->isVisible());
        // Fixed at half its height, so the window can't grow to fit its contents and the pane has
        // to scroll.
        window.setFixedSize(window.width(), window.height() / 2);
        QTRY_VERIFY(scrollBar->isVisible());
    }

    void theSettingsScrollInNoOther()
    {
        PreferencesWindowController settings;
        auto& window = settings.window();
        window.show();
        const auto* pane = qobject_cast<const QScrollArea*>(
            window.findChild<QStackedWidget*>()->currentWidget());
        // Beside a scroll bar it takes one more line.
        for (auto* label : pane->findChildren<Label*>()) {
            QString line;
            // Fills the label's width with as many characters as fit in one line. At a width of
            // 100 and 14 for each character that is 7, since 8 would need 112. The slightest loss
            // of width then breaks the line.
            while (label->fontMetrics().horizontalAdvance(line + u'字') <= label->width())
                line += u'字';
            if (label->wordWrap())
                label->setText(line);
        }
        QCoreApplication::processEvents();
        const auto height = window.height();
        // Now the end of one change of size falls into the next but one.
        QTest::qWait(200);
        // The other pane needs less height, so the window shrinks and has to grow again on the way
        // back. A scroll bar appearing in between would narrow the labels and make them taller.
        settings.showAboutPane();
        QTRY_VERIFY(window.height() < height);
        settings.showGeneralPane();
        QTRY_COMPARE(window.height(), height);
        // The policy has to be back at its usual value before the scroll bar's absence says
        // anything: a bar that is switched off would be hidden as well.
        QTRY_COMPARE(pane->verticalScrollBarPolicy(), Qt::ScrollBarAsNeeded);
        QVERIFY(!pane->verticalScrollBar()->isVisible());
    }

    /// People press Return in a window that they have just opened.
    void noSettingHasTheKeysUnasked()
    {
        PreferencesWindowController settings;
        auto& window = settings.window();
        const auto* panes = window.findChild<QStackedWidget*>();
        // One round closes the window before the other pane is chosen, the other leaves it open.
        // In both, the check box that had the keys must not pass them to another setting.
        for (const bool isClosed : { true, false }) {
            settings.showAdvancedPane();
            window.show();
            panes->currentWidget()->findChild<QCheckBox*>()->setFocus();
            // Hides the window in the first round and changes nothing in the second.
            window.setVisible(!isClosed);
            settings.showGeneralPane();
            window.show();
            QVERIFY(!window.focusWidget());
        }
    }

    void tabVisitsTheToolBarBeforeTheEditor()
    {
        MainWindowController controller;
        auto& window = controller.window();
        const auto* toolBar = window.findChild<QToolBar*>();
        const QWidget* widget = window.nextInFocusChain();
        // The chain of focus is a ring, so the walk ends at whichever of the two comes first. Were
        // the editor before the tool bar, it would stop at the central widget and the comparison
        // would fail.
        while (widget != toolBar && widget != window.centralWidget())
            widget = widget->nextInFocusChain();
        QCOMPARE(widget, toolBar);
    }

    /// Or Space would lead back to the tab that had them.
    void keysFollowAClickFromTabToTab()
    {
        MainWindowController controller;
        controller.showWindow();
        const auto tabs = controller.window().findChild<QToolBar*>()->findChildren<QToolButton*>(
            Qt::FindDirectChildrenOnly);
        // The checked button is the current tab. It needs a neighbour to the right, which gets the
        // click.
        const auto first = std::ranges::find_if(tabs, &QToolButton::isChecked);
        QVERIFY(first != tabs.end() && first + 1 != tabs.end());
        (*first)->setFocus();
        auto* second = *(first + 1);
        QTest::mouseClick(second, Qt::LeftButton);
        QVERIFY(second->isChecked());
        // The clicked button has to take the keys, not just become checked.
        QCOMPARE(controller.window().focusWidget(), second);
    }

    /// The screen may have been larger when the window was last used.
    void theWindowComesBackOntoTheScreen()
    {
        // How far the window's lower edge lies below that of the screen; a negative result means
        // that it ends above it.
        const auto heightBelowTheScreen = [](const QWidget& window) {
            return window.geometry().bottom() - window.screen()->geometry().bottom();
        };
        {
            // Destroyed at the end of the block, before the next controller is built, as when the
            // program had ended in between.
            MainWindowController earlier;
            earlier.showWindow();
            earlier.window().move(0, 400);
            // Makes sure that the window really hung over the edge, or the test would prove
            // nothing on a tall screen.
            QVERIFY(heightBelowTheScreen(earlier.window()) > 100);
        }
        MainWindowController controller;
        controller.showWindow();
        // Allows for a few pixels of difference at the edge.
        constexpr int frame = 4;
        QVERIFY(heightBelowTheScreen(controller.window()) <= frame);
    }

    void theMaximisedWindowComesBackWithItsNormalSize()
    {
        // The first run leaves a normal height 50 above the one it opened with, so that a default
        // size can't be taken for the remembered one. Its controller is gone when the function
        // returns.
        const auto height = [] {
            MainWindowController earlier;
            auto& window = earlier.window();
            earlier.showWindow();
            window.resize(window.width(), window.height() + 50);
            return window.height();
        }();
        {
            MainWindowController earlier;
            auto& window = earlier.window();
            earlier.showWindow();
            // In the order of window managers.
            window.setGeometry(window.screen()->availableGeometry());
            // The window already fills the screen before it is marked as maximised, and shrinks to
            // its minimum after it was hidden. Neither size was chosen by the user, so neither may
            // replace the remembered one.
            window.showMaximized();
            window.hide();
            window.setWindowState(Qt::WindowNoState);
            window.resize(window.minimumSize());
        }
        MainWindowController controller;
        controller.showWindow();
        QVERIFY(controller.window().isMaximized());
        controller.window().showNormal();
        // The height of the first run, carried over the second one that ended maximised.
        QCOMPARE(controller.window().height(), height);

        // Also when it was only closed.
        controller.window().setGeometry(controller.window().screen()->availableGeometry());
        controller.window().showMaximized();
        controller.window().close();
        // The same controller shows its window again here, so state and size have to survive a
        // mere closing too.
        controller.showWindow();
        QVERIFY(controller.window().isMaximized());
        controller.window().showNormal();
        QCOMPARE(controller.window().height(), height);
    }

    /// It would be no longer maximised, and come in front of the window in use.
    void theMaximisedWindowIsNotResizedWhenTheTextsBecomeSmaller()
    {
        MainWindowController controller;
        auto& window = controller.window();
        controller.showWindow();
        // With large texts the screen had less room, and the window learns its new size last.
        const auto height = window.minimumHeight() - 50;
        // Lifts the lower limit, so that the window can be 50 lower than its minimum was.
        window.setMinimumHeight(0);
        window.resize(window.width(), height);
        // Sets only the state that Qt remembers and leaves the size as it is, which gives a window
        // that is maximised but still has its old size.
        window.overrideWindowState(Qt::WindowMaximized);
        auto& screen = *window.screen();
        // Emitted by hand, as if the room on the screen had changed. The height must then stay as
        // it was.
        Q_EMIT screen.availableGeometryChanged(screen.availableGeometry());
        QCOMPARE(window.height(), height);
    }

    void theMenuBarOpensByKeys()
    {
        AppDelegate delegate({});
        delegate.setupMainMenu();
        auto& window = delegate.mainWindowController().window();
        delegate.mainWindowController().showWindow();
        window.activateWindow();
        QVERIFY(QTest::qWaitForWindowActive(&window, patience));
        const auto menus = window.menuBar()->actions();
        // Pairs of keys and the menu's place in the bar: F10 opens the first, Alt+E the second and
        // Alt+H the fourth.
        for (const auto& [keys, menu] : { std::pair("F10", 0), { "Alt+E", 1 }, { "Alt+H", 3 } }) {
            const auto combination = QKeySequence(keys)[0];
            QTest::keyClick(&window, combination.key(), combination.keyboardModifiers());
            QTRY_COMPARE(QApplication::activePopupWidget(), menus[menu]->menu());
            // An open menu would take the next keys for itself, so it is closed before the
            // following round.
            menus[menu]->menu()->close();
        }
    }

    /// What a question outside of the editor removes, also before that was opened.
    void removedItemsComeBackWithUndo()
    {
        AppDelegate delegate({});
        auto& menus = MenuManager::shared();
        // Each kind of item has an editor in a tab of its own, and the undo has to be found in the
        // one that fits.
        for (const auto& location : { MenuLocation::context, MenuLocation::statusBar }) {
            const auto item = menus.save(MenuItem("Editor", ActionType::openWith, location));
            // Goes through the delegate and not through an editor. In the first round no tab has
            // been selected yet, but the removal must still be undoable there.
            delegate.removeMenuItem(item);
            QVERIFY(!menus.fetch(*item.id));
            auto& tabs = delegate.mainWindowController().tabViewController();
            tabs.selectTab(location == MenuLocation::context
                    ? MainTabViewController::ContextMenu
                    : MainTabViewController::StatusBarMenu);
            QCOMPARE(tabs.editCommandState(EditCommand::Undo)->title, "撤销 删除菜单项");
            tabs.performEditCommand(EditCommand::Undo);
            // Looked up by the old id, so undoing has to bring back the same item and not a copy
            // under a new id.
            QVERIFY(menus.fetch(*item.id));
        }
    }

    void editCommandsReachTheFocusedText()
    {
        AppDelegate delegate({});
        delegate.setupMainMenu();
        int commits = 0;
        auto owned = std::make_unique<EditingController>(commits);
        // Taken before the ownership moves to the tabs; it stays valid as long as they keep this
        // controller.
        const auto& editor = *owned;
        delegate.mainWindowController().tabViewController().setController(
            MainTabViewController::ContextMenu, std::move(owned));
        auto& window = delegate.mainWindowController().window();
        // A child of the window but a local object. Declared after the delegate, it is destroyed
        // first and takes itself out of the window, which would otherwise delete it.
        QLineEdit field("some text", &window);
        delegate.mainWindowController().showWindow();
        window.activateWindow();
        QVERIFY(QTest::qWaitForWindowActive(&window, patience));
        field.setFocus();

        auto* edit = window.menuBar()->actions().at(1)->menu();
        // Finds entries by their shortcut, so the test doesn't depend on titles or order. A
        // missing one ends the whole program, as there is nothing to return.
        const auto entry = [edit](const QKeySequence& shortcut) {
            for (auto* action : edit->actions()) {
                if (action->shortcut() == shortcut)
                    return action;
            }
            qFatal("no such entry");
        };
        // The states are read while the menu is open. Nothing is selected yet, so there is nothing
        // to cut, but the text can be selected.
        edit->popup({});
        QVERIFY(!entry(QKeySequence("Ctrl+X"))->isEnabled());
        QVERIFY(entry(QKeySequence("Ctrl+A"))->isEnabled());
        // The open menu had the keys. They have to be back with the window before any are sent to
        // the field.
        edit->hide();
        settle();
        window.activateWindow();
        QVERIFY(QTest::qWaitForWindowActive(&window, patience));

        // Nothing was typed yet, so the editor around the field gets it.
        QTest::keyClick(&field, Qt::Key_Z, Qt::ControlModifier);
        QCOMPARE(editor.undone, 1);
        // Selecting and cutting empty the field, and now it has a change of its own: the next undo
        // restores its text and doesn't reach the editor.
        entry(QKeySequence("Ctrl+A"))->trigger();
        entry(QKeySequence("Ctrl+X"))->trigger();
        QCOMPARE(field.text(), QString());
        entry(QKeySequence("Ctrl+Z"))->trigger();
        QCOMPARE(field.text(), "some text");
        // The field has only something to redo now.
        QTest::keyClick(&field, Qt::Key_Z, Qt::ControlModifier);
        // Typed keys stay with a field that has a history, even when only redoing is left, so the
        // count remains 1.
        QCOMPARE(editor.undone, 1);
        // Something may have been changed elsewhere after the typing.
        entry(QKeySequence("Ctrl+Z"))->trigger();
        // The menu's entry goes on to the editor in the same situation, which makes 2.
        QCOMPARE(editor.undone, 2);
        // Redoes the cut, so the field is empty and could undo it again.
        QTest::keyClick(&field, Qt::Key_Y, Qt::ControlModifier);
        QCOMPARE(field.text(), QString());
        // With this property the field gives way to the history around it. The editor's count
        // rises to 3, and the field stays empty although it had something to undo.
        field.setProperty(outerHistoryProperty, true);
        QTest::keyClick(&field, Qt::Key_Z, Qt::ControlModifier);
        QCOMPARE(editor.undone, 3);
        QCOMPARE(field.text(), QString());

        // A window without the main menu, where the keys have to work on the list itself.
        QListWidget list;
        list.addItems({ "a.jpg", "b.jpg" });
        list.setSelectionMode(QListWidget::ExtendedSelection);
        list.show();
        list.activateWindow();
        list.setFocus();
        QVERIFY(QTest::qWaitForWindowActive(&list, patience));
        QTest::keyClick(&list, Qt::Key_A, Qt::ControlModifier);
        QCOMPARE(list.selectedItems().size(), 2);
    }

    /// The last one, since no copy begins after it.
    void nothingBeginsWhileADiskHoldsUpTheEnd()
    {
        RecordingNotifications notifications;
        AppDelegate delegate({});
        auto& window = delegate.mainWindowController().window();
        delegate.mainWindowController().showWindow();
        QVERIFY(window.isVisible());
        // A copy that is still running keeps the program from ending at once, so the test gets to
        // see the time in between.
        const RunningCopies::Entry copy;
        delegate.terminate();
        // The window goes at once, as if the program had ended, although it still waits for the
        // copy.
        QVERIFY(!window.isVisible());
        // Whatever is started now is refused, and the user is told by a single notification
        // instead of being left without an answer.
        MenuActionExecutor::shared().executeMenuItem(MenuItem(), MenuContext());
        QCOMPARE(notifications.posted().size(), 1);
        QCOMPARE(notifications.posted().first().title, "所选的菜单项没有执行");
    }

private:
    static void settle()
    {
        bool isDone = false;
        // Waits until a function of its own has run on the main queue, by which time work posted
        // earlier has had its turn.
        MainQueue::post([&] { isDone = true; });
        QTRY_VERIFY(isDone);
    }

    // Held by pointer so that it can be replaced between tests; a plain member would last for the
    // whole class.
    std::unique_ptr<TestContainer> m_container;
};

QTEST_MAIN(WindowRulesTest)
#include "WindowRulesTest.moc"
