#pragma once

#include <functional>
#include <memory>
#include <mutex>

class ChildProcess;

/// The handle of a started script, for whoever may want to end it. A script that runs as root
/// can't be ended from here.
class ScriptRun {
public:
    /// Ends the script with its background children; before the launch it prevents it. Later calls
    /// do nothing.
    void terminate();

    /// Starts the child unless the run has been ended before; false then.
    bool launch(const std::function<std::shared_ptr<ChildProcess>()>& start);

private:
    std::mutex m_mutex;
    std::shared_ptr<ChildProcess> m_process;
    bool m_isTerminated = false;
};
