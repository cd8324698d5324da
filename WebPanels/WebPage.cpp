#include "WebPanels/WebPage.h"

#include "Platform/Base/Values/Json.h"
#include "Platform/Base/Values/UniqueId.h"
#include "WebPanels/ScriptResult.h"

#include <QAction>
#include <QWebEngineScript>

namespace {

constexpr auto longestPause = std::chrono::seconds(60);
const auto uncaught = QStringLiteral("Uncaught ");

Outcome<std::optional<QString>> failure(const QString& text)
{
    return Outcome<std::optional<QString>>::failure(AppError("WebPanels", 0, text));
}

}

WebPage::WebPage(QWebEngineProfile* profile, std::function<void()> loaded)
    : QWebEnginePage(profile)
    , m_loaded(std::move(loaded))
{
    m_patience.setSingleShot(true);
    m_patience.setInterval(longestPause);
    connect(&m_patience, &QTimer::timeout, this, [this] { triggerAction(Stop); });
    connect(this, &QWebEnginePage::loadStarted, this, [this] {
        m_isLoading = true;
        m_patience.start();
    });
    connect(this, &QWebEnginePage::loadProgress, this, [this] {
        if (m_isLoading)
            m_patience.start();
    });
    connect(this, &QWebEnginePage::loadFinished, this, &WebPage::loadEnded);
    connect(this, &QWebEnginePage::renderProcessTerminated, this, &WebPage::crashed);
    // They do nothing here.
    for (const auto unusable : { SavePage, ViewSource })
        action(unusable)->setVisible(false);
}

void WebPage::loadAddress(const QUrl& url)
{
    m_html.reset();
    begin(url);
}

void WebPage::showText(const QString& html)
{
    // setHtml would refuse more than two megabytes of escaped text without a word.
    m_html = html;
    begin(QUrl("about:blank"));
}

std::function<void(const QVariant&)> WebPage::whileAlive(
    std::function<void(const QVariant&)> act) const
{
    return [life = std::weak_ptr(m_life), act = std::move(act)](const QVariant& result) {
        if (!life.expired())
            act(result);
    };
}

void WebPage::begin(const QUrl& url)
{
    m_hasCrashed = false;
    m_isLoading = true;
    load(url);
}

void WebPage::loadEnded()
{
    if (!m_html || url() != QUrl("about:blank")) {
        endLoad();
        return;
    }
    // Also after the user has loaded the page anew. The mark is out of the page's own sight.
    const auto text = Json::text(Value::List { *m_html });
    runJavaScript("if (!window.isWritten) { window.isWritten = true; document.open();"
                  " document.write("
            + text + "[0]); document.close(); }",
        QWebEngineScript::ApplicationWorld, whileAlive([this](const QVariant&) { endLoad(); }));
}

void WebPage::endLoad()
{
    m_isLoading = false;
    m_patience.stop();
    m_loaded();
    runNext();
}

void WebPage::evaluate(const QString& script, Done done)
{
    if (m_hasCrashed) {
        done(failure("The web page has crashed"));
        return;
    }
    m_scripts.push_back({ script, std::move(done) });
    runNext();
}

void WebPage::runNext()
{
    if (m_isLoading || m_isRunning || m_scripts.empty())
        return;
    m_isRunning = true;
    m_error.clear();
    m_mark = uniqueId();
    // On the script's first line, so that its line numbers stay.
    runJavaScript("console.debug(\"" + m_mark + "\");" + m_scripts.front().text,
        whileAlive([this](const QVariant& result) { finish(result); }));
}

void WebPage::javaScriptConsoleMessage(
    JavaScriptConsoleMessageLevel, const QString& message, int, const QString&)
{
    // What came before the mark is the page's own. A script with a wrong syntax has no mark.
    if (message == m_mark)
        m_error.clear();
    else if (message.startsWith(uncaught))
        m_error = message.mid(uncaught.size());
}

void WebPage::finish(const QVariant& result)
{
    if (!m_isRunning)
        return;
    m_isRunning = false;
    const auto done = std::move(m_scripts.front().done);
    m_scripts.pop_front();
    if (!result.isValid() && !m_error.isEmpty())
        done(failure(m_error));
    else
        done(Outcome<std::optional<QString>>::of([&] { return scriptResultText(result); }));
    runNext();
}

void WebPage::crashed()
{
    m_hasCrashed = true;
    m_isLoading = false;
    m_isRunning = false;
    m_patience.stop();
    for (const auto& script : std::exchange(m_scripts, {}))
        script.done(failure("The web page has crashed"));
}
