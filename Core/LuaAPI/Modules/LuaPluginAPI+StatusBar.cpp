#include "Core/Data/Notifications.h"
#include "Core/LuaAPI/HandleRegistry.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/PluginWork.h"
#include "Core/Plugins/PluginConsentQuestion.h"
#include "Core/UI/PanelItems.h"
#include "Core/UI/StatusBarMenu.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"
#include "Platform/Images/PictureFile.h"
#include "Platform/Images/Symbols.h"

namespace {

const auto logTag = QStringLiteral("[LuaPluginAPI+StatusBar]");

/// What a plugin gave with its menus; perhaps nothing.
struct MenuCallbacks {
    std::map<QString, std::optional<LuaFunction>> functions = {};

    /// With the entry and the name of its menu.
    void call(const Value::List& arguments) const
    {
        const auto function = functions.find(arguments[1].text().value_or(QString()));
        if (function == functions.end())
            return;
        // A copy: the function may replace itself.
        if (const auto current = function->second)
            current->call({ arguments[0] });
    }
};

/// One item of a plugin. It leaves the panel with this object.
struct StatusBarEntry {
    StatusBarEntry(QString id, std::optional<QString> title, std::optional<QString> tooltip,
        NotificationHandler clicked)
        : id(std::move(id))
        , title(std::move(title))
        , tooltip(std::move(tooltip))
        , clicks(Notifications::statusBarItemClicked, std::move(clicked))
    {
    }
    ~StatusBarEntry()
    {
        // The main thread may be waiting for the end of this plugin.
        MainQueue::post([id = id] { Outcome<void>::of([&] { PanelItems::shared().remove(id); }); });
    }

