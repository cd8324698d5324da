/*
 * Plays a plugin store over HTTP, from a folder with one subfolder for each plugin. Requests
 * arrive in answer(), which sends paths under /files/ to fileFor() and the others to dataFor(),
 * where headers and query are checked strictly before lists are built. Manifests, additions and
 * packages are read or made anew for each request, so a test can change the folder in between. A
 * wrong request is thrown as BadRequest and becomes an answer with status 400.
 */
#include "Tests/Support/StoreServer.h"

#include "Core/Plugins/PluginFolder.h"
#include "Core/Plugins/PluginSignatureVerifier.h"
#include "Platform/Base/Files/Archive.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/Json.h"
#include "Tests/Support/SigningKey.h"

#include <QRegularExpression>
#include <QTemporaryDir>
#include <QUrl>

using namespace std::chrono_literals;

namespace {

using Answer = HttpServer::Answer;

/// Why a request isn't what a store expects.
class BadRequest : public AppError {
public:
    // The code serves as the HTTP status of the answer.
    explicit BadRequest(const QString& reason)
        : AppError("StoreServer", 400, reason)
    {
    }
};

void require(bool isTrue, const QString& reason)
{
    if (!isTrue)
        throw BadRequest(reason);
}

/// The values of the query, which has to consist of these names in this order.
QMap<QString, QString> query(
    const QUrl& url, const QStringList& names, const QStringList& optionalNames = {})
{
    QMap<QString, QString> values;
    QStringList found;
    for (const auto& pair : url.query(QUrl::FullyEncoded).split('&')) {
        found << pair.section('=', 0, 0);
        // Split while still encoded and decoded only now, so a value may contain the separators:
        // "q=a%26b" is one pair with the value "a&b".
        values[found.last()] = QUrl::fromPercentEncoding(pair.section('=', 1).toUtf8());
    }
    // The optional names come last, and either all of them or none. A missing, additional or
    // misplaced name is refused.
    require(found == names || found == names + optionalNames, "Query: " + url.query());
    return values;
}

void requireHeaders(const QByteArray& headers, const QByteArrayList& names)
{
    // Compared in lower case, as header names ignore it. The line break in front keeps a name from
    // matching the end of a longer one.
    for (const auto& name : names)
        require(headers.toLower().contains("\r\n" + name.toLower() + ": "), "Missing " + name);
}

/// With the plugin's texts in that language, or in English.
QString translated(const QString& text, const QString& folder, const QString& language)
{
    auto file = folder + "/locales/" + language + ".json";
    if (!Files::exists(file))
        file = folder + "/locales/en.json";
    if (!text.contains("{{") || !Files::exists(file))
        return text;
    const auto texts = Json::parse(Files::contents(file));
    // Only the first key in the text is looked up. With "Clock" for title, "{{title}} plus"
    // becomes "Clock plus"; without a text for it, the bare key stands there.
    const auto key = text.section("{{", 1).section("}}", 0, 0);
    return QString(text).replace("{{" + key + "}}", texts[key].text().value_or(key));
}

Value listing(const QString& folder, const QString& language)
{
    const auto manifest = Json::parse(Files::contents(folder + "/plugin.json"));
    const auto id = *manifest["id"].text();
    auto entry = Value::dictionary({
        { "id", id },
        { "name", translated(*manifest["name"].text(), folder, language) },
        { "version", manifest["version"] },
        { "author", manifest["author"] },
        { "category", manifest["category"].text().value_or("other") },
        { "permissions", manifest["permissions"] },
        { "min_engine_version", manifest["minEngineVersion"] },
        { "download_url", "/files/" + id + ".vkx" },
    });
    // Description and icon are left out of the entry when the manifest has none, rather than sent
    // as null.
    if (const auto description = manifest["description"].text())
        entry.insert("description", translated(*description, folder, language));
    if (manifest["icon"].text())
        entry.insert("icon_url", "/files/" + id + ".icon");
    return entry;
}

QByteArray package(const QString& folder, bool isSigned)
{
    // Signing happens in a copy, so the plugin's own folder stays as it is. The copy goes when
    // this function returns, which is why the archive is read into memory first.
    const QTemporaryDir copies;
    const auto copy = copies.filePath("plugin");
    Files::copy(folder, copy);
    PluginFolder::makeWritable(copy);
    if (isSigned)
        require(PluginSignatureVerifier::signPlugin(copy, signingKey()), "Can't be signed");
    const auto archive = copies.filePath("plugin.zip");
    Archive::create(archive, copy);
    return Files::contents(archive);
}

// Each fault spoils one layer and leaves the others intact: Status sends 503 with a body that
// still reports 200, Code sends status 200 with a body that reports 500, and Data takes away only
// the data.
Answer envelope(const Value& data, StoreServer::Fault fault)
{
    auto answer = Value::dictionary({ { "code", 200 }, { "msg", "ok" }, { "data", data } });
    int status = 200;
    if (fault == StoreServer::Fault::Status)
        status = 503;
    if (fault == StoreServer::Fault::Code) {
        answer.insert("code", 500);
        answer.insert("msg", "The store is closed today");
    }
    if (fault == StoreServer::Fault::Data)
        answer.insert("data", Value());
    return { .status = status, .body = Json::text(answer).toUtf8() };
}

}

