#include "Core/Actions/ScriptRun.h"

#include "Platform/Base/Processes/ChildProcess.h"

void ScriptRun::terminate()
{
    std::scoped_lock lock(m_mutex);
    m_isTerminated = true;
    if (m_process)
        m_process->terminateGroup();
}

bool ScriptRun::launch(const std::function<std::shared_ptr<ChildProcess>()>& start)
{
    std::scoped_lock lock(m_mutex);
    if (m_isTerminated)
        return false;
    m_process = start();
    return true;
}
