/*
 * Carries out web requests for plugins and turns the answers into Lua results. One group of
 * functions builds requests from what the plugin gave; get(), post(), request() and upload() pass
 * theirs to send(), which blocks and words the errors, while download() performs its own because
 * the answer goes to a file. Values of the wrong type throw an AppError, whereas an invalid
 * address or a failed request comes back as a failure result. Headers from the plugin are set
 * last, after those that the body brings along.
 */
#include "Core/LuaAPI/PluginHttp.h"

#include "Core/Lua/LuaArguments.h"
#include "Core/Lua/LuaValues.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/LuaAPI/TextForm.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/RegularFile.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/Flag.h"
#include "Platform/Base/Values/Json.h"
#include "Platform/Base/Values/UniqueId.h"

#include <cmath>
#include <QFileInfo>
#include <QMimeDatabase>

namespace {

const auto requestTimedOut = QStringLiteral("Request timed out");

/// A name in the head of a form's part: nothing in it may end the name or the line.
QByteArray quoted(QString name)
{
    // A field called `a"b` is written as `"a%22b"`.
    name.replace('"', "%22").replace('\r', "%0D").replace('\n', "%0A");
    return '"' + name.toUtf8() + '"';
}

/// Makes the request a form with this file, by the rules of multipart/form-data.
void setForm(HttpRequest& request, const LuaOptions& options, const QString& path)
{
    // The boundary separates the parts and must not occur inside one, hence a new id for each
    // form.
    const auto boundary = "Boundary-" + uniqueId().toLatin1();
    QByteArray body;
    const auto fields = PluginHttp::textsByName(options.value("fields"), "fields");
    for (auto field = fields.begin(); field != fields.end(); ++field) {
        body += "--" + boundary + "\r\nContent-Disposition: form-data; name=" + quoted(field.key())
            + "\r\n\r\n" + field.value().toUtf8() + "\r\n";
    }
    const auto fieldName = options.text("fieldName").value_or("file");
    const auto fileName = options.text("fileName").value_or(QFileInfo(path).fileName());
    auto type = options.text("mimeType").value_or(PluginHttp::mimeType(path));
    // The type stands outside quotes, where a line break would begin another header line, so
    // breaks are taken out rather than encoded.
    type.remove('\r').remove('\n');
    body += "--" + boundary + "\r\nContent-Disposition: form-data; name=" + quoted(fieldName)
        + "; filename=" + quoted(fileName) + "\r\nContent-Type: " + type.toUtf8() + "\r\n\r\n";
    // The body stops after the head of the file's part. The file is named by its path and not read
    // here; the ending closes the form, and its leading line break belongs to the boundary, not to
    // the file.
    request.body = body;
    request.attachment = { .file = path, .ending = "\r\n--" + boundary + "--\r\n" };
    request.headers.set("Content-Type", "multipart/form-data; boundary=" + QString(boundary));
}

enum class ContentType { Replaced, KeptWhenSet };

void setBody(HttpRequest& request, const Value& body, ContentType contentType)
{
    // A text goes out as it is and sets no Content-Type, a table goes out as JSON, and null leaves
    // the request without a body.
    if (const auto text = body.text()) {
        request.body = text->toUtf8();
    } else if (body.dictionary() || body.list()) {
        // Lua tables may have numbers as keys, but JSON objects take only texts.
        request.body = Json::text(withTextKeys(body)).toUtf8();
        if (contentType == ContentType::Replaced || !request.headers.value("Content-Type"))
            request.headers.set("Content-Type", "application/json");
    } else if (!body.isNull()) {
        throw AppError("PluginHttp", 1, "The body must be a string or a table");
    }
}

void setHeaders(HttpRequest& request, const Value& headers)
{
    const auto texts = PluginHttp::textsByName(headers, "headers");
    for (auto header = texts.begin(); header != texts.end(); ++header)
        request.headers.set(header.key(), header.value());
}

/// A positive number of seconds, else what is usual.
std::chrono::milliseconds timeLimit(const Value& seconds, std::chrono::milliseconds usual)
{
    const auto given = seconds.number();
    if (!given || !std::isfinite(*given) || *given <= 0)
        return usual;
    constexpr double longest = 24 * 3600;
    // Rounded up, so that a tiny limit doesn't become 0: 0.0004 seconds give 1 ms. More than a day
    // is cut to 86,400,000 ms.
    return std::chrono::milliseconds(qint64(std::ceil(std::min(*given, longest) * 1000)));
}

HttpRequest requestTo(const QString& url)
{
    // The answer's size is limited because its body becomes a Lua string; downloadRequest() lifts
    // the limit.
    return { .url = url, .idleLimit = OperationTimeout::httpRequest, .largestBody = mostLuaBytes };
}

LuaResult failure(const HttpError& error, const QString& timeoutMessage)
{
    // Only a timeout gets the caller's wording; other errors keep their own text.
    return LuaResult::failure(error.reason == HttpError::TimedOut ? timeoutMessage : error.text());
}

/// Blocks until the answer or the time limit. `operation` names the request in the log.
LuaResult send(HttpRequest request, const QString& operation, const QString& timeoutMessage)
{
    // The same limit holds for the request as a whole. With the idle limit alone, a slow but
    // steady answer could go on far beyond the plugin's timeout.
    request.totalLimit = request.idleLimit;
    try {
        return PluginHttp::answerOf(HttpClient::perform(request));
    } catch (const HttpError& error) {
        if (error.reason == HttpError::TimedOut)
            LuaPluginAPI::logTimeout(request.idleLimit, operation);
        return failure(error, timeoutMessage);
    }
}

}

