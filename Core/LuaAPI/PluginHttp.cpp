#include "Core/LuaAPI/PluginHttp.h"

#include "Core/Lua/LuaArguments.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/Json.h"
#include "Platform/Base/Values/UniqueId.h"

#include <cmath>
#include <QFileInfo>
#include <QMimeDatabase>

namespace {

/// A name in the head of a form's part: nothing in it may end the name or the line.
QByteArray quoted(QString name)
{
    name.replace('"', "%22").replace('\r', "%0D").replace('\n', "%0A");
    return '"' + name.toUtf8() + '"';
}

/// The body of a form with a file, by the rules of multipart/form-data.
QByteArray formBody(const QByteArray& boundary, const LuaOptions& options, const QString& path,
    const QByteArray& contents)
{
    QByteArray body;
    const auto fields = options.textTable("fields").value_or(QMap<QString, QString>());
    for (auto field = fields.begin(); field != fields.end(); ++field) {
        body += "--" + boundary + "\r\nContent-Disposition: form-data; name=" + quoted(field.key())
            + "\r\n\r\n" + field.value().toUtf8() + "\r\n";
    }
    const auto fieldName = options.text("fieldName").value_or("file");
    const auto fileName = options.text("fileName").value_or(QFileInfo(path).fileName());
    auto type = options.text("mimeType").value_or(PluginHttp::mimeType(path));
    type.remove('\r').remove('\n');
    body += "--" + boundary + "\r\nContent-Disposition: form-data; name=" + quoted(fieldName)
        + "; filename=" + quoted(fileName) + "\r\nContent-Type: " + type.toUtf8() + "\r\n\r\n"
        + contents + "\r\n--" + boundary + "--\r\n";
    return body;
}

}

Value PluginHttp::responseTable(const HttpResponse& response)
{
    Value headers = Value::Dictionary();
    for (auto header = response.headers.begin(); header != response.headers.end(); ++header)
        headers.insert(header.key(), header.value());
    const auto body = response.body.isValidUtf8() ? QString::fromUtf8(response.body) : QString();
    return Value::dictionary(
        { { "status", response.status }, { "body", body }, { "headers", headers } });
}

void PluginHttp::setBody(HttpRequest& request, const Value& body, ContentType contentType)
{
    if (const auto text = body.text()) {
        request.body = text->toUtf8();
    } else if (LuaOptions(body, {})) {
        request.body = Json::text(body).toUtf8();
        if (contentType == ContentType::Replaced || !request.headers.value("Content-Type"))
            request.headers.set("Content-Type", "application/json");
    }
}

void PluginHttp::setHeaders(HttpRequest& request, const Value& headers)
{
    const LuaArguments table({ headers });
    const auto texts = table.textTable(0).value_or(QMap<QString, QString>());
    for (auto header = texts.begin(); header != texts.end(); ++header)
        request.headers.set(header.key(), header.value());
}

std::chrono::milliseconds PluginHttp::timeLimit(
    const Value& seconds, std::chrono::milliseconds usual)
{
    const auto given = seconds.number();
    if (!given || !std::isfinite(*given) || *given <= 0)
        return usual;
    constexpr double longest = 24 * 3600;
    return std::chrono::milliseconds(qint64(std::ceil(std::min(*given, longest) * 1000)));
}

LuaResult PluginHttp::upload(const QString& url, const Value& options)
{
    const LuaOptions given(options, {});
    if (!HttpRequest::isValidAddress(url))
        return LuaResult::failure("Invalid URL");
    const auto path = given.text("file");
    if (!path)
        return LuaResult::failure("Missing 'file' field in opts");
    QByteArray contents;
    try {
        contents = Files::contents(*path);
    } catch (const FileError&) {
        return LuaResult::failure("Cannot read file: " + *path);
    }

    const auto boundary = "Boundary-" + uniqueId().toLatin1();
    HttpRequest request { .url = url, .method = given.text("method").value_or("POST").toUpper() };
    request.body = formBody(boundary, given, *path, contents);
    request.idleLimit = timeLimit(given.value("timeout"), OperationTimeout::httpTransfer);
    request.totalLimit = request.idleLimit;
    request.largestBody = largestAnswer;
    request.headers.set("Content-Type", "multipart/form-data; boundary=" + QString(boundary));
    setHeaders(request, given.value("headers"));
    try {
        return responseTable(HttpClient::perform(request));
    } catch (const HttpError& error) {
        return LuaResult::failure(
            error.reason == HttpError::TimedOut ? "Upload timed out" : error.text());
    }
}

QString PluginHttp::mimeType(const QString& path)
{
    const auto type = QMimeDatabase().mimeTypeForFile(path, QMimeDatabase::MatchExtension);
    return type.isDefault() ? "application/octet-stream" : type.name();
}
