#pragma once

#include "Platform/Base/Session/NotificationCenter.h"

/// Notifications to every process of the same container, the sender's included. Handlers run on
/// the main thread, in order, never from inside `post` or `observe`. Without a session bus they
/// stay inside this process.
class DistributedNotificationCenter {
public:
    static DistributedNotificationCenter& shared();

    /// `sender` is a free text; an observer that names one hears only posts that carry it.
    void post(const QString& name, const Value& info = {}, const QString& sender = {});
    Disposable observe(
        const QString& name, NotificationHandler handler, const QString& sender = {});
    /// For a program that ends without destroying its application object: what was posted before
    /// has been sent.
    static void finishPosting();

private:
    struct State;
    DistributedNotificationCenter();
    std::shared_ptr<State> m_state;
};
