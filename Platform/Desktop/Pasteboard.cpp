#include "Platform/Desktop/Pasteboard.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>
#include <QUrl>

namespace {

class Clipboard : public Pasteboard {
public:
    Clipboard()
    {
        QObject::connect(
            clipboard(), &QClipboard::dataChanged, clipboard(), [this] { ++m_changeCount; });
    }

    std::optional<QString> text() const override
    {
        const auto* data = clipboard()->mimeData();
        return data && data->hasText() ? std::optional(data->text()) : std::nullopt;
    }

    std::optional<QImage> image() const override
    {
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

    void setText(const QString& text) override { clipboard()->setText(text); }

    void setContents(const QList<Content>& contents) override
    {
        // All kinds in one go: a second call would replace the first.
        auto* data = new QMimeData;
        for (const auto& content : contents)
            data->setData(content.type, content.data);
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

private:
    static QClipboard* clipboard() { return QGuiApplication::clipboard(); }

    qint64 m_changeCount = 0;
};

}

Pasteboard& Pasteboard::real()
{
    static auto* pasteboard = new Clipboard;
    return *pasteboard;
}
