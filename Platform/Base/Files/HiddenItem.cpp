#include "Platform/Base/Files/HiddenItem.h"

#include "Platform/Base/Files/DiskPlaces.h"
#include "Platform/Base/Files/ExclusiveRename.h"
#include "Platform/Base/Files/FreeName.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/TreeRemoval.h"
#include "Platform/Base/Files/WritableFolders.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/GlobalQueue.h"

#include <array>
#include <cerrno>
#include <climits>
#include <cstring>
#include <fcntl.h>
#include <mutex>
#include <QDir>
#include <QRandomGenerator>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace {

constexpr auto hiddenStart = ".copy-";
/// Beside a note, a link to the name that the original had. One of these stands before it.
constexpr auto originalEnd = ".original";
constexpr char inHiddenFolder = '+';
constexpr char itselfHidden = '-';

struct Notes {
    std::mutex mutex;
    QByteArray folder;
    /// Those of items that nobody works on any more.
    QByteArrayList left;
};

Notes& notes()
{
    // Never destroyed: background queues may still copy while the process exits.
    static auto* notes = new Notes;
    return *notes;
}

/// Short, since the real name may have the greatest length. It has those characters of the real
/// one that some disks refuse, so that they do it now and not when all is copied.
QByteArray hiddenName(const QByteArray& name)
{
    auto refused = name;
    refused.removeIf(
        [](uchar character) { return character >= ' ' && !std::strchr("\"*:<>?\\|", character); });
    const auto number = QRandomGenerator::system()->generate64();
    return hiddenStart + QByteArray::number(number, 36) + refused.left(8);
}

QByteArray linkTarget(const QByteArray& link)
{
    std::array<char, PATH_MAX> target;
    const auto length = readlink(link.constData(), target.data(), target.size());
    return { target.data(), std::max(length, ssize_t(0)) };
}

/// Through the open folder: its path may lead elsewhere by now.
QByteArray throughFolder(int folder) { return "/proc/self/fd/" + QByteArray::number(folder); }

/// Why nothing can be seen there; 0 when something can.
int lookupError(const QByteArray& path)
{
    struct stat info;
    return lstat(path.constData(), &info) == 0 ? 0 : errno;
}

bool isMissing(const QByteArray& path) { return lookupError(path) == ENOENT; }

void removeNote(const QByteArray& note)
{
    unlink((note + originalEnd).constData());
    unlink(note.constData());
}

/// Answers the error of the system, or 0.
int removeAll(const QByteArray& item)
{
    int error = TreeRemoval::remove(AT_FDCWD, item);
    // Folders that were complete may forbid to take something out of them.
    if (error == EACCES) {
        makeFoldersWritable(item.constData());
        error = TreeRemoval::remove(AT_FDCWD, item);
    }
    return error == ENOENT ? 0 : error;
}

/// In no other folder, whoever has put links on the way meanwhile.
void bringBack(const QByteArray& hidden, const QByteArray& original)
{
    const auto end = hidden.lastIndexOf('/') + 1;
    const auto hiddenName = hidden.mid(end);
    const auto name = original.mid(1);
    constexpr int flags = O_PATH | O_DIRECTORY | O_CLOEXEC;
    const FileDescriptor folder(open(hidden.left(end).constData(), flags));
    const auto freeName
        = pathBytes(uniqueDestinationPath(pathText(hidden.left(end) + name)).section('/', -1));
    if (original.front() == itselfHidden) {
        renameExclusively(
            folder.number(), hiddenName.constData(), folder.number(), freeName.constData());
        return;
    }
    const FileDescriptor ownFolder(
        openat(folder.number(), hiddenName.constData(), flags | O_NOFOLLOW));
    renameExclusively(ownFolder.number(), name.constData(), folder.number(), freeName.constData());
    unlinkat(folder.number(), hiddenName.constData(), AT_REMOVEDIR);
}

/// The note stays while the item can't be removed, or its disk isn't there.
void tidyNoted(const QByteArray& note)
{
    const auto item = linkTarget(note);
    const auto original = linkTarget(note + originalEnd);
    const auto folder = item.left(item.lastIndexOf('/') + 1);
    // The user may have put a link of their own there.
    if (!item.sliced(folder.size()).startsWith(hiddenStart))
        return;
    if (isMissing(folder) || DiskPlaces::isDiskMissing(pathText(folder)))
        return;
    if (!isMissing(item)) {
        Log::warning("[Files] Tidying what a killed process has left: ", pathText(item));
        if (original.isEmpty())
            removeAll(item);
        else
            bringBack(item, original);
    }
    if (isMissing(item))
        removeNote(note);
}

}

