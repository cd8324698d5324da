#include "WebPanels/WebPage.h"

#include "Platform/Base/Localized.h"
#include "Platform/Base/Values/Json.h"
#include "Platform/Base/Values/UniqueId.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Programs/Workspace.h"
#include "WebPanels/ScriptResult.h"

#include <QAction>
#include <QAuthenticator>
#include <QCoreApplication>
#include <QWebEngineDownloadRequest>
#include <QWebEngineHistory>
#include <QWebEngineNewWindowRequest>
#include <QWebEngineProfile>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>
#include <QWebEngineView>

namespace {

constexpr auto longestPause = std::chrono::seconds(60);
/// What is no page, such as "mailto:", or no place at all may never start to load.
constexpr auto longestStart = std::chrono::seconds(10);
const auto uncaught = QStringLiteral("Uncaught ");
/// A form that names no server would leave an empty page, and one in a file would load it anew, as
/// links without an address do. The plugin couldn't read any more what was written there. What a
/// click brings from the web goes to the browser then; a script of the page may lead on.
const auto stayInPage = QStringLiteral(R"({
    const openAside = (element, address) => {
        const { protocol } = Object.assign(document.createElement('a'), { href: address });
        // Others name a frame within the page.
        if (/^https?:/.test(protocol) && /^(_|$)/.test(element.getAttribute('target') ?? ''))
            element.setAttribute('target', '_blank');
    };
    // A link within something that can be clicked, too, often keeps its clicks to itself.
    addEventListener('click', event => {
        const link = event.target.closest?.('a[href], area[href]');
        if (!writtenFields.size || !link)
            return;
        if (link.getAttribute('href') === '')
            event.preventDefault();
        else
            openAside(link, link.getAttribute('href'));
    }, true);
    addEventListener('submit', event => {
        // The button may have a say of its own, such as "Cancel" in a dialog.
        const wanted = name =>
            event.submitter?.getAttribute('form' + name) ?? event.target.getAttribute(name);
        const leads = document.baseURI.startsWith('about:') ? /^\s*\w+:/ : /^\s*[^\s#]/;
        if (!/^dialog$/i.test(wanted('method')) && !leads.test(wanted('action') ?? ''))
            event.preventDefault();
        // A search. Fields of an earlier step may have gone.
        else if (!/^(post|dialog)$/i.test(wanted('method'))
            && [...writtenFields].some(field => field.isConnected && field.form !== event.target))
            openAside(event.target, wanted('action'));
    });
})");
const auto beginMark = QStringLiteral("Another page begins");
const auto changeMark = QStringLiteral("The user has entered something in this page");
/// Also hears of what comes without the keyboard: ticks, choices, pasted and dropped texts.
const auto tellOfChanges = QStringLiteral(R"(
    self === top && console.debug('%1');
    window.writtenFields = new Set();
    for (const type of ['input', 'change'])
        addEventListener(type, event => {
            if (event.isTrusted) {
                writtenFields.add(event.target);
                console.debug('%2');
            }
        }, true);
)")
                               .arg(beginMark, changeMark);
/// The engine offers it only to pages that have an address.
const auto offerClipboard = QStringLiteral(R"(
    navigator.clipboard || Object.defineProperty(navigator, 'clipboard', { value: {
        writeText: text => new Promise((resolve, reject) => {
            const give = event => {
                event.clipboardData.setData('text/plain', text);
                event.preventDefault();
                event.stopImmediatePropagation();
            };
            addEventListener('copy', give, true);
            const isCopied = document.execCommand('copy');
            removeEventListener('copy', give, true);
            isCopied ? resolve() : reject(new DOMException('Nobody has clicked', 'NotAllowedError'));
        })
    } });)");

Outcome<std::optional<QString>> failure(const QString& text)
{
    return Outcome<std::optional<QString>>::failure(AppError("WebPanels", 0, text));
}

/// Links within a text lead to "about:blank#part".
bool isEmptyPage(const QUrl& address)
{
    return address.adjusted(QUrl::RemoveFragment) == QUrl("about:blank");
}

QString textOf(const QUrl& address) { return QString::fromUtf8(address.toEncoded()); }

bool isInWeb(const QUrl& address)
{
    return address.scheme() == "http" || address.scheme() == "https";
}

}

