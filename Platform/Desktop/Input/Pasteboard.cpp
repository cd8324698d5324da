#include "Platform/Desktop/Input/Pasteboard.h"

#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/UniformType.h"
#include "Platform/Base/Queues/Background.h"
#include "Platform/Base/Queues/Rx.h"
#include "Platform/Base/Values/Utf8.h"
#include "Platform/Desktop/Windows/XDisplay.h"
#include "Platform/Images/PictureFile.h"

#include <algorithm>
#include <QClipboard>
#include <QDeadlineTimer>
#include <QGuiApplication>
#include <QImageReader>
#include <QImageWriter>
#include <QMimeData>
#include <QMimeDatabase>
#include <QRegularExpression>
#include <QTimer>

using namespace std::chrono_literals;

namespace {

/// What the clipboard says of itself; Qt lists it among the data.
const QStringList protocolTypes { "TARGETS", "MULTIPLE", "TIMESTAMP", "SAVE_TARGETS" };

const QString plainText = QStringLiteral("text/plain");
const QString addressList = QStringLiteral("text/uri-list");
/// Any picture that Qt can read.
const QString anyPicture = QStringLiteral("application/x-qt-image");

/// The files as programs take them, as paths for terminals and editors, and as file managers paste
/// them after this operation, "copy" or "cut".
QList<Pasteboard::Content> fileContents(const QByteArray& operation, const QStringList& paths)
{
    QByteArrayList addresses;
    for (const auto& path : paths)
        addresses.append(FileAddress::ofPath(path));
    const auto pasted = operation + '\n' + addresses.join('\n');
    return { { addressList, addresses.join("\r\n") }, { plainText, paths.join('\n').toUtf8() },
        { "x-special/gnome-copied-files", pasted }, { "x-special/mate-copied-files", pasted } };
}

/// What is moved when these are pasted.
QStringList cutFiles(const QList<Pasteboard::Content>& contents)
{
    QStringList paths;
    for (const auto& content : contents) {
        if (!content.type.startsWith("x-special/") || !content.data.startsWith("cut\n"))
            continue;
        for (const auto& line : content.data.split('\n').sliced(1)) {
            if (const auto path = FileAddress::localPath(QString::fromUtf8(line.trimmed())))
                paths.append(*path);
        }
    }
    return paths;
}

std::optional<QString> encodedPictureType(const QStringList& offered)
{
    // Exact, and quickly read.
    if (offered.contains("image/png"))
        return "image/png";
    const auto readable = QImageReader::supportedMimeTypes();
    const auto type = std::ranges::find_if(
        offered, [&](const QString& type) { return readable.contains(type.toLatin1()); });
    return type == offered.end() ? std::nullopt : std::optional(*type);
}

/// A picture that Qt makes itself when one is on offer. Programs also name them in older ways, or
/// after the ending of the files.
bool isOfferedWithPictures(const QString& type)
{
    static const auto types = QImageWriter::supportedMimeTypes();
    static const auto endings = QImageWriter::supportedImageFormats();
    const QString picture = "image/";
    return type == anyPicture
        || types.contains(QMimeDatabase().mimeTypeForName(type).name().toLatin1())
        || (type.startsWith(picture) && endings.contains(type.sliced(picture.size()).toLatin1()));
}

/// Office programs draw what they have copied when somebody asks for one of these.
bool isDrawing(const QString& type)
{
    static const QRegularExpression drawings(
        "^application/x-openoffice-(bitmap|emf|gdimetafile|wmf)\\b");
    return isOfferedWithPictures(type) || drawings.match(type).hasMatch();
}

bool hasClipboardOwner()
{
    const auto display = XDisplay::ofApplication();
    return display && display->selectionOwner("CLIPBOARD") != XCB_WINDOW_NONE;
}

/// Files to be moved. The program that has pasted them can't clear the clipboard of another one,
/// and the next paste would fail, or move new files of the same names.
class CutFiles : public QMimeData {
public:
    explicit CutFiles(QStringList paths)
        : m_paths(std::move(paths))
    {
        m_nextLook.setSingleShot(true);
        m_nextLook.callOnTimeout(this, [this] { clearWhenPasted(); });
    }

protected:
    QVariant retrieveData(const QString& type, QMetaType preferredType) const override
    {
        m_nextLook.start(300ms);
        return QMimeData::retrieveData(type, preferredType);
    }

private:
    void clearWhenPasted()
    {
        const auto areGone
            = [paths = m_paths] { return std::ranges::none_of(paths, Files::isTaken); };
        inBackground(this, areGone, [this](const Outcome<bool>& areGone) {
            // A move to another disk may take long.
            constexpr auto longestPause = 1h;
            if (areGone && areGone.value())
                QGuiApplication::clipboard()->clear();
            else if (m_nextLook.intervalAsDuration() < longestPause)
                m_nextLook.start(m_nextLook.intervalAsDuration() * 2);
        });
    }

