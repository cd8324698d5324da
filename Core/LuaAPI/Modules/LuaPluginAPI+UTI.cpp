#include "Core/LuaAPI/LuaAPIModules.h"
#include "Platform/Base/Files/UniformType.h"

namespace {

/// The text, unless there is none to give.
LuaResult found(const QString& text, const QString& complaint)
{
    return text.isEmpty() ? LuaResult::failure(complaint) : LuaResult(text);
}

QString identifierOf(const std::optional<UniformType>& type)
{
    return type ? type->identifier() : QString();
}

LuaResult fromExtension(LuaPluginAPI&, const LuaArguments& arguments)
{
    auto [extension] = arguments.all<QString>("Missing extension argument");
    if (extension.startsWith('.'))
        extension.remove(0, 1);
    return found(identifierOf(UniformType::ofExtension(extension)),
        "No UTI found for extension: " + extension);
}

LuaResult fromMimeType(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [mimeType] = arguments.all<QString>("Missing MIME type argument");
    return found(
        identifierOf(UniformType::ofMimeType(mimeType)), "No UTI found for MIME type: " + mimeType);
}

LuaResult toExtension(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [identifier] = arguments.all<QString>("Missing UTI argument");
    const auto type = UniformType::withIdentifier(identifier);
    return found(type ? type->extension() : QString(), "No extension found for UTI: " + identifier);
}

LuaResult toMimeType(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [identifier] = arguments.all<QString>("Missing UTI argument");
    const auto type = UniformType::withIdentifier(identifier);
    return found(type ? type->mimeType() : QString(), "No MIME type found for UTI: " + identifier);
}

LuaResult conforms(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto type = UniformType::withIdentifier(arguments.text(0).value_or(QString()));
    const auto parent = UniformType::withIdentifier(arguments.text(1).value_or(QString()));
    return type && parent && type->tree().contains(parent->identifier());
}

LuaResult forFile(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Missing path argument");
    return found(identifierOf(UniformType::ofFile(path)), "Cannot determine UTI for: " + path);
}

LuaResult description(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [identifier] = arguments.all<QString>("Missing UTI argument");
    const auto type = UniformType::withIdentifier(identifier);
    return found(
        type ? type->description() : QString(), "No description found for UTI: " + identifier);
}

}

const LuaAPIModule& utiModule()
{
    static const LuaAPIModule module {
        .path = "app.uti",
        .functions = {
            { .name = "fromExtension", .handler = fromExtension },
            { .name = "fromMimeType", .handler = fromMimeType },
            { .name = "toExtension", .handler = toExtension },
            { .name = "toMimeType", .handler = toMimeType },
            { .name = "conforms", .handler = conforms },
            { .name = "forFile", .handler = forFile },
            { .name = "description", .handler = description },
        },
    };
    return module;
}
