#pragma once

#include "Core/Updates/Appcast.h"
#include "Platform/Base/Queues/Clock.h"
#include "Platform/Base/Queues/Outcome.h"

#include <functional>
#include <memory>

class UpdateArchive;
class UpdateWindow;

/// Keeps the application up to date. A check that the user asks for shows its progress; a scheduled
/// one stays in the background until there is something to tell. On the main thread.
class UpdaterService {
public:
    struct Settings {
        QString appcastURL;
        /// The publisher's public key in Base64.
        QString key;
        std::chrono::seconds interval;
        QString runningVersion;
        QString runningBuild;

        static Settings ofBundle();
        bool isConfigured() const { return !appcastURL.isEmpty() && !key.isEmpty(); }
    };

    static UpdaterService& shared();
    explicit UpdaterService(Settings settings, Clock& clock = Clock::system());
    ~UpdaterService();

    /// A click on this notification leads to `checkForUpdates`.
    static inline const QString reminderNotificationIdentifier
        = QStringLiteral("net.brenlow.Tevolta.pro.updateReminder");

    /// Does this build know where new versions come from?
    bool isConfigured() const { return m_settings.isConfigured(); }
    bool automaticallyChecksForUpdates() const;
    void setAutomaticallyChecksForUpdates(bool checks);

    void checkForUpdates();

private:
    enum class Asker { User, Schedule };

    void scheduleNextCheck();
    void check(Asker asker);
    void finishCheck(Asker asker, const Outcome<std::optional<AppcastItem>>& result);
    void announceScheduled(const AppcastItem& item);
    void postReminder(const AppcastItem& item);
    void removeReminder();
    void showUpdate(const AppcastItem& item);
    void download(const AppcastItem& item);
    void install(const std::shared_ptr<const UpdateArchive>& archive);
    void finishInstallation(const Outcome<bool>& isInstalled);
    void showFailure(const QString& reason);
    UpdateWindow& window();
    void closeWindow();
    void dismiss();

    /// Ends what is under way and plans no check beside what begins. Answers its number.
    int beginWork();
    /// Goes on with this work on the main thread, unless it was ended meanwhile.
    void goOn(int work, std::function<void()> step);

    const Settings m_settings;
    Clock& m_clock;
    Disposable m_nextCheck;
    /// The check or download under way, as long as it can be called off.
    Disposable m_work;
    int m_workNumber = 0;
    /// Until it plans the next check.
    bool m_isAtWork = false;
    /// The last check brought no answer.
    bool m_hasFailed = false;
    std::optional<AppcastItem> m_offered;
    std::unique_ptr<UpdateWindow> m_window;
};