WebPage::WebPage(
    QWebEngineProfile* profile, std::function<void()> loaded, std::function<void()> written)
    : QWebEnginePage(profile)
    , m_loaded(std::move(loaded))
    , m_written(std::move(written))
{
    QWebEngineScript observer;
    observer.setSourceCode(tellOfChanges);
    observer.setInjectionPoint(QWebEngineScript::DocumentCreation);
    observer.setWorldId(QWebEngineScript::ApplicationWorld);
    observer.setRunsOnSubFrames(true);
    scripts().insert(observer);
    m_patience.setSingleShot(true);
    connect(&m_patience, &QTimer::timeout, this, [this] {
        triggerAction(Stop);
        if (m_load == Load::Requested)
            loadEnded();
    });
    connect(this, &QWebEnginePage::loadStarted, this, [this] {
        m_load = Load::Started;
        m_isLoading = true;
        m_patience.start(longestPause);
        if (m_next)
            triggerAction(Stop);
    });
    connect(this, &QWebEnginePage::loadProgress, this, [this] {
        if (m_isLoading)
            m_patience.start(longestPause);
    });
    connect(this, &QWebEnginePage::loadFinished, this, &WebPage::loadEnded);
    connect(this, &QWebEnginePage::renderProcessTerminated, this, &WebPage::crashed);
    // Only an address holds a login. Else the engine would try an empty one again and again, until
    // the server shuts the user out, and the page that explains it wouldn't appear.
    const auto declineLogin = [](const QUrl&, QAuthenticator* login) { *login = {}; };
    connect(this, &QWebEnginePage::authenticationRequired, this, declineLogin);
    connect(this, &QWebEnginePage::proxyAuthenticationRequired, this, declineLogin);
    // Without an answer a page would wait for the place or the camera for ever.
    connect(this, &QWebEnginePage::featurePermissionRequested, this,
        [this](const QUrl& origin, Feature feature) {
            setFeaturePermission(origin, feature, PermissionDeniedByUser);
        });
    connect(profile, &QWebEngineProfile::downloadRequested, this,
        [this](const QWebEngineDownloadRequest* download) {
            if (download->page() == this)
                show(
                    { .message = localized("这里不能下载「%@」。", download->downloadFileName()) });
        });
    connect(this, &QWebEnginePage::printRequested, this,
        [this] { show({ .message = localized("这里不能打印。") }); });
    connect(this, &QWebEnginePage::newWindowRequested, this,
        [this](const QWebEngineNewWindowRequest& request) {
            const auto address = request.requestedUrl();
            if (!request.isUserInitiated())
                return;
            if (isInWeb(address))
                openInBrowser(address);
            else if (address.scheme() == "mailto")
                Workspace::shared().openURL(textOf(address));
            else if (address.isLocalFile() && url().isLocalFile())
                load(address);
        });
    // They do nothing here.
    for (const auto unusable : { SavePage, ViewSource, OpenLinkInNewTab, OpenLinkInNewBackgroundTab,
             OpenLinkInNewWindow, DownloadLinkToDisk, DownloadImageToDisk, DownloadMediaToDisk })
        action(unusable)->setVisible(false);
    // A plugin's own page would be as it was at first, without what was written there since.
    connect(this, &QWebEnginePage::urlChanged, this,
        [this](const QUrl& address) { action(Reload)->setVisible(isInWeb(address)); });
}

void WebPage::loadAddress(const QUrl& url)
{
    // The user may go back to the text that was there before.
    if (isEmptyPage(url)) {
        m_html.reset();
        // No script of ours begins with it.
        m_isWritten = false;
    }
    m_isTextNew = false;
    begin(url);
}

void WebPage::showText(const QString& html)
{
    // setHtml would refuse more than two megabytes of escaped text without a word.
    m_html = html;
    m_isTextNew = true;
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
    m_next = url;
    if (m_load == Load::None)
        loadNext();
    else if (m_load == Load::Started)
        triggerAction(Stop);
}

void WebPage::loadNext()
{
    m_load = Load::Requested;
    m_patience.start(longestStart);
    load(*std::exchange(m_next, std::nullopt));
}

