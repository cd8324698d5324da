/*
 * Measures three waits around the menus: the questions put to the real desktop, the time from a
 * click to the open context menu, and the building of the tray menu. The second part replaces
 * desktop, pasteboard and privacy with scripted ones, so a click is a call to press and the
 * service reacts as the event loop runs. The results are the slowest rounds, not averages, except
 * for the tray menu, which is built once.
 */
#include "App/Menus/GlobalContextMenuService.h"
#include "App/Menus/StatusMenuController.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "Tests/Support/ScriptedMenus.h"
#include "Tests/Support/ScriptedPasteboard.h"
#include "Tests/Support/ScriptedPrivacy.h"
#include "Tests/Support/StatementCounter.h"
#include "Tests/Support/TestContainer.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QUrl>
#include <QWidget>

/// Prints how long the user waits for the menus.
int main(int argumentCount, char** arguments)
{
    const TestContainer container;
    const StatementCounter statements;
    QApplication application(argumentCount, arguments);

    // What the tap asks while the pointer of the session stands still.
    QElapsedTimer questions;
    qint64 longestQuestions = 0;
    for (int round = 0; round < 100; ++round) {
        questions.start();
        DesktopWindows::real().isInVisibleArea({ 100, 100 });
        // Without a list of windows the loop has nothing to ask, and the round counts just the
        // other questions.
        for (const auto& window :
            DesktopWindows::real().visibleWindows().value_or(QList<DesktopWindows::Window>()))
            FileManagerProgram::real().owns(window);
        DesktopWindows::real().activeWindow();
        longestQuestions = std::max(longestQuestions, questions.nsecsElapsed() / 1000);
    }
    qInfo("The tap asks the desktop for %lld µs at most", longestQuestions);

    ScriptedPasteboard pasteboard;
    GrantedPrivacy privacy;
    ScriptedDesktop desktop;
    ObservedMenus menus;
    constexpr quint32 folder = 1;
    constexpr quint32 editor = 2;
    using Kind = DesktopWindows::Window::Kind;
    // The windows lie side by side, and the click at 100, 100 falls into the left one in both
    // measurements. What differs is which window is active.
    desktop.windows = { { folder, Kind::Ordinary, { 0, 0, 600, 700 }, 1, "thunar.desktop" },
        { editor, Kind::Ordinary, { 600, 0, 600, 700 }, 2, "editor.desktop" } };
    desktop.selections[folder] = { { { "text/uri-list", QUrl::fromLocalFile("/").toEncoded() } } };
    GlobalContextMenuService service;
    service.updateSettings(false, true, SystemMenuPosition::Bottom);

    // The parameter wait is printed for comparison and sets no delay; it has to be kept equal to
    // the delay the service really uses.
    const auto measure = [&](const char* name, quint32 active, int wait) {
        qint64 longestAnswer = 0;
        qint64 longestTime = 0;
        for (int round = 0; round < 10; ++round) {
            desktop.active = active;
            QElapsedTimer time;
            // Zero means that no menu has opened yet. The loop below relies on this and ends once
            // whileOpen has stored a time of at least 1 ms.
            qint64 needed = 0;
            // Takes the time first and then closes the menu, so the closing isn't counted and the
            // next round starts without an open popup.
            menus.whileOpen = [&] {
                needed = time.elapsed();
                QApplication::activePopupWidget()->close();
            };
            time.start();
            desktop.press(3, { 100, 100 });
            // Read as soon as press returns, so this is how long the click itself was held up,
            // apart from the wait for the menu.
            longestAnswer = std::max(longestAnswer, time.nsecsElapsed() / 1000);
            while (needed == 0)
                QApplication::processEvents(QEventLoop::WaitForMoreEvents);
            longestTime = std::max(longestTime, needed);
        }
        qInfo("%s: the menu is there after %lld ms at most, of which %d ms are fixed; "
              "the service answers the click within %lld µs",
            name, longestTime, wait, longestAnswer);
    };
    measure("File manager in front", folder, 150);
    measure("Other program in front", editor, 300);

    StatusMenuController status;
    // Earlier parts have already raised the counter, so the reads of the tray menu are the
    // difference from here.
    const auto before = statements.count();
    QElapsedTimer time;
    time.start();
    status.currentMenu();
    qInfo("Tray menu: built in %lld µs with %d database reads", time.nsecsElapsed() / 1000,
        statements.count() - before);
    return 0;
}
