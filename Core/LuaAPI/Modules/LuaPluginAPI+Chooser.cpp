/*
 * Shows a plugin's items in the app's chooser and hands back what was picked. The arguments are
 * checked first, then the chooser answers with positions in the list, which chosenItems() turns
 * into the result.
 */
#include "Core/LuaAPI/ChosenItems.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/UI/MainAppService.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Values/WrittenText.h"

#include <algorithm>

namespace {

constexpr double usualWidth = 500;

LuaResult show(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto items = arguments.list(0);
    if (!items || items->isEmpty() || !arguments.optionsList(0))
        return LuaResult::failure("Missing items argument (array of {text, ...})");
    // One readable item is enough; a list with neither text nor subText in any item is refused
    // before the chooser opens.
    const auto isReadable
        = [](const Value& item) { return writtenText(item["text"]) || writtenText(item["subText"]); };
    if (std::ranges::none_of(*items, isReadable))
        return LuaResult::failure("The items have no text");
    const auto options = arguments.options(1);
    const auto isMultiple = options.boolean("multiSelect").value_or(false);
    // The positions refer to the items as passed, so the list must stay unchanged up to
    // chosenItems().
    const auto positions
        = MainAppService::shared().showChooser(options.shownText("title").value_or(QString()),
            options.shownText("placeholder").value_or(localized("搜索...")), *items, isMultiple,
            options.number("width").value_or(usualWidth));
    return chosenItems(*items, positions, isMultiple);
}

}

const LuaAPIModule& chooserModule()
{
    static const LuaAPIModule module {
        .path = "app.chooser",
        .permission = "chooser",
        .functions = { { .name = "show", .handler = show } },
    };
    return module;
}
