/*
 * Tells which computer and user made a backup, and whether two makers are the same.
 */
#include "Features/Preferences/BackupMaker.h"

#include "Core/Data/AppPaths.h"
#include "Platform/Base/Session/SystemInformation.h"
#include "Platform/Base/Values/Digest.h"

#include <QDir>

BackupMaker BackupMaker::own()
{
    // People copy their whole disk to a new computer, and go on using the old one.
    const auto place = SystemInformation::machineId().value_or(QString())
        + SystemInformation::deviceModel() + AppPaths::container();
    // Eight hex digits are the first four bytes of the digest.
    return { SystemInformation::hostName(), QDir::homePath().section('/', -1),
        QString::fromLatin1(Digest::of(place.toUtf8()).toHex().left(8)) };
}

// A maker without an origin isn't called foreign.
bool BackupMaker::isForeign() const { return !origin.isEmpty() && origin != own().origin; }

bool BackupMaker::isSameAs(const BackupMaker& other) const
{
    // Names of computers decide only if an origin is lacking.
    return origin.isEmpty() || other.origin.isEmpty() ? computer == other.computer
                                                      : origin == other.origin;
}
