#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/TextForm.h"
#include "Core/LuaAPI/UrlComponents.h"
#include "Platform/Base/AppError.h"
#include "Platform/Base/Values/Digits.h"
#include "Platform/Base/Values/PercentEncoding.h"

namespace {

/// Nothing unless all keys are texts.
std::optional<QMap<QString, QString>> queryItems(const LuaOptions& table)
{
    if (!table)
        return std::nullopt;
    QMap<QString, QString> items;
    const auto entries = table.asValue().dictionary().value_or(Value::Dictionary());
    for (auto entry = entries.begin(); entry != entries.end(); ++entry)
        items.insert(*entry.key().text(), textFormInWords(entry.value()));
    return items;
}

LuaResult parse(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [text] = arguments.all<QString>("Missing URL argument");
    const auto url = UrlComponents::parse(text);
    if (!url)
        return LuaResult::failure("Invalid URL: " + text);

    Value::Dictionary table;
    const auto insert = [&](const char* key, const auto& part) {
        if (part)
            table.insert(key, *part);
    };
    insert("scheme", url->scheme);
    insert("host", url->host);
    insert("port", url->port);
    if (!url->path.isEmpty())
        table.insert("path", url->path);
    insert("query", url->query);
    insert("fragment", url->fragment);
    insert("user", url->user);
    insert("password", url->password);
    if (url->queryItems)
        table.insert("queryParams", textTable(*url->queryItems));
    return table;
}

/// Also from a text field.
std::optional<qint64> port(const LuaOptions& table)
{
    const auto digits = table.text("port");
    const auto number = digits ? numberOfDigits(*digits) : table.integer("port");
    if (digits && !digits->isEmpty() && !number)
        throw AppError("URL", 1, "Invalid port: " + *digits);
    return number;
}

/// Why the parts don't fit together; empty for what authors hardly do.
QString mistakeIn(const UrlComponents& components)
{
    if (components.scheme.value_or(QString()).contains(':'))
        return ": The scheme stands without its colon";
    if (components.host.value_or(QString()).count(':') == 1)
        return ": The port stands in “port”, not in “host”";
    const auto& path = components.path;
    const bool lacksSlash = components.host && !path.isEmpty() && !path.startsWith('/');
    return lacksSlash ? ": Behind a host the path begins with /" : QString();
}

LuaResult build(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto table = arguments.options(0);
    if (!table)
        return LuaResult::failure("Missing components table argument");
    const UrlComponents components {
        .scheme = table.text("scheme"),
        .user = table.text("user"),
        .password = table.text("password"),
        .host = table.text("host"),
        .port = port(table),
        .path = table.text("path").value_or(QString()),
        .query = table.text("query"),
        .queryItems = queryItems(table.options("queryParams")),
        .fragment = table.text("fragment"),
    };
    const auto url = components.text();
    return url ? LuaResult(*url)
               : LuaResult::failure("Cannot build URL from components" + mistakeIn(components));
}

LuaResult encodeQuery(LuaPluginAPI&, const LuaArguments& arguments)
{
    return UrlComponents::queryText(
        queryItems(arguments.options(0)).value_or(QMap<QString, QString>()));
}

LuaResult decodeQuery(LuaPluginAPI&, const LuaArguments& arguments)
{
    auto query = arguments.text(0).value_or(QString());
    if (query.startsWith('?'))
        query.remove(0, 1);
    const auto url = UrlComponents::parse('?' + query);
    return textTable(
        url ? url->queryItems.value_or(QMap<QString, QString>()) : QMap<QString, QString>());
}

LuaResult encode(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto& value = arguments.value(0);
    return PercentEncoding::encoded(
        value.number() ? textForm(value) : value.text().value_or(QString()));
}

LuaResult decode(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto text = arguments.text(0).value_or(QString());
    return PercentEncoding::decoded(text).value_or(text);
}

}

const LuaAPIModule& urlModule()
{
    static const LuaAPIModule module {
        .path = "app.url",
        .functions = {
            { .name = "parse", .handler = parse },
            { .name = "build", .handler = build, .takesFunctions = false },
            { .name = "encodeQuery", .handler = encodeQuery, .takesFunctions = false },
            { .name = "decodeQuery", .handler = decodeQuery },
            { .name = "encode", .handler = encode },
            { .name = "decode", .handler = decode },
        },
    };
    return module;
}
