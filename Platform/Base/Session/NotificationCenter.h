#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Values/Value.h"

/// What an observer hears.
struct Notification {
    QString name;
    Value info;
    QString sender;
};

using NotificationHandler = std::function<void(const Notification&)>;

/// Notifications inside this process. Handlers run on the posting thread before `post` returns,
/// in the order of registration.
class NotificationCenter {
public:
    static NotificationCenter& shared();

    void post(const QString& name, const Value& info = {});
    Disposable observe(const QString& name, NotificationHandler handler);

private:
    struct State;
    NotificationCenter();
    std::shared_ptr<State> m_state;
};
