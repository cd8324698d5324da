#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/FolderReader.h"
#include "Platform/Base/Files/NamePattern.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Log.h"
#include "TevoltaHelper/Service/RootHelper.h"

#include <limits>

namespace {

/// Collects a folder before its contents, in the order of the file system.
class Search {
public:
    Search(const std::optional<QString>& namePattern, const QString& typeFilter, qint64 maxDepth,
        qint64 limit)
        : m_typeFilter(typeFilter)
        , m_maxDepth(orUnlimited(maxDepth))
        , m_limit(orUnlimited(limit))
    {
        if (namePattern)
            m_name.emplace(*namePattern);
    }

    void enter(const QString& folder, qint64 depth = 1)
    {
        if (depth > m_maxDepth || isFull())
            return;
        for (const auto& name : entries(folder)) {
            if (isFull())
                return;
            const auto path = folder.endsWith('/') ? folder + name : folder + '/' + name;
            // A link counts as what it leads to, but is never entered; a dangling one isn't there.
            if (!Files::exists(path))
                continue;
            if (isWanted(name, Files::isFolder(path)))
                m_found.append(path);
            const auto attributes = Files::attributes(path);
            if (attributes && attributes->type == FileAttributes::Type::Folder)
                enter(path, depth + 1);
        }
    }

    const QStringList& found() const { return m_found; }

private:
    static qint64 orUnlimited(qint64 number)
    {
        return number == 0 ? std::numeric_limits<qint64>::max() : number;
    }

    static QStringList entries(const QString& folder)
    {
        QStringList names;
        try {
            FolderReader reader(folder);
            while (const auto name = reader.next())
                names.append(pathText(*name));
        } catch (const AppError&) {
            // What can't be read contributes nothing.
        }
        return names;
    }

    bool isFull() const { return m_found.size() >= m_limit; }

    bool isWanted(const QString& name, bool isFolder) const
    {
        if ((m_typeFilter == "file" && isFolder) || (m_typeFilter == "directory" && !isFolder))
            return false;
        return !m_name || m_name->matches(name);
    }

    std::optional<NamePattern> m_name;
    QString m_typeFilter;
    qint64 m_maxDepth;
    qint64 m_limit;
    QStringList m_found;
};

}

void RootHelper::findFilesInDirectory(const QString& directory, std::optional<QString> namePattern,
    const QString& typeFilter, qint64 maxDepth, qint64 limit, Reply<Outcome<QStringList>> reply)
{
    Search search(namePattern, typeFilter, maxDepth, limit);
    search.enter(directory);
    Log::info("[RootHelper] findFiles: found ", search.found().size(), " results in ", directory);
    reply(search.found());
}
