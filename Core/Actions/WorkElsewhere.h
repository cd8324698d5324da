#pragma once

#include <memory>
#include <QString>

/// What others do for an action, as long as this lives: a script, the root helper, or the system
/// when it writes to a disk. They go on when this program ends, but then nobody hears of the
/// outcome or can stop them.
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
