#include "App/AppDelegate.h"

#include "App/MainWindowController.h"
#include "App/Menus/StatusMenuController.h"
#include "App/WaitingClicks.h"
#include "Core/Actions/MenuActionExecutor.h"
#include "Core/Actions/RemovalProgress.h"
#include "Core/Actions/ScriptExecutor.h"
#include "Core/Actions/WorkElsewhere.h"
#include "Core/Analytics/Analytics.h"
#include "Core/Data/AppDatabase.h"
#include "Core/Data/AppPaths.h"
#include "Core/Data/DatabaseFailure.h"
#include "Core/Data/IconLoader.h"
#include "Core/Data/Leftovers.h"
#include "Core/Data/MenuContext.h"
#include "Core/Data/MenuManager.h"
#include "Core/Data/Notifications.h"
#include "Core/IPC/LostClick.h"
#include "Core/IPC/RestartOffer.h"
#include "Core/IPC/Wormhole.h"
#include "Core/Logging/LogManager.h"
#include "Core/LuaAPI/PluginWork.h"
#include "Core/LuaAPI/SystemPermissionChecker.h"
#include "Core/PluginHost/LuaPluginManager.h"
#include "Core/UI/FormDialogController.h"
#include "Core/UI/MainAppService.h"
#include "Core/UI/RemoteProgress.h"
#include "Core/UI/WebPages.h"
#include "Core/Updates/UpdaterService.h"
#include "Features/Preferences/ConfigurationReplacement.h"
#include "Features/Preferences/Controllers/PreferencesWindowController.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/DiskPlaces.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/HiddenItem.h"
#include "Platform/Base/Files/MountedVolumes.h"
#include "Platform/Base/Files/RunningCopies.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/TerminationSignals.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Session/LogoutWarning.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Windows/StrayClicks.h"
#include "Platform/Desktop/Windows/UserRequest.h"

#include <algorithm>
#include <QApplication>
#include <QEventLoop>
#include <QSessionManager>
#include <QSysInfo>

namespace {

bool isPluginAtWork() { return RemoteProgress::shared().isPluginAtWork() || PluginWork::exists(); }

/// Below a sentence about them. Nothing else may show which ones are meant.
QString namesOfPluginsAtWork()
{
    const auto& host = LuaPluginManager::shared();
    QString names;
    for (const auto& plugin : host.allLoadedPlugins()) {
        if (host.isAtWork(plugin.id))
            names += (names.isEmpty() ? "\n\n" : "\n") + plugin.localizedName();
    }
    return names;
}

}

AppDelegate::AppDelegate(QStringList arguments, std::optional<LaunchEvent> launchEvent)
    : m_arguments(std::move(arguments))
    , m_launchEvent(launchEvent)
    , m_waitingClicks(std::make_unique<WaitingClicks>())
{
    qApp->installEventFilter(this);
    StrayClicks::ignoreRepeated();
    connect(qApp, &QApplication::commitDataRequest, this, &AppDelegate::sessionWillEnd,
        Qt::DirectConnection);
    // The login item starts the program, and without its window.
    connect(
        qApp, &QApplication::saveStateRequest, this,
        [](QSessionManager& session) { session.setRestartHint(QSessionManager::RestartNever); },
        Qt::DirectConnection);
}

AppDelegate::~AppDelegate()
{
    m_activation.dispose();
    delete m_quitQuestion;
}

