#include "Core/UI/MainAppService.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/MainQueue.h"
#include "Platform/Base/Values/UniqueId.h"

#include <QUrl>

using namespace std::chrono_literals;

struct MainAppService::WebViewWindowInfo {
    std::unique_ptr<WebPanels::Panel> panel = {};
    /// Runs when a load has ended, once.
    std::function<void()> loadCompletion = {};
};

namespace {

AppError notFound(const QString& id)
{
    return AppError("MainAppService", 0, "WebView not found: " + id);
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

QString MainAppService::createWebView(const WebPanels::Options& options)
{
    Log::info("[MainAppService] createWebView: ", description(options));
    const auto id = uniqueId();
    const Answer<bool> isOpen;
    const auto outcome = Outcome<void>::of([&] {
        MainQueue::sync([&] {
            auto info = std::make_shared<WebViewWindowInfo>();
            const auto loaded = [weak = std::weak_ptr(info)] {
                const auto info = weak.lock();
                if (const auto completion
                    = info ? std::exchange(info->loadCompletion, {}) : std::function<void()>())
                    completion();
            };
            const auto closed = [this, id, isOpen] {
                isOpen.give(false);
                endWebView(id, "onClose");
            };
            info->panel = WebPanels::shared().open(
                options, { [isOpen] { isOpen.give(true); }, loaded, closed });
            m_webViewWindows.emplace(id, std::move(info));
        });
    });
    constexpr auto startLimit = 20s;
    if (outcome && isOpen.wait(startLimit).value_or(false))
        return id;
    closeAllWebViews({ id });
    Log::error("[MainAppService] No web page: ",
        outcome ? QString("its program doesn't answer") : outcome.errorText());
    throw AppError("MainAppService", 0, "Service not available");
}

MainAppService::WebViewWindowInfo& MainAppService::webViewWindow(const QString& id)
{
    const auto window = m_webViewWindows.find(id);
    if (window == m_webViewWindows.end())
        throw notFound(id);
    return *window->second;
}

void MainAppService::loadURL(const QString& webViewId, const QString& url)
{
    MainQueue::sync([&] {
        auto& window = webViewWindow(webViewId);
        if (!WebPanels::isAddress(url))
            throw AppError("MainAppService", 0, "Invalid URL: " + url);
        window.panel->load(url);
    });
}

void MainAppService::loadHTML(const QString& webViewId, const QString& html)
{
    MainQueue::sync([&] { webViewWindow(webViewId).panel->show(html); });
}

std::optional<QString> MainAppService::evaluateJavaScript(
    const QString& webViewId, const QString& script, const std::function<bool()>& shallEnd)
{
    using Result = Outcome<std::optional<QString>>;
    const Answer<Result> answer;
    MainQueue::sync([&] {
        webViewWindow(webViewId).panel->evaluate(
            script, [this, webViewId, answer](const Result& result) {
                // A window that has closed fails every script that waits in it.
                answer.give(m_webViewWindows.contains(webViewId)
                        ? result
                        : Result::failure(notFound(webViewId)));
            });
    });
    while (!shallEnd()) {
        if (const auto result = answer.wait(100ms))
            return result->value();
    }
    throw notFound(webViewId);
}

void MainAppService::endWebView(const QString& id, const std::optional<QString>& event)
{
    // The window closes here, when nobody finds it any more.
    const auto window = m_webViewWindows.extract(id);
    if (const auto waiter = m_webViewEventWaiters.take(id))
        waiter(event);
}

void MainAppService::closeWebView(const QString& id)
{
    MainQueue::sync([&] {
        webViewWindow(id);
        endWebView(id, std::nullopt);
    });
}

void MainAppService::closeAllWebViews(const QStringList& ids)
{
    MainQueue::sync([&] {
        for (const auto& id : ids)
            endWebView(id, std::nullopt);
    });
}

std::optional<QString> MainAppService::waitForWebViewEvent(const QString& id)
{
    const Answer<std::optional<QString>> answer;
    MainQueue::post([this, id, answer] {
        if (m_webViewWindows.contains(id))
            m_webViewEventWaiters.insert(
                id, [answer](const std::optional<QString>& event) { answer.give(event); });
        else
            answer.give("onClose");
    });
    return answer.wait();
}
