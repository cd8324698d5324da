#pragma once

#include "Platform/Base/Files/Files.h"

#include <QHash>

/// Items as they were when the user was asked about them. Until the answer comes, others may have
/// taken their places.
class KnownItems {
public:
    explicit KnownItems(const QStringList& paths);
    /// Throws when another item lies at one of the paths by now.
    void requireSame() const;
    void requireSame(const QString& path) const;

private:
    QHash<QString, std::optional<FileAttributes>> m_items;
};
