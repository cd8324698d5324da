#include "Features/Preferences/ReplacedConfigurations.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/AppPaths.h"
#include "Core/Plugins/TemporaryItem.h"
#include "Features/Preferences/BackupContents.h"
#include "Features/Preferences/BackupThinning.h"
#include "Features/Preferences/ConfigurationDigest.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/Digest.h"
#include "Platform/Base/Values/UniqueId.h"

#include <QDir>
#include <QFileInfo>

namespace {

QString place() { return AppPaths::container() + "/Replaced"; }
/// Holds that of an earlier version on its way into a folder of its own.
QString takenOver() { return place() + ".old"; }

QString nameFor(const QString& digest)
{
    return QString::fromLatin1(Digest::of(digest.toUtf8()).toHex());
}

/// The newest first. Their folders' dates tell that: between two restores the clock may have been
/// set back.
QList<BackupThinning::Copy> copies()
{
    QList<BackupThinning::Copy> copies;
    if (!Files::isFolder(place()))
        return copies;
    for (const auto& name : Files::list(place())) {
        const auto folder = place() + '/' + name;
        const BackupContents contents(folder);
        copies.append({ folder, name, {}, QFileInfo(folder).lastModified(), contents.size() });
    }
    std::ranges::stable_sort(copies, std::greater(), &BackupThinning::Copy::date);
    return copies;
}

/// Whoever has looked at several backups wants back what was there before the first, whatever room
/// that takes.
QStringList beforeTries(const QList<BackupThinning::Copy>& newestFirst)
{
    constexpr int longestLook = 3600;
    const auto limit = QDateTime::currentDateTime().addDays(-3);
    QStringList folders;
    for (qsizetype index = 0; index < newestFirst.size(); ++index) {
        const auto& copy = newestFirst[index];
        const bool isFirst = index + 1 == newestFirst.size()
            || newestFirst[index + 1].date < copy.date.addSecs(-longestLook);
        if (isFirst && copy.date > limit)
            folders.append(copy.folder);
    }
    return folders;
}

void remove(const QString& folder)
{
    const TemporaryItem unneeded(AppPaths::tmpDirectory() + '/' + uniqueId());
    Files::move(folder, unneeded.path);
}

}

bool ReplacedConfigurations::exist() { return !QDir(place()).isEmpty(); }

QStringList ReplacedConfigurations::folders()
{
    const auto all = copies();
    if (all.isEmpty())
        return {};
    const auto present = nameFor(digestForRestore(BackupContents::localFolders()));
    QStringList folders;
    for (const auto& copy : all) {
        if (copy.identity != present)
            folders.append(copy.folder);
    }
    return folders;
}

void ReplacedConfigurations::add(const QString& folder, const QString& digest)
{
    const auto added = place() + '/' + nameFor(digest);
    Files::makeFolder(place(), 0700);
    const auto before = copies();
    // Whoever goes back between two tries brings the same one again. It stays the first.
    const auto wanted = beforeTries(before);
    if (Files::isTaken(added))
        remove(added);
    Files::move(folder, added);
    if (!before.isEmpty())
        Files::setModified(
            added, std::max(QFileInfo(added).lastModified(), before.first().date.addMSecs(1)));
    for (const auto& needless : BackupThinning(copies()).needless()) {
        if (!wanted.contains(needless))
            remove(needless);
    }
}

void ReplacedConfigurations::takeOver()
{
    if (Files::isTaken(place() + '/' + BackupContents::databaseName()))
        Files::move(place(), takenOver());
    // Reading all of it for its digest would hold up the start.
    if (Files::isTaken(takenOver()))
        add(takenOver(), uniqueId());
}

void ReplacedConfigurations::makeRoom(qint64 size, const QString& wanted)
{
    auto all = copies();
    const auto kept = beforeTries(all) + QStringList { wanted };
    for (auto& copy : all)
        copy.isInUse = kept.contains(copy.folder);
    // The present database is copied, too.
    size += QFileInfo(AppDatabase::defaultDatabaseURL()).size();
    const auto lacking = lackingRoom(AppPaths::container(), size);
    for (const auto& folder : BackupThinning(all).inTheWay(lacking))
        remove(folder);
}
