/*
 * Lets Lua plugins read and change property list files, either whole or at one key path. read and
 * write pass the entire content, while the other functions go through withKeyPath, which checks
 * the arguments and parses the key path before their work touches the file. setValue and
 * removeValue share change, which reads the content, alters it and writes all of it back.
 */
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/PropertyListFile.h"
#include "Core/LuaAPI/PropertyListKeyPath.h"

namespace {

LuaResult read(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Missing path argument");
    return PropertyListFile::forLua(PropertyListFile(path).read());
}

LuaResult write(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path, data]
        = arguments.all<QString, Value::Dictionary>("Missing path or data argument");
    PropertyListFile(path).write(data);
    return true;
}

/// Calls the work with the path and the way in it. Some functions need more arguments than these.
template <class Work>
LuaResult withKeyPath(const LuaArguments& arguments, qsizetype leastCount, Work&& work)
{
    // leastCount includes the path itself. setValue asks for 3, so leaving out the value fails
    // here and doesn't remove the key.
    const auto path = arguments.text(0);
    if (!path || arguments.count() < leastCount)
        return LuaResult::failure("Missing path argument");
    const auto keyPath = PropertyListKeyPath::parse(arguments.value(1));
    if (!keyPath)
        return LuaResult::failure("keyPath must be a string or array of strings/numbers");
    return work(PropertyListFile(*path), *keyPath);
}

LuaResult getValue(LuaPluginAPI&, const LuaArguments& arguments)
{
    return withKeyPath(
        arguments, 2, [](const PropertyListFile& file, const PropertyListKeyPath& keyPath) {
            // A key path that leads nowhere gives nil and no failure. What is found goes through
            // the same conversion as the result of read.
            const auto value = keyPath.find(file.read());
            return LuaResult(value ? PropertyListFile::forLua(*value) : Value());
        });
}

LuaResult hasKey(LuaPluginAPI&, const LuaArguments& arguments)
{
    return withKeyPath(
        arguments, 2, [](const PropertyListFile& file, const PropertyListKeyPath& keyPath) {
            // Only whether the key path leads to something counts, so the value needs no
            // conversion for Lua.
            return LuaResult(keyPath.find(file.read()).has_value());
        });
}

LuaResult change(
    const LuaArguments& arguments, qsizetype leastCount, const std::optional<Value>& value)
{
    return withKeyPath(arguments, leastCount,
        [&](const PropertyListFile& file, const PropertyListKeyPath& keyPath) {
            // An empty key path names no entry within the file, so it is refused before anything
            // is read or written.
            if (keyPath.isEmpty())
                return LuaResult::failure("keyPath must not be empty");
            // std::nullopt as the value stands for removal. The file itself changes only in write,
            // after the new content is complete.
            file.write(keyPath.changed(file.read(), value));
            return LuaResult(true);
        });
}

LuaResult setValue(LuaPluginAPI&, const LuaArguments& arguments)
{
    // A null value becomes std::nullopt, so setting a key to null takes the same way as
    // removeValue.
    const auto& value = arguments.valueUnlessFailed(2);
    return change(arguments, 3, value.isNull() ? std::nullopt : std::optional(value));
}

LuaResult removeValue(LuaPluginAPI&, const LuaArguments& arguments)
{
    return change(arguments, 2, std::nullopt);
}

}

const LuaAPIModule& plistModule()
{
    static const LuaAPIModule module {
        .path = "app.plist",
        .permission = "plist",
        .functions = {
            { .name = "read", .handler = read },
            { .name = "write", .handler = write, .failureValue = false, .takesFunctions = false },
            { .name = "getValue", .handler = getValue },
            { .name = "setValue", .handler = setValue, .failureValue = false, .takesFunctions = false },
            { .name = "removeValue",
                .since = "1.3.0",
                .handler = removeValue,
                .failureValue = false },
            { .name = "hasKey", .since = "1.3.0", .handler = hasKey, .failureValue = false },
        },
    };
    return module;
}
