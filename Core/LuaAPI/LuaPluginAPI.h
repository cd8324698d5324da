#pragma once

#include "Core/Lua/LuaEngine.h"
#include "Core/LuaAPI/LuaAPIModule.h"
#include "Core/UI/ProgressPanel.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/Queues/SerialQueue.h"

#include <atomic>
#include <mutex>
#include <QSet>
#include <set>

class AwaitedDialogs;
class LuaError;
class Plugin;
class PluginLocalization;
class ThreadScheduler;
struct PluginMetadata;

/// How long operations of plugins may take. A test can shorten them.
struct OperationTimeout {
    inline static std::chrono::milliseconds archiveList = std::chrono::seconds(30);
    inline static std::chrono::milliseconds archiveOperation = std::chrono::seconds(300);
    inline static std::chrono::milliseconds shortOperation = std::chrono::seconds(10);
    inline static std::chrono::milliseconds shellCommand = std::chrono::seconds(60);
    inline static std::chrono::milliseconds httpRequest = std::chrono::seconds(30);
    inline static std::chrono::milliseconds httpTransfer = std::chrono::seconds(300);
    inline static std::chrono::milliseconds pluginExecution = std::chrono::seconds(3600);
    inline static std::chrono::milliseconds sharePanel = std::chrono::seconds(10);
    inline static std::chrono::milliseconds dynamicTitle = std::chrono::milliseconds(500);
};

/// What one loaded plugin reaches the application through: its Lua engine with all modules, and
/// the context of its current run.
///
/// Everything belongs to the plugin's queue unless it says otherwise.
class LuaPluginAPI : public std::enable_shared_from_this<LuaPluginAPI> {
public:
    /// Makes the engine and installs the modules, on the queue while the caller waits; never called
    /// on the main thread, which modules may need. The paths in `gatedModules` stay closed. Whoever
    /// lets go last, on whatever thread: clean-up handlers, engine and the rest end on the queue.
    static std::shared_ptr<LuaPluginAPI> create(
        std::shared_ptr<SerialQueue> queue, QSet<QString> gatedModules = {});

    // From any thread.

    /// Names this object in registries; never used for another one.
    qint64 number() const { return m_number; }
    const std::shared_ptr<SerialQueue>& queue() const { return m_queue; }
    const QSet<QString>& gatedModules() const { return m_gatedModules; }
    /// Is there a function of this name, such as "app.file.read", in a module that isn't closed?
    bool hasOpenFunction(const QString& name) const;

    /// Those that the plugin waits for.
    const std::shared_ptr<AwaitedDialogs>& dialogs() const { return m_dialogs; }

    LuaEngine& engine() { return *m_engine; }
    /// Does the running function stand in a step of `app.thread`? Then it may answer with a
    /// request instead of blocking.
    bool isInCoroutine() const { return m_engine->isInCoroutine(); }
    ThreadScheduler& threadScheduler();

    // The plugin.

    const Plugin* currentPlugin() const { return m_currentPlugin.get(); }
    /// Also reads its manifest.
    void setCurrentPlugin(const Plugin& plugin);
    /// Empty without a plugin.
    QString pluginId() const;
    const PluginMetadata* cachedPluginMetadata() const { return m_cachedPluginMetadata.get(); }
    /// None when the plugin brings no translations.
    const std::shared_ptr<const PluginLocalization>& localization() const { return m_localization; }
    void setLocalization(std::shared_ptr<const PluginLocalization> localization);
    /// Replaces the placeholders of a text from the manifest by the plugin's translations.
    QString translated(const QString& text) const;

    // The run. Stays in place until the next one.

    const QStringList& selectedFiles() const { return m_selectedFiles; }
    /// Empty when the run names no folder.
    const QString& currentDirectory() const { return m_currentDirectory; }
    void setContext(QStringList selectedFiles, QString currentDirectory);
    /// The form that the running function is to fill, if any.
    const QString& loadedForm() const { return m_loadedForm; }
    void setLoadedForm(const QString& formId) { m_loadedForm = formId; }
    /// "root" sends shell commands through the privileged helper; any other text means nothing.
    const QString& currentPrivilege() const { return m_currentPrivilege; }
    void setPrivilege(QString privilege) { m_currentPrivilege = std::move(privilege); }
    /// Why a command didn't run as root. The function may use the answer that it lacks.
    void noteHelperFailure(const QString& reason);
    /// Those that the user isn't asked for in this run. More come with each refusal.
    void setRefusedPermissions(QSet<QString> permissions);
    /// While it may not, all that the user hasn't allowed counts as refused.
    void setMayAsk(bool mayAsk) { m_mayAsk = mayAsk; }

