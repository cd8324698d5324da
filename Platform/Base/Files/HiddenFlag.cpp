#include "Platform/Base/Files/HiddenFlag.h"

#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/FileOwner.h"
#include "Platform/Base/Files/FileReplacement.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/RegularFile.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Outcome.h"
#include "Platform/Base/Queues/WaitUntil.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <functional>
#include <QFileInfo>
#include <QMap>
#include <QSet>
#include <sys/file.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

/// The file `.hidden` of a folder: names, one a line. File managers compare whole lines, and a last
/// line without line feed counts.
class HiddenList {
public:
    HiddenList(const QString& folder, LastLink lastLink)
        : m_folder(folder)
        , m_path(folder + "/.hidden")
        , m_lastLink(lastLink)
    {
        if (const auto contents = contentsIfThere(m_path, lastLink)) {
            m_lines = contents->split('\n');
            m_names = QSet<QByteArray>(m_lines.begin(), m_lines.end());
            m_isNew = false;
        }
    }

    QList<QByteArray> lines() const
    {
        auto lines = m_lines;
        lines.removeIf([this](const QByteArray& line) { return !m_names.contains(line); });
        return lines;
    }
    bool contains(const QByteArray& name) const { return m_names.contains(name); }

    void insert(const QByteArray& name)
    {
        // After a last line feed stands an empty part: the name takes its place and gets a line
        // feed of its own. Otherwise the file keeps its missing one.
        const bool endsInLineFeed = m_lines.isEmpty() || m_lines.last().isEmpty();
        m_names.insert(name);
        if (!endsInLineFeed) {
            m_lines.append(name);
            return;
        }
        if (!m_lines.isEmpty())
            m_lines.removeLast();
        m_lines.append({ name, QByteArray() });
        m_names.insert(QByteArray());
    }

    void remove(const QByteArray& name) { m_names.remove(name); }

    void write() const
    {
        const auto contents = lines().join('\n');
        // Behind a link the names would stay.
        if (contents.isEmpty() && !Files::isLink(m_path))
            return Files::remove(m_path);
        using FileLinks = FileReplacement::Links;
        // Whoever shares the folder hides and shows their own files there, too.
        FileReplacement file(m_path, 0666,
            m_lastLink == LastLink::Refuse ? FileLinks::Replaced : FileLinks::Followed,
            FileReplacement::WriteProtected::Replaced);
        file.write(contents.constData(), contents.size());
        // What root hides in a folder of the user's own, they show again without root.
        const auto folder = Files::attributes(m_folder + "/.");
        if (m_isNew && folder && ::geteuid() == 0)
            setOwner(file.descriptor(), folder->owner, folder->group);
        file.finish();
    }

private:
    const QString m_folder;
    const QString m_path;
    const LastLink m_lastLink;
    bool m_isNew = true;
    QList<QByteArray> m_lines;
    /// Those of the lines that stay. In the list itself thousands would take minutes to find.
    QSet<QByteArray> m_names;
};

QByteArray nameOf(const QString& path) { return pathBytes(QFileInfo(path).fileName()); }

QMap<QString, QStringList> byFolder(const QStringList& paths)
{
    QMap<QString, QStringList> folders;
    for (const auto& path : paths)
        folders[QFileInfo(path).path()].append(path);
    return folders;
}

void set(HiddenList& list, const QString& path, bool hidden)
{
    const auto name = nameOf(path);
    if (name.contains('\n')) {
        throw AppError("HiddenFlag", 2,
            localized("「%@」的名称中有换行，所以不能隐藏。请先重命名它。", pathText(name)));
    }
    if (list.contains(name) == hidden)
        return;
    if (hidden && !Files::isTaken(path))
        throw FileError::fromSystem(FileError::Access::Writing, ENOENT, path);
    if (hidden)
        list.insert(name);
    else
        list.remove(name);
}

/// In an unpacked archive it may lead to a file of the user's with commands, and the name that is
/// hidden would be one more.
void requireList(const QString& path)
{
    if (!Files::isLink(path))
        return;
    const auto list = behindLinks(path);
    // People who keep their settings in one place may call it without the dot.
    if (list == path || !list.endsWith(QLatin1String("hidden")))
        throw AppError(
            "HiddenFlag", 3, localized("「.hidden」是指向其他文件的链接，所以没有修改它。"));
}

void changeList(
    const QString& folder, LastLink lastLink, const std::function<void(HiddenList& list)>& change)
{
    // Two changes at the same time would leave only one of them. Not every share can lock a folder,
    // and other programs keep some locked for hours.
    const FileDescriptor lock(
        open(pathBytes(folder).constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    waitUntil(
        3s, [&] { return flock(lock.number(), LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK; });
    if (lastLink == LastLink::Follow)
        requireList(folder + "/.hidden");
    HiddenList list(folder, lastLink);
    const auto before = list.lines();
    change(list);
    if (list.lines() != before)
        list.write();
}

}

bool isHiddenItem(const QString& path)
{
    const QFileInfo item(path);
    return HiddenList(item.path(), LastLink::Follow).contains(pathBytes(item.fileName()));
}

QList<QByteArray> hiddenItems(const QString& folder)
{
    try {
        return HiddenList(folder, LastLink::Follow).lines();
    } catch (const FileError&) {
        return {};
    }
}

void setHiddenItem(const QString& path, bool hidden)
{
    changeList(QFileInfo(path).path(), LastLink::Refuse,
        [&](HiddenList& list) { set(list, path, hidden); });
}

void refuseHidingName(const QString& path)
{
    const auto name = QFileInfo(path).fileName();
    // The backups of editors are files.
    if (!name.startsWith('.') && (!name.endsWith('~') || Files::isFolder(path)))
        return;
    throw AppError("HiddenFlag", 1,
        localized("「%@」因为名称以「.」开头或以「~」结尾而隐藏。要显示它，请把它重命名。", name));
}

void leaveHiddenList(const QString& path)
{
    const auto folder = QFileInfo(path).path();
    const auto name = nameOf(path);
    // As for setHiddenItem.
    const auto lastLink = geteuid() == 0 ? LastLink::Refuse : LastLink::Follow;
    try {
        if (HiddenList(folder, lastLink).contains(name))
            changeList(folder, lastLink, [&](HiddenList& list) { list.remove(name); });
    } catch (const AppError& error) {
        Log::warning("The new item stays hidden: ", error);
    }
}

bool isAnyHidden(const QStringList& paths)
{
    const auto folders = byFolder(paths);
    return std::any_of(folders.keyValueBegin(), folders.keyValueEnd(), [](const auto& folder) {
        const auto list = hiddenItems(folder.first);
        const QSet<QByteArray> names(list.begin(), list.end());
        return std::ranges::any_of(
            folder.second, [&](const QString& path) { return names.contains(nameOf(path)); });
    });
}

QHash<QString, std::exception_ptr> setHiddenItems(const QStringList& paths, bool hidden)
{
    const auto folders = byFolder(paths);
    QHash<QString, std::exception_ptr> failures;
    for (auto folder = folders.begin(); folder != folders.end(); ++folder) {
        const auto change = [&](HiddenList& list) {
            for (const auto& path : *folder) {
                const auto changed = Outcome<void>::of([&] {
                    refuseHidingName(path);
                    set(list, path, hidden);
                });
                if (!changed)
                    failures.insert(path, changed.error());
            }
        };
        const auto written
            = Outcome<void>::of([&] { changeList(folder.key(), LastLink::Follow, change); });
        if (written)
            continue;
        for (const auto& path : *folder)
            failures.insert(path, written.error());
    }
    return failures;
}
