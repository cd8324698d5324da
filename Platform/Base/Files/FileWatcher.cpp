#include "Platform/Base/Files/FileWatcher.h"

#include "Platform/Base/Files/FileDescriptor.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Queues/SerialQueue.h"
#include "Platform/Base/SystemError.h"

#include <algorithm>
#include <array>
#include <dirent.h>
#include <fcntl.h>
#include <mutex>
#include <optional>
#include <poll.h>
#include <QDir>
#include <QFileInfo>
#include <QHash>
#include <QMap>
#include <QSet>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <thread>
#include <unordered_map>

namespace {

using Changes = FileWatcher::Changes;
using Clock = std::chrono::steady_clock;

constexpr auto gatheringTime = std::chrono::milliseconds(500);
/// One command often changes an item several times.
constexpr auto shortestTime = std::chrono::milliseconds(20);
constexpr uint32_t events
    = IN_CREATE | IN_DELETE | IN_MODIFY | IN_ATTRIB | IN_MOVED_FROM | IN_MOVED_TO | IN_ONLYDIR;

Changes changesOf(uint32_t mask)
{
    return {
        .isCreated = (mask & IN_CREATE) != 0,
        .isRemoved = (mask & IN_DELETE) != 0,
        .isModified = (mask & IN_MODIFY) != 0,
        .isRenamed = (mask & (IN_MOVED_FROM | IN_MOVED_TO)) != 0,
        .hasNewAttributes = (mask & IN_ATTRIB) != 0,
    };
}

bool isInside(const QString& path, const QString& folder)
{
    return path.startsWith(folder)
        && (path.size() == folder.size() || folder == "/" || path[folder.size()] == '/');
}

QString join(const QString& folder, const QString& name)
{
    return folder == "/" ? folder + name : folder + '/' + name;
}

struct FolderEntry {
    QString name;
    bool isFolder;
};

/// Asks nothing about the single items where the file system tells their type, as most do.
QList<FolderEntry> entriesOf(const QString& folder)
{
    const std::unique_ptr<DIR, int (*)(DIR*)> directory(
        opendir(pathBytes(folder).constData()), closedir);
    QList<FolderEntry> entries;
    while (const auto* entry = directory ? readdir(directory.get()) : nullptr) {
        const QByteArray name(entry->d_name);
        if (name == "." || name == "..")
            continue;
        struct stat item { };
        const bool isFolder = entry->d_type == DT_DIR
            || (entry->d_type == DT_UNKNOWN
                && fstatat(dirfd(directory.get()), entry->d_name, &item, AT_SYMLINK_NOFOLLOW) == 0
                && S_ISDIR(item.st_mode));
        entries.append({ pathText(name), isFolder });
    }
    return entries;
}

/// Absolute, with links as they were given.
QString absolutePath(const QString& path)
{
    // The folder above a link's target isn't the one that the text names.
    return path.split('/').contains("..") ? QFileInfo(path).canonicalFilePath()
                                          : QDir::cleanPath(QFileInfo(path).absoluteFilePath());
}

/// What one caller watches, and what it hasn't been told yet.
struct Subscription {
    QString path;
    FileWatcher::Handler handler;

    struct Event {
        QString path;
        Changes changes;
    };
    std::vector<Event> pending {};
    QHash<QString, size_t> positions {};
    Clock::time_point nextDelivery {};

    bool contains(const QString& item) const { return isInside(item, path); }

    void add(const QString& changed, const Changes& changes)
    {
        const auto known = positions.constFind(changed);
        if (known != positions.constEnd()) {
            pending[*known].changes |= changes;
            return;
        }
        if (pending.empty())
            nextDelivery = std::max(nextDelivery, Clock::now() + shortestTime);
        positions.insert(changed, pending.size());
        pending.push_back({ changed, changes });
    }
};

/// One connection to the kernel for all: a user may have only some of them. Each folder is watched
/// once, however many callers follow it.
class KernelWatcher : public FileWatcher {
public:
    KernelWatcher()
        : m_inotify(inotify_init1(IN_CLOEXEC | IN_NONBLOCK))
    {
        std::thread([this] { readEvents(); }).detach();
    }

    Disposable watch(const QString& path, Handler handler) override
    {
        if (!m_inotify)
            throw SystemError(EMFILE);
        auto subscription = std::make_shared<Subscription>(absolutePath(path), std::move(handler));
        std::scoped_lock lock(m_mutex);
        m_subscriptions.push_back(subscription);
        try {
            // An item that is replaced or made anew is seen in the folder around it.
            const auto parent = subscription->path.section('/', 0, -2);
            bool isHeard = addFolder(parent.isEmpty() ? "/" : parent);
            if (Files::isFolder(subscription->path)) {
                addTree(subscription->path, nullptr, Limit::Strict);
                isHeard = m_numbers.contains(subscription->path);
            }
            if (!isHeard)
                throw SystemError(EACCES);
        } catch (...) {
            remove(subscription);
            throw;
        }
        return Disposable([this, weak = std::weak_ptr(subscription)] {
            std::scoped_lock lock(m_mutex);
            if (const auto living = weak.lock())
                remove(living);
        });
    }

private:
    enum class Limit { Strict, Lenient };

