#include "Platform/Base/Files/VisibleItems.h"

#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/HiddenFlag.h"
#include "Platform/Base/Files/PathBytes.h"

#include <filesystem>
#include <vector>

namespace {

class Visit {
public:
    explicit Visit(const std::function<VisitNext(const VisibleItem&)>& visit)
        : m_visit(visit)
    {
    }

    /// False when the visit has ended.
    bool enter(const std::filesystem::path& folder, int depth)
    {
        for (const auto& entry : visibleEntries(folder)) {
            std::error_code ignored;
            const auto& path = entry.path().native();
            const auto slash = path.rfind('/');
            const bool isFolder = !entry.is_symlink(ignored) && entry.is_directory(ignored);
            const auto next = m_visit({ .path = pathText(path.c_str()),
                .name = pathText(path.c_str() + slash + 1),
                .isFolder = isFolder,
                .depth = depth });
            if (next == VisitNext::Nothing)
                return false;
            if (next == VisitNext::Inside && isFolder && !enter(entry.path(), depth + 1))
                return false;
        }
        return true;
    }

private:
    /// Read at once, so that a deep tree doesn't keep all its folders open.
    static std::vector<std::filesystem::directory_entry> visibleEntries(
        const std::filesystem::path& folder)
    {
        std::vector<std::filesystem::directory_entry> entries;
        bool hasList = false;
        std::error_code error;
        for (std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end;
             entry.increment(error)) {
            const auto& path = entry->path().native();
            const auto name = std::string_view(path).substr(path.rfind('/') + 1);
            if (!name.starts_with('.'))
                entries.push_back(*entry);
            hasList = hasList || name == ".hidden";
        }
        if (hasList) {
            const auto hidden = hiddenItems(pathText(folder.c_str()));
            std::erase_if(entries, [&](const std::filesystem::directory_entry& entry) {
                return hidden.contains(entry.path().filename().c_str());
            });
        }
        return entries;
    }

    const std::function<VisitNext(const VisibleItem&)>& m_visit;
};

}

void visitVisibleItems(
    const QString& folder, const std::function<VisitNext(const VisibleItem&)>& visit)
{
    Files::requireFolder(folder);
    Visit(visit).enter(pathBytes(absolutePath(folder)).constData(), 1);
}