    // For modules.

    /// Functions that only the modules' own Lua code calls, as globals or in a global table. No
    /// permission is asked.
    void registerHiddenFunctions(const QList<LuaAPIFunc>& functions, const QString& table = {});

    /// Ends the running function: its plugin is going, so what it asks or waits for never comes.
    LuaResult cutShort();

    /// Tells the plugin's author, once for each, which options a function has no use for. True for
    /// those that it knows.
    void noteUnreadOptions(const QString& function, const QMap<QString, bool>& options);

    /// Ends what a module keeps for this plugin. Runs when the plugin is unloaded, perhaps more
    /// than once. The object may be going away: keep its number(), not the object.
    void addCleanupHandler(std::function<void()> handler);
    /// Takes back what the running menu action has just opened or taken, should it fail; called on
    /// any thread. What timers and the like open stays, and so does all that was there before.
    /// `opened` lives until it ends by itself.
    void addRunEnding(std::function<void()> ending, const std::weak_ptr<void>& opened = {});
    /// Should the code fail that runs now on the plugin's queue, be it a callback or a task of
    /// `app.thread`. The name stands for what it undoes.
    void addUndo(const QString& name, const std::function<void()>& undo);

    /// May the running function be used? The failure to answer with when not. Asks the user for a
    /// permission that needs it; the queue waits meanwhile.
    std::optional<LuaResult> checkModuleAccess(
        const QString& permission, std::optional<SystemCapability> capability = {});

    /// Waits for what a thread, queue or callback is to give. The context names the operation in
    /// the log; of an address in it, user and query are left out.
    template <class T>
    static std::optional<T> operationWait(
        const Answer<T>& answer, std::chrono::milliseconds timeout, const QString& context)
    {
        auto value = answer.wait(timeout);
        if (!value)
            logTimeout(timeout, context);
        return value;
    }
    /// For operations that end by themselves when their time is up.
    static void logTimeout(std::chrono::milliseconds timeout, const QString& context);
    /// For the log: a text that may end with an address, without its user, password and query.
    static QString withoutPrivateParts(QString text);

    /// Reduces a web answer (`status`, `body`) to the trimmed text of its body.
    static LuaResult checkedHTTPResult(const LuaResult& answer);

    /// Begins the message of a Lua error for a closed module; the permission's name follows.
    static constexpr const char* permissionDeniedPrefix = "[PERMISSION_DENIED]";
    /// The same error, but that of a closed module as one that says what is missing.
    LuaError explained(const LuaError& error) const;
    /// For the plugin's log: what an `assert` ends with names neither the line nor the function.
    QString withOrigin(const QString& failure) const;
    /// Tells the plugin's author of a mistake, in its log.
    void noteOnce(const QString& note);
    /// Shows why a callback has failed that carries out what the user has just asked for.
    void showFailure(const LuaError& error);
    /// Has somebody answered a question of the running call, or of the one that has just failed?
    bool wasAnswered() const;
    /// Or has it opened a progress panel? People would take its work for done.
    bool wasWatched() const;
    void noteProgress() { m_lastProgress = std::chrono::steady_clock::now(); }
    /// The same for a task or timer, if it is awaited or was to fill a form that is still open.
    void tellWhoeverWaits(const LuaError& error, const QString& loadedForm, bool isAwaited);
    /// Runs what the user has just asked for when it is the plugin's turn. While the plugin still
    /// does something else, a panel says so; who cancels there takes it back. From any thread.
    void postForUser(std::function<void()> task,
        ProgressPanel::Cancelling cancelling = ProgressPanel::Cancelling::Offered);

    // For the plugin host, from any thread.

