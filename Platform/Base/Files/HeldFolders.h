#pragma once

#include "Platform/Base/Files/FileDescriptor.h"
#include "Platform/Base/Files/Files.h"

#include <functional>
#include <map>
#include <QStringList>

/// The folders around some items, which stay open. The ways through them are paths that lead
/// nowhere else, whatever others rename or put in the place of a folder meanwhile. The root helper
/// can go them, too.
class HeldFolders {
public:
    explicit HeldFolders(const QStringList& items);
    /// The same for items deeper in these folders, to which no link has led. Throws when one does
    /// by now.
    HeldFolders inner(const QStringList& items) const;

    /// For root, whom others could lead anywhere. Throws when one of these items is reached only by
    /// a link that belongs neither to root nor to somebody who may lead it there, and when nobody
    /// can see any more how its folder was reached.
    void refuseLinksOfOthers(const QStringList& items,
        const std::function<bool(uint owner)>& mayLead = isThisUser) const;

    /// To an item in one of the folders. Its path where the folder can't be opened.
    QString wayTo(const QString& item) const;
    QStringList waysTo(const QStringList& items) const;
    /// What people know the item as to which this way leads.
    QString pathOf(const QString& way) const;
    /// Does something on such ways. Its failures name the paths.
    template <class Work> auto go(Work&& work) const
    {
        try {
            return work();
        } catch (FileError& error) {
            error.path = pathOf(error.path);
            throw;
        }
    }

private:
    static bool isThisUser(uint user);

    /// By their paths, with a slash at the end.
    std::map<QString, FileDescriptor> m_folders;
};
