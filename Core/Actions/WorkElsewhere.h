#pragma once

#include <memory>
#include <QString>

/// What another process does for an action, such as a script, as long as this lives. It goes on
/// when this program ends, but then nobody hears of its outcome or can stop it.
class WorkElsewhere {
public:
    /// The desktop hears of it, too, and may take a moment: never on the main thread.
    explicit WorkElsewhere(const QString& title);
    ~WorkElsewhere();
    WorkElsewhere(const WorkElsewhere&) = delete;
    WorkElsewhere& operator=(const WorkElsewhere&) = delete;

    static bool exists();

private:
    const std::shared_ptr<void> m_logoutWarning;
};
