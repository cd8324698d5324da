#include "Platform/Base/Files/PathClaim.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FreeName.h"

#include <mutex>
#include <QSet>

namespace {

struct Claims {
    std::mutex mutex;
    QSet<QString> paths;
};

Claims& claims()
{
    // Never destroyed: background queues may still copy while the process exits.
    static auto* claims = new Claims;
    return *claims;
}

bool add(const QString& path)
{
    std::scoped_lock lock(claims().mutex);
    const auto count = claims().paths.size();
    claims().paths.insert(path);
    return claims().paths.size() > count;
}

bool exists(const QString& path)
{
    std::scoped_lock lock(claims().mutex);
    return claims().paths.contains(path);
}

}

PathClaim::PathClaim(const QString& path)
    : m_path(path)
    , m_isGranted(add(path))
{
}

PathClaim::~PathClaim()
{
    std::scoped_lock lock(claims().mutex);
    if (m_isGranted)
        claims().paths.remove(m_path);
}

std::unique_ptr<PathClaim> PathClaim::ofFreeName(const QString& wanted, const QString& item)
{
    QString latest;
    while (true) {
        auto claim = std::make_unique<PathClaim>(uniqueDestinationPath(wanted, exists, item));
        // Another copy may have begun or ended since the choice. When all numbers are taken, this
        // one fails.
        const bool isFree = claim->isGranted() && !Files::isTaken(claim->path());
        if (isFree || claim->path() == latest)
            return claim;
        latest = claim->path();
    }
}
