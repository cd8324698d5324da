#pragma once

#include <QString>

/// The addresses of the web site, in the language of the interface.
class WebsiteURL {
public:
    static QString home();
    /// A page of the manual.
    static QString docs(const QString& page);
    static QString changelog();
    /// Where users report problems.
    static QString issues();

    /// A build without a web site has addresses below "invalid", which no site can have.
    static bool isConfigured(const QString& address);
};
