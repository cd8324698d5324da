#include "Platform/Base/Processes/OwnProgram.h"

#include "Platform/Base/Processes/PeerProcess.h"
#include "Platform/Base/Processes/ProcessFacts.h"

#include <unistd.h>

bool isOwnProgramReplaced()
{
    const auto running = FileIdentity::of("/proc/self/exe");
    const auto installed = FileIdentity::of(ProcessFacts::executable(getpid()));
    return running && installed && running != installed;
}
