#include "Core/LuaAPI/FormModule.h"
#include "Core/LuaAPI/PluginCallback.h"
#include "Core/LuaAPI/PluginWork.h"
#include "Core/UI/RemoteForms.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"

namespace {

const auto logTag = QStringLiteral("[LuaPluginAPI+Dialog]");
const auto idKey = QStringLiteral("__form_id");

struct FormCallbacks {
    PluginCallback onLoad;
    PluginCallback onSubmit;
    PluginCallback onCancel;

    bool areGiven() const { return onLoad.isGiven() || onSubmit.isGiven() || onCancel.isGiven(); }
};

/// Nothing unless it is a list of tables.
std::optional<Value::List> readFields(const Value& given)
{
    const auto fields = given.list();
    const auto isField = [](const Value& item) { return item.dictionary().has_value(); };
    return fields && std::ranges::all_of(*fields, isField) ? fields : std::nullopt;
}

/// Waits for the user's answer.
LuaResult waitForValues(const QString& formId)
{
    while (true) {
        const auto event = RemoteForms::shared().waitForEvent(formId);
        if (event.type == "onSubmit")
            return event.data.value_or(Value::Dictionary());
        if (!event.type || event.type == "onCancel")
            return Value();
    }
}

/// Keeps the form for its return, should the plugin fail to use what was entered.
class SubmittedForm {
public:
    explicit SubmittedForm(const QString& formId)
        : m_formId(formId)
    {
    }
    Q_DISABLE_COPY_MOVE(SubmittedForm)
    ~SubmittedForm()
    {
        // Once it is back it may be submitted again at any time.
        if (!m_isBack)
            RemoteForms::shared().endSubmitted(m_formId);
    }

    void bringBack()
    {
        m_isBack = true;
        RemoteForms::shared().reopen(m_formId);
    }

private:
    const QString m_formId;
    bool m_isBack = false;
};

/// Hands what happens on the form to the plugin's functions, until it has ended.
void pollFormEvents(const std::shared_ptr<LuaPluginAPI>& api, const QString& formId,
    const Value& handle, const FormCallbacks& callbacks)
{
    const auto tellFailure = [api](const LuaError& error) { api->showFailure(error); };
    while (true) {
        const auto event = RemoteForms::shared().waitForEvent(formId);
        Log::info("[Dialog] pollFormEvents got event: ", event.type.value_or("nil"));
        if (!event.type) {
            Log::info("[Dialog] Form event poll ended for: ", formId);
            return;
        }
        Log::info("[Dialog] Processing event: ", *event.type, " for form: ", formId);
        if (event.type == "onSubmit") {
            // Both go with the call.
            const auto work = std::make_shared<PluginWork>(api->dialogs(), api->currentPlugin());
            const auto submitted = std::make_shared<SubmittedForm>(formId);
            // The form has gone, and nothing else would show that its time is still to come.
            api->postForUser([] {}, ProgressPanel::Cancelling::Impossible);
            // Not sooner: a timer that still runs has other values, from before.
            api->queue()->post([=] { RemoteForms::shared().takeCorrections(formId); });
            return callbacks.onSubmit.post({ event.data.value_or(Value::Dictionary()) },
                [=, work = work](const LuaError& error) {
                    // Before the message, which lies in front of it.
                    submitted->bringBack();
                    tellFailure(error);
                    GlobalQueue::post([=] { pollFormEvents(api, formId, handle, callbacks); });
                });
        }
        if (event.type == "onCancel")
            return callbacks.onCancel.post();
        if (callbacks.onLoad.isGiven())
            Log::info("[Dialog] Calling onLoad callback");
        // Else people would wait for the fields that it should have filled.
        callbacks.onLoad.post({ handle }, [=](const LuaError& error) {
            if (RemoteForms::shared().endLoading(formId))
                tellFailure(error);
        });
    }
}

/// A change of one field, by a method of the form's handle.
LuaResult change(
    LuaPluginAPI& api, const LuaArguments& arguments, const char* method, const Value& properties)
{
    const auto formId = arguments.options(0).text(idKey);
    const auto fieldId = arguments.text(1);
    if (!formId || !fieldId || properties.isNull())
        return LuaResult::failure(QStringLiteral("Invalid arguments for ") + method);
    const auto note = "The form has no field “" + *fieldId + "” for " + method;
    const auto isMissing = [weak = api.weak_from_this(), note] {
        if (const auto api = weak.lock())
            api->queue()->post([=] { api->noteOnce(note); });
    };
    RemoteForms::shared().updateField(*formId, *fieldId, properties, isMissing);
    return LuaResult::nothing();
}

/// Null when the argument is of another kind.
template <class T> Value property(const char* name, const std::optional<T>& value)
{
    return value ? Value::dictionary({ { name, *value } }) : Value();
}

/// The choices of a field. Without any, Lua has an empty table, which is no list.
std::optional<QStringList> choicesIn(const Value& given)
{
    return given == Value::Dictionary() ? QStringList() : writtenTexts(given);
}

LuaResult updateField(LuaPluginAPI& api, const LuaArguments& arguments)
{
    auto properties = arguments.options(2).asValue(
        { "loading", "options", "value", "text", "enabled", "placeholder" });
    if (const auto choices = choicesIn(properties["options"]))
        properties.insert("options", *choices);
    return change(api, arguments, "updateField", properties);
}

LuaResult setFieldValue(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto value = arguments.count() > 2 ? std::optional(arguments.value(2)) : std::nullopt;
    return change(api, arguments, "setFieldValue", property("value", value));
}

LuaResult setFieldOptions(LuaPluginAPI& api, const LuaArguments& arguments)
{
    auto properties = property("options", choicesIn(arguments.value(2)));
    if (const auto defaultValue = arguments.shownText(3); defaultValue && !properties.isNull())
        properties.insert("value", *defaultValue);
    return change(api, arguments, "setFieldOptions", properties);
}

LuaResult setFieldLoading(LuaPluginAPI& api, const LuaArguments& arguments)
{
    return change(api, arguments, "setFieldLoading", property("loading", arguments.boolean(2)));
}

LuaResult setFieldEnabled(LuaPluginAPI& api, const LuaArguments& arguments)
{
    return change(api, arguments, "setFieldEnabled", property("enabled", arguments.boolean(2)));
}

LuaResult setFieldPlaceholder(LuaPluginAPI& api, const LuaArguments& arguments)
{
    return change(
        api, arguments, "setFieldPlaceholder", property("placeholder", arguments.shownText(2)));
}

LuaResult close(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto formId = arguments.options(0).text(idKey);
    if (!formId)
        return LuaResult::failure("Invalid arguments for close");
    RemoteForms::shared().close(*formId);
    return LuaResult::nothing();
}

}

