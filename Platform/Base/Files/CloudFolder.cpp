/*
 * Keeps the path of the picked folder in the user defaults and finds out in the background whether
 * it is there and writable. A look runs on the global queue, where a share may block it, and
 * passes its answers to the main queue, where the observable states change. One flag lets a single
 * look run at a time, and picking another folder clears it.
 */
#include "Platform/Base/Files/CloudFolder.h"

#include "Platform/Base/Files/DiskPlaces.h"
#include "Platform/Base/Files/FileDescriptor.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Session/UserDefaults.h"

#include <cerrno>
#include <fcntl.h>
#include <QFileInfo>

using namespace std::chrono_literals;

namespace {

// Nothing fires after this time by itself: the next call of look() notices that it has passed.
constexpr auto longestLook = 10s;
const QString pathKey = QStringLiteral("TVLCloudFolder");

}

CloudFolder& CloudFolder::real()
{
    // Never deleted, so background looks that hold its pointer can't outlive it.
    static auto* folder = new CloudFolder;
    return *folder;
}

QString CloudFolder::path() const
{
    const auto path = UserDefaults::standard().value(pathKey);
    return path ? path->text().value_or(QString()) : QString();
}

void CloudFolder::pick(const QString& path)
{
    UserDefaults::standard().store(pathKey, path);
    // The look at the one before may never end.
    m_isLooking = false;
    // Until the new look ends, the other two states still hold the answers for the folder before.
    m_isKnown.setValue(false);
    look();
}

void CloudFolder::look()
{
    // One that waits for a share would be followed by ever more.
    if (m_isLooking.exchange(true)) {
        // If a look from second 0 hangs, a call at second 4 changes nothing and one at second 12
        // reports the folder as missing. The flag stays set, so no second task piles up behind the
        // first.
        if (!m_lastLook.hasExpired(longestLook.count()))
            return;
        if (m_isAvailable.value())
            m_isAvailable.setValue(false);
        if (!m_isKnown.value())
            m_isKnown.setValue(true);
        return;
    }
    m_lastLook.start();
    GlobalQueue::post([this, folder = path()] {
        const bool isAvailable = isThere();
        const bool isWritable = isAvailable && canWrite();
        // An answer for a folder that is no longer picked is dropped. The flag stays untouched, as
        // it belongs to the look that pick() has started since.
        if (path() != folder)
            return;
        m_isLooking = false;
        MainQueue::post([=, this] {
            if (m_isWritable.value() != isWritable)
                m_isWritable.setValue(isWritable);
            if (m_isAvailable.value() != isAvailable)
                m_isAvailable.setValue(isAvailable);
            // Set last, so whoever waits for it finds both answers in place.
            if (!m_isKnown.value())
                m_isKnown.setValue(true);
        });
    });
}

bool CloudFolder::isThere() const
{
    const auto folder = path();
    return !folder.isEmpty() && Files::isFolder(folder) && !DiskPlaces::isDiskMissing(folder);
}

bool CloudFolder::canWrite() const { return QFileInfo(path()).isWritable(); }

bool CloudFolder::isUploaded(const QString& file) const
{
    // Some mounted clouds don't give what lies in a renamed folder until they have sent it.
    constexpr int flags = O_RDONLY | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC;
    // Only EIO means not yet uploaded; other failures, such as ENOENT or ELOOP for a link, count
    // as uploaded.
    return FileDescriptor(open(pathBytes(file).constData(), flags)) || errno != EIO;
}

bool CloudFolder::isDownloaded(const QString& file) const { return Files::isTaken(file); }