    const QStringList m_paths;
    mutable QTimer m_nextLook;
};

class Clipboard : public Pasteboard {
public:
    Clipboard()
    {
        PictureFile::allowLargePictures();
        QObject::connect(clipboard(), &QClipboard::dataChanged, clipboard(), [this] {
            ++m_changeCount;
            m_changes.send(clipboard()->ownsClipboard());
        });
    }

    std::optional<QStringList> types() const override
    {
        const auto* data = clipboard()->mimeData();
        auto types = data ? data->formats() : QStringList();
        if (types.isEmpty() && hasClipboardOwner() && !isOurs())
            return std::nullopt;
        types.removeIf([](const QString& type) { return protocolTypes.contains(type); });
        return types;
    }

    std::optional<QString> text() const override
    {
        if (!offers(plainText))
            return std::nullopt;
        // Qt's own question for text gets it with the line ends of Windows from GTK programs.
        const auto* data = clipboard()->mimeData();
        const auto text = textIfUtf8(data->data(plainText));
        return text && !text->isEmpty() ? *text : data->text();
    }

    std::optional<QImage> image() const override
    {
        if (!hasImage())
            return std::nullopt;
        const auto image = clipboard()->image();
        return image.isNull() ? std::nullopt : std::optional(image);
    }

    QList<Content> contents() const override
    {
        QList<Content> contents;
        if (const auto* data = clipboard()->mimeData()) {
            for (const auto& type : data->formats())
                contents.append({ type, data->data(type) });
        }
        return contents;
    }

    std::optional<QByteArray> data(const QString& type) const override
    {
        const auto* data = clipboard()->mimeData();
        return data && data->hasFormat(type) ? std::optional(data->data(type)) : std::nullopt;
    }

    void setText(const QString& text) override { clipboard()->setText(text); }

    void setContents(const QList<Content>& contents) override { offer({ contents, {} }); }

    void setCutFiles(const QStringList& paths) override
    {
        auto contents = fileContents("cut", paths);
        contents.append(Content { "application/x-kde-cutselection", "1" });
        setContents(contents);
    }

    bool isOurs() const override { return clipboard()->ownsClipboard(); }

    qint64 changeCount() const override { return m_changeCount; }

    Disposable observeChanges(std::function<void(bool isOurs)> changed) override
    {
        return m_changes.subscribe(std::move(changed));
    }

    std::optional<Snapshot> snapshot() const override
    {
        const auto offered = types();
        if (!offered)
            return std::nullopt;
        Snapshot snapshot;
        if (offered->isEmpty())
            return snapshot;
        // Qt waits so long for one kind of data, and then takes it for empty.
        const QDeadlineTimer longestTransfer(5s);
        const auto* data = clipboard()->mimeData();
        // Drawn as one picture, some thousand rows of a spreadsheet fill the memory until the
        // office program ends.
        const bool isLongText
            = offered->contains(plainText) && data->data(plainText).trimmed().contains('\n');
        // A large picture takes long to fetch, and programs offer it in a dozen formats. All of
        // them are on offer again when the picture itself is put back.
        if (!isLongText && !longestTransfer.hasExpired() && data->hasImage())
            snapshot.image = image();
        for (const auto& type : *offered) {
            if (longestTransfer.hasExpired())
                return std::nullopt;
            if (!(isLongText && isDrawing(type))
                && !(snapshot.image && isOfferedWithPictures(type)))
                snapshot.contents.append({ type, data->data(type) });
        }
        return longestTransfer.hasExpired() ? std::nullopt : std::optional(snapshot);
    }