LuaResult FormModule::form(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto config = arguments.options(0);
    if (!config)
        return LuaResult::failure("Missing form config argument");
    const auto title = config.shownText("title");
    const auto fields = readFields(config.value("fields"));
    if (!title || !fields) {
        Log::error("[LuaPluginAPI] Invalid form config");
        return LuaResult::failure("Invalid form config: expected {title, fields}");
    }

    FormCallbacks callbacks { { config, "onLoad", logTag, api },
        { config, "onSubmit", logTag, api }, { config, "onCancel", logTag, api } };
    QString formId;
    // In one go, so that whatever is on the screen can be closed.
    const std::function<void()> show = [&] {
        formId = RemoteForms::shared().show(*title, *fields, config.number("width").value_or(500),
            config.number("maxHeight").value_or(500),
            callbacks.areGiven() ? api.pluginId() : QString());
        // The plugin waits for the answer, so nothing of it could fill the fields.
        if (!callbacks.areGiven())
            RemoteForms::shared().endLoading(formId);
        api.addRunEnding([formId] { RemoteForms::shared().closeUnlessFilledIn(formId); });
        for (const auto& [type, keys] : RemoteForms::shared().unreadProperties(formId)) {
            const auto kind = type.isEmpty() ? QString() : "“" + type + "” ";
            api.noteUnreadOptions("A " + kind + "field of app.dialog.form", keys);
        }
    };
    if (!callbacks.areGiven()) {
        MainQueue::sync(AwaitedDialogs::opening(show));
        return waitForValues(formId);
    }
    MainQueue::sync(show);
    callbacks.onLoad.setLoadedForm(formId);
    const auto handle
        = Value::dictionary({ { idKey, formId }, { "__type", QStringLiteral("FormHandle") } });
    // Holds the plugin: its form outlives an update, and the callbacks still run.
    GlobalQueue::post([plugin = api.shared_from_this(), formId, handle, callbacks] {
        pollFormEvents(plugin, formId, handle, callbacks);
    });
    return handle;
}

void FormModule::setup(LuaPluginAPI& api)
{
    api.registerHiddenFunctions(
        { { .name = "updateField", .handler = updateField },
            { .name = "setFieldValue", .handler = setFieldValue },
            { .name = "setFieldOptions", .handler = setFieldOptions },
            { .name = "setFieldLoading", .handler = setFieldLoading },
            { .name = "setFieldEnabled", .handler = setFieldEnabled },
            { .name = "setFieldPlaceholder", .handler = setFieldPlaceholder },
            { .name = "close", .handler = close } },
        "__form");
    api.engine().execute(R"lua(
        local methods = {}
        for name, method in pairs(__form) do
            methods[name] = function(self, ...) return method(self, ...) end
        end
        __FormHandleMT = { __index = methods }
    )lua");
}
