#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/TextFile.h"
#include "Core/LuaAPI/XmlTree.h"

#include <algorithm>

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

/// So authors hear of misspelt keys at any depth.
void noteKeys(const LuaOptions& element)
{
    element.asValue({ "tag", "attributes", "text", "children" });
    if (const auto children = element.optionsList("children"))
        std::ranges::for_each(*children, noteKeys);
}

LuaResult generate(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto root = arguments.options(0);
    if (!root)
        return LuaResult::failure("Missing document table argument");
    noteKeys(root);
    return XmlTree::text(arguments.value(0));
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
