#pragma once

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/UniformType.h"
#include "Platform/Base/Values/Value.h"

#include <QSize>
#include <QStringList>

class PdfDocument;
struct VisibleItem;

/// The details of one file, under the names that plugins know from the searches of other systems.
/// Each is found out when it is asked for.
class FileMetadata {
public:
    /// Throws a FileError when nothing lies there.
    explicit FileMetadata(const QString& path);
    /// For a search, which tells types by the endings: looking into each file takes too long. Only
    /// those without one are looked into.
    explicit FileMetadata(const VisibleItem& item);

    static QStringList names();
    /// Null for a detail that the file doesn't have, or that can't be read.
    Value value(const QString& name) const;

private:
    using Detail = Value (FileMetadata::*)() const;
    static const QMap<QString, Detail>& details();

    const FileAttributes& attributes() const;
    const UniformType& type() const;
    /// Null when it is none.
    std::shared_ptr<const PdfDocument> pdf() const;

    /// Invalid when it is no picture.
    QSize pictureSize() const;

    Value path() const;
    Value name() const;
    Value kind() const;
    Value contentType() const;
    Value contentTypeTree() const;
    Value size() const;
    Value physicalSize() const;
    Value sizeOfFile(qint64 bytes) const;
    Value created() const;
    Value modified() const;
    Value owner() const;
    Value group() const;
    Value isInvisible() const;
    Value tags() const;
    Value comment() const;
    Value pixelWidth() const;
    Value pixelHeight() const;
    Value pageCount() const;
    Value title() const;
    Value authors() const;

    QString m_path;
    mutable std::optional<FileAttributes> m_attributes;
    mutable std::optional<UniformType> m_type;
    mutable std::optional<std::shared_ptr<const PdfDocument>> m_pdf;
};