StoreServer::StoreServer(QString folder, Options options)
    : m_folder(std::move(folder))
    , m_options(std::move(options))
    , m_server([this](const Request& request) { return answer(request); }, m_options.port)
{
}

Answer StoreServer::answer(const Request& request) const
{
    Answer answer;
    try {
        const auto path = QUrl(request.path).path();
        answer = path.startsWith("/files/") ? fileFor(path) : dataFor(request);
    } catch (const BadRequest& error) {
        answer = { .status = error.code(), .body = error.text().toUtf8() };
    } catch (const std::exception& error) {
        // Other errors, such as a manifest that can't be read, become an answer too instead of
        // leaving the handler.
        answer = { .status = 500, .body = errorText(error).toUtf8() };
    }
    // The reason is added only for refused requests, such as "400 GET /store/x  Path".
    if (m_options.log)
        m_options.log(QString::number(answer.status) + ' ' + request.method + ' ' + request.path
            + (answer.status == 400 ? "  " + answer.body : QByteArray()));
    return answer;
}

Answer StoreServer::dataFor(const Request& request) const
{
    // These two faults come before the checks, so they meet even a malformed request. Files are
    // still delivered.
    if (m_options.fault == Fault::Text)
        return { .body = "Who is there?\n", .isHttp = false };
    if (m_options.fault == Fault::Silence)
        return { .delay = 1h };

    requireHeaders(request.headers, { "X-App-Version", "X-App-Build", "X-Engine-Version" });
    const QUrl url(request.path);
    if (url.path() == "/store/plugins/check-updates") {
        requireHeaders(request.headers, { "Content-Type" });
        const auto language = query(url, { "lang" })["lang"];
        const auto body = Json::parse(request.body);
        require(request.method == "POST" && body["app_version"].text(), "Body");
        const auto updates = this->updates(body["plugins"], language);
        return envelope(
            Value::dictionary({ { "updates", updates }, { "total_updates", updates.size() } }),
            m_options.fault);
    }

    const bool isSearch = url.path() == "/store/plugins/search";
    require(request.method == "GET" && (isSearch || url.path() == "/store/plugins"), "Path");
    // A search sends q and lang, a list sends lang, page and page_size, and category may follow
    // either.
    const auto values = query(url,
        isSearch ? QStringList { "q", "lang" } : QStringList { "lang", "page", "page_size" },
        { "category" });
    auto plugins = listings(values["lang"]);
    // A list has no q, and as every name contains the empty text, only the category filters there.
    plugins.removeIf([&](const Value& plugin) {
        return (values.contains("category") && plugin["category"] != Value(values["category"]))
            || !plugin["name"].text().value_or("").contains(values["q"], Qt::CaseInsensitive);
    });
    // Only the first match gets a rating that is text, so the fault shows on page 1 and not on
    // later ones.
    if (m_options.fault == Fault::Entry && !plugins.isEmpty())
        plugins.first().insert("rating", "4");
    const auto page = isSearch ? 1 : values["page"].toInt();
    const auto pageSize = isSearch ? 20 : values["page_size"].toInt();
    // A page that isn't a number was read as 0 and is refused here as well.
    require(page > 0 && pageSize > 0, "Page");
    // The total counts the matches on all pages. With 25 of them, page 2 of size 10 skips 10 and
    // holds the 11th to 20th, with a total of 25. A page past the end is empty.
    return envelope(Value::dictionary({ { "plugins", plugins.mid((page - 1) * pageSize, pageSize) },
                        { "total", plugins.size() }, { "page", page }, { "page_size", pageSize } }),
        m_options.fault);
}

