#pragma once

#include "Platform/Base/Files/Files.h"

#include <optional>
#include <QString>
#include <QStringList>

/// The files that new files are made from: those of the application and the user's own.
class FileTemplateManager {
public:
    static FileTemplateManager& shared();

    /// Paths, the built-in ones first, each group by name. A user's template hides a built-in one
    /// of the same name, since items name their template by that alone.
    QStringList getAllTemplates() const;
    /// Copies the file into the user's templates and answers its new path, under a free name when
    /// another template has the wanted one. The same file is kept once. On a slow share this takes
    /// a while. Throws when it fails.
    QString addTemplate(const QString& source, const std::optional<QString>& displayName = {},
        const CopyStep& step = {});
    /// Moves it to the trash, since the user may have no other copy, and answers its path there.
    /// Throws when that fails.
    QString deleteTemplate(const QString& path);
    bool isBuiltinTemplate(const QString& path) const;
};