void WebPage::loadEnded()
{
    m_load = Load::None;
    if (m_next) {
        loadNext();
        return;
    }
    if (!m_html || !isEmptyPage(url())) {
        if (url().isLocalFile())
            runJavaScript(stayInPage, QWebEngineScript::ApplicationWorld);
        endLoad();
        return;
    }
    // Who went back to an address before it and came again would find nothing of what they wrote.
    if (std::exchange(m_isTextNew, false))
        history()->clear();
    runJavaScript(offerClipboard);
    // Also after the user has loaded the page anew. The mark is out of the page's own sight.
    const auto text = Json::text(Value::List { *m_html });
    runJavaScript("if (!window.isWritten) { window.isWritten = true; document.open();"
                  " document.write("
            + text + "[0]); document.close();" + stayInPage + tellOfChanges + " }",
        QWebEngineScript::ApplicationWorld, whileAlive([this](const QVariant&) {
            // Something else may have been asked for meanwhile.
            if (m_load == Load::None)
                endLoad();
        }));
}

void WebPage::endLoad()
{
    m_isLoading = false;
    m_patience.stop();
    m_loaded();
    // While pictures were still to come, or before a link that was no page after all.
    if (m_isWritten)
        m_written();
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
    else if (message == beginMark)
        m_isWritten = false;
    else if (message == changeMark && !std::exchange(m_isWritten, true))
        m_written();
    // The engine refuses that when a link has been followed, even one within the page.
    else if (message == "Scripts may close only the windows that were opened by them.")
        Q_EMIT windowCloseRequested();
}

void WebPage::javaScriptAlert(const QUrl&, const QString& message)
{
    // One after the other, and not without end.
    constexpr int enough = 5;
    show({ .message = message }, {}, enough);
}

bool WebPage::javaScriptConfirm(const QUrl&, const QString& question)
{
    // The engine asks this, not the page, and a page shall not keep the next one away.
    return question
        == QCoreApplication::translate("QWebEnginePage",
            "Are you sure you want to leave this page? Changes that you made may not be saved.");
}

bool WebPage::javaScriptPrompt(const QUrl&, const QString&, const QString&, QString*)
{
    return false;
}

QStringList WebPage::chooseFiles(FileSelectionMode, const QStringList&, const QStringList&)
{
    show({ .message = localized("这里不能选择文件。") });
    return {};
}

bool WebPage::acceptNavigationRequest(const QUrl& address, NavigationType type, bool isMainFrame)
{
    // What was written in a plugin's own text would be gone when the user comes back to it.
    if (type == NavigationTypeBackForward && m_isWritten && isMainFrame && isEmptyPage(url()))
        return false;
    // The engine keeps pages in files away from the web, and would blame the user's firewall.
    const bool leadsOutside = type == NavigationTypeLinkClicked && isMainFrame
        && url().isLocalFile() && isInWeb(address);
    if (leadsOutside)
        openInBrowser(address);
    return !leadsOutside;
}

void WebPage::openInBrowser(const QUrl& address)
{
    const auto text = textOf(address);
    if (!url().isLocalFile()) {
        Workspace::shared().openURL(text);
        return;
    }
    // Such a page can read all files of the user, and could send them in the address.
    show({ .message = localized("要在浏览器中打开这个链接吗？"),
             .detail = text,
             .buttons = { localized("打开"), localized("取消") } },
        [text](int button) {
            if (button == 0)
                Workspace::shared().openURL(text);
        });
}

void WebPage::show(const Alert& message, std::function<void(int button)> answered, int most)
{
    if (m_openMessages >= most)
        return;
    ++m_openMessages;
    m_messages.setGeometry(QWebEngineView::forPage(this)->geometry());
    message.ask(&m_messages, [this, answered = std::move(answered)](int button) {
        --m_openMessages;
        if (answered)
            answered(button);
    });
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
    m_isWritten = false;
    m_load = Load::None;
    m_isLoading = false;
    m_isRunning = false;
    m_patience.stop();
    m_loaded();
    for (const auto& script : std::exchange(m_scripts, {}))
        script.done(failure("The web page has crashed"));
}
