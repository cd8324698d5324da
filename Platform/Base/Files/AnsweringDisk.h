#pragma once

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/LeavableWork.h"

#include <cerrno>

/// Carries out work on a disk that may stop answering, such as a share: then this throws, and
/// leaves the work behind. The work calls what it is given when it has no more need of that disk.
template <class Work>
auto whileDiskAnswers(FileError::Access access, const QString& path, Work work,
    std::chrono::milliseconds longestStandstill = std::chrono::seconds(20))
{
    const auto unreachable = FileError::fromSystem(access, ETIMEDOUT, path);
    const auto leavable = std::make_shared<LeavableWork>();
    const auto outcome = leavable->outcome(longestStandstill, [=] {
        return work([=] {
            if (!leavable->stay())
                throw unreachable;
        });
    });
    if (!outcome)
        throw unreachable;
    return outcome->value();
}
