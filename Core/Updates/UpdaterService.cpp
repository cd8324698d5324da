#include "Core/Updates/UpdaterService.h"

#include "Core/IPC/RestartOffer.h"
#include "Core/Updates/UpdateArchive.h"
#include "Core/Updates/UpdateError.h"
#include "Core/Updates/UpdateWindow.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Base/Web/HttpClient.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Dialogs/UserNotificationCenter.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/UserRequest.h"
#include "Platform/Desktop/Windows/WindowPlaces.h"

#include <QApplication>

using namespace std::chrono_literals;

namespace {

constexpr auto automaticChecksKey = "TVLUpdateAutomaticChecks";
constexpr auto lastCheckKey = "TVLUpdateLastCheckAt";
constexpr std::chrono::seconds ordinaryInterval = 24h;
// An overdue check leaves the start of the program alone.
constexpr std::chrono::seconds startDelay = 10s;
// After a failure, such as a start before the network is there.
constexpr std::chrono::seconds retryDelay = 1h;
// Timers stand still while the machine sleeps, so they can't count a day.
constexpr std::chrono::seconds longestTimer = 1h;
constexpr qint64 largestFeed = 1024 * 1024;
constexpr int succeeded = 200;

}

UpdaterService::Settings UpdaterService::Settings::ofBundle()
{
    const auto& bundle = Bundle::main();
    const auto text = [&](const char* name) { return bundle.setting(name).value_or(QString()); };
    const auto interval = text("TVLUpdateInterval").toLongLong();
    return {
        .appcastURL = text("TVLAppcastURL"),
        .key = text("TVLUpdateKey"),
        .interval = interval > 0 ? std::chrono::seconds(interval) : ordinaryInterval,
        .runningVersion = text("CFBundleShortVersionString"),
        .runningBuild = text("CFBundleVersion"),
    };
}

UpdaterService& UpdaterService::shared()
{
    static auto* service = new UpdaterService(Settings::ofBundle());
    return *service;
}

UpdaterService::UpdaterService(Settings settings, Clock& clock)
    : m_settings(std::move(settings))
    , m_clock(clock)
{
    Log::info("[Updater] Started, automatic checks: ", automaticallyChecksForUpdates());
    scheduleNextCheck();
}

UpdaterService::~UpdaterService()
{
    m_nextCheck.dispose();
    m_work.dispose();
}

bool UpdaterService::automaticallyChecksForUpdates() const
{
    const auto stored = UserDefaults::standard().value(automaticChecksKey);
    return !stored || stored->boolean().value_or(true);
}

void UpdaterService::setAutomaticallyChecksForUpdates(bool checks)
{
    UserDefaults::standard().store(automaticChecksKey, checks);
    if (!m_isAtWork)
        scheduleNextCheck();
}

void UpdaterService::scheduleNextCheck()
{
    m_isAtWork = false;
    m_nextCheck.dispose();
    if (!m_settings.isConfigured() || !automaticallyChecksForUpdates())
        return;
    const auto last
        = UserDefaults::standard().value(lastCheckKey).value_or(Value()).integer().value_or(0);
    const auto passed = std::chrono::seconds(QDateTime::currentSecsSinceEpoch() - last);
    // A clock that was set back must not put the check off for years.
    const auto shortest = m_hasFailed ? retryDelay : startDelay;
    const auto wait
        = std::min(std::max(m_settings.interval - passed, shortest), m_settings.interval);
    if (wait > longestTimer)
        m_nextCheck = m_clock.callAfter(longestTimer, [this] { scheduleNextCheck(); });
    else
        m_nextCheck = m_clock.callAfter(wait, [this] { check(Asker::Schedule); });
}

void UpdaterService::checkForUpdates()
{
    removeReminder();
    if (!m_settings.isConfigured()) {
        showFailure(UpdateError(UpdateError::NotConfigured).text());
        return;
    }
    if (m_window && m_window->isVisible()) {
        DesktopWindows::activate(*m_window);
        return;
    }
    window().showChecking();
    DesktopWindows::openCentered(window());
    check(Asker::User);
}

void UpdaterService::check(Asker asker)
{
    const int work = beginWork();
    const HttpRequest request { .url = m_settings.appcastURL, .largestBody = largestFeed };
    m_work = HttpClient::send(request, [=, this](const Outcome<HttpResponse>& response) {
        const auto result = Outcome<std::optional<AppcastItem>>::of([&] {
            if (response.value().status != succeeded)
                throw UpdateError(
                    UpdateError::ServerFailed, QString::number(response.value().status));
            return Appcast(response.value().body).update(m_settings.runningBuild, m_settings.key);
        });
        goOn(work, [=, this] { finishCheck(asker, result); });
    });
}

