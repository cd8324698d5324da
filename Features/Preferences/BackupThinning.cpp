#include "Features/Preferences/BackupThinning.h"

#include "Platform/Base/Session/SystemInformation.h"

#include <algorithm>

namespace {

constexpr qsizetype mostNewest = 5;
/// Users who try to mend something may back up and restore many times in an hour.
constexpr qsizetype mostOfLastDay = 20;
/// Those without a backup don't count: what was in use for months is missed after a week of
/// changes, too.
constexpr int mostDays = 7;
constexpr int mostEarlierWeeks = 5;
/// Some plugins and templates are big. Those share this room, and never take that of small ones.
constexpr qint64 roomForBigOnes = 1'000'000'000;
constexpr qint64 small = 40'000'000;

/// It doesn't move on from day to day, or none would ever get old.
qint64 weekOf(const QDateTime& date) { return date.date().toJulianDay() / 7; }

}

BackupThinning::BackupThinning(QList<Copy> copies)
{
    std::ranges::stable_sort(
        copies, std::greater(), [](const Copy& copy) { return copy.order.value_or(copy.date); });
    QList<QList<Copy>> byMaker;
    for (const auto& copy : copies) {
        const auto isOfSame
            = [&](const QList<Copy>& own) { return own.first().maker.isSameAs(copy.maker); };
        if (const auto own = std::ranges::find_if(byMaker, isOfSame); own != byMaker.end())
            own->append(copy);
        else
            byMaker.append(QList<Copy> { copy });
    }
    for (const auto& own : std::as_const(byMaker)) {
        int days = 0;
        int weeks = 0;
        for (qsizetype rank = 0; rank < own.size(); ++rank) {
            const auto& copy = own[rank];
            const auto newer = rank == 0 ? QDateTime() : own[rank - 1].date;
            const bool endsDay = newer.date() != copy.date.date() && days++ < mostDays;
            const bool endsWeek
                = !endsDay && weekOf(newer) != weekOf(copy.date) && weeks++ < mostEarlierWeeks;
            m_copies.append({ copy, rank, endsDay || endsWeek });
        }
    }
    std::ranges::stable_sort(m_copies, {}, &Ranked::rank);
}

QStringList BackupThinning::needless(const QDateTime& now) const
{
    const auto yesterday = now.addDays(-1);
    QStringList folders;
    qint64 room = 0;
    for (const auto& copy : m_copies) {
        const bool isWanted = copy.rank < mostNewest
            || (copy.rank < mostOfLastDay && copy.date > yesterday) || copy.endsDayOrWeek;
        // The newest of each computer stays whatever it takes.
        const bool needsRoom = copy.rank > 0 && copy.size > small;
        if (!isWanted || (needsRoom && room + copy.size > roomForBigOnes))
            folders.append(copy.folder);
        else if (needsRoom)
            room += copy.size;
    }
    return folders;
}

QStringList BackupThinning::inTheWay(qint64 lackingRoom) const
{
    QList<Copy> going;
    for (auto copy = m_copies.crbegin(); copy != m_copies.crend() && lackingRoom > 0; ++copy) {
        if (copy->rank == 0 || copy->isInUse)
            continue;
        going.prepend(*copy);
        lackingRoom -= copy->size;
    }
    if (lackingRoom > 0)
        return {};
    QStringList folders;
    for (const auto& copy : going) {
        // A big one has made room for those that were chosen before it.
        if (lackingRoom + copy.size <= 0)
            lackingRoom += copy.size;
        else
            folders.prepend(copy.folder);
    }
    return folders;
}

qint64 lackingRoom(const QString& folder, qint64 size)
{
    const auto disk = SystemInformation::disk(folder);
    // Some folders of a cloud don't tell.
    return disk.total == 0 ? 0 : std::max(size - qint64(disk.available), qint64(0));
}
