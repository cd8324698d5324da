#include "Platform/Base/Processes/ApplicationOfProcess.h"

#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Processes/ProcessFacts.h"

std::optional<DesktopEntry> applicationOfProcess(qint64 processId)
{
    // Starters leave both; the number tells the application from its children, who inherit them.
    const auto number = ProcessFacts::variable(processId, "GIO_LAUNCHED_DESKTOP_FILE_PID");
    if (number.toLongLong() != processId)
        return std::nullopt;
    const auto file = ProcessFacts::variable(processId, "GIO_LAUNCHED_DESKTOP_FILE");
    return file.isEmpty() ? std::nullopt : DesktopEntries::read(pathText(file));
}
