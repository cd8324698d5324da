#pragma once

#include <QString>

/// Web services that modules ask.
class NetworkAPIEndpoint {
public:
    /// Answers a plain GET with the caller's public address.
    static QString externalIP();
};
