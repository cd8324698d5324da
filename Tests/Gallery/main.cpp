#include "Tests/Gallery/DrawingSheet.h"
#include "Tests/Gallery/SilentControls.h"
#include "Tests/Gallery/WindowPictures.h"
#include "Tests/Support/TestContainer.h"

#include <QApplication>
#include <QDir>
#include <QProcess>

namespace {

/// Language and scale are settled when a program starts, so each pair gets its own.
bool saveWindowPicturesInOwnProcesses(const QDir& folder)
{
    // The first is large enough for a window at double scale, the second a small one at any scale.
    QFile screens(folder.filePath("screens.json"));
    const auto saveScreens = [&](double scale) {
        const auto text = QString(R"({"screens": [
            {"name": "1", "x": 0, "y": 0, "width": 2800, "height": 1800, "logicalDpi": 96, "dpr": 1},
            {"name": "2", "x": 2800, "y": 0, "width": %1, "height": %2, "logicalDpi": 96, "dpr": 1}
            ]})")
                              .arg(960 * scale)
                              .arg(540 * scale);
        const auto isWritten
            = screens.open(QIODevice::WriteOnly) && screens.write(text.toUtf8()) > 0;
        screens.close();
        return isWritten;
    };

    for (const auto* language : { "zh_CN", "en_US" }) {
        for (const auto* scale : { "1", "1.5", "2" }) {
            if (!saveScreens(QString(scale).toDouble()))
                return false;
            QProcess process;
            auto environment = QProcessEnvironment::systemEnvironment();
            environment.insert("LANGUAGE", language);
            environment.insert("QT_SCALE_FACTOR", scale);
            environment.insert("QT_QPA_PLATFORM", "offscreen:configfile=" + screens.fileName());
            process.setProcessEnvironment(environment);
            const auto prefix = folder.filePath(QString(language).left(2) + '-' + scale);
            process.start(QCoreApplication::applicationFilePath(), { "--windows", prefix });
            if (!process.waitForFinished(-1) || process.exitCode() != 0)
                return false;
        }
    }
    return screens.remove();
}

/// Tells of each control without a name in any of the windows.
int findSilentControls()
{
    QStringList found;
    lookAtWindow = [&](const QWidget& window, const QString& name) {
        for (const auto& control : silentControls(window))
            found.append(name + ": " + control);
    };
    saveWindowPictures({});
    found.removeDuplicates();
    for (const auto& line : found)
        qWarning("%s", qUtf8Printable(line));
    return found.isEmpty() ? 0 : 1;
}

}

/// Writes pictures for people to look at into the folder that is given.
int main(int argumentCount, char** arguments)
{
    const TestContainer container;
    QApplication application(argumentCount, arguments);
    if (application.arguments().value(1) == "--windows") {
        saveWindowPictures(application.arguments().value(2));
        return 0;
    }
    if (application.arguments().value(1) == "--silent-controls")
        return findSilentControls();

    const QDir folder(QDir(application.arguments().value(1, ".")).absolutePath());
    const auto isWritten = folder.mkpath(".")
        && drawingSheet(Qt::white, "#222222").save(folder.filePath("drawings-light.png"))
        && drawingSheet("#2b2b2b", "#eeeeee").save(folder.filePath("drawings-dark.png"))
        && saveWindowPicturesInOwnProcesses(folder);
    return isWritten ? 0 : 1;
}
