#include "Tests/Gallery/DrawingSheet.h"

#include <QApplication>
#include <QDir>

/// Writes pictures for people to look at into the folder that is given.
int main(int argumentCount, char** arguments)
{
    QApplication application(argumentCount, arguments);
    const QDir folder(application.arguments().value(1, QDir::currentPath()));
    if (!folder.mkpath("."))
        return 1;

    const auto isWritten
        = drawingSheet(Qt::white, "#222222").save(folder.filePath("drawings-light.png"))
        && drawingSheet("#2b2b2b", "#eeeeee").save(folder.filePath("drawings-dark.png"));
    return isWritten ? 0 : 1;
}
