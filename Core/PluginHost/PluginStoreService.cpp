/*
 * Asks the store for listings, search results and updates, and turns its JSON into typed results.
 * Each question hands `performRequest` a function that builds the request, so that errors in
 * building it reach the completion like those of the network. Answers are decoded one by one on a
 * queue of their own, and the outcome is posted to the main queue. A request that can't be built
 * is the exception: its completion is called at once, on the caller's thread.
 */
#include "Core/PluginHost/PluginStoreService.h"

#include "Core/LuaAPI/LuaAPIRegistry.h"
#include "Core/Plugins/Plugin.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/SerialQueue.h"
#include "Platform/Base/Values/Json.h"
#include "Platform/Base/Values/RecordMembers.h"

#include <QLocale>
#include <QUrl>

using ServiceError = PluginStoreService::ServiceError;

namespace {

/// Each takes up to a quarter of a megabyte.
constexpr int cachedIcons = 200;

/// One after the other, away from the main thread. Answers may come while the process exits.
SerialQueue& answers()
{
    static auto* queue = new SerialQueue("net.brenlow.Tevolta.pluginStore");
    return *queue;
}

// Only an invalid response is translated into an error of this service. Other network errors are
// logged and passed on as they are, with their own text.
HttpResponse responseOf(const Outcome<HttpResponse>& answer)
{
    try {
        return answer.value();
    } catch (const HttpError& error) {
        if (error.reason == HttpError::InvalidResponse)
            throw ServiceError(ServiceError::InvalidResponse);
        Log::error("[PluginStoreService] Request failed: ", error);
        throw;
    }
}

// Tells two failures apart: a body that isn't JSON is an invalid response without details, while
// JSON of the wrong shape is a failed decoding that says what didn't fit.
template <class Data> PluginStoreAPIResponse<Data> envelopeOf(const QByteArray& body)
{
    try {
        return RecordReader::decode<PluginStoreAPIResponse<Data>>(Json::parse(body), {});
    } catch (const AppError& error) {
        Log::error("[PluginStoreService] JSON decode failed: ", error);
        // A network may answer with a page that asks for a login. What its first line lacks to be
        // JSON tells people nothing.
        if (error.domain() == "Json")
            throw ServiceError(ServiceError::InvalidResponse);
        throw ServiceError(ServiceError::DecodeFailed, error.text());
    }
}

// The order of the checks matters. The HTTP status comes first, so the body of an error page is
// never decoded. The envelope has a code of its own: HTTP 200 around a code of 500 is still an
// `ApiError`, with the store's message. Data may be missing even with a code of 200, and so is
// checked last.
template <class Data> Data dataOf(const Outcome<HttpResponse>& answer)
{
    const auto response = responseOf(answer);
    if (!response.isSuccess()) {
        Log::error("[PluginStoreService] HTTP error: ", response.status);
        throw ServiceError(ServiceError::HttpError, {}, response.status);
    }
    const auto envelope = envelopeOf<Data>(response.body);
    if (!envelope.isSuccess()) {
        Log::error(
            "[PluginStoreService] API error: code=", envelope.code, ", msg=", envelope.message);
        throw ServiceError(ServiceError::ApiError, envelope.message, envelope.code);
    }
    if (!envelope.data) {
        Log::error("[PluginStoreService] API response has no data");
        throw ServiceError(ServiceError::NoData);
    }
    auto data = *envelope.data;
    // The size isn't among the members that are read from the JSON, so it is filled in here, for
    // listings alone.
    if constexpr (std::same_as<Data, PluginStoreListResponse>)
        data.bytes = response.body.size();
    return data;
}

QString currentLanguage()
{
    return PluginStoreService::storeLanguage(QLocale::system().uiLanguages());
}

// Goes by length: "Hans" has four letters, a region such as "CN" has two.
bool isScript(const QString& subtag) { return subtag.size() == 4; }

}

PluginStoreService::ServiceError::ServiceError(Reason reason, QString detail, qint64 status)
    : AppError("PluginStoreService", reason)
    , reason(reason)
    , detail(std::move(detail))
    , status(status)
{
}

