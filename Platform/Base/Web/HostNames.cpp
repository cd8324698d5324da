/*
 * Translates host names into their ASCII form, asks the system's resolver for numeric addresses,
 * and reads name servers from a configuration text.
 */
#include "Platform/Base/Web/HostNames.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Files/SystemText.h"

#include <memory>
#include <netdb.h>
#include <QUrl>

QString HostNames::asServersKnowIt(const QString& host)
{
    const auto name = QUrl::toAce(host);
    // A name that has no such form is passed on unchanged, so that the resolver judges it.
    return name.isEmpty() ? host : QString::fromLatin1(name);
}

QStringList HostNames::addresses(const QString& host)
{
    addrinfo hints {};
    hints.ai_family = AF_UNSPEC;
    // Otherwise each address would come once for every type of socket.
    hints.ai_socktype = SOCK_STREAM;
    addrinfo* first = nullptr;
    const auto status
        = getaddrinfo(asServersKnowIt(host).toUtf8().constData(), nullptr, &hints, &first);
    if (status != 0)
        throw AppError("HostNames", status, QString::fromLocal8Bit(gai_strerror(status)));
    // Frees the resolver's list however the function is left.
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> list(first, freeaddrinfo);
    QStringList addresses;
    for (const auto* entry = first; entry; entry = entry->ai_next) {
        // Stays empty if the conversion fails; such entries are removed below.
        char text[NI_MAXHOST] = "";
        getnameinfo(
            entry->ai_addr, entry->ai_addrlen, text, sizeof text, nullptr, 0, NI_NUMERICHOST);
        addresses.append(QString::fromLatin1(text));
    }
    addresses.removeAll(QString());
    addresses.removeDuplicates();
    return addresses;
}

QStringList HostNames::servers(const QString& configuration)
{
    QStringList servers;
    for (const auto& line : systemText(configuration).split('\n')) {
        // Tabs and runs of spaces become single spaces first. An empty line still gives one empty
        // field, so `first()` is allowed.
        const auto fields = line.simplified().split(' ');
        if (fields.first() == "nameserver" && fields.size() > 1)
            servers.append(fields[1]);
    }
    return servers;
}
