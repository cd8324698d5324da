#pragma once

#include "Platform/Base/Values/Value.h"

#include <functional>
#include <QTimer>
#include <QWebEngineView>

/// The window of one panel.
class WebPanelWindow : public QWebEngineView {
public:
    /// With the options that opened it. The page goes with the window.
    WebPanelWindow(const Value& options, QWebEnginePage* page, std::function<void()> closed);

    /// Closes, unless the user has clicked or typed in it: what they have written may be nowhere
    /// else.
    void leaveToUser();
    void letUserClose();
    /// The user can close it then, until the plugin loads another page.
    void setCrashed(bool hasCrashed);

protected:
    void closeEvent(QCloseEvent* event) override;
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    bool canUserClose() const { return m_isClosable || m_hasCrashed; }
    void showCloseButton();
    /// For buttons that copy. At other times a page could replace what the user has copied
    /// elsewhere.
    void letPageCopy(bool isAllowed);

    bool m_isClosable;
    bool m_hasCrashed = false;
    bool m_isUsed = false;
    std::function<void()> m_closed;
    /// Runs while the page may still be at work on the user's last click or key.
    QTimer m_answerTime;
};
