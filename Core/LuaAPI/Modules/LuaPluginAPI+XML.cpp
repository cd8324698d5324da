#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/TextFile.h"
#include "Core/LuaAPI/XmlTree.h"

namespace {

LuaResult parse(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [text] = arguments.all<QString>("Missing text argument");
    return XmlTree::parse(text);
}

LuaResult parseFile(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Missing path argument");
    const auto text = TextFile::readData(path);
    if (!text)
        return LuaResult::failure("Failed to decode file as UTF-8: " + path);
    try {
        return XmlTree::parse(*text);
    } catch (const AppError& error) {
        return LuaResult::failure(path + ": " + error.text());
    }
}

LuaResult generate(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto root = arguments.options(0);
    if (!root)
        return LuaResult::failure("Missing document table argument");
    return XmlTree::text(root.asValue());
}

}

const LuaAPIModule& xmlModule()
{
    static const LuaAPIModule module {
        .path = "app.xml",
        .functions = {
            { .name = "parse", .handler = parse },
            { .name = "parseFile", .handler = parseFile },
            { .name = "generate", .handler = generate, .takesFunctions = false },
        },
    };
    return module;
}
