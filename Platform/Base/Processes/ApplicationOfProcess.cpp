#include "Platform/Base/Processes/ApplicationOfProcess.h"

#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Processes/ProcessFacts.h"

qint64 firstProcessOf(qint64 processId)
{
    // Children inherit it.
    return ProcessFacts::variable(processId, "GIO_LAUNCHED_DESKTOP_FILE_PID").toLongLong();
}

std::optional<DesktopEntry> applicationOfProcess(qint64 processId)
{
    if (firstProcessOf(processId) != processId)
        return std::nullopt;
    const auto file = ProcessFacts::variable(processId, "GIO_LAUNCHED_DESKTOP_FILE");
    return file.isEmpty() ? std::nullopt : DesktopEntries::read(pathText(file));
}
