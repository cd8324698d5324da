#include "Platform/Base/Bundle.h"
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
#include <sys/resource.h>
#include <unistd.h>

namespace {

/// Error pages and the page's own menu, in the language of all other windows.
void translateEngine()
{
    if (Bundle::preferredLanguage() != QStringLiteral("zh")) {
        QLocale::setDefault(QLocale(QLocale::English));
        return;
    }
    QLocale::setDefault(QLocale(QLocale::Chinese, QLocale::China));
    static auto* texts = new QTranslator;
    if (texts->load("qtwebengine_zh_CN", QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        QCoreApplication::installTranslator(texts);
}

/// The engine knows a proxy only from the environment. It goes around it for this machine.
void followNetworkSettings()
{
    if (const auto proxy = desktopProxy("https://example.com"))
        qputenv(proxy->startsWith("socks") ? "SOCKS_SERVER" : "all_proxy", *proxy);
}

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

/// Shows web pages for the application, which is connected to the standard input.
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
    using Storage = WebPanelProgram::Storage;
    // It couldn't write to root's folder.
    WebPanelProgram program(
        FileDescriptor(STDIN_FILENO), isRoot ? Storage::Forgotten : Storage::Kept);
    return application.exec();
}
