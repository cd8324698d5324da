#include "Core/UI/WebPages.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Session/LogoutWarning.h"
#include "Platform/Base/Values/UniqueId.h"

#include <algorithm>
#include <QCoreApplication>
#include <QUrl>
#include <utility>

using namespace std::chrono_literals;

struct WebPages::Window {
    QString owner;
    bool isClosable = true;
    bool isWritten = false;
    /// For one in which something is written, or that only its plugin closes: the end of the
    /// session would take that away.
    std::shared_ptr<void> logoutWarning = {};
    std::unique_ptr<WebPanels::Panel> panel = {};
};

namespace {

AppError notFound(const QString& id)
{
    return AppError("MainAppService", 0, "WebView not found: " + id);
}

void checkAddress(const QString& url)
{
    if (!WebPanels::isAddress(url))
        throw AppError("MainAppService", 0, "Invalid URL: " + url);
}

/// Neither what the user has entered somewhere nor a whole page belongs in the log.
QString description(const WebPanels::Options& options)
{
    auto text = QString("%1 × %2").arg(options.width).arg(options.height);
    if (options.url)
        text += ", url=" + QUrl(*options.url).toString(QUrl::RemoveUserInfo | QUrl::RemoveQuery);
    if (options.html)
        text += QString(", html of %1 characters").arg(options.html->size());
    return text;
}

}

WebPages& WebPages::shared()
{
    // Never destroyed: plugins may still wait for an answer while the process exits.
    static auto* pages = new WebPages;
    return *pages;
}

QString WebPages::open(const WebPanels::Options& options, const QString& owner)
{
    Log::info("[MainAppService] createWebView: ", description(options));
    // The plugin's own page is there for the case that it is none.
    if (options.url && !options.url->isEmpty() && !options.html)
        checkAddress(*options.url);
    const auto id = uniqueId();
    const Answer<bool> isOpen;
    const auto logoutWarning = options.isClosable ? nullptr : warnBeforeLogout(options.title);
    const auto outcome = Outcome<void>::of([&] {
        MainQueue::sync([&] {
            auto info = std::make_shared<Window>();
            info->owner = owner;
            info->isClosable = options.isClosable;
            info->logoutWarning = logoutWarning;
            const auto loaded = [weak = std::weak_ptr(info)] {
                const auto info = weak.lock();
                if (!info)
                    return;
                info->isWritten = false;
                if (info->isClosable)
                    info->logoutWarning.reset();
            };
            const auto closed = [this, id, isOpen] {
                isOpen.give(false);
                end(id, "onClose");
            };
            const auto written = [weak = std::weak_ptr(info), title = options.title] {
                const auto info = weak.lock();
                if (!info || std::exchange(info->isWritten, true) || info->logoutWarning)
                    return;
                inBackground(
                    qApp, [title] { return warnBeforeLogout(title); },
                    [weak](const auto& warning) {
                        if (const auto info = weak.lock(); info && info->isWritten)
                            info->logoutWarning = warning.value();
                    });
            };
            info->panel = WebPanels::shared().open(
                options, { [isOpen] { isOpen.give(true); }, loaded, closed, written });
            m_windows.emplace(id, std::move(info));
        });
    });
    constexpr auto startLimit = 20s;
    if (outcome && isOpen.wait(startLimit).value_or(false))
        return id;
    closeAll({ id });
    Log::error("[MainAppService] No web page: ",
        outcome ? QString("its program doesn't answer") : outcome.errorText());
    throw AppError("MainAppService", 0, "Service not available");
}

WebPages::Window& WebPages::find(const QString& id)
{
    const auto window = m_windows.find(id);
    if (window == m_windows.end())
        throw notFound(id);
    return *window->second;
}

void WebPages::load(const QString& id, const QString& url)
{
    MainQueue::sync([&] {
        auto& window = find(id);
        checkAddress(url);
        window.panel->load(url);
    });
}

void WebPages::show(const QString& id, const QString& html)
{
    MainQueue::sync([&] { find(id).panel->show(html); });
}

std::optional<QString> WebPages::evaluate(
    const QString& id, const QString& script, const std::function<bool()>& shallEnd)
{
    using Result = Outcome<std::optional<QString>>;
    const Answer<Result> answer;
    MainQueue::sync([&] {
        find(id).panel->evaluate(script, [this, id, answer](const Result& result) {
            // A window that has closed fails every script that waits in it.
            answer.give(m_windows.contains(id) ? result : Result::failure(notFound(id)));
        });
    });
    while (!shallEnd()) {
        if (const auto result = answer.wait(100ms))
            return result->value();
    }
    throw notFound(id);
}

void WebPages::end(const QString& id, const std::optional<QString>& event)
{
    // The window closes here, when nobody finds it any more.
    const auto window = m_windows.extract(id);
    if (const auto waiter = m_eventWaiters.take(id))
        waiter(event);
}

void WebPages::close(const QString& id)
{
    MainQueue::sync([&] {
        find(id);
        end(id, std::nullopt);
    });
}

void WebPages::closeAll(const QStringList& ids)
{
    MainQueue::sync([&] {
        for (const auto& id : ids)
            end(id, std::nullopt);
    });
}

void WebPages::removeAll(const QString& owner)
{
    MainQueue::post([this, owner] {
        QStringList ids;
        for (const auto& [id, window] : m_windows) {
            if (window->owner == owner)
                ids.append(id);
        }
        closeAll(ids);
    });
}

void WebPages::leaveToUser(const QString& id)
{
    MainQueue::post([this, id] {
        if (const auto window = m_windows.find(id); window != m_windows.end())
            window->second->panel->leaveToUser();
    });
}

void WebPages::letUserClose(const QString& id)
{
    MainQueue::post([this, id] {
        if (const auto window = m_windows.find(id); window != m_windows.end())
            window->second->panel->letUserClose();
    });
}

std::optional<QString> WebPages::waitForEvent(const QString& id)
{
    const Answer<std::optional<QString>> answer;
    MainQueue::post([this, id, answer] {
        if (m_windows.contains(id))
            m_eventWaiters.insert(
                id, [answer](const std::optional<QString>& event) { answer.give(event); });
        else
            answer.give("onClose");
    });
    return answer.wait();
}

bool WebPages::isAnyOpen(const QString& owner) const
{
    return MainQueue::sync([&] {
        return std::ranges::any_of(
            m_windows, [&](const auto& window) { return window.second->owner == owner; });
    });
}

bool WebPages::isAnyKeptOpen(const std::optional<QString>& owner) const
{
    return std::ranges::any_of(m_windows, [&](const auto& window) {
        const auto& info = *window.second;
        return (!info.isClosable || info.isWritten) && (!owner || info.owner == *owner);
    });
}
