#pragma once

#include <functional>
#include <QString>

class FileMetadata;

/// What a search asks of files:
/// `kMDItemDisplayName == "*.md"c && kMDItemFSSize > 1000`
class MetadataQuery {
public:
    /// Throws an AppError that tells what can't be understood.
    explicit MetadataQuery(const QString& text);

    bool matches(const FileMetadata& file) const { return m_condition(file); }

private:
    std::function<bool(const FileMetadata&)> m_condition;
};
