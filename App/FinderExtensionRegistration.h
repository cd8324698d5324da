#pragma once

#include "Platform/Base/Queues/SerialQueue.h"

/// Keeps the registration of the file manager's extension in line with the preference, and with
/// the copy of the application that runs.
class FinderExtensionRegistration {
public:
    static FinderExtensionRegistration& shared();

    /// Returns at once. Calls are worked off one after the other, so the last one decides.
    void syncFinderSyncExtensionState();
    /// Waits for the calls so far.
    void waitUntilDone();

private:
    void sync();
    void resetStaleExtensionIfNeeded();

    SerialQueue m_queue { "net.brenlow.Tevolta.pro.registration" };
};
