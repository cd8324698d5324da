#include "Core/Data/AppDatabase.h"
#include "Platform/Base/Session/SessionService.h"
#include "Platform/Desktop/Windows/DisplayEnd.h"
#include "Tevolta_Plugin/FileManagerObject.h"

#include <QAbstractEventDispatcher>
#include <QCoreApplication>

int main(int argc, char** argv)
{
    QCoreApplication application(argc, argv);

    MenuPictures pictures;
    FileManagerHost host;
    FinderSync finderSync(host, pictures);
    FileManagerObject object(host, finderSync, pictures);

    SessionService service(
        "net.brenlow.Tevolta.pro.FinderSync", "/net/brenlow/Tevolta/pro/FinderSync");
    host.directoryURLsDidChange
        = [&] { service.announce("MonitoredFolders", object.monitoredFolders()); };
    // The process would otherwise outlive the session it belongs to, and start the application for
    // a display that has gone.
    QObject::connect(&service, &SessionService::closed, &application, &QCoreApplication::quit);
    whenDisplayEnds(&QCoreApplication::quit);
    if (!service.publish(object))
        return 1;
    pictures.removeOthers();
    // This process outlives the application, and would keep the last changes out of the file.
    QObject::connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::aboutToBlock,
        [] { AppDatabase::shared().closeUntilUsed(); });
    return application.exec();
}
