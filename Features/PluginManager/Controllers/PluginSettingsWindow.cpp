#include "Features/PluginManager/Controllers/PluginSettingsWindow.h"

#include "Core/Data/Notifications.h"
#include "Core/PluginHost/PluginManager.h"
#include "Core/Plugins/PluginConfigCache.h"
#include "Core/Plugins/PluginSettings.h"
#include "Core/UI/FormDialogController.h"
#include "Core/UI/FormField.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Values/WrittenText.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"

namespace {

struct OpenForm {
    std::shared_ptr<FormDialogController> dialog;
    /// As the manifest declares them.
    Value::List declared;
    /// With the values that it showed first.
    Value::List fields;
    Value::Dictionary shown;
};

/// By plugin id.
QHash<QString, OpenForm>& openForms()
{
    static auto* forms = new QHash<QString, OpenForm>;
    return *forms;
}

/// The name under which the form answers a field's value.
QString nameOf(const Value& field)
{
    const auto id = field["id"].text();
    return id ? *id : field["key"].text().value_or(QString());
}

Value::Dictionary storedSettings(const QString& pluginId)
{
    try {
        return PluginSettings(pluginId).loadAll();
    } catch (const AppError& error) {
        Log::warning("[PluginSettingsWindow] Failed to load current settings: ", error);
        return {};
    }
}

/// One element that is no field makes the whole list unusable.
Value::List declaredFields(const Value& config)
{
    const auto fields = config["fields"].list().value_or(Value::List());
    const bool isUsable = std::ranges::all_of(
        fields, [](const Value& field) { return field.kind() == Value::Kind::Dictionary; });
    return isUsable ? fields : Value::List();
}

/// Can the field show it? An earlier version of the plugin may have had another type there, or
/// other options.
bool isValueOf(Value field, const Value& value)
{
    constexpr int anyWidth = 400;
    field.insert("default", value);
    const FormFieldDescription description(field, anyWidth);
    const std::unique_ptr<FormField> filled(
        description.isComplete() ? FormField::make(description) : nullptr);
    if (!filled || description.unreadKeys().contains("default"))
        return false;
    return description.type != QLatin1String("select") || filled->value() == writtenText(value);
}

Value::List fieldsWithValues(const Value& config, const QString& pluginId)
{
    const auto stored = storedSettings(pluginId);
    auto fields = declaredFields(config);
    for (auto& field : fields) {
        for (const auto& name : { nameOf(field), field["key"].text().value_or(QString()) }) {
            const auto value = stored.constFind(name);
            if (name.isEmpty() || value == stored.cend())
                continue;
            if (isValueOf(field, *value))
                field.insert("default", *value);
            break;
        }
    }
    return fields;
}

template <class Fits> void closeFormsUnless(Fits fits)
{
    openForms().removeIf([&](const auto& open) {
        const auto config = PluginConfigCache::shared().localizedSettingsConfig(open.key());
        return !config || !fits(*config, open);
    });
}

/// They would put the old values over those of a restored backup.
void closeOutdatedForms(const Notification&)
{
    closeFormsUnless([](const Value& config, const auto& open) {
        return fieldsWithValues(config, open.key()) == open->fields;
    });
}

/// The plugin may have gone, or its new version may have other settings. What somebody is typing
/// can still be saved then.
void closeStrayForms(const Notification&)
{
    closeFormsUnless([](const Value& config, const auto& open) {
        return declaredFields(config) == open->declared
            || open->dialog->collectValues() != open->shown;
    });
}

void save(const Plugin& plugin, const Value::List& fields, const Value::Dictionary& shown,
    const Value::Dictionary& values)
{
    if (!Plugin::installed(plugin.id))
        throw PluginManager::makeError(localized("插件「%@」没有安装。", plugin.id));
    plugin.settings().change([&](Value::Dictionary& settings) {
        for (const auto& field : fields) {
            const auto name = nameOf(field);
            const auto value = values.value(name);
            const auto stored = settings.constFind(name);
            // The plugin has set it meanwhile, and the user has left it alone.
            if (stored != settings.cend() && *stored != field["default"]
                && value == shown.value(name) && isValueOf(field, *stored))
                continue;
            // A field without a value, such as an emptied number, has no entry.
            if (value.isNull())
                settings.remove(name);
            else
                settings.insert(name, value);
        }
    });
}

/// What the user has typed into a form that couldn't be saved.
struct Draft {
    Value::Dictionary shownBefore;
    Value::Dictionary typed;
};

Value::List withTyped(Value::List fields, const Value::Dictionary& typed)
{
    for (auto& field : fields) {
        if (const auto name = nameOf(field); !name.isEmpty())
            field.insert("default", typed.value(name));
    }
    return fields;
}

void openForm(const Plugin& plugin, const QPointer<QWidget>& owner, const Value& config,
    const Value::List& fields, const std::optional<Draft>& draft = {})
{
    const auto title
        = config["title"].text().value_or(localized("%@ - 设置", plugin.localizedName()));
    const auto form = std::make_shared<FormDialogController>(
        title, draft ? withTyped(fields, draft->typed) : fields);
    const auto shown = draft ? draft->shownBefore : form->collectValues();
    openForms().insert(plugin.id, { form, declaredFields(config), fields, shown });
    const auto submit = [=](const Value::Dictionary& values) {
        openForms().remove(plugin.id);
        try {
            save(plugin, fields, shown, values);
            Log::info("[PluginSettingsWindow] Settings saved successfully");
        } catch (const std::exception& error) {
            Log::error("[PluginSettingsWindow] Failed to save settings: ", error);
            const Alert message {
                .message = localized("错误"),
                .detail = localized("保存设置失败：%@", errorText(error)),
                .style = Alert::Style::Critical,
                .buttons = { localized("确定") },
            };
            message.ask(owner, [=](int) {
                if (Plugin::installed(plugin.id) && !openForms().contains(plugin.id))
                    openForm(plugin, owner, config, fields, Draft { shown, values });
            });
        }
    };
    form->showNonBlocking({}, submit, [id = plugin.id] {
        openForms().remove(id);
        Log::info("[PluginSettingsWindow] User cancelled settings dialog");
    });
}

}

void PluginSettingsWindow::show(const Plugin& plugin, QWidget* owner)
{
    Log::info("[PluginSettingsWindow] Showing settings for plugin: ", plugin.id);
    if (const auto open = openForms().constFind(plugin.id); open != openForms().cend()) {
        DesktopWindows::activate(open->dialog->panel());
        return;
    }
    const auto config = PluginConfigCache::shared().localizedSettingsConfig(plugin.id);
    if (!config) {
        Log::error("[PluginSettingsWindow] Failed to load settings config for plugin: ", plugin.id);
        Alert::tell(
            owner, localized("错误"), localized("无法加载插件设置配置"), Alert::Style::Critical);
        return;
    }
    static const auto restores
        = notificationStream(Notifications::settingDidRestore).bind(closeOutdatedForms);
    static const auto changes
        = notificationStream(Notifications::pluginDidChanged).bind(closeStrayForms);
    openForm(plugin, owner, *config, fieldsWithValues(*config, plugin.id));
}
