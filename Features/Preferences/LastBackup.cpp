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
    const auto text = [&](const char* name) { return value[name].text().value_or(QString()); };
    return { value["identities"].textList().value_or(QStringList()), text("computer"),
        text("identity"), text("configuration"), text("restored") };
}

void LastBackup::store() const
{
    UserDefaults::standard().setValue(key,
        Value::dictionary(
            { { "identities", identities }, { "computer", computer }, { "identity", identity },
                { "configuration", configuration }, { "restored", restored } }));
}

void LastBackup::forget() { UserDefaults::standard().setValue(key, {}); }

QString LastBackup::describe(const QString& computer, const QDateTime& date)
{
    return computer.isEmpty() ? dateText(date) : localized("「%@」，%@", computer, dateText(date));
}