    // All below runs under the lock, but for the handlers.

    bool isNeeded(const QString& folder) const
    {
        return std::ranges::any_of(m_subscriptions, [&](const auto& subscription) {
            return subscription->contains(folder)
                || join(folder, subscription->path.section('/', -1)) == subscription->path;
        });
    }

    /// False when it is no folder, or can't be read.
    bool addFolder(const QString& folder)
    {
        const auto number
            = inotify_add_watch(m_inotify.number(), pathBytes(folder).constData(), events);
        if (number < 0) {
            if (errno == ENOSPC || errno == ENOMEM)
                throw SystemError();
            return false;
        }
        if (m_numbers.contains(folder)) {
            if (m_numbers[folder] == number)
                return true;
            // Another folder has taken its place.
            removeFolder(folder);
        }
        // A folder that is reached by two paths has one number.
        m_folders[number].append(folder);
        m_numbers.insert(folder, number);
        return true;
    }

    /// Tells `found` of everything that lies in the tree already.
    using FoundHandler = std::function<void(const QString& path)>;
    void addTree(const QString& root, const FoundHandler& found, Limit limit)
    {
        QStringList folders { root };
        while (!folders.isEmpty()) {
            const auto folder = folders.takeLast();
            // Watched before it is read, or what comes in between is missed.
            try {
                if (!addFolder(folder))
                    continue;
            } catch (const SystemError&) {
                if (limit == Limit::Strict)
                    throw;
                return;
            }
            for (const auto& entry : entriesOf(folder)) {
                const auto path = join(folder, entry.name);
                if (found)
                    found(path);
                if (entry.isFolder)
                    folders.append(path);
            }
        }
    }

    void removeFolder(const QString& folder)
    {
        const auto number = m_numbers.take(folder);
        auto& paths = m_folders[number];
        paths.removeAll(folder);
        if (!paths.isEmpty())
            return;
        m_folders.erase(number);
        inotify_rm_watch(m_inotify.number(), number);
    }

    /// Those that are watched, the root included. It is asked for each item that goes.
    QStringList foldersOfTree(const QString& root) const
    {
        QStringList folders;
        if (m_numbers.contains(root))
            folders.append(root);
        const auto beginning = root + '/';
        for (auto folder = m_numbers.lowerBound(beginning);
             folder != m_numbers.end() && folder.key().startsWith(beginning); ++folder)
            folders.append(folder.key());
        return folders;
    }

    /// A folder that has left its place goes on reporting from wherever it is.
    void removeTree(const QString& root)
    {
        for (const auto& folder : foldersOfTree(root))
            removeFolder(folder);
    }

    void remove(const std::shared_ptr<Subscription>& subscription)
    {
        std::erase(m_subscriptions, subscription);
        for (const auto& folder : m_numbers.keys()) {
            if (!isNeeded(folder))
                removeFolder(folder);
        }
    }

    void report(const QString& path, const Changes& changes)
    {
        for (const auto& subscription : m_subscriptions) {
            if (subscription->contains(path))
                subscription->add(path, changes);
        }
    }

    void take(const inotify_event& event)
    {
        if (m_leaving && !(event.mask & IN_MOVED_TO && event.cookie == m_leaving->cookie))
            forgetLeaving();
        if (event.mask & IN_Q_OVERFLOW)
            return lookForNewFolders();
        const auto known = m_folders.find(event.wd);
        if (known == m_folders.end())
            return;
        const auto folders = known->second;
        if (event.mask & IN_IGNORED) {
            // Another folder may have taken its place.
            for (const auto& folder : folders) {
                if (m_numbers.value(folder) == event.wd)
                    m_numbers.remove(folder);
            }
            m_folders.erase(event.wd);
            return;
        }
        // A change of the folder itself is told by the one around it.
        if (event.len == 0)
            return;
        for (const auto& folder : folders)
            take(join(folder, pathText(event.name)), event.mask, event.cookie);
        // It has left for a place that nobody watches.
        if (event.mask & IN_MOVED_TO)
            forgetLeaving();
    }

    void forgetLeaving()
    {
        if (const auto leaving = std::exchange(m_leaving, std::nullopt))
            removeTree(leaving->path);
    }