HiddenItem::HiddenItem(int folder, const QByteArray& name)
    : m_folder(folder)
    , m_name(hiddenName(name))
    , m_item(m_name)
{
    std::scoped_lock lock(notes().mutex);
    if (notes().folder.isEmpty())
        return;
    // Where no note can be made, as on a full disk, the work goes on without.
    const auto note = notes().folder + '/' + m_name;
    const auto item = linkTarget(throughFolder(folder)) + '/' + m_name;
    if (symlink(item.constData(), note.constData()) == 0)
        m_note = note;
}

HiddenItem::~HiddenItem()
{
    if (m_note.isEmpty())
        return;
    const int error = lookupError(throughFolder(m_folder) + '/' + m_name);
    // In a folder that we may not even look into, nothing was made.
    if (error == ENOENT || error == EACCES) {
        removeNote(m_note);
        return;
    }
    // Such as a half copy on a card that was pulled out.
    std::scoped_lock lock(notes().mutex);
    notes().left.append(m_note);
}

void HiddenItem::noteOriginal(char place, const QByteArray& name) const
{
    if (m_note.isEmpty())
        return;
    const auto original = m_note + originalEnd;
    unlink(original.constData());
    // Without it, nobody may remove the item.
    if (symlink((place + name).constData(), original.constData()) != 0)
        unlink(m_note.constData());
}

bool HiddenItem::take(const QByteArray& name)
{
    const auto hide = [&](int folder, const QByteArray& item) {
        return renameExclusively(m_folder, name.constData(), folder, item.constData());
    };
    // Thunar goes on showing a file that gets a hidden name and is gone at once. One that goes into
    // a folder disappears.
    if (mkdirat(m_folder, m_name.constData(), 0700) == 0) {
        // Kept open: whoever owns the folder around it could put a link in its place.
        constexpr int flags = O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
        FileDescriptor ownFolder(openat(m_folder, m_name.constData(), flags));
        noteOriginal(inHiddenFolder, name);
        if (ownFolder && hide(ownFolder.number(), name)) {
            m_ownFolder = std::move(ownFolder);
            m_item = name;
            return true;
        }
        removeEmptyFolder();
    }
    // A full disk takes no new folder, and write-protected folders can't go into another one.
    noteOriginal(itselfHidden, name);
    return hide(m_folder, m_name);
}

bool HiddenItem::remove() const
{
    if (!m_note.isEmpty())
        unlink((m_note + originalEnd).constData());
    const int error = removeAll(throughFolder(folder()) + '/' + m_item);
    // On a network disk it may hold what is still open. Then the next start removes it.
    removeEmptyFolder();
    errno = error;
    return error == 0;
}

bool HiddenItem::show(const QString& path) const
{
    const auto name = pathBytes(uniqueDestinationPath(path).section('/', -1));
    const bool isShown
        = renameExclusively(folder(), m_item.constData(), m_folder, name.constData());
    removeEmptyFolder();
    return isShown;
}

void HiddenItem::removeEmptyFolder() const
{
    const int systemError = errno;
    rmdir((throughFolder(m_folder) + '/' + m_name).constData());
    errno = systemError;
}

void HiddenItem::keepNotesIn(const QString& folder)
{
    const auto path = pathBytes(folder);
    QByteArrayList left;
    // Listed before this process writes any of its own.
    for (const auto& name : QDir(folder).entryList(
             QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot)) {
        if (!name.endsWith(originalEnd))
            left.append(path + '/' + pathBytes(name));
    }
    {
        std::scoped_lock lock(notes().mutex);
        notes().folder = path;
        notes().left = left;
    }
    tidyLeft();
}

void HiddenItem::tidyLeft()
{
    std::scoped_lock lock(notes().mutex);
    if (notes().left.isEmpty())
        return;
    GlobalQueue::post([left = std::exchange(notes().left, {})] {
        for (const auto& note : left) {
            tidyNoted(note);
            if (isMissing(note))
                continue;
            std::scoped_lock lock(notes().mutex);
            notes().left.append(note);
        }
    });
}

bool HiddenItem::isNoted(const QByteArray& name)
{
    if (!name.startsWith(hiddenStart))
        return false;
    std::scoped_lock lock(notes().mutex);
    return !notes().folder.isEmpty() && lookupError(notes().folder + '/' + name) == 0;
}