LuaResult PluginHttp::answerOf(const HttpResponse& response)
{
    // Other bytes make the result a failure, but it still carries the table with status and
    // headers; only the body in it is empty.
    const bool isText = response.body.isValidUtf8();
    const auto body = isText ? QString::fromUtf8(response.body) : QString();
    const auto table = Value::dictionary({ { "status", response.status }, { "body", body },
        { "headers", textTable(response.headers) } });
    return isText ? LuaResult(table)
                  : LuaResult::failure("The body isn't text in UTF-8. app.http.download saves it",
                      LuaErrorCode::OperationFailed, table);
}

QMap<QString, QString> PluginHttp::textsByName(const Value& table, const QString& name)
{
    QMap<QString, QString> texts;
    // In Lua, `condition and { ... }` yields false when the condition is false, so false means no
    // entries, just like nil. True is refused below.
    if (table.isNull() || table.boolean() == false)
        return texts;
    const auto entries = table.dictionary();
    const auto refuse
        = [&] { throw AppError("PluginHttp", 1, name + " must be a table of texts"); };
    // refuse() always throws, so `entries` holds a table from here on.
    if (!entries)
        refuse();
    for (auto entry = entries->begin(); entry != entries->end(); ++entry) {
        const auto& value = entry.value();
        // Names must be texts. Values may also be numbers or booleans, which are turned into texts
        // below.
        if (!entry.key().text() || !(value.text() || value.number() || value.boolean()))
            refuse();
        texts.insert(*entry.key().text(), textFormInWords(value));
    }
    return texts;
}

HttpRequest PluginHttp::getRequest(const QString& url, const Value& headers)
{
    auto request = requestTo(url);
    setHeaders(request, headers);
    return request;
}

HttpRequest PluginHttp::postRequest(const QString& url, const Value& body, const Value& headers)
{
    auto request = requestTo(url);
    request.method = "POST";
    setBody(request, body, ContentType::Replaced);
    setHeaders(request, headers);
    return request;
}

HttpRequest PluginHttp::requestOf(const Value& options)
{
    // A missing address becomes an empty one here; checking it is left to request().
    auto request = requestTo(options["url"].text().value_or(QString()));
    request.method = options["method"].text().value_or("GET").toUpper();
    request.idleLimit = timeLimit(options["timeout"], request.idleLimit);
    request.followsRedirects = flagOf(options["followRedirects"]).value_or(true);
    // Body before headers: the JSON type is set first, and a Content-Type from the plugin comes
    // after it.
    setBody(request, options["body"], ContentType::KeptWhenSet);
    setHeaders(request, options["headers"]);
    return request;
}