    /// A folder keeps its watch and that of all below, or what happens meanwhile would be missed.
    void renameTree(const QString& from, const QString& to)
    {
        for (const auto& folder : foldersOfTree(from)) {
            const auto number = m_numbers.take(folder);
            const auto renamed = to + folder.mid(from.size());
            m_numbers.insert(renamed, number);
            m_folders[number].replaceInStrings(folder, renamed);
        }
    }

    void take(const QString& path, uint32_t mask, uint32_t cookie)
    {
        if (std::ranges::none_of(m_subscriptions,
                [&](const auto& subscription) { return subscription->contains(path); }))
            return;
        const bool isNew = (mask & IN_CREATE) != 0;
        if (!isNew || !m_found.remove(path))
            report(path, changesOf(mask));
        if (mask & IN_DELETE)
            removeTree(path);
        if (mask & IN_MOVED_FROM) {
            // Reached by another path, too. That one is found again where it arrives.
            forgetLeaving();
            m_leaving = Leaving { path, cookie };
        }
        if (mask & IN_MOVED_TO && m_leaving)
            renameTree(std::exchange(m_leaving, std::nullopt)->path, path);
        // A watched link may lead to a folder, too.
        if (!(mask & (IN_CREATE | IN_MOVED_TO)) || !(mask & IN_ISDIR || isWatchedFolder(path)))
            return;
        const auto tellOfNewItem = [&](const QString& found) {
            report(found, { .isCreated = true });
            m_found.insert(found);
        };
        addTree(path, isNew ? tellOfNewItem : FoundHandler(), Limit::Lenient);
    }

    bool isWatchedFolder(const QString& path) const
    {
        return std::ranges::any_of(m_subscriptions, [&](const auto& subscription) {
            return subscription->path == path;
        }) && Files::isFolder(path);
    }

    void lookForNewFolders()
    {
        for (const auto& subscription : m_subscriptions) {
            if (Files::isFolder(subscription->path))
                addTree(subscription->path, nullptr, Limit::Lenient);
        }
    }

    /// Hands over what is due. Answers when the next events are.
    std::optional<Clock::time_point> deliver(Clock::time_point now)
    {
        std::optional<Clock::time_point> next;
        for (const auto& subscription : m_subscriptions) {
            if (subscription->pending.empty())
                continue;
            if (subscription->nextDelivery > now) {
                next = next ? std::min(*next, subscription->nextDelivery)
                            : subscription->nextDelivery;
                continue;
            }
            subscription->nextDelivery = now + gatheringTime;
            subscription->positions.clear();
            m_deliveries.post([handler = subscription->handler,
                                  pending = std::exchange(subscription->pending, {})] {
                for (const auto& event : pending)
                    handler(event.path, event.changes);
            });
        }
        return next;
    }

    void readEvents()
    {
        alignas(inotify_event) std::array<char, 64 * 1024> buffer;
        std::optional<Clock::time_point> next;
        while (m_inotify) {
            pollfd question { m_inotify.number(), POLLIN, 0 };
            const auto pause = next
                ? std::max(std::chrono::ceil<std::chrono::milliseconds>(*next - Clock::now()),
                    std::chrono::milliseconds(0))
                : std::chrono::milliseconds(-1);
            poll(&question, 1, int(pause.count()));
            std::scoped_lock lock(m_mutex);
            ssize_t count = 0;
            while ((count = read(m_inotify.number(), buffer.data(), buffer.size())) > 0) {
                for (ssize_t offset = 0; offset < count;) {
                    const auto* event
                        = reinterpret_cast<const inotify_event*>(buffer.data() + offset);
                    take(*event);
                    offset += ssize_t(sizeof(inotify_event) + event->len);
                }
            }
            // Both halves of a move arrive together.
            forgetLeaving();
            // The events of all that was found have been read by now.
            m_found.clear();
            next = deliver(Clock::now());
        }
    }

    const FileDescriptor m_inotify;
    SerialQueue m_deliveries { "net.brenlow.Tevolta.fileWatcher" };
    std::mutex m_mutex;
    std::vector<std::shared_ptr<Subscription>> m_subscriptions;
    std::unordered_map<int, QStringList> m_folders;
    /// Sorted, so that the folders of a tree stand together.
    QMap<QString, int> m_numbers;
    /// The first half of a move, until the second one tells where to.
    struct Leaving {
        QString path;
        uint32_t cookie;
    };
    std::optional<Leaving> m_leaving;
    /// Told of as new already, while their own events may still come.
    QSet<QString> m_found;
};

}

Changes& Changes::operator|=(const Changes& other)
{
    isCreated |= other.isCreated;
    isRemoved |= other.isRemoved;
    isModified |= other.isModified;
    isRenamed |= other.isRenamed;
    hasNewAttributes |= other.hasNewAttributes;
    return *this;
}

FileWatcher& FileWatcher::real()
{
    static auto* watcher = new KernelWatcher;
    return *watcher;
}
