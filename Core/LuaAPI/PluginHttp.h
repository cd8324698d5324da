#pragma once

#include "Core/Lua/LuaResult.h"
#include "Platform/Base/Web/HttpClient.h"

/// How plugins' values become web requests, and answers become their values.
namespace PluginHttp {

/// A table with `status`, `body` and `headers`. A body that isn't UTF-8 reads as empty, and a
/// failure behind the table tells so.
LuaResult answerOf(const HttpResponse& response);
/// The headers and form fields of a request: texts by name, numbers as they are written. Nil and
/// false are none. Throws for anything else, since a request without them would be another one.
QMap<QString, QString> textsByName(const Value& table, const QString& name);

// Requests as plugins describe them. A text is sent as it is, a table as JSON. They throw for any
// other body, and when JSON can't hold the table.

HttpRequest getRequest(const QString& url, const Value& headers);
HttpRequest postRequest(const QString& url, const Value& body, const Value& headers);
/// With the options of `app.http.request`.
HttpRequest requestOf(const Value& options);
HttpRequest downloadRequest(const QString& url, const QString& path, const Value& headers);

// These send them, and block until the answer or the time limit.

LuaResult get(const QString& url, const Value& headers = {});
LuaResult post(const QString& url, const Value& body, const Value& headers);
LuaResult request(const Value& options);
/// A file becomes the answer's place.
LuaResult download(const QString& url, const QString& path, const Value& headers);
/// Sends a file as a form does, with the options of `app.http.upload`.
LuaResult upload(const QString& url, const Value& options);

/// "image/png" for a path that ends so; "application/octet-stream" for an unknown type.
QString mimeType(const QString& path);

}
