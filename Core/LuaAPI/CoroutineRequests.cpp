#include "Core/LuaAPI/CoroutineRequests.h"

#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/LuaAPI/NetworkAPIEndpoint.h"
#include "Core/LuaAPI/PluginHttp.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/GlobalQueue.h"

namespace {

using PluginHttp::ContentType;

LuaResult failurePair(const Value& first, const QString& message)
{
    return LuaResult::values({ first, message });
}

HttpRequest requestFor(const Value& parameters)
{
    return { .url = parameters["url"].text().value_or(QString()),
        .idleLimit = OperationTimeout::httpRequest };
}

/// `finish` adds body and headers; what it throws is answered, and nothing is sent.
void send(HttpRequest request, const CoroutineCompletion& completion,
    const std::function<void(HttpRequest&)>& finish)
{
    if (!HttpRequest::isValidAddress(request.url))
        return completion(failurePair({}, "Invalid URL"));
    try {
        finish(request);
    } catch (const AppError& error) {
        return completion(failurePair({}, error.text()));
    }
    request.largestBody = PluginHttp::largestAnswer;
    HttpClient::send(std::move(request), [completion](const Outcome<HttpResponse>& outcome) {
        completion(outcome ? LuaResult(PluginHttp::responseTable(outcome.value()))
                           : failurePair({}, outcome.errorText()));
    });
}

}

void httpGetNonBlocking(const Value& parameters, const CoroutineCompletion& completion)
{
    send(requestFor(parameters), completion,
        [&](HttpRequest& request) { PluginHttp::setHeaders(request, parameters["headers"]); });
}

void httpPostNonBlocking(const Value& parameters, const CoroutineCompletion& completion)
{
    send(requestFor(parameters), completion, [&](HttpRequest& request) {
        request.method = "POST";
        PluginHttp::setBody(request, parameters["data"], ContentType::Replaced);
        PluginHttp::setHeaders(request, parameters["headers"]);
    });
}

void httpRequestNonBlocking(const Value& parameters, const CoroutineCompletion& completion)
{
    send(requestFor(parameters), completion, [&](HttpRequest& request) {
        request.method = parameters["method"].text().value_or("GET").toUpper();
        request.idleLimit = PluginHttp::timeLimit(parameters["timeout"], request.idleLimit);
        request.followsRedirects = parameters["followRedirects"].boolean().value_or(true);
        PluginHttp::setBody(request, parameters["body"], ContentType::KeptWhenSet);
        PluginHttp::setHeaders(request, parameters["headers"]);
    });
}

void httpDownloadNonBlocking(const Value& parameters, const CoroutineCompletion& completion)
{
    auto request = requestFor(parameters);
    if (!HttpRequest::isValidAddress(request.url))
        return completion(failurePair(false, "Invalid URL"));
    request.idleLimit = std::chrono::seconds(60);
    request.file = parameters["savePath"].text().value_or(QString());
    request.savesErrorPages = true;
    PluginHttp::setHeaders(request, parameters["headers"]);
    HttpClient::send(std::move(request), [completion](const Outcome<HttpResponse>& outcome) {
        if (outcome)
            return completion(true);
        const bool isTransfer = errorAs<HttpError>(outcome.error()).has_value();
        Log::error(
            isTransfer ? "[Thread] Download async failed: " : "[Thread] Download move failed: ",
            outcome.error());
        completion(failurePair(false, outcome.errorText()));
    });
}

void httpUploadNonBlocking(const Value& parameters, const CoroutineCompletion& completion)
{
    GlobalQueue::post([parameters, completion] {
        completion(LuaResult::of([&] {
            return PluginHttp::upload(
                parameters["url"].text().value_or(QString()), parameters["opts"]);
        }));
    });
}

void externalIPNonBlocking(const Value&, const CoroutineCompletion& completion)
{
    const auto check = [completion](const LuaResult& answer) {
        // A request that failed has no table to look into.
        const bool hasAnswer = answer.results().first().dictionary().has_value();
        completion(hasAnswer ? LuaPluginAPI::checkedHTTPResult(answer)
                             : LuaResult::failure("Unexpected response shape"));
    };
    httpGetNonBlocking(Value::dictionary({ { "url", NetworkAPIEndpoint::externalIP() } }), check);
}
