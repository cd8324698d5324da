/*
 * Builds the site's addresses from the bundle's settings and the preferred language, and tells a
 * real web address from a placeholder.
 */
#include "Core/Data/WebsiteURL.h"

#include "Platform/Base/Bundle.h"

#include <QUrl>

namespace {

QString base()
{
    return Bundle::main().setting("TEVOLTA_WEBSITE_URL").value_or(QString())
        + Bundle::preferredLanguage();
}

}

QString WebsiteURL::home() { return base(); }
QString WebsiteURL::docs(const QString& page) { return base() + "/docs/" + page; }
QString WebsiteURL::changelog() { return base() + "/changelog"; }
QString WebsiteURL::issues()
{
    return Bundle::main().setting("TEVOLTA_ISSUES_URL").value_or(QString());
}

bool WebsiteURL::isConfigured(const QString& address)
{
    // Without the setting, base() is only a language such as "en", which has no scheme and so
    // doesn't count as configured.
    const QUrl url(address, QUrl::StrictMode);
    return url.isValid() && url.scheme().startsWith("http") && !url.host().isEmpty()
        && !url.host().endsWith(".invalid");
}
