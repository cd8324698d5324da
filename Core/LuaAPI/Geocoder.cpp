#include "Core/LuaAPI/Geocoder.h"

#include "Platform/Base/Bundle.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Values/Json.h"
#include "Platform/Base/Web/HttpClient.h"

#include <QUrl>
#include <QUrlQuery>

namespace {

/// The first of these that the service knows.
std::optional<QString> firstText(const Value& table, std::initializer_list<const char*> keys)
{
    for (const auto* key : keys) {
        const auto text = table[key].text();
        if (text && !text->isEmpty())
            return text;
    }
    return std::nullopt;
}

Value describe(const Value& place)
{
    const auto& address = place["address"];
    auto name = firstText(place, { "name" });
    if (const auto whole = firstText(place, { "display_name" }); !name && whole)
        name = whole->section(',', 0, 0);
    auto countryCode = firstText(address, { "country_code" });
    if (countryCode)
        countryCode = countryCode->toUpper();

    // The service writes numbers as texts.
    auto table = Value::dictionary({
        { "latitude", place["lat"].text().value_or(QString()).toDouble() },
        { "longitude", place["lon"].text().value_or(QString()).toDouble() },
    });
    const auto insert = [&](const char* key, const std::optional<QString>& text) {
        if (text)
            table.insert(key, *text);
    };
    insert("name", name);
    insert("street", firstText(address, { "road", "pedestrian", "footway" }));
    insert("city", firstText(address, { "city", "town", "village", "municipality" }));
    insert("state", firstText(address, { "state", "province", "region" }));
    insert("country", firstText(address, { "country" }));
    insert("countryCode", countryCode);
    insert("postalCode", firstText(address, { "postcode" }));
    return table;
}

Value placeIn(const HttpResponse& response)
{
    if (response.status != 200)
        throw AppError("Geocoder", response.status, "HTTP " + QString::number(response.status));
    const auto answer = Json::parse(response.body);
    const auto places = answer.list();
    const auto place = places ? places->value(0) : answer;
    if (!place["lat"].text() || !place["lon"].text())
        throw AppError("Geocoder", 1, "No results found");
    return describe(place);
}

}

Geocoder::Geocoder()
    : Geocoder(Bundle::main().setting("TEVOLTA_GEOCODER_URL").value_or(QString()))
{
}

Geocoder::Geocoder(QString service)
    : m_service(std::move(service))
{
    if (!m_service.isEmpty() && !m_service.endsWith('/'))
        m_service += '/';
}

Disposable Geocoder::ask(const QString& question, QUrlQuery query, Completion completion) const
{
    if (m_service.isEmpty()) {
        completion(Outcome<Value>::failure(
            AppError("Geocoder", 2, localized("此版本没有地理编码服务。"))));
        return {};
    }
    query.addQueryItem("format", "jsonv2");
    query.addQueryItem("addressdetails", "1");
    query.addQueryItem("accept-language", Bundle::preferredLanguage());
    QUrl url(m_service + question);
    url.setQuery(query);
    return HttpClient::send({ .url = url.toString(QUrl::FullyEncoded) },
        [completion = std::move(completion)](const Outcome<HttpResponse>& response) {
            completion(Outcome<Value>::of([&] { return placeIn(response.value()); }));
        });
}

Disposable Geocoder::find(const QString& address, Completion completion) const
{
    QUrlQuery query;
    // The class leaves "+" and "&" as they are.
    query.addQueryItem("q", QString::fromLatin1(QUrl::toPercentEncoding(address)));
    query.addQueryItem("limit", "1");
    return ask("search", query, std::move(completion));
}

Disposable Geocoder::find(double latitude, double longitude, Completion completion) const
{
    QUrlQuery query;
    query.addQueryItem("lat", QString::number(latitude, 'f', 8));
    query.addQueryItem("lon", QString::number(longitude, 'f', 8));
    return ask("reverse", query, std::move(completion));
}
