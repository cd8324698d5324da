/*
 * Maps file extensions, MIME types and files to type identifiers, and identifiers back to an
 * extension, a MIME type and the types they conform to. A fixed table, parsed on first use, is
 * asked first, and the desktop's MIME database fills the gaps. What the table lacks gets an
 * identifier that starts with "dyn." and carries either a MIME type or a percent-encoded
 * extension; a slash in it tells which. The lookups in both directions rely on that difference, so
 * whatever builds such an identifier has to keep it.
 */
#include "Platform/Base/Files/UniformType.h"

#include "Platform/Base/Files/Extension.h"
#include "Platform/Base/Files/Files.h"

#include <QMap>
#include <QMimeDatabase>
#include <QUrl>

namespace {

// The types that a line begins with, then those that conform to them, each with its preferred
// extension. The MIME type is the desktop's for that extension, unless one stands here.
const char* const knownTypes = R"(
public.item: public.data=,application/octet-stream public.directory public.symlink=,inode/symlink
public.content: public.composite-content
public.directory: public.folder=,inode/directory
public.data public.content: public.text public.image public.audiovisual-content
public.data public.composite-content: com.adobe.pdf=pdf
    org.openxmlformats.wordprocessingml.document=docx org.openxmlformats.spreadsheetml.sheet=xlsx
    org.openxmlformats.presentationml.presentation=pptx com.microsoft.word.doc=doc
    com.microsoft.excel.xls=xls com.microsoft.powerpoint.ppt=ppt
    org.oasis-open.opendocument.text=odt org.oasis-open.opendocument.spreadsheet=ods
public.data: public.archive public.font public.url com.apple.property-list=plist
public.url: public.file-url
public.text: public.plain-text=txt public.rtf=rtf public.html=html public.xml=xml public.json=json
    public.yaml=yaml public.css=css public.vcard=vcf com.apple.ical.ics=ics
public.plain-text: public.utf8-plain-text public.source-code public.log=log
    public.comma-separated-values-text=csv public.tab-separated-values-text=tsv
public.source-code: public.c-source=c public.c-header=h public.c-plus-plus-source=cpp
    com.netscape.javascript-source=js public.script
public.script: public.shell-script=sh public.python-script=py public.ruby-script=rb
    public.perl-script=pl public.php-script=php
public.image: public.png=png public.jpeg=jpeg public.tiff=tiff public.heic=heic
    public.svg-image=svg com.compuserve.gif=gif com.microsoft.bmp=bmp com.microsoft.ico=ico
    org.webmproject.webp=webp com.adobe.photoshop-image=psd
public.audiovisual-content: public.movie public.audio
public.movie: public.mpeg-4=mp4 com.apple.quicktime-movie=mov public.avi=avi public.mpeg=mpg
public.audio: public.mp3=mp3 com.apple.m4a-audio=m4a com.microsoft.waveform-audio=wav
    public.aiff-audio=aiff org.xiph.flac=flac org.xiph.ogg-audio=ogg
public.archive: public.zip-archive=zip public.tar-archive=tar org.gnu.gnu-zip-archive=gz
    public.bzip2-archive=bz2 org.7-zip.7-zip-archive=7z com.rarlab.rar-archive=rar
public.font: public.truetype-ttf-font=ttf public.opentype-font=otf,font/otf
)";

const QString dynamicPrefix = "dyn.";
const QString unknownMimeType = "application/octet-stream";

// Goes by the name alone, so no such file has to exist. For an extension that the desktop doesn't
// know, the answer is its default type, not an invalid one.
QMimeType mimeTypeOfExtension(const QString& extension)
{
    return QMimeDatabase().mimeTypeForFile("x." + extension, QMimeDatabase::MatchExtension);
}

// What the table says about one identifier. Extension and MIME type may be empty, as for
// public.image, which is only a group.
struct KnownType {
    QStringList parents;
    QString extension;
    QString mimeType;
};

/// The table, by identifier and the other way round.
class KnownTypes {
public:
    static const KnownTypes& shared()
    {
        // Built once, at the first call, and not deleted, so references and pointers into it stay
        // good until the process ends.
        static const auto* types = new KnownTypes;
        return *types;
    }

