#pragma once

#include "Platform/Base/Files/Archive.h"
#include "Platform/Base/Files/FileDescriptor.h"

#include <ctime>
#include <functional>
#include <QHash>
#include <set>
#include <vector>

/// The folder that an archive is unpacked into.
///
/// Every name is followed from there, folder by folder and never through a link, so that nothing
/// is written outside, whatever the archive holds or somebody changes meanwhile.
class ExtractionFolder {
public:
    struct Item {
        QByteArray name;
        int permissions;
        /// Where owners are restored.
        uint owner;
        uint group;
        std::optional<timespec> modified;
    };
    /// Answers how many bytes it has put into the buffer; 0 at the end.
    using Read = std::function<size_t(char* buffer, size_t size)>;

    ExtractionFolder(const QString& path, Archive::Owners owners);

    void addFolder(const Item& item);
    void addFile(const Item& item, const Read& read);
    void addLink(const Item& item, const QByteArray& target);
    /// Another name for a file that was unpacked before.
    void addHardLink(const Item& item, const QByteArray& existing);
    /// Of a file that was unpacked before.
    void rename(const QByteArray& name, const QByteArray& newName);
    /// Sets the dates of the folders, which change with everything that is put into them.
    void finish();

private:
    struct Place {
        FileDescriptor folder;
        /// Empty for the extraction folder itself.
        QByteArray name;
        /// From the extraction folder, with a slash before each name.
        QByteArray path;
    };
    Place find(const QByteArray& path, bool makesFolders);
    /// Makes an item under a name of its own and puts it in its place when it is complete.
    void replace(const Place& place, const QByteArray& path,
        const std::function<int(int folder, const char* name)>& make);
    [[noreturn]] void fail(const QByteArray& name, int systemError) const;

    const QString m_path;
    const bool m_restoresOwners;
    FileDescriptor m_folder;
    std::vector<Item> m_folders;
    /// The paths of those that were made for an item inside.
    std::set<QByteArray> m_madeOnTheWay;
    /// The paths of files and links, by the same in small letters.
    QHash<QString, QByteArray> m_items;
};
