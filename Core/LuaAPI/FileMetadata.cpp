#include "Core/LuaAPI/FileMetadata.h"

#include "Core/LuaAPI/FinderTags.h"
#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/Extension.h"
#include "Platform/Base/Files/HiddenFlag.h"
#include "Platform/Base/Files/RegularFile.h"
#include "Platform/Base/Files/VisibleItems.h"
#include "Platform/Base/Values/SecondsSince1970.h"
#include "Platform/Images/PdfDocument.h"
#include "Platform/Images/PictureProperties.h"

namespace {

/// No number for what is no picture.
Value pixels(int count) { return count > 0 ? Value(count) : Value(); }

}

FileMetadata::FileMetadata(const QString& path)
    : m_path(absolutePath(path))
    , m_attributes(Files::requiredAttributes(path))
{
}

FileMetadata::FileMetadata(const VisibleItem& item)
    : m_path(item.path)
{
    if (item.isFolder)
        m_type = UniformType::folder();
    else if (!extensionOf(item.name).isEmpty())
        m_type = UniformType::ofFileName(item.name);
}

const QMap<QString, FileMetadata::Detail>& FileMetadata::details()
{
    using File = FileMetadata;
    static const QMap<QString, Detail> details {
        { "kMDItemPath", &File::path },
        { "kMDItemFSName", &File::name },
        { "kMDItemDisplayName", &File::name },
        { "kMDItemKind", &File::kind },
        { "kMDItemContentType", &File::contentType },
        { "kMDItemContentTypeTree", &File::contentTypeTree },
        { "kMDItemFSSize", &File::size },
        { "kMDItemPhysicalSize", &File::physicalSize },
        { "kMDItemFSCreationDate", &File::created },
        { "kMDItemContentCreationDate", &File::created },
        { "kMDItemFSContentChangeDate", &File::modified },
        { "kMDItemContentModificationDate", &File::modified },
        { "kMDItemFSOwnerUserID", &File::owner },
        { "kMDItemFSOwnerGroupID", &File::group },
        { "kMDItemFSInvisible", &File::isInvisible },
        { "kMDItemUserTags", &File::tags },
        { "kMDItemFinderComment", &File::comment },
        { "kMDItemPixelWidth", &File::pixelWidth },
        { "kMDItemPixelHeight", &File::pixelHeight },
        { "kMDItemNumberOfPages", &File::pageCount },
        { "kMDItemTitle", &File::title },
        { "kMDItemAuthors", &File::authors },
    };
    return details;
}

QStringList FileMetadata::names() { return details().keys(); }

Value FileMetadata::value(const QString& name) const
{
    const auto detail = details().value(name);
    if (!detail)
        return {};
    try {
        return (this->*detail)();
    } catch (const AppError&) {
        return {};
    }
}

const FileAttributes& FileMetadata::attributes() const
{
    if (!m_attributes)
        m_attributes = Files::requiredAttributes(m_path);
    return *m_attributes;
}

const UniformType& FileMetadata::type() const
{
    if (!m_type)
        m_type = UniformType::ofFile(m_path).value_or(UniformType::ofFileName({}));
    return *m_type;
}

std::shared_ptr<const PdfDocument> FileMetadata::pdf() const
{
    if (!m_pdf) {
        m_pdf.emplace();
        if (type().identifier() == "com.adobe.pdf")
            m_pdf = std::make_shared<PdfDocument>(regularFileContents(m_path));
    }
    return *m_pdf;
}

Value FileMetadata::path() const { return m_path; }

Value FileMetadata::name() const { return m_path.section('/', -1, -1, QString::SectionSkipEmpty); }

Value FileMetadata::kind() const
{
    const auto description = type().description();
    return description.isEmpty() ? Value() : Value(description);
}

Value FileMetadata::contentType() const { return type().identifier(); }

Value FileMetadata::contentTypeTree() const { return type().tree(); }

Value FileMetadata::size() const { return sizeOfFile(attributes().size); }

Value FileMetadata::physicalSize() const { return sizeOfFile(attributes().allocatedSize); }

/// A folder has none: what it takes itself would make the largest look small in searches.
Value FileMetadata::sizeOfFile(qint64 bytes) const
{
    return attributes().type == FileAttributes::Type::Folder ? Value() : Value(bytes);
}

Value FileMetadata::created() const
{
    const auto date = attributes().created;
    return date ? Value(secondsSince1970(*date)) : Value();
}

Value FileMetadata::modified() const { return secondsSince1970(attributes().modified); }

Value FileMetadata::owner() const { return attributes().owner; }

Value FileMetadata::group() const { return attributes().group; }

Value FileMetadata::isInvisible() const
{
    return name().text()->startsWith('.') || isHiddenItem(m_path);
}

Value FileMetadata::tags() const
{
    const auto names = FinderTags(m_path).names();
    return names.isEmpty() ? Value() : Value(names);
}

Value FileMetadata::comment() const { return Value::orNull(FinderTags(m_path).comment()); }

QSize FileMetadata::pictureSize() const
{
    return type().tree().contains("public.image") ? PictureProperties::size(m_path) : QSize();
}

Value FileMetadata::pixelWidth() const { return pixels(pictureSize().width()); }

Value FileMetadata::pixelHeight() const { return pixels(pictureSize().height()); }

Value FileMetadata::pageCount() const { return pdf() ? Value(pdf()->pageCount()) : Value(); }

Value FileMetadata::title() const
{
    return pdf() ? Value::orNull(pdf()->attribute("Title")) : Value();
}

Value FileMetadata::authors() const
{
    const auto author = pdf() ? pdf()->attribute("Author") : std::nullopt;
    return author ? Value(QStringList(*author)) : Value();
}