void AppDelegate::applicationDidFinishLaunching()
{
    if (!isBackgroundStart(m_arguments) && !m_arguments.contains(RestartOffer::withoutKeysArgument))
        UserRequest::note();
    Analytics::start();
    followTerminationSignals([this] { terminate(); });
    m_activation = DistributedNotificationCenter::shared().observe(Notifications::activateInstance,
        [this, latest = Value()](const Notification& call) mutable {
            // Again, it would hide what has come with the window.
            if (std::exchange(latest, call.info) != call.info) {
                UserRequest::note();
                showMainWindow();
                Alert::bringOpenToFront();
            }
            DistributedNotificationCenter::shared().post(Notifications::instanceActivated);
        });
    setupMainMenu();
    RestartOffer::follow([] {
        return isPluginAtWork() || RemovalProgress::exists() || WorkElsewhere::exists()
            || FormDialogController::isAnyFilledIn() || WebPages::shared().isAnyKeptOpen();
    }).disposedBy(m_disposeBag);

    // Before the log's first look at the preferences, which opens the database.
    AppDatabase::setOpenFailureHandler(
        [this](const QString& reason, bool isDamaged) { databaseDidNotOpen(reason, isDamaged); });
    LogManager::shared().setup();
    logLaunchDiagnostics();
    // Before anybody reads the plugins of a half restored configuration.
    try {
        ConfigurationReplacement::settleInterrupted();
    } catch (const std::exception& error) {
        // What can be opened may be one half of it.
        AppDatabase::shared().close();
        DatabaseFailure::report(error);
        return;
    }
    // The alert about it follows. The rest would take the user's menu and settings for empty.
    if (!AppDatabase::shared().isOpen())
        return;
    // The user may have put another database in place, whose menu the file manager doesn't know.
    DistributedNotificationCenter::shared().post(Notifications::settingDidChanged);
    HiddenItem::keepNotesIn(AppPaths::copyNotesDirectory());
    DiskPlaces::follow().disposedBy(m_disposeBag);
    MountedVolumes::shared()
        .observe([](auto&&...) { HiddenItem::tidyLeft(); })
        .disposedBy(m_disposeBag);
    // The extension looks after its pictures itself.
    GlobalQueue::post([] {
        ScriptExecutor::letOrphansFinish();
        removeLeftovers(AppPaths::tmpDirectory(), { AppPaths::menuIconsDirectory() });
        IconLoader::shrinkImportedIcons();
    });
    // Before anything posts a notification that can be clicked.
    MainAppService::shared();
    UpdaterService::shared();
    preloadPluginConfigs();
    connectPluginHost();
    // Begins to follow the services that plugins are asked about later.
    SystemPermissionChecker::isAuthorized(SystemCapability::Location);

    const auto& bundle = Bundle::main();
    Analytics::signal(Analytics::Event::appLaunched,
        { { "version", bundle.setting("CFBundleShortVersionString").value_or(QString()) },
            { "build", bundle.setting("CFBundleVersion").value_or(QString()) },
            { "os", QSysInfo::prettyProductName() } });

    // A click that was waiting before this start runs when the start has ended: it is posted.
    Wormhole::shared().listenForMessage("menuExecute", [this](const Value::List& messages) {
        for (const auto& [click, delay] : m_waitingClicks->turnsOf(messages))
            MainQueue::postAfter(
                this, delay, [this, click = click] { handleMenuExecuteRequest(click); });
    });
    enterMainWindowController();
}

void AppDelegate::databaseDidNotOpen(const QString& reason, bool isDamaged)
{
    // It may have been that of a half restored configuration, which the start has undone since.
    if (AppDatabase::shared().isOpen())
        return;
    const auto path = AppDatabase::defaultDatabaseURL();
    // At a first start there are no menus that people could worry about.
    const auto isNew = Outcome<bool>::of([&] { return Files::isMissing(path); });
    auto advice = localized(
        "菜单和设置保存在「%@」，没有受到影响。请先解决这个问题，再重新打开程序。", path);
    if (isDamaged)
        advice = localized(
            "请把「%@」移到别处，再重新打开程序。程序会从默认菜单开始，之后可以在「设置 → "
            "数据」恢复备份。",
            path);
    else if (isNew && isNew.value())
        advice = localized("请先解决这个问题，再重新打开程序。");
    const Alert message {
        .message = localized("数据库错误"),
        .detail = reason + "\n\n" + advice,
        .style = Alert::Style::Critical,
        .buttons = { localized("退出") },
    };
    message.ask();
    terminate();
}

void AppDelegate::quit()
{
    if (m_quitQuestion)
        return Alert::bringOpenToFront();
    commitPendingEdits();
    askToQuit(objections());
}

void AppDelegate::sessionWillEnd(QSessionManager& session)
{
    commitPendingEdits();
    // Who has read there what is going on wants the end all the same.
    if (doesDesktopWarnBeforeLogout())
        return;
    const auto holds = [](const Objection& objection) { return objection.holds(); };
    if (std::ranges::none_of(objections(), holds) || !session.allowsInteraction())
        return;
    UserRequest::note();
    quit();
    // The session waits for the return. One answer may lead to the next question.
    QEventLoop wait;
    constexpr int answered = 1;
    while (m_quitQuestion) {
        connect(m_quitQuestion, &QObject::destroyed, &wait, [&wait] { wait.exit(answered); });
        if (wait.exec() != answered)
            return;
    }
    // What it was about has ended by itself. Something else may still go on.
    if (!m_mayQuit)
        return sessionWillEnd(session);
    if (!*m_mayQuit)
        session.cancel();
}

QList<AppDelegate::Objection> AppDelegate::objections() const
{
    const auto hasUnsavedEdits = [this] {
        return m_mainWindowController
            && m_mainWindowController->tabViewController().hasUnsavedEdits();
    };
    return {
        { hasUnsavedEdits, localized("菜单没能保存，要退出吗？"),
            localized("没有保存的改动会丢失。") },
        { FormDialogController::isAnyFilledIn, localized("有表单还没有提交，要退出吗？"),
            localized("已经填写的内容会丢失。") },
        { [] { return WebPages::shared().isAnyKeptOpen(); },
            localized("有插件的网页还开着，要退出吗？"), localized("已经填写的内容会丢失。") },
        { RunningCopies::exist, localized("正在复制、移动或备份文件，要退出吗？"),
            localized("没有完成的部分不会留下，原来的文件不受影响。") },
        { RemovalProgress::exists, localized("正在删除文件，要退出吗？"),
            localized("还没有删除的文件会留下。") },
        { isPluginAtWork, localized("有插件正在工作，要退出吗？"),
            localized("它的工作会停在一半。") + namesOfPluginsAtWork() },
        { WorkElsewhere::exists, localized("有操作还在执行，要退出吗？"),
            localized("它会继续执行，但您不会得知结果，也不能再停止它。") },
    };
}

