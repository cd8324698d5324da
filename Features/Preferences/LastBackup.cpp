#include "Features/Preferences/LastBackup.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/Sql.h"
#include "Core/Data/StoredTexts.h"
#include "Platform/Base/DateText.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Session/UserDefaults.h"
#include "Platform/Base/Values/Json.h"

#include <algorithm>

namespace {

QString text(const Value& value) { return value.text().value_or(QString()); }

QStringList texts(const Value& value) { return value.textList().value_or(QStringList()); }

/// Earlier versions have kept it beside the database.
LastBackup ofEarlierVersion()
{
    const auto value = UserDefaults::standard().value("TVLCloudLastBackup").value_or(Value());
    const auto identity = text(value["identity"]);
    const auto restored = text(value["restored"]);
    auto replaceable = texts(value["identities"]);
    replaceable.removeAll(restored);
    return {
        .identity = identity,
        .configuration = text(value["configuration"]),
        .computer = text(value["computer"]),
        .isRestored = !restored.isEmpty() && restored == identity,
        .replaceable = replaceable,
        .isNoted = !value.isNull(),
    };
}

}

bool LastBackup::mayReplace(const QString& backup) const
{
    // Without a database it is still on its way.
    return !backup.isEmpty() && (backup == identity || replaceable.contains(backup));
}

bool LastBackup::isContinuedBy(const QString& backup, const QStringList& itsPredecessors) const
{
    const auto place = itsPredecessors.indexOf(identity);
    if (place < 0)
        return false;
    const auto since = QStringList { backup } + itsPredecessors.first(place);
    return std::ranges::none_of(
        since, [this](const QString& later) { return seen.contains(later); });
}

void LastBackup::noteAwaited(const QStringList& present, const QStringList& going)
{
    const auto& inDocuments = present.first();
    if (present.count(inDocuments) == 1 && going.contains(inDocuments))
        awaited = inDocuments;
    else if (present.contains(awaited))
        awaited.clear();
}

void LastBackup::noteGone(const QStringList& present)
{
    gone.removeIf([this](const QString& backup) { return !replaceable.contains(backup); });
    for (const auto& backup : replaceable) {
        if (!present.contains(backup) && !gone.contains(backup) && backup != awaited)
            gone.append(backup);
    }
}

QStringList LastBackup::andPredecessors() const
{
    // A computer that was off for months still finds its menus among them.
    constexpr int most = 100;
    return identity.isEmpty() ? predecessors
                              : (QStringList { identity } + predecessors).mid(0, most);
}

QStringList LastBackup::ownOnes() const
{
    return identity.isEmpty() || isRestored ? replaceable : replaceable + QStringList { identity };
}

void LastBackup::keepFolder(const LastBackup& before)
{
    replaceable += before.ownOnes();
    replaceable.removeDuplicates();
    folder = before.folder;
    gone = before.gone;
    awaited = before.awaited;
    forerunner = before.forerunner.isEmpty() ? before.identity : before.forerunner;
    asksFirst = before.asksFirst;
    seen = before.seen;
}

void LastBackup::noteFolder(const QString& present, const QStringList& backups)
{
    // What has left another one says nothing of this.
    if (folder != present)
        gone.clear();
    folder = present;
    forerunner = backups.first() == identity ? QString() : backups.first();
    noteGone(backups);
}

void LastBackup::noteRestore(const QString& digest, const QStringList& backups)
{
    restored = digest;
    restoredAt = QDateTime::currentDateTime();
    seen = backups;
}

LastBackup LastBackup::stored()
{
    const auto last
        = AppDatabase::shared().readOr(LastBackup(), "[CloudStorage] No last backup", in);
    return last ? *last : ofEarlierVersion();
}

std::optional<LastBackup> LastBackup::in(SQLite::Database& database)
{
    const auto stored = Sql::firstValue<QString>(
        Sql::statement(database, "SELECT value FROM preferences WHERE key = ?", BackupNote::key));
    if (!stored)
        return std::nullopt;
    const auto value = Json::parse(*stored);
    const auto madeAt = value["madeAt"].integer();
    return LastBackup {
        .identity = text(value["identity"]),
        .configuration = text(value["configuration"]),
        .computer = text(value["computer"]),
        .isRestored = value["isRestored"].boolean().value_or(false),
        .replaceable = texts(value["replaceable"]),
        .predecessors = texts(value["predecessors"]),
        .part = text(value["part"]),
        .folder = text(value["folder"]),
        .gone = texts(value["gone"]),
        .awaited = text(value["awaited"]),
        .forerunner = text(value["forerunner"]),
        .asksFirst = value["asksFirst"].boolean().value_or(false),
        .restored = text(value["restored"]),
        .restoredAt = QDateTime::fromSecsSinceEpoch(value["restoredAt"].integer().value_or(0)),
        .seen = texts(value["seen"]),
        .madeAt = madeAt ? std::optional(QDateTime::fromMSecsSinceEpoch(*madeAt)) : std::nullopt,
    };
}

void LastBackup::store() const
{
    AppDatabase::shared().write([this](SQLite::Database& database) { storeIn(database); });
}

void LastBackup::storeIn(SQLite::Database& database) const
{
    const auto value = Value::dictionary({ { "identity", identity },
        { "configuration", configuration }, { "computer", computer }, { "isRestored", isRestored },
        { "replaceable", replaceable }, { "predecessors", predecessors }, { "part", part },
        { "folder", folder }, { "gone", gone }, { "awaited", awaited },
        { "forerunner", forerunner }, { "asksFirst", asksFirst }, { "restored", restored },
        { "restoredAt", restoredAt.toSecsSinceEpoch() }, { "seen", seen },
        { "madeAt", madeAt ? Value(madeAt->toMSecsSinceEpoch()) : Value() } });
    Sql::execute(database, "INSERT OR REPLACE INTO preferences (key, value) VALUES (?, ?)",
        BackupNote::key, Json::text(value));
}

QString LastBackup::describe(const QString& computer, const QDateTime& date)
{
    const auto time = exactDateText(date);
    return computer.isEmpty() ? time : localized("「%@」，%@", computer, time);
}