    // Null for an identifier outside the table. The callers then look for a dynamic part.
    const KnownType* find(const QString& identifier) const
    {
        const auto type = m_types.find(identifier);
        return type == m_types.end() ? nullptr : &*type;
    }
    QString ofExtension(const QString& extension) const { return m_extensions.value(extension); }
    QString ofMimeType(const QString& mimeType) const { return m_mimeTypes.value(mimeType); }

private:
    KnownTypes()
    {
        QStringList parents;
        for (const auto& line : QString(knownTypes).split('\n', Qt::SkipEmptyParts)) {
            // A line that begins with a space continues the one before and keeps its parents, so a
            // new group has to start in the first column.
            if (!line.startsWith(' '))
                parents = line.section(':', 0, 0).split(' ');
            const auto types = line.startsWith(' ') ? line : line.section(':', 1);
            for (const auto& type : types.split(' ', Qt::SkipEmptyParts))
                add(type, parents);
        }
        // These two stand only before colons, so the loop hasn't added them. Without an entry they
        // would count as unknown; with an empty list of parents they end the way up in tree().
        for (const auto* root : { "public.item", "public.content" })
            m_types.insert(root, {});
    }

    void add(const QString& type, const QStringList& parents)
    {
        // "public.opentype-font=otf,font/otf" gives the extension "otf" and the MIME type
        // "font/otf". "public.png=png" leaves the MIME type to the desktop, and
        // "public.data=,application/octet-stream" has no extension.
        const auto identifier = type.section('=', 0, 0);
        const auto extension = type.section('=', 1).section(',', 0, 0);
        auto mimeType = type.section('=', 1).section(',', 1);
        if (mimeType.isEmpty() && !extension.isEmpty())
            mimeType = mimeTypeOfExtension(extension).name();
        // The desktop's answer for an unknown extension would say nothing about this type, so the
        // type goes without a MIME type.
        if (mimeType == unknownMimeType && identifier != "public.data")
            mimeType.clear();
        m_types.insert(identifier, { parents, extension, mimeType });
        if (!extension.isEmpty())
            m_extensions.insert(extension, identifier);
        // When types share a MIME type, the one that stands first in the table answers for it, so
        // the order of the lines matters. Empty ones stay out, which lets ofMimeType() look up an
        // empty name and find nothing.
        if (!mimeType.isEmpty() && !m_mimeTypes.contains(mimeType))
            m_mimeTypes.insert(mimeType, identifier);
    }

    QMap<QString, KnownType> m_types;
    QMap<QString, QString> m_extensions;
    QMap<QString, QString> m_mimeTypes;
};

/// What stands behind the prefix of an identifier that we have made.
QString dynamicPart(const QString& identifier)
{
    // Empty for any other identifier, which withIdentifier() turns into no type at all.
    return identifier.startsWith(dynamicPrefix) ? identifier.sliced(dynamicPrefix.size()) : "";
}

}

// Has no answer only for an empty extension. Case doesn't matter, since the table's extensions are
// in lower case.
std::optional<UniformType> UniformType::ofExtension(const QString& extension)
{
    const auto lower = extension.toLower();
    if (lower.isEmpty())
        return std::nullopt;
    const auto known = KnownTypes::shared().ofExtension(lower);
    if (!known.isEmpty())
        return UniformType(known);
    // The table holds one extension for a type; others get there through the desktop: "jpg" gives
    // image/jpeg, which leads to public.jpeg.
    const auto mimeType = mimeTypeOfExtension(lower);
    if (!mimeType.isDefault())
        return ofMimeType(mimeType.name());
    // No slash is left in it, by which it could be taken for a MIME type.
    return UniformType(dynamicPrefix + QString::fromLatin1(QUrl::toPercentEncoding(lower)));
}

std::optional<UniformType> UniformType::ofMimeType(const QString& mimeType)
{
    // "text/html; charset=utf-8"
    const auto given = mimeType.section(';', 0, 0).trimmed().toLower();
    // Servers often say these, which the desktop doesn't know.
    static const QMap<QString, QString> usualNames { { "image/jpg", "image/jpeg" },
        { "audio/wave", "audio/wav" }, { "application/yaml", "text/yaml" } };
    const auto name = usualNames.value(given, given);
    // The slash is also what marks the part behind the prefix as a MIME type when the identifier
    // is read again.
    if (!name.contains('/'))
        return std::nullopt;
    const auto type = QMimeDatabase().mimeTypeForName(name);
    // The given name goes first, then the one that the desktop prefers, so an alias reaches the
    // table's entry, too. For a type unknown to the desktop the second name is empty and finds
    // nothing.
    for (const auto& candidate : { name, type.name() }) {
        const auto known = KnownTypes::shared().ofMimeType(candidate);
        if (!known.isEmpty())
            return UniformType(known);
    }
    // With the desktop's preferred name, all aliases of a type end in the same identifier.
    return UniformType(dynamicPrefix + (type.isValid() ? type.name() : name));
}

