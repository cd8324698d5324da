#pragma once

#include "Platform/Base/Values/Value.h"

#include <functional>
#include <QWebEngineView>

/// The window of one panel.
class WebPanelWindow : public QWebEngineView {
public:
    /// With the options that opened it. The page goes with the window.
    WebPanelWindow(const Value& options, QWebEnginePage* page, std::function<void()> closed);

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    const bool m_isClosable;
    std::function<void()> m_closed;
};
