/*
 * Takes an address apart into decoded parts and puts such parts together again. parse splits the
 * raw text first and decodes each piece afterwards, so an escaped separator such as %26 in a value
 * splits nothing. text goes the other way: it refuses parts that would be read differently once
 * joined, then escapes the rest with the characters that their place allows. An absent query and
 * an empty one stay apart in both directions.
 */
#include "Core/LuaAPI/UrlComponents.h"

#include "Platform/Base/Values/PercentEncoding.h"

#include <algorithm>
#include <QRegularExpression>
#include <QStringList>
#include <QUrl>

namespace {

// What each part may hold besides letters, digits and "-._~".
constexpr auto inHost = "!$&'()*+,;=";
constexpr auto inPath = "!$&'()*+,;=:@/";
constexpr auto inFragment = "!$&'()*+,;=:@/?";
// Without "&" and "=", which divide the items: the value "a&b=c" is written "a%26b%3Dc".
constexpr auto inQueryItem = "!$'()*+,;:@/?";

QString encoded(const QString& text, const char* allowed)
{
    return QString::fromLatin1(QUrl::toPercentEncoding(text, allowed));
}

/// A text with a malformed escape stays as it is.
QString decoded(const QString& text) { return PercentEncoding::decoded(text).value_or(text); }

bool isScheme(const QString& text)
{
    // Ends with \z and not $, which would also match before a final line break.
    static const QRegularExpression scheme("^[A-Za-z][A-Za-z0-9+.-]*\\z");
    return text.contains(scheme);
}

/// What stands between "//" and the path. Answers false when it can't be read.
bool readAuthority(QString authority, UrlComponents& components)
{
    // The last one divides, so a user name may itself hold an "@".
    if (const auto at = authority.lastIndexOf('@'); at >= 0) {
        const auto user = authority.left(at);
        const auto colon = user.indexOf(':');
        // Without a colon, left gets -1 and returns the whole text.
        components.user = decoded(user.left(colon));
        if (colon >= 0)
            components.password = decoded(user.sliced(colon + 1));
        authority.remove(0, at + 1);
    }
    // A host is either in brackets or free of colons, so "[::1]:80" gives "[::1]" and 80, while a
    // bare "::1" is refused. A colon with no digits after it means no port, and a port too large
    // for 64 bits makes the whole address unreadable.
    static const QRegularExpression hostAndPort("^(\\[[^\\[\\]]*\\]|[^:\\[\\]]*)(?::([0-9]*))?\\z");
    const auto match = hostAndPort.match(authority);
    if (!match.hasMatch())
        return false;
    components.host = decoded(match.captured(1));
    if (!match.captured(2).isEmpty()) {
        bool fits = false;
        components.port = match.captured(2).toLongLong(&fits);
        return fits;
    }
    return true;
}

}

std::optional<UrlComponents> UrlComponents::parse(const QString& text)
{
    const bool hasControlCharacter = std::ranges::any_of(
        text, [](QChar character) { return character < ' ' || character == '\x7F'; });
    // The expression of RFC 3986, appendix B.
    static const QRegularExpression parts(
        "^(?:([^:/?#]*):)?(?://([^/?#]*))?([^?#]*)(?:\\?([^#]*))?(?:#(.*))?\\z",
        QRegularExpression::DotMatchesEverythingOption);
    const auto match = parts.match(text);
    if (hasControlCharacter || !match.hasMatch())
        return std::nullopt;

    const auto part = [&](int number) -> std::optional<QString> {
        return match.capturedStart(number) < 0 ? std::nullopt
                                               : std::optional(match.captured(number));
    };
    UrlComponents components;
    components.scheme = part(1);
    if (components.scheme && !isScheme(*components.scheme))
        return std::nullopt;
    if (const auto authority = part(2); authority && !readAuthority(*authority, components))
        return std::nullopt;
    components.path = decoded(match.captured(3));
    if (const auto query = part(4)) {
        components.query = decoded(*query);
        components.queryItems = itemsOfQuery(*query);
    }
    if (const auto fragment = part(5))
        components.fragment = decoded(*fragment);
    return components;
}

std::optional<QString> UrlComponents::text() const
{
    const bool hasAuthority = user || password || host || port;
    // Escaped as a part of its name, a port in it would lead nowhere.
    const bool holdsPort = host.value_or(QString()).count(':') == 1;
    // After an authority, a path like "a" would run into the host; without one, "//a" would be
    // read as a host. One colon in the host is taken as a port, two or more as an IPv6 address.
    const bool fits = (!scheme || isScheme(*scheme)) && port.value_or(0) >= 0 && !holdsPort
        && (hasAuthority ? path.isEmpty() || path.startsWith('/') : !path.startsWith("//"));
    if (!fits)
        return std::nullopt;

    QString text;
    if (scheme)
        text += *scheme + ':';
    if (hasAuthority) {
        text += "//";
        if (user || password)
            text += encoded(user.value_or(QString()), inHost)
                + (password ? ':' + encoded(*password, inHost) : QString()) + '@';
        auto name = host.value_or(QString());
        // An IPv6 address as the network module and others answer it.
        if (name.count(':') > 1 && !name.startsWith('['))
            name = '[' + name + ']';
        text += name.startsWith('[') ? encoded(name, "[]:") : encoded(name, inHost);
        if (port)
            text += ':' + QString::number(*port);
    }
    auto way = encoded(path, inPath);
    // What stands before a colon would be read as a scheme.
    if (!scheme && !hasAuthority) {
        // Only the first section matters: "a:b/c:d" becomes "a%3Ab/c:d".
        const auto end = way.indexOf('/');
        way = way.left(end).replace(":", "%3A") + (end < 0 ? QString() : way.sliced(end));
    }
    text += way;
    // An empty map still writes the "?", so "a?" comes back as it was.
    if (queryItems)
        text += '?' + queryText(*queryItems);
    else if (query)
        text += '?' + encoded(*query, inFragment);
    if (fragment)
        text += '#' + encoded(*fragment, inFragment);
    return text;
}

QString UrlComponents::queryText(const QMap<QString, QString>& items)
{
    // By code point, as the bytes are sorted, not by UTF-16 unit.
    QMap<QByteArray, QString> sorted;
    for (auto item = items.begin(); item != items.end(); ++item)
        sorted.insert(item.key().toUtf8(),
            encoded(item.key(), inQueryItem) + '=' + encoded(item.value(), inQueryItem));
    return QStringList(sorted.values()).join('&');
}

QMap<QString, QString> UrlComponents::itemsOfQuery(const QString& query)
{
    QMap<QString, QString> items;
    if (query.isEmpty())
        return items;
    for (const auto& item : query.split('&')) {
        // Only the first "=" divides: "a=b=c" is the name "a" with the value "b=c". A name without
        // one gets an empty value.
        const auto equals = item.indexOf('=');
        items.insert(
            decoded(item.left(equals)), equals < 0 ? QString() : decoded(item.sliced(equals + 1)));
    }
    return items;
}