    /// On the plugin's queue: at once when called there, else as soon as it is free.
    void runCleanupHandlers();
    /// Ends what the plugin hears and shows by permissions that the user has taken back, such as
    /// shortcuts. On the plugin's queue.
    void endWithdrawn();
    /// Between these two a menu action runs; on the plugin's queue.
    void beginRun();
    void endRun();
    /// Does something go on that the last menu action has begun, such as a timer or a window? On
    /// the plugin's queue.
    bool hasRunLeftWork();
    /// Has the last menu action heard from one of its progress panels that the user has cancelled?
    bool wasCancelled() const { return m_wasCancelled; }
    void noteCancel() { m_wasCancelled = true; }
    /// Ends what the failed run has left open.
    void closeAllProgresses();
    /// The latest for want of which a function has answered nothing.
    std::optional<QString> missingPermission() const;
    /// Was the plugin refused something outside its menu actions, say a shortcut when it was
    /// loaded, that the user allows by now? It won't ask again by itself.
    bool lacksWhatIsAllowed() const;
    /// For a plugin that is about to go: questions about permissions count as refused, and windows
    /// that wait for an answer are closed.
    void endQuestions();
    /// The user removes the plugin. Its record goes when it has ended.
    void noteUninstallation() { m_isUninstalled = true; }
    bool isUninstalled() const { return m_isUninstalled; }
    /// Has the user switched the plugin off, or removed it?
    bool isSwitchedOff() const;
    /// For what a callback begins without waiting for it. While the plugin is loaded, that goes
    /// with it. But callbacks of forms that have stayed open over an update run later, when nobody
    /// else keeps their version.
    std::shared_ptr<LuaPluginAPI> keptAfterUpdate();
    /// Had the running function more to ask when that happened?
    bool wasCutShort() const { return m_wasCutShort; }
    /// What the user reads when an update or a restore has ended what they had asked for. Nothing
    /// when they have switched the plugin off or removed it, and so know why.
    std::optional<LuaError> interruption() const;

private:
    LuaPluginAPI(std::shared_ptr<SerialQueue> queue, QSet<QString> gatedModules);
    ~LuaPluginAPI();

    void registerAllAPIs();
    void registerModules();
    void registerErrorsTable();
    void injectModuleGuards();
    void showFailures(const QStringList& texts);
    bool isGated(const LuaAPIModule& module) const;
    LuaEngine::HostFunction hostFunction(const LuaAPIFunc& function, const LuaAPIModule* module);
    /// The refused permission.
    std::optional<QString> checkPluginConsent(const QString& permission);
    void rememberRefusal(const QString& permission);
    bool isAllowed(const QString& permission) const;
    static QString textOfMissing(const QString& permission);
    /// Each menu action may say once what is missing, but a timer would do so again and again.
    bool mayTellOf(SystemCapability capability);

    const qint64 m_number;
    const std::shared_ptr<SerialQueue> m_queue;
    const QSet<QString> m_gatedModules;
    const std::shared_ptr<AwaitedDialogs> m_dialogs;
    std::shared_ptr<LuaEngine> m_engine;

    std::shared_ptr<const Plugin> m_currentPlugin;
    std::shared_ptr<const PluginMetadata> m_cachedPluginMetadata;
    std::shared_ptr<const PluginLocalization> m_localization;

    QStringList m_selectedFiles;
    QString m_currentDirectory;
    QString m_loadedForm;
    QString m_currentPrivilege = QStringLiteral("normal");
    std::chrono::steady_clock::time_point m_lastProgress;
    QSet<QString> m_refusedInRun;
    bool m_mayAsk = true;
    QSet<QString> m_notes;
    /// Of the last function that has failed: "main.lua:10: app.file.read" and the message.
    QString m_failureOrigin;
    QString m_failure;
    std::atomic<bool> m_isGoing = false;
    std::atomic<bool> m_isUninstalled = false;
    std::atomic<bool> m_wasCutShort = false;
    std::atomic<bool> m_wasCancelled = false;
    qint64 m_newestFunctionBeforeRun = 0;

    std::shared_ptr<ThreadScheduler> m_threadScheduler;

    mutable std::mutex m_endingsMutex;
    struct CleanupHandler {
        std::function<void()> run;
        std::optional<QString> permission;
    };
    std::vector<CleanupHandler> m_cleanupHandlers;
    /// Of the module that is being set up.
    std::optional<QString> m_modulePermission;
    /// Nothing while no menu action runs.
    std::optional<std::vector<std::function<void()>>> m_runEndings;
    std::set<SystemCapability> m_toldCapabilities;
    /// By the last menu action.
    std::set<SystemCapability> m_toldInRun;
    std::vector<std::weak_ptr<void>> m_opened;
    /// The latest first.
    QStringList m_refusals;
    /// Those that no menu action asked for.
    QSet<QString> m_refusedPermissions;
    /// In the last menu action.
    QString m_helperFailure;
    /// Those that people read now, and then those that have come meanwhile.
    QStringList m_shownFailures;
};
