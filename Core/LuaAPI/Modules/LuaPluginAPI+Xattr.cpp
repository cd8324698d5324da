#include "Core/LuaAPI/FinderTags.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Platform/Base/SystemError.h"
#include "Platform/Base/Values/Base64.h"
#include "Platform/Base/Values/Utf8.h"

namespace {

ExtendedAttributes attributesOf(const QString& path)
{
    return ExtendedAttributes(path, ExtendedAttributes::Links::Followed);
}

LuaResult missingPath() { return LuaResult::failure("Missing path argument"); }

LuaResult get(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path, name] = arguments.all<QString, QString>("Usage: xattr.get(path, name)");
    const auto value = attributesOf(path).value(name);
    // Lua would get only what stands before a null character.
    const bool isText = value.isValidUtf8() && !value.contains('\0');
    return isText ? textFromUtf8(value) : Base64::text(value);
}

LuaResult set(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path, name, value]
        = arguments.all<QString, QString, QString>("Usage: xattr.set(path, name, value)");
    attributesOf(path).setValue(name, value.toUtf8());
    return true;
}

LuaResult list(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto path = arguments.text(0);
    return path ? LuaResult(attributesOf(*path).names()) : missingPath();
}

LuaResult remove(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path, name] = arguments.all<QString, QString>("Usage: xattr.remove(path, name)");
    attributesOf(path).remove(name);
    return true;
}

LuaResult getTags(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto path = arguments.text(0);
    return path ? LuaResult(FinderTags(*path).names()) : missingPath();
}

LuaResult setTags(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path, tags]
        = arguments.all<QString, QStringList>("Usage: xattr.setTags(path, tags)");
    FinderTags(path).set(tags);
    return true;
}

/// Changes one tag. Where the tags can't even be read, the failure begins with nil.
LuaResult changeTag(const LuaArguments& arguments, const QString& usage,
    void (FinderTags::*change)(const QString& name))
{
    const auto [path, tag] = arguments.all<QString, QString>(usage);
    FinderTags tags(path);
    try {
        tags.names();
    } catch (const SystemError& error) {
        return LuaResult::failure(error.text(), LuaErrorCode::OperationFailed, Value());
    }
    (tags.*change)(tag);
    return true;
}

LuaResult addTag(LuaPluginAPI&, const LuaArguments& arguments)
{
    return changeTag(arguments, "Usage: xattr.addTag(path, tag)", &FinderTags::add);
}

LuaResult removeTag(LuaPluginAPI&, const LuaArguments& arguments)
{
    return changeTag(arguments, "Usage: xattr.removeTag(path, tag)", &FinderTags::remove);
}

LuaResult getComment(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto path = arguments.text(0);
    return path ? LuaResult(FinderTags(*path).comment()) : missingPath();
}

LuaResult setComment(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path, comment]
        = arguments.all<QString, QString>("Usage: xattr.setComment(path, comment)");
    FinderTags(path).setComment(comment);
    return true;
}

}

const LuaAPIModule& xattrModule()
{
    static const LuaAPIModule module {
        .path = "app.xattr",
        .permission = "xattr",
        .functions = {
            { .name = "get", .handler = get },
            { .name = "set", .handler = set, .failureValue = false },
            { .name = "list", .handler = list },
            { .name = "remove", .handler = remove, .failureValue = false },
            { .name = "getTags", .handler = getTags },
            { .name = "setTags", .handler = setTags, .failureValue = false },
            { .name = "addTag", .handler = addTag, .failureValue = false },
            { .name = "removeTag", .handler = removeTag, .failureValue = false },
            { .name = "getComment", .handler = getComment },
            { .name = "setComment", .handler = setComment, .failureValue = false },
        },
    };
    return module;
}
