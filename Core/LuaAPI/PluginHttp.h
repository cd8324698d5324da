#pragma once

#include "Core/Lua/LuaResult.h"
#include "Platform/Base/Web/HttpClient.h"

/// How plugins' values become web requests, and answers become their values.
namespace PluginHttp {

/// More than this doesn't fit into a plugin's memory.
constexpr qint64 largestAnswer = 256 * 1024 * 1024;

/// A table with `status`, `body` and `headers`. A body that isn't UTF-8 reads as empty.
Value responseTable(const HttpResponse& response);

enum class ContentType { Replaced, KeptWhenSet };
/// Text goes out as it is, a table with text keys as JSON; anything else is no body. Throws when
/// JSON can't hold the table.
void setBody(HttpRequest& request, const Value& body, ContentType contentType);
/// Adds the headers of a table of texts; any other table counts as none.
void setHeaders(HttpRequest& request, const Value& headers);
/// A positive number of seconds, else what is usual.
std::chrono::milliseconds timeLimit(const Value& seconds, std::chrono::milliseconds usual);

/// Sends a file as a form does, with the fields that `options` name. Blocks until the answer or
/// the time limit.
LuaResult upload(const QString& url, const Value& options);

/// "image/png" for a path that ends so; "application/octet-stream" for an unknown type.
QString mimeType(const QString& path);

}
