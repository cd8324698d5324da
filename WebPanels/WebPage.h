#pragma once

#include "Platform/Base/Queues/Outcome.h"

#include <deque>
#include <functional>
#include <QTimer>
#include <QWebEnginePage>

/// A page that runs scripts one after the other, each when its load has ended.
class WebPage : public QWebEnginePage {
public:
    using Done = std::function<void(const Outcome<std::optional<QString>>&)>;

    WebPage(QWebEngineProfile* profile, std::function<void()> loaded);

    void loadAddress(const QUrl& url);
    void showText(const QString& html);
    void evaluate(const QString& script, Done done);

protected:
    void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel level, const QString& message,
        int line, const QString& source) override;

private:
    struct Script {
        QString text;
        Done done;
    };

    /// Deleting a page calls what still waits for a script, when the members have gone already.
    std::function<void(const QVariant&)> whileAlive(std::function<void(const QVariant&)> act) const;
    void begin(const QUrl& url);
    void loadEnded();
    void endLoad();
    void runNext();
    void finish(const QVariant& result);
    void crashed();

    std::function<void()> m_loaded;
    QTimer m_patience;
    /// Shown in place of the empty page.
    std::optional<QString> m_html;
    bool m_isLoading = false;
    bool m_hasCrashed = false;
    std::deque<Script> m_scripts;
    bool m_isRunning = false;
    QString m_mark;
    QString m_error;
    std::shared_ptr<bool> m_life = std::make_shared<bool>();
};
