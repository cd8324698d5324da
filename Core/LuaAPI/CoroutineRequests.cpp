#include "Core/LuaAPI/CoroutineRequests.h"

#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/LuaAPI/NetworkAPIEndpoint.h"
#include "Core/LuaAPI/PluginHttp.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/GlobalQueue.h"

namespace {

LuaResult failurePair(const Value& first, const QString& message)
{
    return LuaResult::values({ first, message });
}

QString address(const Value& parameters) { return parameters["url"].text().value_or(QString()); }

/// What `make` throws is answered, and nothing is sent.
void send(const Value& parameters, const CoroutineCompletion& completion,
    const std::function<HttpRequest()>& make)
{
    if (!HttpRequest::isValidAddress(address(parameters)))
        return completion(failurePair({}, "Invalid URL"));
    const auto request = Outcome<HttpRequest>::of(make);
    if (!request)
        return completion(failurePair({}, request.errorText()));
    HttpClient::send(request.value(), [completion](const Outcome<HttpResponse>& outcome) {
        completion(
            outcome ? PluginHttp::answerOf(outcome.value()) : failurePair({}, outcome.errorText()));
    });
}

}

void httpGetNonBlocking(const Value& parameters, const CoroutineCompletion& completion)
{
    send(parameters, completion,
        [&] { return PluginHttp::getRequest(address(parameters), parameters["headers"]); });
}

void httpPostNonBlocking(const Value& parameters, const CoroutineCompletion& completion)
{
    send(parameters, completion, [&] {
        return PluginHttp::postRequest(
            address(parameters), parameters["data"], parameters["headers"]);
    });
}

void httpRequestNonBlocking(const Value& parameters, const CoroutineCompletion& completion)
{
    send(parameters, completion, [&] { return PluginHttp::requestOf(parameters); });
}

void httpDownloadNonBlocking(const Value& parameters, const CoroutineCompletion& completion)
{
    if (!HttpRequest::isValidAddress(address(parameters)))
        return completion(failurePair(false, "Invalid URL"));
    const auto path = parameters["savePath"].text().value_or(QString());
    const auto request = Outcome<HttpRequest>::of([&] {
        return PluginHttp::downloadRequest(address(parameters), path, parameters["headers"]);
    });
    if (!request)
        return completion(failurePair(false, request.errorText()));
    HttpClient::send(request.value(), [completion](const Outcome<HttpResponse>& outcome) {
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
