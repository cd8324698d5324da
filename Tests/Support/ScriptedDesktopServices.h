#pragma once

#include "Core/UI/NotificationReplies.h"
#include "Platform/Desktop/Devices/SoundPlayer.h"
#include "Platform/Desktop/Dialogs/UserNotificationCenter.h"
#include "Platform/Desktop/Input/Pasteboard.h"
#include "Platform/Desktop/Programs/Workspace.h"
#include "Tests/Support/Substitute.h"

#include <mutex>

/// Records what would have been opened.
class RecordingWorkspace : public Workspace {
public:
    bool startsApplications = true;
    /// What happens while one starts.
    std::function<void()> meanwhile = [] {};
    bool open(const QString& path) override { return record("open " + path) && startsApplications; }
    bool openURL(const QString& url) override { return record("open " + url); }
    /// Kinds of addresses that an application is installed for.
    QStringList schemes;
    bool hasApplicationFor(const QString& scheme) override { return schemes.contains(scheme); }
    bool openWith(const QStringList& paths, const QString& application) override
    {
        meanwhile();
        return record(application.section('/', -1) + ": " + paths.join(", ")) && startsApplications;
    }
    bool launchInFolder(
        const QString& application, const QString& folder, const QStringList&) override
    {
        return record(application.section('/', -1) + " in " + folder);
    }
    void reveal(const QStringList& paths) override { record("reveal " + paths.join(", ")); }
    void selectWhereShown(const QStringList& paths, const std::function<bool()>&) override
    {
        record("select " + paths.join(", "));
    }

    QString lastCall()
    {
        std::scoped_lock lock(m_mutex);
        return m_calls.value(m_calls.size() - 1);
    }
    /// Everything since the last call.
    QStringList takeCalls()
    {
        std::scoped_lock lock(m_mutex);
        return std::exchange(m_calls, {});
    }

private:
    bool record(const QString& call)
    {
        std::scoped_lock lock(m_mutex);
        m_calls.append(call);
        return true;
    }

    std::mutex m_mutex;
    QStringList m_calls;
    Substitute<Workspace> m_substitute { *this };
};

/// Keeps notifications instead of showing them; the test clicks on them.
class RecordingNotifications : public UserNotificationCenter {
public:
    /// A plugin's thread that uses them first would follow the clicks later, perhaps when this
    /// object has gone.
    RecordingNotifications() { NotificationReplies::shared(); }

    void post(const UserNotification& notification,
        std::function<void(const Outcome<void>&)> completion) override
    {
        {
            std::scoped_lock lock(m_mutex);
            m_posted.append(notification);
        }
        completion(failure ? Outcome<void>(failure) : Outcome<void>());
    }
    void remove(const QString& identifier) override
    {
        std::scoped_lock lock(m_mutex);
        m_removed.append(identifier);
    }
    Disposable observeClicks(ClickHandler handler) override
    {
        m_handlers.append(std::move(handler));
        return Disposable();
    }
    bool isAvailable() override { return true; }

    QList<UserNotification> posted()
    {
        std::scoped_lock lock(m_mutex);
        return m_posted;
    }
    QStringList removed()
    {
        std::scoped_lock lock(m_mutex);
        return m_removed;
    }
    void click(const QString& identifier, const QString& buttonId = {})
    {
        for (const auto& handler : m_handlers)
            handler(identifier, buttonId);
    }

    /// What the next posts end with.
    std::exception_ptr failure;

private:
    std::mutex m_mutex;
    QList<UserNotification> m_posted;
    QStringList m_removed;
    // Whoever follows clicks does so from the first use on, in all tests of a program.
    static inline QList<ClickHandler> m_handlers;
    Substitute<UserNotificationCenter> m_substitute { *this };
};

/// Records which sounds would be heard.
class RecordingSounds : public SoundPlayer {
public:
    bool play(const QString& path) override
    {
        played.append(path);
        return true;
    }
    bool playAudibly(const QString& path) override { return play(path); }

    QStringList played;

private:
    Substitute<SoundPlayer> m_substitute { *this };
};
