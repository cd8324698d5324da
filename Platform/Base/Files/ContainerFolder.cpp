/*
 * Works out where lasting data and session data lie. The session folder's name is derived from the
 * container's path, so another container also leads to another session folder.
 */
#include "Platform/Base/Files/ContainerFolder.h"

#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Values/Digest.h"

#include <QDir>
#include <QFileInfo>
#include <QStandardPaths>
#include <sys/stat.h>

QString containerFolder()
{
    auto path = qEnvironmentVariable("TEVOLTA_CONTAINER");
    if (path.isEmpty())
        path = QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation)
            + "/group.net.brenlow.Tevolta.pro";
    path = QDir::cleanPath(QFileInfo(path).absoluteFilePath());

    const auto name = pathBytes(path);
    // EEXIST is the usual answer. Only missing parents need mkpath; the last folder is still made
    // by mkdir, which gives it its mode from the start.
    if (::mkdir(name.constData(), 0700) != 0 && errno == ENOENT) {
        QDir().mkpath(QFileInfo(path).path());
        ::mkdir(name.constData(), 0700);
    }
    return path;
}

QString sessionFolder()
{
    const auto container = containerFolder();
    const auto runtime = qEnvironmentVariable("XDG_RUNTIME_DIR");
    if (runtime.isEmpty() || !QFileInfo(runtime).isDir())
        return container;
    // Sixteen hex digits are the first 8 bytes of the hash: short, and the same at each call for
    // the same path.
    const auto name = Digest::of(container.toUtf8(), Digest::Algorithm::SHA256).toHex().left(16);
    return runtime + "/group.net.brenlow.Tevolta.pro/" + QString::fromLatin1(name);
}
