#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/LuaAPI/SharingServices.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Queues/MainQueue.h"

using namespace std::chrono_literals;

namespace {

/// One text or a list of texts; anything else gives no items.
QList<SharedItem> sharedItems(const LuaArguments& arguments, qsizetype position)
{
    const auto text = arguments.text(position);
    const auto texts
        = text ? QStringList { *text } : arguments.texts(position).value_or(QStringList());
    QList<SharedItem> items;
    for (const auto& text : texts)
        items.append(SharedItem::of(text));
    return items;
}

/// The answer of the main thread: an error message, or an empty text.
LuaResult waitFor(const Answer<QString>& answer)
{
    const auto error
        = LuaPluginAPI::operationWait(answer, OperationTimeout::sharePanel, "share panel");
    if (!error)
        return LuaResult::failure("Share panel timed out");
    return error->isEmpty() ? LuaResult(true) : LuaResult::failure(*error);
}

LuaResult show(LuaPluginAPI&, const LuaArguments& arguments)
{
    if (arguments.count() == 0)
        return LuaResult::failure("Missing items argument");
    const auto items = sharedItems(arguments, 0);
    if (items.isEmpty())
        return LuaResult::failure("No valid items to share");
    const Answer<QString> answer;
    MainQueue::post([items, answer] {
        // The menu returns only when the user is done; the plugin goes on meanwhile.
        MainQueue::postAfter(500ms, [answer] { answer.give({}); });
        SharingServices::showMenu(items);
    });
    return waitFor(answer);
}

LuaResult services(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto items
        = arguments.count() == 0 ? QList { SharedItem::of({}) } : sharedItems(arguments, 0);
    Value::List services;
    for (const auto& service : SharingServices::takers(items))
        services.append(
            Value::dictionary({ { "name", service->name() }, { "title", service->title() } }));
    return services;
}

LuaResult sendTo(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [name] = arguments.all<QString>("Missing service name argument");
    if (arguments.count() < 2)
        return LuaResult::failure("Missing items argument");
    const auto items = sharedItems(arguments, 1);
    if (items.isEmpty())
        return LuaResult::failure("No valid items to share");
    const Answer<QString> answer;
    MainQueue::post([name = name, items, answer] {
        const auto service = SharingServices::find(name, items);
        if (!service && name.toLower() == "email") {
            answer.give(localized("没有安装可以发送电子邮件的应用。"));
        } else if (!service) {
            answer.give("Sharing service not found: " + name);
        } else if (!service->acceptsAll(items) || !service->start(items)) {
            answer.give("Service cannot perform with given items");
        } else {
            answer.give({});
        }
    });
    return waitFor(answer);
}

}

const LuaAPIModule& shareModule()
{
    static const LuaAPIModule module {
        .path = "app.share",
        .permission = "share",
        .functions = {
            { .name = "show", .handler = show, .failureValue = false },
            { .name = "services", .handler = services },
            { .name = "sendTo", .handler = sendTo, .failureValue = false },
        },
    };
    return module;
}