HttpRequest PluginHttp::downloadRequest(
    const QString& url, const QString& path, const Value& headers)
{
    auto request = requestTo(url);
    // Limits only a standstill; download() adds the limit for the whole transfer.
    request.idleLimit = std::chrono::seconds(60);
    request.file = path;
    // Whatever the server sends becomes the file.
    request.savesErrorPages = true;
    // The answer goes to the disk and not into Lua's memory, so its size needs no bound.
    request.largestBody = std::nullopt;
    setHeaders(request, headers);
    return request;
}

LuaResult PluginHttp::get(const QString& url, const Value& headers)
{
    // The address is checked before the request is built, so an invalid one is reported even when
    // the headers would throw.
    return HttpRequest::isValidAddress(url)
        ? send(getRequest(url, headers), "http.get(" + url + ')', requestTimedOut)
        : LuaResult::failure("Invalid URL");
}

LuaResult PluginHttp::post(const QString& url, const Value& body, const Value& headers)
{
    return HttpRequest::isValidAddress(url)
        ? send(postRequest(url, body, headers), "http.post(" + url + ')', requestTimedOut)
        : LuaResult::failure("Invalid URL");
}

LuaResult PluginHttp::request(const Value& options)
{
    // Here the options are read first, so a malformed body or header throws before the address is
    // looked at.
    const auto request = requestOf(options);
    return HttpRequest::isValidAddress(request.url)
        ? send(request, "http.request(" + request.method + ' ' + request.url + ')', requestTimedOut)
        : LuaResult::failure("Invalid or missing URL");
}

LuaResult PluginHttp::download(const QString& url, const QString& path, const Value& headers)
{
    if (!HttpRequest::isValidAddress(url))
        return LuaResult::failure("Invalid URL: " + url);
    auto request = downloadRequest(url, path, headers);
    request.totalLimit = OperationTimeout::httpTransfer;
    try {
        // The new file grows beside its place.
        Files::makeFolder(QFileInfo(path).absolutePath());
        // The answer itself is dropped, with its status: once this returns, the plugin is told
        // true.
        HttpClient::perform(request);
        Log::debug("[HTTP] Download completed");
        return true;
    } catch (const HttpError& error) {
        Log::error("[HTTP] Download failed: ", error);
        return failure(error, "Download timed out");
    } catch (const FileError& error) {
        Log::error("[HTTP] Failed to save downloaded file: ", error);
        // Unlike a failed request, a folder or file that can't be written is thrown on to the
        // caller.
        throw;
    }
}

LuaResult PluginHttp::upload(const QString& url, const Value& options)
{
    const LuaOptions given(options, {});
    if (!HttpRequest::isValidAddress(url))
        return LuaResult::failure("Invalid URL");
    const auto path = given.text("file");
    if (!path)
        return LuaResult::failure("Missing 'file' field in opts");
    try {
        // Opened only as a test, so that an unreadable file is reported with its reason before
        // anything is sent.
        openRegularFile(*path);
    } catch (const FileError& error) {
        return LuaResult::failure("Cannot read file: " + *path + ": " + error.text());
    }

    HttpRequest request { .url = url, .method = given.text("method").value_or("POST").toUpper() };
    setForm(request, given, *path);
    // send() uses this as the total limit too, so a `timeout` from the plugin must cover the whole
    // upload.
    request.idleLimit = timeLimit(given.value("timeout"), OperationTimeout::httpTransfer);
    request.largestBody = mostLuaBytes;
    setHeaders(request, given.value("headers"));
    return send(request, "http.upload(" + url + ')', "Upload timed out");
}

QString PluginHttp::mimeType(const QString& path)
{
    // By its ending alone and in any case: "A.PNG" is a picture, "Makefile" is nothing known.
    const auto ending = QFileInfo(path).suffix().toLower();
    // The made-up name "a" keeps the database's patterns for whole file names from matching.
    // MatchExtension goes by the name alone, so the file needn't exist.
    const auto type = QMimeDatabase().mimeTypeForFile("a." + ending, QMimeDatabase::MatchExtension);
    return type.isDefault() ? "application/octet-stream" : type.name();
}