void UpdaterService::finishCheck(Asker asker, const Outcome<std::optional<AppcastItem>>& result)
{
    m_hasFailed = !result;
    if (result)
        UserDefaults::standard().setValue(lastCheckKey, QDateTime::currentSecsSinceEpoch());
    scheduleNextCheck();
    if (result && result.value() && UpdateArchive::isInstalled(result.value()->update.build)) {
        // The user was told when it was installed.
        if (asker == Asker::User) {
            closeWindow();
            RestartOffer::show();
        }
        return;
    }
    if (result && result.value()) {
        if (asker == Asker::User) {
            showUpdate(*result.value());
            DesktopWindows::openCentered(window());
        } else {
            announceScheduled(*result.value());
        }
        return;
    }
    if (asker == Asker::Schedule) {
        if (!result)
            Log::warning("[Updater] Scheduled check failed: ", result.error());
        return;
    }
    closeWindow();
    if (!result)
        return showFailure(result.errorText());
    const Alert message {
        .message = localized("已是最新版本"),
        .detail = localized("正在运行的是 %@。", m_settings.runningVersion),
    };
    message.ask(nullptr);
}

void UpdaterService::announceScheduled(const AppcastItem& item)
{
    const bool isInFocus = QApplication::activeWindow() != nullptr;
    Log::info("[Updater] Scheduled update ", item.update.version, ", immediateFocus: ", isInFocus);
    if (!isInFocus)
        return postReminder(item);
    const auto open = [=, this] {
        showUpdate(item);
        // Return, meant for another window of ours, would install it.
        WindowPlaces::center(window());
        DesktopWindows::openWithoutKeys(window());
    };
    DesktopWindows::afterMenus([=, this, work = m_workNumber] { goOn(work, open); });
}

void UpdaterService::postReminder(const AppcastItem& item)
{
    const UserNotification reminder {
        .identifier = reminderNotificationIdentifier,
        .title = localized("Tevolta Pro %@ 可安装", item.update.version),
        .body = localized("点按查看更新内容"),
        .clickTitle = localized("更新内容"),
    };
    const auto version = item.update.version;
    UserNotificationCenter::shared().post(reminder, [this, version](const Outcome<void>& outcome) {
        if (outcome) {
            Log::info("[Updater] Posted update reminder for ", version);
            return;
        }
        Log::error("[Updater] Failed to post update reminder: ", outcome.error(),
            ", falling back to alert");
        MainQueue::post([this] { checkForUpdates(); });
    });
}

void UpdaterService::removeReminder()
{
    UserNotificationCenter::shared().remove(reminderNotificationIdentifier);
}

void UpdaterService::showUpdate(const AppcastItem& item)
{
    removeReminder();
    m_offered = item;
    window().showUpdate(item, m_settings.runningVersion);
}

void UpdaterService::download(const AppcastItem& item)
{
    const int work = beginWork();
    window().showProgress(0);
    m_work = UpdateArchive::download(
        item, [=, this](double part) { goOn(work, [=, this] { window().showProgress(part); }); },
        [=, this](const Outcome<std::shared_ptr<const UpdateArchive>>& archive) {
            goOn(work, [=, this] {
                if (archive)
                    install(archive.value());
                else
                    finishInstallation(archive.error());
            });
        });
}

void UpdaterService::install(const std::shared_ptr<const UpdateArchive>& archive)
{
    window().showInstalling();
    GlobalQueue::post([this, archive] {
        const auto isInstalled = Outcome<bool>::of([&] { return archive->install(); });
        MainQueue::post([this, isInstalled] { finishInstallation(isInstalled); });
    });
}

void UpdaterService::finishInstallation(const Outcome<bool>& isInstalled)
{
    const auto* inUse = QApplication::activeWindow();
    const bool isWatched = inUse == m_window.get();
    closeWindow();
    scheduleNextCheck();
    if (!isInstalled)
        return showFailure(isInstalled.errorText());
    // What runs now is no longer the installed program, so it makes room as soon as it can. Who has
    // gone on in another window of ours, or is filling in a form, is asked first, as after any new
    // installation.
    if (isInstalled.value() && (isWatched || !inUse) && !RestartOffer::isAnyDialogOpen())
        RestartOffer::restart(isWatched);
}

void UpdaterService::showFailure(const QString& reason)
{
    const Alert message {
        .message = localized("更新失败"),
        .detail = reason,
        .style = Alert::Style::Warning,
    };
    message.ask(nullptr);
}

UpdateWindow& UpdaterService::window()
{
    if (!m_window) {
        m_window = std::make_unique<UpdateWindow>();
        QObject::connect(
            m_window.get(), &UpdateWindow::dismissed, m_window.get(), [this] { dismiss(); });
        QObject::connect(m_window.get(), &UpdateWindow::installChosen, m_window.get(), [this] {
            if (m_offered)
                download(*m_offered);
        });
    }
    return *m_window;
}

void UpdaterService::closeWindow()
{
    // Who has watched it waits for what comes next.
    if (QApplication::activeWindow() == &window())
        UserRequest::renew();
    window().hide();
    // The answer may come while it is still opening. Cinnamon's window manager then misses that it
    // is hidden, and keeps an empty frame.
    m_window.reset();
}

void UpdaterService::dismiss()
{
    beginWork();
    m_offered.reset();
    scheduleNextCheck();
}

int UpdaterService::beginWork()
{
    m_isAtWork = true;
    m_work.dispose();
    m_nextCheck.dispose();
    return ++m_workNumber;
}

void UpdaterService::goOn(int work, std::function<void()> step)
{
    MainQueue::post([this, work, step = std::move(step)] {
        if (work == m_workNumber)
            step();
    });
}