// An `ApiError` shows the store's message as it came. Each reason needs a case that returns, since
// running past the switch is undefined behaviour.
QString PluginStoreService::ServiceError::text() const
{
    switch (reason) {
    case HttpError: return localized("HTTP 错误: %d", status);
    case ApiError: return detail;
    case DecodeFailed: return localized("解析失败: %@", detail);
    case DownloadFailed: return localized("下载失败: %@", detail);
    case InvalidURL: return localized("无效的 URL");
    case InvalidResponse: return localized("无效的响应");
    case NoData: return localized("没有数据");
    case NoStore: return localized("这个版本没有插件商店。点击「+」可以从文件安装插件。");
    }
    Q_UNREACHABLE();
}

PluginStoreService::Settings PluginStoreService::Settings::ofBundle()
{
    // Missing settings are no error here. The version and build stay empty, and `request` sends
    // "unknown" and "0" in their place.
    const auto& bundle = Bundle::main();
    return {
        .baseURL = bundle.setting("TVLStoreURL").value_or(QString()),
        .version = bundle.setting("CFBundleShortVersionString"),
        .build = bundle.setting("CFBundleVersion"),
    };
}

PluginStoreService& PluginStoreService::real()
{
    // Never deleted, so callbacks that come while the process exits still find it.
    static auto* store = new PluginStoreService;
    return *store;
}

PluginStoreService::PluginStoreService(Settings settings)
    : m_settings(std::move(settings))
    , m_icons(std::make_shared<IconCache>(cachedIcons))
{
}

// Reduces the system's languages to one tag. "zh-CN" followed by "zh-Hans-CN" gives "zh-Hans":
// Chinese wants a script, which the second entry has. "en-Latn-US" followed by "en-US" gives "en":
// a script isn't wanted, and the region is dropped at the end.
QString PluginStoreService::storeLanguage(const QStringList& preferred)
{
    if (preferred.isEmpty() || preferred.first() == "C")
        return "en";
    auto subtags = preferred.first().split('-', Qt::SkipEmptyParts);
    // The system also names the language with its script. That tells something for Chinese only.
    const bool wantsScript = subtags.value(0) == "zh";
    // Only entries in the same language as the first one count, so a second language further down
    // can't take over. If none fits, the first entry's parts stay.
    for (const auto& entry : preferred) {
        const auto others = entry.split('-', Qt::SkipEmptyParts);
        if (others.value(0) == subtags.value(0) && others.size() > 1
            && isScript(others[1]) == wantsScript) {
            subtags = others;
            break;
        }
    }
    if (subtags.size() < 2)
        return preferred.first();
    // A second part of three or more characters is kept, which covers scripts and also regions
    // written as numbers: "es-419" stays whole, while "pt-BR" becomes "pt".
    return subtags[1].size() >= 3 ? subtags[0] + '-' + subtags[1] : subtags[0];
}

// Reports failure by throwing, so it has to be called inside the function given to
// `performRequest`, which catches the error and hands it to the completion.
HttpRequest PluginStoreService::request(const QString& path, const Query& query) const
{
    if (!isConfigured())
        throw ServiceError(ServiceError::NoStore);
    QString address = m_settings.baseURL + path;
    QChar separator = '?';
    for (const auto& [name, value] : query) {
        // Only the value is encoded. A search for "a&b" is sent as "a%26b"; unencoded, the "&"
        // would start another parameter. Names and the path are added as they are and must already
        // be fit for an address.
        address += separator + name + '=' + QUrl::toPercentEncoding(value);
        separator = '&';
    }
    if (!HttpRequest::isValidAddress(address))
        throw ServiceError(ServiceError::InvalidURL);

    HttpRequest request {
        .url = address,
        .idleLimit = m_settings.idleLimit,
        .totalLimit = m_settings.totalLimit,
        .largestBody = m_settings.largestAnswer,
    };
    request.headers.set("X-App-Version", m_settings.version.value_or("unknown"));
    request.headers.set("X-App-Build", m_settings.build.value_or("0"));
    request.headers.set("X-Engine-Version", LuaAPIRegistry::engineVersion());
    return request;
}

