#pragma once

#include "Platform/Base/Files/FileDescriptor.h"

#include <QByteArray>
#include <QString>

/// A hidden name beside an item, for a copy that isn't complete yet or an original that is going.
/// What a killed process or a lost disk leaves there is removed at the next start of the program,
/// or when the disk is back. But an original comes back until `remove` has begun: it may hold a
/// change that its copy lacks.
class HiddenItem {
public:
    /// In the open folder that holds, or will hold, the item of this name.
    HiddenItem(int folder, const QByteArray& name);
    ~HiddenItem();
    HiddenItem(const HiddenItem&) = delete;
    HiddenItem& operator=(const HiddenItem&) = delete;

    /// The open folder and the name in it; `take` may change both.
    int folder() const { return m_ownFolder ? m_ownFolder.number() : m_folder; }
    const QByteArray& name() const { return m_item; }
    /// Hides the item of this name in the open folder. False, with errno set, when that failed.
    bool take(const QByteArray& name);
    /// With all it holds. False, with errno set, when something of it stays.
    bool remove() const;
    /// Gives it the name in this path, which leads to the same folder, or one beside what somebody
    /// has put there meanwhile. False when that failed.
    bool show(const QString& path) const;

    /// From now on this process notes its hidden items in this folder, where no other one may write
    /// meanwhile. What earlier ones have left is removed in the background.
    static void keepNotesIn(const QString& folder);
    /// Removes in the background what earlier work has left. What lies on a missing disk waits for
    /// the next call.
    static void tidyLeft();
    /// Is this the name of a hidden item that has a note?
    static bool isNoted(const QByteArray& name);

private:
    void noteOriginal(char place, const QByteArray& name) const;
    void removeEmptyFolder() const;

    const int m_folder;
    const QByteArray m_name;
    QByteArray m_item;
    /// That of the hidden name, when the item lies in it.
    FileDescriptor m_ownFolder;
    /// A link to the item; empty without one.
    QByteArray m_note;
};
