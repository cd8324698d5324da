#pragma once

#include "Platform/Base/Queues/Outcome.h"

#include <deque>
#include <functional>
#include <QTimer>
#include <QWebEnginePage>
#include <QWidget>

struct Alert;

/// A page that runs scripts one after the other, each when its load has ended.
class WebPage : public QWebEnginePage {
public:
    using Done = std::function<void(const Outcome<std::optional<QString>>&)>;

    /// `written` tells that the user has entered something, and again when a load leaves it there.
    WebPage(
        QWebEngineProfile* profile, std::function<void()> loaded, std::function<void()> written);

    void loadAddress(const QUrl& url);
    void showText(const QString& html);
    void evaluate(const QString& script, Done done);

protected:
    void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel level, const QString& message,
        int line, const QString& source) override;
    // All pages of the program stand still until these have returned, so nothing waits here for the
    // user: a message is shown beside the running page, and questions count as cancelled.
    void javaScriptAlert(const QUrl& origin, const QString& message) override;
    bool javaScriptConfirm(const QUrl& origin, const QString& question) override;
    bool javaScriptPrompt(const QUrl& origin, const QString& question, const QString& usual,
        QString* answer) override;
    QStringList chooseFiles(
        FileSelectionMode mode, const QStringList& old, const QStringList& types) override;
    bool acceptNavigationRequest(
        const QUrl& address, NavigationType type, bool isMainFrame) override;

private:
    struct Script {
        QString text;
        Done done;
    };

    /// Deleting a page calls what still waits for a script, when the members have gone already.
    std::function<void(const QVariant&)> whileAlive(std::function<void(const QVariant&)> act) const;
    void begin(const QUrl& url);
    void loadNext();
    void loadEnded();
    void endLoad();
    void runNext();
    void finish(const QVariant& result);
    void crashed();
    void openInBrowser(const QUrl& address);
    /// Does nothing while so many others wait for the user.
    void show(const Alert& message, std::function<void(int button)> answered = {}, int most = 1);

    std::function<void()> m_loaded;
    std::function<void()> m_written;
    bool m_isWritten = false;
    QTimer m_patience;
    /// Shown in place of the empty page.
    std::optional<QString> m_html;
    bool m_isTextNew = false;
    /// What the engine has been asked for and does. It takes one load at a time, or the end of the
    /// one before would count as that of the next.
    enum class Load { None, Requested, Started } m_load = Load::None;
    std::optional<QUrl> m_next;
    /// Scripts wait.
    bool m_isLoading = false;
    bool m_hasCrashed = false;
    std::deque<Script> m_scripts;
    bool m_isRunning = false;
    int m_openMessages = 0;
    /// Owns the open one in place of the page's window, which one after the other would keep from
    /// being closed.
    QWidget m_messages;
    QString m_mark;
    QString m_error;
    std::shared_ptr<bool> m_life = std::make_shared<bool>();
};
