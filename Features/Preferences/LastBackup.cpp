#include "Features/Preferences/LastBackup.h"

#include "Platform/Base/DateText.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Session/UserDefaults.h"

namespace {

const QString key = QStringLiteral("TVLCloudLastBackup");

}

LastBackup LastBackup::stored()
{
    const auto value = UserDefaults::standard().value(key).value_or(Value());
    return { value["identities"].textList().value_or(QStringList()),
        value["computer"].text().value_or(QString()) };
}

void LastBackup::store() const
{
    UserDefaults::standard().setValue(
        key, Value::dictionary({ { "identities", identities }, { "computer", computer } }));
}

void LastBackup::forget() { UserDefaults::standard().setValue(key, {}); }

QString LastBackup::describe(const QString& computer, const QDateTime& date)
{
    return computer.isEmpty() ? dateText(date) : localized("「%@」，%@", computer, dateText(date));
}
