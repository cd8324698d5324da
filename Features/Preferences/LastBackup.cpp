/*
 * Keeps the note about backups as one JSON text in a row of the preferences table. storeIn()
 * writes it and in() reads it, so their keys and units must match. Both take whatever database
 * they are given, while store() and stored() use the shared one. describe() stands apart and words
 * a backup for the user.
 */
#include "Features/Preferences/LastBackup.h"

#include "Core/Data/AppDatabase.h"
#include "Core/Data/Sql.h"
#include "Core/Data/StoredTexts.h"
#include "Platform/Base/DateText.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Values/Json.h"
#include "Platform/Desktop/Look/PlainText.h"

namespace {

QString text(const Value& value) { return value.text().value_or(QString()); }

QStringList texts(const Value& value) { return value.textList().value_or(QStringList()); }

}

// Changes only this object; it takes a store() or storeIn() to keep it.
void LastBackup::noteRestore(const QString& digest, const QStringList& backups)
{
    restored = digest;
    restoredAt = QDateTime::currentDateTime();
    seen = backups;
}

// Without a note the caller gets an empty one, and can't tell the two apart. Whoever needs to know
// uses in().
LastBackup LastBackup::stored()
{
    return AppDatabase::shared()
        .readOr(std::nullopt, "[CloudStorage] No last backup", in)
        .value_or(LastBackup());
}

std::optional<LastBackup> LastBackup::in(SQLite::Database& database)
{
    const auto stored = Sql::firstValue<QString>(
        Sql::statement(database, "SELECT value FROM preferences WHERE key = ?", BackupNote::key));
    if (!stored)
        return std::nullopt;
    const auto value = Json::parse(*stored);
    // In milliseconds, unlike restoredAt, which is in whole seconds: a restore at 12.7 s comes
    // back as 12 s. A missing madeAt stays unset, but a missing restoredAt becomes the start of
    // 1970.
    const auto madeAt = value["madeAt"].integer();
    LastBackup last {
        .identity = text(value["identity"]),
        .configuration = text(value["configuration"]),
        .madeAt = madeAt ? std::optional(QDateTime::fromMSecsSinceEpoch(*madeAt)) : std::nullopt,
        .own = texts(value["own"]),
        .part = text(value["part"]),
        .restored = text(value["restored"]),
        .restoredAt = QDateTime::fromSecsSinceEpoch(value["restoredAt"].integer().value_or(0)),
        .seen = texts(value["seen"]),
    };
    // Earlier versions have noted them in another way.
    if (value["own"].isNull()) {
        // With replaceable ["a"] and identity "b" this gives ["a", "b"], or just ["a"] when "b"
        // was restored and so not made here.
        last.own = texts(value["replaceable"]);
        if (!last.identity.isEmpty() && !value["isRestored"].boolean().value_or(false))
            last.own.append(last.identity);
    }
    return last;
}

void LastBackup::store() const
{
    AppDatabase::shared().write([this](SQLite::Database& database) { storeIn(database); });
}

void LastBackup::storeIn(SQLite::Database& database) const
{
    const auto value
        = Value::dictionary({ { "identity", identity }, { "configuration", configuration },
            { "madeAt", madeAt ? Value(madeAt->toMSecsSinceEpoch()) : Value() }, { "own", own },
            { "part", part }, { "restored", restored },
            { "restoredAt", restoredAt.toSecsSinceEpoch() }, { "seen", seen } });
    // The key stays the same, so a new note takes the place of the last one.
    Sql::execute(database, "INSERT OR REPLACE INTO preferences (key, value) VALUES (?, ?)",
        BackupNote::key, Json::text(value));
}

QString LastBackup::describe(const BackupMaker& maker, const QDateTime& date)
{
    const auto time = exactDateText(date);
    if (maker.computer.isEmpty())
        return time;
    // Others may write anything there, and the list of backups is as wide as the longest of them.
    constexpr qsizetype longestName = 40;
    const auto shown = [](const QString& name) {
        // simplified() comes first, so that line breaks and runs of spaces don't use up the 40
        // characters.
        return PlainText::isolated(PlainText::shortened(name.simplified(), longestName));
    };
    // Many computers have one name, and several people may use one computer, or one folder.
    const auto own = BackupMaker::own();
    // The origin is compared before the account. A backup from here is marked as this computer's,
    // one of the same account from elsewhere gets no note, and one of account "u2" shows "u2". An
    // empty account also leaves the note out.
    const auto note = maker.origin == own.origin ? localized("这台电脑")
        : maker.account == own.account           ? QString()
                                                 : maker.account;
    return note.isEmpty() ? localized("「%@」，%@", shown(maker.computer), time)
                          : localized("「%@」（%@），%@", shown(maker.computer), shown(note), time);
}
