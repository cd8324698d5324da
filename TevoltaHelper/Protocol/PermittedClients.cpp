#include "TevoltaHelper/Protocol/PermittedClients.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/PropertyList.h"
#include "TevoltaHelper/Protocol/HelperService.h"

namespace {

QString recordPath() { return HelperService::installedPath() + ".clients.plist"; }

}

std::optional<PermittedClients> PermittedClients::stored()
{
    try {
        const auto record = PropertyList::parse(Files::contents(recordPath()));
        const auto application = record["Application"].text();
        const auto users = record["Users"].list();
        if (!application || !users)
            return std::nullopt;
        PermittedClients clients { *application, {} };
        for (const auto& user : *users)
            clients.users.append(quint32(user.integer().value()));
        return clients;
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

void PermittedClients::store() const
{
    Value::List numbers;
    for (const auto user : users)
        numbers.append(user);
    const auto record = Value::dictionary({ { "Application", application }, { "Users", numbers } });
    Files::replaceContents(recordPath(), PropertyList::bytes(record, PropertyList::Form::Xml));
}