void AppDelegate::askToQuit(const QList<Objection>& objections)
{
    const auto objection = std::ranges::find_if(
        objections, [](const Objection& objection) { return objection.holds(); });
    if (objection == objections.end()) {
        m_mayQuit = true;
        return terminate();
    }
    m_quitQuestion = new QWidget;
    m_mayQuit.reset();
    const Alert alert {
        .message = objection->question,
        .detail = objection->loss,
        .style = Alert::Style::Warning,
        .buttons = { localized("退出"), localized("取消") },
        .warnsOfLoss = true,
    };
    const QList<Objection> others(objection + 1, objections.end());
    alert.ask(m_quitQuestion, [this, others](int button) {
        m_quitQuestion->deleteLater();
        if (button == 0)
            return askToQuit(others);
        m_mayQuit = false;
        // Whoever stays may want to stop the work.
        RemoteProgress::shared().bringBack();
    });
    takeQuestionBackAfter(objection->holds);
}

void AppDelegate::takeQuestionBackAfter(const std::function<bool()>& isGoingOn)
{
    // Long enough for the outcome, and for an action that copies one item after the other.
    constexpr auto pause = std::chrono::seconds(1);
    MainQueue::postAfter(m_quitQuestion.data(), pause, [this, isGoingOn] {
        if (isGoingOn())
            takeQuestionBackAfter(isGoingOn);
        else
            m_quitQuestion->deleteLater();
    });
}

void AppDelegate::terminate()
{
    m_activation.dispose();
    commitPendingEdits();
    // `quit()` would ask every window first and give up when a dialog refuses to close.
    const auto exit = [] { QCoreApplication::exit(0); };
    RunningCopies::stop();
    m_windowRules.hideForGood();
    // Its menu may just have been asked to quit.
    MainQueue::post(this, [this] {
        if (m_statusMenuController)
            m_statusMenuController->removeStatusItem();
    });
    RunningCopies::whenDone([exit] { MainQueue::post(exit); });
    // A disk that doesn't answer can't hold up the end of the session.
    constexpr auto longestWait = std::chrono::seconds(20);
    MainQueue::postAfter(longestWait, exit);
}

bool AppDelegate::eventFilter(QObject* watched, QEvent* event)
{
    if (watched == qApp && event->type() == QEvent::Quit) {
        terminate();
        return true;
    }
    return false;
}

void AppDelegate::commitPendingEdits()
{
    if (m_mainWindowController)
        m_mainWindowController->tabViewController().commitPendingEdits();
    if (m_preferencesWindowController)
        m_preferencesWindowController->viewController().commitPendingEdits();
}

void AppDelegate::handleMenuExecuteRequest(const Value& message)
{
    const auto itemId = message["itemId"].integer();
    if (!itemId) {
        Log::error("[AppDelegate] Invalid menu execute request: missing itemId");
        return;
    }
    const auto clicked = WaitingClicks::timeOf(message);
    if (const auto window = message["window"].integer())
        UserRequest::note(clicked, quint32(*window));
    else
        UserRequest::note(clicked);
    MenuContext context;
    context.currentDirectory = message["currentDirectory"].text();
    if (context.currentDirectory && context.currentDirectory->isEmpty())
        context.currentDirectory.reset();
    // Which of them are folders only the menu has to know. A look at one on a share that is gone
    // would halt the program.
    context.selectedItems = message["files"].textList().value_or(QStringList());
    context.isDirectoryShown = message["isDirectoryShown"].boolean().value_or(false);

    const auto item = MenuManager::shared().fetch(*itemId);
    if (!item) {
        Log::error("[AppDelegate] Menu item not found: ", *itemId);
        // The file manager may not have heard of the change, as when the program was killed then.
        DistributedNotificationCenter::shared().post(Notifications::settingDidChanged);
        tellLostClick(localized("菜单已经改变，请重新打开它。"));
        return;
    }
    Log::info("[AppDelegate] Executing menu from FinderSync: ", item->title,
        " (type=", item->actionType, ")");
    MenuActionExecutor::shared().executeMenuItem(*item, context, [](const Outcome<void>& outcome) {
        if (!outcome)
            Log::error(
                "[AppDelegate] Menu execution from FinderSync failed: ", outcome.errorText());
    });
}
