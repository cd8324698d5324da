/*
 * Wraps Qt's clipboard for reading, writing, and saving and restoring what is on it. Reads go to
 * the clipboard each time and nothing is cached here, while each write replaces the whole content.
 * Every change, including those made here, comes back through dataChanged, which raises the
 * counter and then tells the observers. snapshot() and restore() belong together: the first copies
 * the data into memory, so that the second can offer it again later.
 */
#include "Platform/Desktop/Pasteboard.h"

#include "Platform/Base/Queues/Rx.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QImageWriter>
#include <QMimeData>
#include <QUrl>

namespace {

/// What the clipboard says of itself; Qt lists it among the data.
const QStringList protocolTypes { "TARGETS", "MULTIPLE", "TIMESTAMP", "SAVE_TARGETS" };

class Clipboard : public Pasteboard {
public:
    Clipboard()
    {
        QObject::connect(clipboard(), &QClipboard::dataChanged, clipboard(), [this] {
            // Counted first, so that an observer who asks for changeCount() already gets the new
            // number.
            ++m_changeCount;
            m_changes.send(clipboard()->ownsClipboard());
        });
    }

    std::optional<QString> text() const override
    {
        const auto* data = clipboard()->mimeData();
        // An empty text on offer gives an empty string; nothing means that no text is on offer.
        return data && data->hasText() ? std::optional(data->text()) : std::nullopt;
    }

    std::optional<QImage> image() const override
    {
        const auto image = clipboard()->image();
        return image.isNull() ? std::nullopt : std::optional(image);
    }

    // Fetches the bytes of every format, which can take long with large data. The order is that in
    // which the formats are listed.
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

    void setContents(const QList<Content>& contents) override
    {
        // All kinds in one go: a second call would replace the first.
        auto* data = new QMimeData;
        for (const auto& content : contents)
            data->setData(content.type, content.data);
        // The clipboard takes ownership of the data, so it isn't deleted here.
        clipboard()->setMimeData(data);
    }

    void setCutFiles(const QStringList& paths) override
    {
        QList<QUrl> urls;
        QByteArrayList addresses { "cut" };
        for (const auto& path : paths) {
            urls.append(QUrl::fromLocalFile(path));
            addresses.append(urls.last().toEncoded());
        }
        auto* data = new QMimeData;
        data->setUrls(urls);
        data->setData("x-special/gnome-copied-files", addresses.join('\n'));
        data->setData("application/x-kde-cutselection", "1");
        clipboard()->setMimeData(data);
    }

    qint64 changeCount() const override { return m_changeCount; }

    Disposable observeChanges(std::function<void(bool isOurs)> changed) override
    {
        return m_changes.subscribe(std::move(changed));
    }

    Snapshot snapshot() const override
    {
        Snapshot snapshot;
        const auto* data = clipboard()->mimeData();
        if (!data)
            return snapshot;
        // A large picture takes long to fetch, and programs offer it in a dozen formats. All of
        // them are on offer again when the picture itself is put back.
        if (data->hasImage())
            snapshot.image = image();
        const auto writable = QImageWriter::supportedMimeTypes();
        for (const auto& type : data->formats()) {
            const bool isPicture
                = type == "application/x-qt-image" || writable.contains(type.toLatin1());
            // With text/html, image/png and TARGETS on offer, only text/html is copied as bytes
            // and the picture is kept once. If the picture couldn't be read, its formats are
            // copied as bytes after all, so that they aren't lost.
            if (!protocolTypes.contains(type) && !(snapshot.image && isPicture))
                snapshot.contents.append({ type, data->data(type) });
        }
        return snapshot;
    }

    void restore(const Snapshot& snapshot) override
    {
        // An empty snapshot means that nothing was there, so the clipboard is emptied too instead
        // of keeping what was put there meanwhile.
        if (snapshot.contents.isEmpty() && !snapshot.image) {
            clipboard()->clear();
            return;
        }
        auto* data = new QMimeData;
        for (const auto& content : snapshot.contents)
            data->setData(content.type, content.data);
        if (snapshot.image)
            data->setImageData(*snapshot.image);
        clipboard()->setMimeData(data);
    }

private:
    static QClipboard* clipboard() { return QGuiApplication::clipboard(); }

    // Starts at 0 with this object, not with the session, so only comparing two values tells
    // something.
    qint64 m_changeCount = 0;
    Subject<bool> m_changes;
};

}

Pasteboard& Pasteboard::real()
{
    static auto* pasteboard = new Clipboard;
    return *pasteboard;
}
