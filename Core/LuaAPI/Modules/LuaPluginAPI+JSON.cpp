#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/TextFile.h"
#include "Core/LuaAPI/TextForm.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Outcome.h"
#include "Platform/Base/Values/Json.h"

namespace {

/// A failure names the file that the text comes from, if any.
LuaResult parsed(const QString& text, const QString& path = {})
{
    try {
        return Json::parse(text);
    } catch (const std::exception& error) {
        Log::error("[LuaPluginAPI] Failed to parse JSON: ", error);
        return LuaResult::failure(
            "Failed to parse JSON: " + (path.isEmpty() ? path : path + ": ") + errorText(error));
    }
}

/// Fails for what JSON can't hold, and for nil.
Outcome<QString> jsonOf(const Value& value, bool isPretty)
{
    return Outcome<QString>::of([&] {
        if (value.isNull())
            throw AppError("LuaPluginAPI", 1, "There is no value");
        return Json::text(
            withTextKeys(value), isPretty ? Json::Layout::Indented : Json::Layout::Compact);
    });
}

LuaResult notSerializable(const QString& reason)
{
    Log::error("[LuaPluginAPI] Invalid JSON object: ", reason);
    return LuaResult::failure("Invalid JSON object: cannot serialize. " + reason,
        LuaErrorCode::OperationFailed, /*failureValue*/ Value());
}

LuaResult parse(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto text = arguments.text(0);
    return text ? parsed(*text) : LuaResult::failure("Missing JSON string argument");
}

LuaResult stringify(LuaPluginAPI&, const LuaArguments& arguments)
{
    if (arguments.count() == 0)
        return LuaResult::failure("Missing data argument");
    const auto json = jsonOf(arguments.valueUnlessFailed(0), arguments.boolean(1).value_or(false));
    return json ? LuaResult(json.value()) : notSerializable(json.errorText());
}

LuaResult readFile(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Missing path argument");
    const auto failed = [&](const QString& reason) {
        return LuaResult::failure("Failed to read file: " + path + ": " + reason);
    };
    try {
        const auto text = TextFile::readData(path);
        return text ? parsed(*text, path) : failed("It isn't text in UTF-8");
    } catch (const FileError& error) {
        Log::error("[LuaPluginAPI] Failed to read file ", path, ": ", error);
        return failed(error.text());
    }
}

LuaResult writeFile(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto path = arguments.text(0);
    if (!path || arguments.count() < 2)
        return LuaResult::failure("Missing path or data argument");
    const auto json = jsonOf(arguments.valueUnlessFailed(1), arguments.boolean(2).value_or(false));
    if (!json)
        return notSerializable(json.errorText());
    Files::writeContents(*path, json.value().toUtf8());
    return true;
}

}

const LuaAPIModule& jsonModule()
{
    static const LuaAPIModule module {
        .path = "app.json",
        .functions = {
            { .name = "parse", .handler = parse },
            { .name = "stringify", .handler = stringify, .takesFunctions = false },
            { .name = "readFile", .handler = readFile },
            { .name = "writeFile", .handler = writeFile, .failureValue = false, .takesFunctions = false },
        },
    };
    return module;
}
