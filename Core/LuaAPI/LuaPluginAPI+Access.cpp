#include "Core/LuaAPI/LuaPluginAPI.h"
#include "Core/LuaAPI/SystemPermissionChecker.h"
#include "Core/Plugins/Plugin.h"
#include "Core/Plugins/PluginConsentManager.h"
#include "Core/Plugins/PluginConsentQuestion.h"
#include "Core/Plugins/PluginPermissionRegistry.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Windows/AwaitedDialogs.h"

namespace {

QString localizedPermission(const QString& name)
{
    const auto permission = PluginPermissionRegistry::permissionNamed(name);
    return permission ? permission->localizedName() : name;
}

}

QString LuaPluginAPI::textOfMissing(const QString& permission)
{
    return localized(
        "缺少「%@」插件权限，请在插件管理器中授权后重试", localizedPermission(permission));
}

std::optional<LuaResult> LuaPluginAPI::checkModuleAccess(
    const QString& permission, std::optional<SystemCapability> capability)
{
    if (const auto refused = checkPluginConsent(permission)) {
        return LuaResult::failure(textOfMissing(*refused), LuaErrorCode::PermissionDenied, Value());
    }
    if (!capability || SystemPermissionChecker::isAuthorized(*capability))
        return std::nullopt;
    if (m_currentPlugin && mayTellOf(*capability))
        SystemPermissionChecker::ensurePermission(*capability, m_currentPlugin->localizedName());
    return LuaResult::failure(SystemPermissionChecker::obstacle(*capability),
        LuaErrorCode::SystemPermissionNotGranted, Value());
}

bool LuaPluginAPI::mayTellOf(SystemCapability capability)
{
    std::scoped_lock lock(m_endingsMutex);
    const bool isFirst = m_toldCapabilities.insert(capability).second;
    if (m_runEndings)
        return m_toldInRun.insert(capability).second;
    // Plugins also look for these by themselves, and would tell it at each start of the program.
    return isFirst && capability != SystemCapability::Location
        && capability != SystemCapability::Bluetooth;
}

std::optional<QString> LuaPluginAPI::checkPluginConsent(const QString& permission)
{
    if (!m_currentPlugin || isAllowed(permission))
        return std::nullopt;
    if (!m_mayAsk)
        return permission;
    std::unique_lock lock(m_endingsMutex);
    // Before it, nobody asks for what only single functions need.
    const bool isAction = m_runEndings.has_value();
    lock.unlock();
    if (m_refusedInRun.contains(permission)
        || (!isAction
            && PluginConsentManager::shared().isWithdrawn(m_currentPlugin->id, permission))) {
        rememberRefusal(permission);
        return permission;
    }

    const auto isGone = [this] { return m_isGoing || m_engine->isAskedToEnd(); };
    const auto isAllowed = askForPluginConsent(*m_currentPlugin, permission, isGone);
    if (isAllowed == true)
        return std::nullopt;
    // Nobody has refused it, so nobody needs to hear what came of it.
    if (!isAllowed)
        m_wasCutShort = true;
    m_refusedInRun.insert(permission);
    rememberRefusal(permission);
    return permission;
}

void LuaPluginAPI::endQuestions()
{
    m_isGoing = true;
    m_dialogs->dismiss();
}

void LuaPluginAPI::rememberRefusal(const QString& permission)
{
    std::scoped_lock lock(m_endingsMutex);
    m_refusals.removeOne(permission);
    m_refusals.prepend(permission);
    if (!m_runEndings)
        m_refusedPermissions.insert(permission);
}

std::optional<QString> LuaPluginAPI::missingPermission() const
{
    std::unique_lock lock(m_endingsMutex);
    const auto refusals = m_refusals;
    lock.unlock();
    const auto missing = std::ranges::find_if_not(
        refusals, [this](const QString& permission) { return isAllowed(permission); });
    return missing == refusals.end() ? std::nullopt : std::optional(*missing);
}

bool LuaPluginAPI::isAllowed(const QString& permission) const
{
    const auto definition = PluginPermissionRegistry::permissionNamed(permission);
    return !definition || definition->level < PluginPermissionLevel::Sensitive
        || PluginConsentManager::shared().consent(m_currentPlugin->id, permission) == true;
}

bool LuaPluginAPI::lacksWhatIsAllowed() const
{
    std::unique_lock lock(m_endingsMutex);
    const auto refused = m_refusedPermissions;
    lock.unlock();
    return std::ranges::any_of(
        refused, [this](const QString& permission) { return isAllowed(permission); });
}

LuaResult LuaPluginAPI::checkedHTTPResult(const LuaResult& answer)
{
    if (answer.results().isEmpty())
        return answer;
    const auto& response = answer.results().first();
    if (!response.dictionary())
        return answer;
    const auto status = response["status"].integer();
    if (!status)
        return LuaResult::failure("Unexpected response shape");
    if (*status < 200 || *status > 299)
        return LuaResult::failure("HTTP " + QString::number(*status));
    const auto body = response["body"].text().value_or(QString()).trimmed();
    if (body.isEmpty())
        return LuaResult::failure("Empty response");
    return body;
}