Answer StoreServer::fileFor(const QString& path) const
{
    // Only the last ending is cut off, so an id may contain dots: "/files/a.b.vkx" asks for "a.b".
    const auto id = path.section('/', -1).section('.', 0, -2);
    for (const auto& name : Files::list(m_folder)) {
        const auto folder = m_folder + '/' + name;
        if (!Files::exists(folder + "/plugin.json"))
            continue;
        // The manifest decides, as the folder's name may differ from the id.
        const auto manifest = Json::parse(Files::contents(folder + "/plugin.json"));
        if (manifest["id"] != Value(id))
            continue;
        if (path.endsWith(".icon"))
            return { .body = Files::contents(folder + '/' + *manifest["icon"].text()) };
        Answer answer { .body = package(folder, m_options.isSigning),
            .duration = m_options.packageTime };
        // Half of the package is held back: of 1001 bytes 501 are sent and 500 noted as missing.
        if (m_options.fault == Fault::Cut) {
            answer.missingBytes = int(answer.body.size() / 2);
            answer.body.chop(answer.missingBytes);
        }
        return answer;
    }
    // Also the answer for plugins that only store.json names, as they have no folder to pack.
    return { .status = 404, .body = "No such file" };
}

Value::List StoreServer::listings(const QString& language) const
{
    const auto file = m_folder + "/store.json";
    auto additions = Files::exists(file)
        ? Json::parse(Files::contents(file)).dictionary().value_or(Value::Dictionary())
        : Value::Dictionary();
    // Members from store.json replace those of the manifest, so a version of 2.0.0 there is
    // offered even if the plugin says 1.0.0. Taking the addition out leaves those without a folder
    // for the second loop.
    const auto add = [&](Value& entry, const Value& id) {
        const auto members = additions.take(id).dictionary().value_or(Value::Dictionary());
        for (auto member = members.begin(); member != members.end(); ++member)
            entry.insert(member.key(), member.value());
    };
    Value::List listings;
    for (const auto& name : Files::list(m_folder)) {
        if (!Files::exists(m_folder + '/' + name + "/plugin.json"))
            continue;
        auto entry = listing(m_folder + '/' + name, language);
        add(entry, entry["id"]);
        listings.append(entry);
    }
    for (const auto& id : additions.keys()) {
        // Stands in for a manifest with the least an entry needs, which the addition may then
        // replace.
        auto entry = Value::dictionary({ { "id", id }, { "name", id }, { "version", "1.0.0" },
            { "category", "other" }, { "download_url", "/files/" + *id.text() + ".vkx" } });
        add(entry, id);
        listings.append(entry);
    }
    return listings;
}

Value::List StoreServer::updates(const Value& installed, const QString& language) const
{
    const auto offered = listings(language);
    Value::List updates;
    for (const auto& plugin : installed.list().value_or(Value::List())) {
        require(plugin["id"].text() && plugin["version"].text(), "Body");
        // Versions aren't compared: an installed plugin that the store offers is listed even when
        // both are the same. One that the store doesn't know is passed over.
        for (const auto& entry : offered) {
            if (entry["id"] == plugin["id"])
                updates.append(Value::dictionary(
                    { { "plugin_id", plugin["id"] }, { "current_version", plugin["version"] },
                        { "latest_version", entry["version"] },
                        { "download_url", entry["download_url"] },
                        { "changelog", entry["changelog"] } }));
        }
    }
    return updates;
}
