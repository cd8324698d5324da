#pragma once

#include <QString>

/// A session of its own: a bus, and a data folder with the services that it starts. It must be
/// there before the process first uses the bus.
class SessionBus {
public:
    /// What the bus starts inherits the variables that are set now.
    explicit SessionBus(const QString& dataFolder);
    ~SessionBus();

private:
    int m_process = 0;
};
