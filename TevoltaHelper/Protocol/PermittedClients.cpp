#include "TevoltaHelper/Protocol/PermittedClients.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Base/Values/PropertyList.h"
#include "TevoltaHelper/Protocol/HelperService.h"

namespace {

QString recordPath() { return HelperService::installedPath() + ".clients.plist"; }

/// The home folder's path and, where its disk knows that, when it was made: next year's "pupil1"
/// has a new one at the old place.
QString homeOf(quint32 user)
{
    const auto path = homeFolder(user);
    // Others are served meanwhile when this one lies on a share that is gone.
    constexpr auto longestLook = std::chrono::seconds(5);
    const auto home = answerWithin(longestLook, [path] { return Files::attributes(path); });
    const auto created = home && *home ? (*home)->created : std::nullopt;
    return created ? path + ' ' + QString::number(created->toMSecsSinceEpoch()) : path;
}

}

std::optional<PermittedClients> PermittedClients::stored()
{
    try {
        const auto record = PropertyList::parse(Files::contents(recordPath()));
        const auto application = record["Application"].text();
        const auto users = record["Users"].dictionary();
        if (!application || !users)
            return std::nullopt;
        PermittedClients clients { *application, {} };
        for (const auto& [user, home] : users->asKeyValueRange())
            clients.users.insert(user.text().value().toUInt(), home.text().value());
        return clients;
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

void PermittedClients::store() const
{
    Value::Dictionary homes;
    for (const auto& [user, home] : users.asKeyValueRange())
        homes.insert(QString::number(user), home);
    const auto record = Value::dictionary({ { "Application", application }, { "Users", homes } });
    Files::replaceContents(recordPath(), PropertyList::bytes(record, PropertyList::Form::Xml));
}

void PermittedClients::permit(quint32 user) { users.insert(user, homeOf(user)); }

bool PermittedClients::permits(quint32 user) const
{
    return users.contains(user) && users[user] == homeOf(user);
}
