#pragma once

#include "Platform/Base/Processes/MessageSocket.h"
#include "Platform/Base/Values/Value.h"
#include "Platform/Desktop/Windows/UserRequest.h"

#include <map>
#include <memory>

class QWebEngineProfile;
class WebPage;
class WebPanelWindow;

/// Shows the panels that the application asks for, until it closes the connection.
class WebPanelProgram {
public:
    WebPanelProgram(FileDescriptor socket, QWebEngineProfile& profile);
    ~WebPanelProgram();

private:
    struct Panel {
        WebPage* page;
        std::unique_ptr<WebPanelWindow> window;
    };

    void receive();
    void handle(const Value& message);
    void open(qint64 number, const Value& options);
    /// Until this time, or until the user has gone on.
    void awaitKeys(
        qint64 number, const WebPanelWindow& window, UserRequest::Clock::time_point latest);
    void evaluate(qint64 number, const Value& message);
    void close(qint64 number);
    void send(const QString& kind, qint64 panel, Value::Dictionary more = {});

    MessageSocket m_socket;
    QWebEngineProfile& m_profile;
    std::map<qint64, Panel> m_panels;
};