std::optional<UniformType> UniformType::withIdentifier(const QString& identifier)
{
    if (KnownTypes::shared().find(identifier))
        return UniformType(identifier);
    // A dynamic identifier is worked out anew rather than taken as it is, so "dyn.png" becomes
    // public.png.
    const auto part = dynamicPart(identifier);
    return part.contains('/') ? ofMimeType(part)
                              : ofExtension(QUrl::fromPercentEncoding(part.toUtf8()));
}

std::optional<UniformType> UniformType::ofFile(const QString& path)
{
    switch (Files::requiredAttributes(path).type) {
    case FileAttributes::Type::Folder: return folder();
    case FileAttributes::Type::Link: return UniformType("public.symlink");
    case FileAttributes::Type::Other: return std::nullopt;
    case FileAttributes::Type::File: break;
    }
    // Only the last part of the path counts, as a folder's name may have a dot, too.
    const auto extension = extensionOf(path.section('/', -1));
    // An extension from the table decides without a look at the contents: a picture named "a.txt"
    // is plain text here.
    if (!KnownTypes::shared().ofExtension(extension.toLower()).isEmpty())
        return ofExtension(extension);
    // Unlike the lookup by extension, this one may read the file.
    const auto mimeType = QMimeDatabase().mimeTypeForFile(path);
    // Says nothing about what the file is going to hold.
    const bool isEmpty = mimeType.name() == "application/x-zerosize";
    if (!mimeType.isDefault() && !isEmpty)
        return ofMimeType(mimeType.name());
    // Nothing was recognised, so the extension is kept in the identifier, such as "dyn.foo".
    // Without one the file is public.data.
    return extension.isEmpty() ? ofMimeType(unknownMimeType) : ofExtension(extension);
}

UniformType UniformType::ofFileName(const QString& name)
{
    const auto type = ofExtension(extensionOf(name));
    return type ? *type : UniformType("public.data");
}

QString UniformType::extension() const
{
    if (const auto* known = KnownTypes::shared().find(m_identifier))
        return known->extension;
    const auto part = dynamicPart(m_identifier);
    // A MIME type leads to the extension that the desktop prefers for it; otherwise the part is
    // the extension itself, with its encoding undone.
    return part.contains('/') ? QMimeDatabase().mimeTypeForName(part).preferredSuffix()
                              : QUrl::fromPercentEncoding(part.toUtf8());
}

QString UniformType::mimeType() const
{
    if (const auto* known = KnownTypes::shared().find(m_identifier))
        return known->mimeType;
    const auto part = dynamicPart(m_identifier);
    // A type known only by its extension has no MIME type.
    return part.contains('/') ? part : QString();
}

QString UniformType::description() const
{
    return QMimeDatabase().mimeTypeForName(mimeType()).comment();
}

QStringList UniformType::parents() const
{
    if (const auto* known = KnownTypes::shared().find(m_identifier))
        return known->parents;
    // The desktop's own parents don't say that a film in Matroska's format is one.
    static const QMap<QString, QString> groups { { "video", "public.movie" },
        { "audio", "public.audio" }, { "image", "public.image" }, { "font", "public.font" } };
    QStringList parents;
    // For "dyn.video/x-matroska" the part before the slash is "video", which gives public.movie.
    if (const auto group = groups.value(mimeType().section('/', 0, 0)); !group.isEmpty())
        parents.append(group);
    // The desktop has no group for archives, but gives them this icon in common.
    const auto isArchive
        = [](const QMimeType& type) { return type.genericIconName() == "package-x-generic"; };
    const QMimeDatabase types;
    const auto type = types.mimeTypeForName(mimeType());
    if (isArchive(type))
        parents.append("public.archive");
    for (const auto& mimeType : type.parentMimeTypes()) {
        // Presentations and books are stored as zip or rar, but nobody unpacks them.
        if (!isArchive(type) && isArchive(types.mimeTypeForName(mimeType)))
            continue;
        // The same parent may come twice, for instance from its group and from here; tree() drops
        // the repetition.
        if (const auto parent = ofMimeType(mimeType))
            parents.append(parent->identifier());
    }
    // So a dynamic type always has a parent, and its way up reaches the table.
    return parents.isEmpty() ? QStringList("public.data") : parents;
}

QStringList UniformType::tree() const
{
    QStringList identifiers { m_identifier };
    // The list is result and queue in one and grows during the loop, hence the index instead of an
    // iterator. Nearer types come first: public.png, public.image, public.data, public.content,
    // public.item. Leaving out what is already there also ends the loop if types name each other
    // as parents.
    for (qsizetype index = 0; index < identifiers.size(); ++index) {
        for (const auto& parent : UniformType(identifiers[index]).parents()) {
            if (!identifiers.contains(parent))
                identifiers.append(parent);
        }
    }
    return identifiers;
}