    const QString id;
    std::optional<QString> title;
    std::optional<QString> tooltip;
    MenuCallbacks callback;
    const DistributedNotificationObserver clicks;
};

HandleRegistry<StatusBarEntry>& statusBarEntries()
{
    static auto* registry = new HandleRegistry<StatusBarEntry>({
        .type = "StatusBarItem",
        .idKey = "__statusbar_id",
        .stopFunction = "__statusbar_delete",
        .method = "delete",
        .limit = 3,
        .limitMessage = "Maximum status bar item limit reached (3)",
        .notFoundMessage = "Status bar item not found: ",
        .logTag = logTag,
        .started = "Created status bar item ",
        .stopped = "Deleted status bar item ",
        .cleanedUp = "Cleanup deleted status bar item ",
        .plural = "status bar items",
    });
    return *registry;
}

QImage loadIcon(const QString& path)
{
    if (!Files::exists(path)) {
        Log::error(logTag, " Icon file not found: ", path);
        return {};
    }
    const auto picture = PictureFile::load(path);
    if (picture.isNull())
        Log::error(logTag, " Failed to load icon: ", path);
    return picture;
}

StatusBarIcon readIcon(const std::optional<QString>& icon)
{
    if (!icon)
        return {};
    if (icon->startsWith("sf:"))
        return { .symbol = icon->mid(3) };
    return { .picture = loadIcon(*icon) };
}

bool isDrawn(const StatusBarIcon& icon)
{
    return icon.symbol ? Symbols::exists(*icon.symbol) : !icon.picture.isNull();
}

void clicked(const HandleAddress& address, const QString& pluginId,
    const std::weak_ptr<LuaPluginAPI>& plugin, const Value& click)
{
    const auto api = plugin.lock();
    const auto menuItemId = click[StatusBarItemClick::menuItemKey].text();
    if (click[StatusBarItemClick::itemKey].text() != address.id
        || click[StatusBarItemClick::pluginIdKey].text() != pluginId || !menuItemId || !api)
        return;
    // Else its work would begin after the answer, when nobody expects it any more.
    if (api->dialogs()->bringToFront() || bringPluginConsentToFront(pluginId))
        return;
    const auto work = std::make_shared<PluginWork>(api->dialogs(), api->currentPlugin());
    const auto failed = [id = address.id, menuItemId, plugin, work](const LuaError& error) {
        Log::error(
            logTag, " Menu callback error for ", id, "/", *menuItemId, ": ", errorText(error));
        if (const auto api = plugin.lock())
            api->showFailure(error);
    };
    const auto menu = click[StatusBarItemClick::menuKey];
    api->postForUser([=] { statusBarEntries().call(address, { *menuItemId, menu }, failed); });
}

LuaResult create(LuaPluginAPI& api, const LuaArguments& arguments)
{
    if (!api.currentPlugin())
        return LuaResult::failure("No plugin context");
    if (statusBarEntries().isFull(api))
        return statusBarEntries().limitFailure();
    const auto options = arguments.options(0);
    const auto title = options.shownText("title");
    const auto tooltip = options.shownText("tooltip");
    const auto icon = options.text("icon");
    auto drawing = readIcon(icon);
    const bool isFound = !icon || isDrawn(drawing);
    // Without a title either, nobody could see the item.
    if (!isFound && !title)
        drawing = { .symbol = "puzzlepiece.extension" };
    const auto pluginId = api.pluginId();
    const auto id = PanelItems::shared().create(title, drawing, tooltip, pluginId);
    const HandleAddress address { api.number(), id, api.queue() };
    const auto item = statusBarEntries().add(address,
        std::make_shared<StatusBarEntry>(id, title, tooltip,
            [address, pluginId, plugin = api.weak_from_this()](const Notification& notification) {
                clicked(address, pluginId, plugin, notification.info);
            }));
    if (!isFound)
        return LuaResult::failure(
            "Failed to load icon: " + *icon, LuaErrorCode::OperationFailed, item);
    return item;
}

LuaResult list(LuaPluginAPI& api, const LuaArguments&)
{
    return statusBarEntries().list(api, [](const QString& id, const StatusBarEntry& entry) {
        auto description = Value::dictionary({ { "id", id } });
        if (entry.title)
            description.insert("title", *entry.title);
        if (entry.tooltip)
            description.insert("tooltip", *entry.tooltip);
        return description;
    });
}

/// Throws when the plugin has no such item.
std::shared_ptr<StatusBarEntry> entryOf(const LuaPluginAPI& api, const QString& id)
{
    auto entry = statusBarEntries().find(api.number(), id);
    if (!entry)
        throw AppError("LuaPluginAPI", 0, "Status bar item not found: " + id);
    return entry;
}

/// A method with one text.
template <class Set> LuaHandler textSetter(Set set)
{
    return [set](LuaPluginAPI& api, const LuaArguments& arguments) -> LuaResult {
        const auto id = arguments.text(0);
        const auto text = arguments.shownText(1);
        if (!id || !text)
            return LuaResult::failure("Invalid arguments");
        set(*entryOf(api, *id), *text);
        return true;
    };
}

void setTitle(StatusBarEntry& entry, const QString& title)
{
    PanelItems::shared().setTitle(entry.id, title);
    entry.title = title;
}

void setTooltip(StatusBarEntry& entry, const QString& tooltip)
{
    PanelItems::shared().setTooltip(entry.id, tooltip);
    entry.tooltip = tooltip;
}

/// No text takes the icon away.
void setIcon(StatusBarEntry& entry, const QString& icon)
{
    const auto drawing = icon.isEmpty() ? StatusBarIcon() : readIcon(icon);
    // Without its picture nobody could find the item any more.
    if (!icon.isEmpty() && !isDrawn(drawing))
        throw AppError("LuaPluginAPI", 0, "Failed to load icon: " + icon);
    PanelItems::shared().setIcon(entry.id, drawing);
}

LuaResult setMenu(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto id = arguments.text(0);
    const auto entries = arguments.list(1);
    const auto descriptions = arguments.optionsList(1);
    if (!id || !entries || !descriptions)
        return LuaResult::failure("Invalid arguments");
    for (const auto& description : *descriptions)
        description.asValue(statusBarMenuOptions);
    if (!api.currentPlugin())
        return LuaResult::failure("No plugin context");
    const auto entry = entryOf(api, *id);
    const auto menus = PanelItems::shared().setMenu(*id, *entries, api.pluginId());
    auto& functions = entry->callback.functions;
    std::erase_if(
        functions, [&](const auto& function) { return function.first != menus.openedLast; });
    functions[menus.current] = arguments.function(2);
    return true;
}

void setup(LuaPluginAPI& api)
{
    statusBarEntries().install(api);
    const auto method = [](const char* name, LuaHandler handler) -> LuaAPIFunc {
        return { .name = QStringLiteral("__statusbar_") + name,
            .handler = std::move(handler),
            .failureValue = false };
    };
    api.registerHiddenFunctions({
        method("setTitle", textSetter(setTitle)),
        method("setIcon", textSetter(setIcon)),
        method("setTooltip", textSetter(setTooltip)),
        method("setMenu", setMenu),
    });
    api.engine().execute(R"lua(
        local methods = __StatusBarItemMT.__index
        function methods.setTitle(self, text) return __statusbar_setTitle(self.__statusbar_id, text) end
        function methods.setIcon(self, icon) return __statusbar_setIcon(self.__statusbar_id, icon) end
        function methods.setTooltip(self, text) return __statusbar_setTooltip(self.__statusbar_id, text) end
        function methods.setMenu(self, items, callback)
            return __statusbar_setMenu(self.__statusbar_id, items, callback)
        end
    )lua");
}

}

const LuaAPIModule& statusBarModule()
{
    static const LuaAPIModule module {
        .path = "app.statusbar",
        .permission = "statusbar",
        .functions = {
            { .name = "create", .handler = create },
            statusBarEntries().stopAllFunction("deleteAll"),
            { .name = "list", .handler = list },
        },
        .setup = setup,
    };
    return module;
}
