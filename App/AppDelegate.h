#pragma once

#include "App/WindowRules.h"
#include "Core/UI/ApplicationShell.h"
#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"

#include <functional>
#include <memory>
#include <QMenu>
#include <QPointer>
#include <QStringList>
#include <QTimer>

class MainWindowController;
class PreferencesWindowController;
class QSessionManager;
class StatusMenuController;
class Value;
class WaitingClicks;

/// How the desktop has started the program, where it says so.
struct LaunchEvent {
    quint32 eventClass;
    quint32 eventId;
    std::optional<quint32> launchReason;
};

/// The application: starts everything in its order, takes the clicks from the file manager, and
/// owns the windows.
class AppDelegate : public QObject, public ApplicationShell {
    Q_OBJECT
public:
    explicit AppDelegate(
        QStringList arguments, std::optional<LaunchEvent> launchEvent = std::nullopt);
    ~AppDelegate() override;

    /// Somebody wants the program, but not its window: the login, or a click in the file manager.
    static bool isBackgroundStart(const QStringList& arguments);

    void applicationDidFinishLaunching();
    void quit() override;
    /// Writes what the user is editing, stops copies of files and ends the program, whatever dialog
    /// is open.
    void terminate();

    // The main interface: AppDelegate+MainInterface.cpp
    void enterMainWindowController();
    void syncFinderSyncExtensionState() override;
    void setStatusBarIconVisible(bool isVisible) override;
    GlobalContextMenu& globalContextMenu() override;

    // The menu bar: AppDelegate+MainMenu.cpp
    void setupMainMenu();
    void openDocPage(const QString& page);
    void openFeedbackPage();

    // Windows: AppDelegate+Windows.cpp
    void showMainWindow() override;
    void showPreferencesWindow() override;
    void showAdvancedPreferences() override;
    void showDataPreferences() override;
    void showAboutWindow() override;
    void showPluginManagerWindow(const std::optional<QString>& pluginId = std::nullopt) override;
    void removeMenuItem(const MenuItem& item) override;
    /// Shows the menu editor's tour again.
    void replayOnboarding();
    /// Made on first use, kept until the program ends.
    MainWindowController& mainWindowController();
    /// Tells the user when it fails: further starts would fail the same way, and show nothing.
    void openMainWindow(const std::function<void(MainWindowController&)>& open);
    PreferencesWindowController& preferencesWindowController();
    const WindowRules& windowRules() const { return m_windowRules; }

    // How the program was started: AppDelegate+Diagnostics.cpp
    void logLaunchDiagnostics() const;
    static QString fourCharCodeString(quint32 code);

    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void preloadPluginConfigs();
    /// Menus get the titles that plugins give, and leave out what no loaded plugin answers for.
    void connectPluginHost();
    void startAutoBackups();
    /// After a backup has been restored; the same as at the start.
    void applyPreferences();
    void handleMenuExecuteRequest(const Value& message);
    void databaseDidNotOpen(const QString& reason, bool isDamaged);
    void commitPendingEdits();
    /// Asks as `quit()` does where the desktop itself doesn't.
    void sessionWillEnd(QSessionManager& session);
    /// A reason not to quit, as long as it holds.
    struct Objection {
        std::function<bool()> holds;
        QString question;
        QString loss;
    };
    QList<Objection> objections() const;
    /// Asks about one after the other, and ends the program when none is left.
    void askToQuit(const QList<Objection>& objections);
    void takeQuestionBackAfter(const std::function<bool()>& isGoingOn);
    bool isLoginItemLaunch() const;

    /// Made on first use, kept until the program ends.
    StatusMenuController& statusMenuController();
    void showPreferences(void (PreferencesWindowController::*showPane)());
    /// Brings the window to the front; hidden ones come back with it.
    void activate(QWidget& window);
    void showAboutPanel();
    void hide();
    void hideOthers();
    void showAll();

    const QStringList m_arguments;
    const std::optional<LaunchEvent> m_launchEvent;
    const std::unique_ptr<WaitingClicks> m_waitingClicks;
    bool m_hasEnteredMainUI = false;
    /// Never shown. It owns the question whether to quit, which goes with it.
    QPointer<QWidget> m_quitQuestion;
    /// The user's answer. Nothing while one is awaited, and when the question has gone by itself.
    std::optional<bool> m_mayQuit;
    /// Ends before the program does: its last seconds are no answer to a new start.
    Disposable m_activation;

    WindowRules m_windowRules;
    std::vector<std::unique_ptr<QMenu>> m_menus;
    std::unique_ptr<MainWindowController> m_mainWindowController;
    std::unique_ptr<PreferencesWindowController> m_preferencesWindowController;
    std::unique_ptr<StatusMenuController> m_statusMenuController;
    std::unique_ptr<QWidget> m_aboutPanel;
    QTimer m_autoBackupTimer;
    QList<DesktopWindows::WindowId> m_minimizedOthers;

    DisposeBag m_disposeBag;
};