    void restore(const Snapshot& snapshot) override
    {
        if (snapshot.contents.isEmpty() && !snapshot.image) {
            clipboard()->clear();
            return;
        }
        offer(snapshot);
    }

private:
    static QClipboard* clipboard() { return QGuiApplication::clipboard(); }

    /// All kinds in one go: a second call would replace the first.
    static void offer(const Snapshot& snapshot)
    {
        // Also those that the file manager has cut, when we put them back for the user.
        const auto paths = cutFiles(snapshot.contents);
        auto* data = paths.isEmpty() ? new QMimeData : new CutFiles(paths);
        for (const auto& content : snapshot.contents)
            data->setData(content.type, content.data);
        if (snapshot.image)
            data->setImageData(*snapshot.image);
        clipboard()->setMimeData(data);
    }

    qint64 m_changeCount = 0;
    Subject<bool> m_changes;
};

}

std::optional<QStringList> Pasteboard::uniformTypes() const
{
    const auto offered = types();
    if (!offered)
        return std::nullopt;
    QStringList names;
    for (const auto& type : *offered) {
        QString name = type;
        if (type == plainText) {
            name = "public.utf8-plain-text";
        } else if (type == anyPicture) {
            name = "public.png";
        } else if (type == addressList) {
            name = std::ranges::any_of(addresses(), &QUrl::isLocalFile) ? "public.file-url"
                                                                        : "public.url";
        } else if (const auto known = UniformType::ofMimeType(type);
                   known && !known->identifier().startsWith("dyn.")) {
            name = known->identifier();
        }
        if (!names.contains(name))
            names.append(name);
    }
    return names;
}

std::optional<QString> Pasteboard::html() const
{
    const QString type = "text/html";
    const auto bytes = offers(type) ? data(type) : std::nullopt;
    // Some programs mark the order of their bytes.
    return bytes ? std::optional(QString::fromUtf8(*bytes)) : std::nullopt;
}

std::optional<QByteArray> Pasteboard::rtf() const
{
    const auto offered = types().value_or(QStringList());
    for (const auto* type : { "text/rtf", "application/rtf", "text/richtext" }) {
        if (offered.contains(type))
            return data(type);
    }
    return std::nullopt;
}

QList<QUrl> Pasteboard::addresses() const
{
    QList<QUrl> addresses;
    const auto lines
        = offers(addressList) ? data(addressList).value_or(QByteArray()) : QByteArray();
    for (const auto& line : lines.split('\n')) {
        const auto address = QUrl::fromEncoded(line.trimmed());
        if (!line.startsWith('#') && !address.isEmpty())
            addresses.append(address);
    }
    return addresses;
}

bool Pasteboard::hasImage() const
{
    const auto offered = types().value_or(QStringList());
    return offered.contains(anyPicture) || encodedPictureType(offered);
}

std::optional<QByteArray> Pasteboard::encodedImage() const
{
    const auto type = encodedPictureType(types().value_or(QStringList()));
    return type ? data(*type) : std::nullopt;
}

QList<Pasteboard::Content> Pasteboard::copiedFiles(const QStringList& paths)
{
    return fileContents("copy", paths);
}

bool Pasteboard::offers(const QString& type) const
{
    const auto offered = types();
    return offered && offered->contains(type);
}

Pasteboard& Pasteboard::real()
{
    static auto* pasteboard = new Clipboard;
    return *pasteboard;
}
