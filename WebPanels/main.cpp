#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/ContainerFolder.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/OrdinaryUser.h"
#include "Platform/Base/Web/DesktopProxy.h"
#include "Platform/Desktop/Input/CancelledWord.h"
#include "Platform/Desktop/Input/WordListPlace.h"
#include "Platform/Desktop/Look/Appearance.h"
#include "Platform/Desktop/Look/DesktopScale.h"
#include "Platform/Desktop/Windows/XwaylandPreference.h"
#include "Platform/Images/Pictures.h"
#include "WebPanels/WebPanelProgram.h"

#include <algorithm>
#include <QApplication>
#include <QLibraryInfo>
#include <QLocale>
#include <QLoggingCategory>
#include <QTranslator>
#include <QWebEngineProfile>
#include <QWebEngineSettings>
#include <QWebEngineUrlRequestInterceptor>
#include <sys/resource.h>
#include <unistd.h>

namespace {

/// The page's own menu is in the language of all other windows, what stands in the page in the
/// user's. Fields for numbers and dates go by that: in an English one a German "1,5" becomes 15.
void translateEngine()
{
    if (Bundle::preferredLanguage() != QStringLiteral("zh")) {
        const QLocale own(QLocale::system().uiLanguages().value(0));
        QLocale::setDefault(own == QLocale::c() ? QLocale(QLocale::English) : own);
        return;
    }
    QLocale::setDefault(QLocale(QLocale::Chinese, QLocale::China));
    static auto* texts = new QTranslator;
    if (texts->load("qtwebengine_zh_CN", QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        QCoreApplication::installTranslator(texts);
}

/// For sites in several languages: the user's, the best one first.
QString acceptedLanguages()
{
    QStringList languages;
    for (const auto& language : QLocale::system().uiLanguages()) {
        // Sites know no names with a script, and a system without a language calls it "C".
        if (language.count('-') > 1 || language == "C")
            continue;
        const auto rank = std::max<qsizetype>(1, 10 - languages.size());
        languages.append(
            languages.isEmpty() ? language : language + ";q=0." + QString::number(rank));
    }
    return languages.join(',');
}

/// The engine knows a proxy only from the environment. It goes around it for this machine.
void followNetworkSettings()
{
    if (const auto proxy = desktopProxy("https://example.com"))
        qputenv(proxy->startsWith("socks") ? "SOCKS_SERVER" : "all_proxy", *proxy);
}

/// Earlier versions kept it for all plugins together, so that they overwrote it for each other.
void takeOver(const QString& folder)
{
    const auto old = containerFolder() + "/WebPanels";
    if (!Files::isFolder(old) || !Files::list(folder).isEmpty())
        return;
    for (const auto& name : Files::list(old)) {
        if (name != "Cache")
            Files::copy(old + '/' + name, folder + '/' + name);
    }
}

/// Keeps cookies and stored data in the folder; nothing without one.
std::unique_ptr<QWebEngineProfile> makeProfile(const QString& folder)
{
    if (folder.isEmpty())
        return std::make_unique<QWebEngineProfile>();
    const auto takenOver = Outcome<void>::of([&] { takeOver(folder); });
    if (!takenOver)
        Log::warning("[WebPanels] Earlier pages are forgotten: ", takenOver.errorText());
    auto profile = std::make_unique<QWebEngineProfile>("panels");
    profile->setPersistentStoragePath(folder);
    profile->setCachePath(folder + "/Cache");
    // Most logins last as long as the browser runs. This program ends with its last window.
    profile->setPersistentCookiesPolicy(QWebEngineProfile::ForcePersistentCookies);
    return profile;
}

/// The engine keeps pages in files away from the web, but for these connections.
class FilePagesStayApart : public QWebEngineUrlRequestInterceptor {
    void interceptRequest(QWebEngineUrlRequestInfo& request) override
    {
        if (request.resourceType() == QWebEngineUrlRequestInfo::ResourceTypeWebSocket
            && request.firstPartyUrl().isLocalFile())
            request.block(true);
    }
};

/// A page opens a file for each of its pictures. With the usual 1024 the engine ends it.
void allowManyFiles()
{
    rlimit files = {};
    getrlimit(RLIMIT_NOFILE, &files);
    constexpr rlim_t enough = 65536;
    files.rlim_cur = std::max(files.rlim_cur, std::min(files.rlim_max, enough));
    setrlimit(RLIMIT_NOFILE, &files);
}

}

/// Shows web pages for the application, which is connected to the standard input. The argument is
/// the folder for what they keep.
int main(int argc, char** argv)
{
    allowManyFiles();
    // Both could switch the engine's sandbox off.
    qunsetenv("QTWEBENGINE_DISABLE_SANDBOX");
    qunsetenv("QTWEBENGINE_CHROMIUM_FLAGS");
    // Taskbars put these windows together with those of the application.
    QCoreApplication::setApplicationName(Bundle::main().name());
    // A page that gets a native window of its own stays black.
    QCoreApplication::setAttribute(Qt::AA_DontCreateNativeWidgetSiblings);
    // Each start would describe the graphics card on the application's outputs.
    QLoggingCategory::setFilterRules("qt.webenginecontext=false");
    std::optional<DesktopScale> scale(std::in_place);
    std::optional<XwaylandPreference> platform(std::in_place);
    QApplication application(argc, argv);
    platform.reset();
    scale.reset();
    application.setDesktopFileName("net.brenlow.Tevolta.pro");
    application.setQuitOnLastWindowClosed(false);
    const auto icon = Pictures::image("AppIcon", 64);
    application.setWindowIcon(QPixmap::fromImage(icon));
    Appearance::shared().install();
    const WordListPlace wordListPlace;
    const CancelledWord cancelledWord;
    translateEngine();
    followNetworkSettings();
    if (Appearance::shared().scheme() == ColorScheme::Dark)
        qputenv("QTWEBENGINE_CHROMIUM_FLAGS", "--blink-settings=preferredColorScheme=0");

    // The engine's sandbox doesn't work for root. The display and the bundle have been read.
    const auto isRoot = geteuid() == 0;
    becomeOrdinaryUser();
    FilePagesStayApart filePagesStayApart;
    // The engine couldn't write to root's folder.
    const auto profile = makeProfile(isRoot ? QString() : application.arguments().value(1));
    profile->setHttpAcceptLanguage(acceptedLanguages());
    profile->setUrlRequestInterceptor(&filePagesStayApart);
    // There is one, which shows PDFs.
    profile->settings()->setAttribute(QWebEngineSettings::PluginsEnabled, true);
    // A plugin also plays something when a timer or a shortcut asks for it.
    profile->settings()->setAttribute(QWebEngineSettings::PlaybackRequiresUserGesture, false);
    // A file that misses its field would take the place of the page, and of what was written there.
    profile->settings()->setAttribute(QWebEngineSettings::NavigateOnDropEnabled, false);
    // Buttons and fields use it, too, unless a page names another one.
    profile->settings()->setFontFamily(
        QWebEngineSettings::StandardFont, QApplication::font().family());
    WebPanelProgram program(FileDescriptor(STDIN_FILENO), *profile);
    return application.exec();
}
