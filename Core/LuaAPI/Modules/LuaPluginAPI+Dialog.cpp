#include "Core/LuaAPI/ChosenItems.h"
#include "Core/LuaAPI/FormModule.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/UI/MainAppService.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Dialogs/FilePanel.h"

namespace {

LuaResult alert(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto config = arguments.options(0);
    const auto title = config.shownText("title");
    const auto message = config.shownText("message");
    if (!title || !message) {
        Log::error("[LuaPluginAPI] app.dialog.alert: invalid config, expected {title, message, "
                   "buttons?, style?}");
        return LuaResult::failure("Invalid config: expected {title, message, buttons?, style?}");
    }
    const auto buttons = config.shownTexts("buttons");
    // One "OK" in place of several buttons would mean the first of them.
    const bool areSeveral = config.list("buttons")
        || !config.table("buttons").value_or(Value::Dictionary()).isEmpty();
    if (!buttons && areSeveral)
        return LuaResult::failure("The buttons must be a list of texts");
    const auto answer
        = MainAppService::shared().showAlert(*title, *message, buttons.value_or(QStringList()),
            config.text("style").value_or("info"), config.shownText("detail"));
    return answer > 0 ? LuaResult(answer) : api.cutShort();
}

/// Where a panel begins.
std::optional<QString> folderIn(const LuaOptions& options)
{
    const auto folder = options.text("directory");
    return folder ? std::optional(expandingTilde(*folder)) : std::nullopt;
}

QStringList allowedTypes(const LuaOptions& options)
{
    return plainExtensions(options.texts("allowedTypes").value_or(QStringList()));
}

/// A list where the plugin asked for several paths, else the first one.
LuaResult chosen(const std::optional<QStringList>& paths, bool allowsMultiple)
{
    if (!paths || paths->isEmpty())
        return Value();
    return allowsMultiple ? Value(*paths) : Value(paths->first());
}

LuaResult openFile(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto options = arguments.options(0);
    const auto allowsMultiple = options.boolean("allowsMultiple").value_or(false);
    const auto paths = MainAppService::shared().showOpenPanel(options.shownText("title"),
        options.shownText("message"), folderIn(options), allowedTypes(options), allowsMultiple);
    return chosen(paths, allowsMultiple);
}

LuaResult saveFile(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto options = arguments.options(0);
    return MainAppService::shared().showSavePanel(options.shownText("title"),
        options.shownText("message"), folderIn(options), options.shownText("nameFieldLabel"),
        options.shownText("nameFieldValue"), allowedTypes(options));
}

LuaResult chooseFolder(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto options = arguments.options(0);
    const auto allowsMultiple = options.boolean("allowsMultiple").value_or(false);
    const auto paths = MainAppService::shared().showFolderPanel(options.shownText("title"),
        options.shownText("message"), folderIn(options), allowsMultiple);
    return chosen(paths, allowsMultiple);
}

LuaResult choose(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto given = arguments.list(0);
    if (!given || given->isEmpty())
        return LuaResult::failure("Missing items argument");
    // What can't be shown counts for nothing, in the positions neither.
    Value::List items;
    QStringList titles;
    for (const auto& item : *given) {
        const auto title = writtenText(item);
        if (const auto shown = title ? title : writtenText(item["text"])) {
            items.append(item);
            titles.append(*shown);
        }
    }
    if (items.isEmpty())
        return LuaResult::failure("No valid items provided");

    const auto options = arguments.options(1);
    const auto isMultiple = options.boolean("multiSelect").value_or(false);
    const auto positions = MainAppService::shared().showChooserDialog(
        options.shownText("title").value_or(localized("选择")),
        options.shownText("message").value_or(QString()), titles, isMultiple,
        options.integer("defaultIndex").value_or(0));
    return chosenItems(items, positions, isMultiple);
}

}

const LuaAPIModule& dialogModule()
{
    static const LuaAPIModule module {
        .path = "app.dialog",
        .functions = {
            { .name = "alert", .handler = alert },
            { .name = "form", .handler = FormModule::form },
            { .name = "openFile", .handler = openFile },
            { .name = "saveFile", .handler = saveFile },
            { .name = "chooseFolder", .handler = chooseFolder },
            { .name = "choose", .handler = choose },
        },
        .setup = FormModule::setup,
    };
    return module;
}
