#include "Platform/Base/Processes/OwnProgram.h"

#include "Platform/Base/Processes/PeerProcess.h"
#include "Platform/Base/Processes/ProcessFacts.h"

#include <unistd.h>

namespace {

// Kept from the start: linkers and some installations move the old file away first.
const auto startedFrom = ProcessFacts::executable(getpid());

}

bool isOwnProgramReplaced()
{
    const auto running = FileIdentity::of("/proc/self/exe");
    const auto installed = FileIdentity::of(startedFrom);
    return running && installed && running != installed;
}