// `makeRequest` is run before this returns and isn't kept, which is why callers may capture their
// arguments by reference in it. The completion outlives the call and is copied into each step.
template <class Data>
void PluginStoreService::performRequest(const std::function<HttpRequest()>& makeRequest,
    const std::function<void(const Outcome<Data>&)>& completion)
{
    const auto request = Outcome<HttpRequest>::of(makeRequest);
    if (!request) {
        completion(request.error());
        return;
    }
    HttpClient::send(request.value(), [completion](const Outcome<HttpResponse>& answer) {
        // Decoding a long listing would hold up whichever thread the answer arrives on, so it
        // moves to the queue. What `dataOf` throws there is caught by `of` and travels on as a
        // failed outcome.
        answers().post([completion, answer] {
            const auto data = Outcome<Data>::of([&] { return dataOf<Data>(answer); });
            MainQueue::post([completion, data] { completion(data); });
        });
    });
}

void PluginStoreService::fetchPlugins(const std::optional<PluginCategory>& category, int page,
    int pageSize, const ListCompletion& completion)
{
    performRequest<PluginStoreListResponse>(
        [&] {
            Query query { { "lang", currentLanguage() }, { "page", QString::number(page) },
                { "page_size", QString::number(pageSize) } };
            const auto word = rawValue(category.value_or(PluginCategory::All));
            // "All" is expressed by leaving the parameter out; its word is used for the log only.
            if (category.value_or(PluginCategory::All) != PluginCategory::All)
                query.append({ "category", word });
            const auto request = this->request("/plugins", query);
            Log::info("[PluginStoreService] Fetching plugins: category=", word, ", page=", page);
            return request;
        },
        completion);
}

void PluginStoreService::searchPlugins(const QString& keyword,
    const std::optional<PluginCategory>& category, const ListCompletion& completion)
{
    performRequest<PluginStoreListResponse>(
        [&] {
            Query query { { "q", keyword }, { "lang", currentLanguage() } };
            if (category.value_or(PluginCategory::All) != PluginCategory::All)
                query.append({ "category", rawValue(*category) });
            const auto request = this->request("/plugins/search", query);
            Log::info("[PluginStoreService] Searching plugins: keyword=", keyword);
            return request;
        },
        completion);
}

// Disposing doesn't cancel the request but drops its answer. If the request can't be built, the
// handler is called with the error before the `Disposable` exists. The function holds a plain
// pointer to the service, which must therefore outlive the observable.
Observable<Outcome<PluginStoreListResponse>> PluginStoreService::fetchPluginsStream(
    const std::optional<PluginCategory>& category, int page, int pageSize)
{
    using Answers = Observable<Outcome<PluginStoreListResponse>>;
    return Answers([=, this](const Answers::Handler& handler) {
        // Shared, because both the callback and the `Disposable` live on after this function has
        // returned, and atomic, as they may be used on different threads.
        const auto isEnded = std::make_shared<std::atomic<bool>>(false);
        fetchPlugins(category, page, pageSize, [=](const auto& answer) {
            if (!*isEnded)
                handler(answer);
        });
        return Disposable([isEnded] { *isEnded = true; });
    });
}

void PluginStoreService::checkUpdates(
    const QList<Plugin>& installedPlugins, const UpdatesCompletion& completion)
{
    // With nothing installed the answer is known: an empty list, given at once and without a
    // request.
    if (installedPlugins.isEmpty()) {
        completion(QList<PluginUpdateInfo>());
        return;
    }
    const auto makeRequest = [&] {
        auto request = this->request("/plugins/check-updates", { { "lang", currentLanguage() } });
        Value::List entries;
        for (const auto& plugin : installedPlugins)
            entries.append(
                Value::dictionary({ { "id", plugin.id }, { "version", plugin.version } }));
        request.method = "POST";
        // Allows the store to stay silent for as long as the whole request may take, rather than
        // for the shorter or longer time set for other questions.
        request.idleLimit = m_settings.totalLimit;
        request.headers.set("Content-Type", "application/json");
        request.body = Json::text(Value::dictionary({ { "plugins", entries },
                                      { "app_version", m_settings.version.value_or("0.0.0") } }))
                           .toUtf8();
        Log::info(
            "[PluginStoreService] Checking updates for ", installedPlugins.size(), " plugins");
        return request;
    };
    performRequest<PluginUpdateCheckResponse>(
        makeRequest, [completion](const Outcome<PluginUpdateCheckResponse>& answer) {
            // A failed answer throws in `value()` and becomes a failure of the new type. The
            // updates are passed on as they came, without asking `hasUpdate`, so that is left to
            // the receiver.
            completion(
                Outcome<QList<PluginUpdateInfo>>::of([&] { return answer.value().updates; }));
        });
}
