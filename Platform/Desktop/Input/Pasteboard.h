#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Service.h"

#include <functional>
#include <optional>
#include <QByteArray>
#include <QImage>
#include <QList>
#include <QStringList>
#include <QUrl>

/// The clipboard. On the main thread.
class Pasteboard : public Service<Pasteboard> {
public:
    /// One kind of data on the clipboard, in the order of preference.
    struct Content {
        QString type;
        QByteArray data;
    };

    /// MIME types on offer, in the order of preference. Nothing when the program behind them
    /// doesn't answer: that takes seconds for every question, so begin with this one and ask no
    /// more then.
    virtual std::optional<QStringList> types() const = 0;
    /// The same as identifiers such as "public.png", each once.
    std::optional<QStringList> uniformTypes() const;

    /// Addresses of files aren't text.
    virtual std::optional<QString> text() const = 0;
    std::optional<QString> html() const;
    /// The source of formatted text.
    std::optional<QByteArray> rtf() const;
    QList<QUrl> addresses() const;
    bool hasImage() const;
    virtual std::optional<QImage> image() const = 0;
    /// The picture as the bytes of a file, which take long to decode; nothing when it isn't on
    /// offer in that form.
    std::optional<QByteArray> encodedImage() const;
    virtual QList<Content> contents() const = 0;
    /// Nothing when this type isn't on offer.
    virtual std::optional<QByteArray> data(const QString& type) const = 0;

    /// Each replaces all that was there.
    virtual void setText(const QString& text) = 0;
    virtual void setContents(const QList<Content>& contents) = 0;
    /// Files that the file manager moves when they are pasted.
    virtual void setCutFiles(const QStringList& paths) = 0;

    /// Files that the file manager copies when they are pasted, for `setContents` and `restore`.
    static QList<Content> copiedFiles(const QStringList& paths);

    /// What is there comes from this program.
    virtual bool isOurs() const = 0;
    /// Grows with every change, whoever makes it.
    virtual qint64 changeCount() const = 0;
    /// Calls after each change, with true when this program made it.
    virtual Disposable observeChanges(std::function<void(bool isOurs)> changed) = 0;

    /// All that is there, to be put back after the clipboard has served for something else.
    struct Snapshot {
        QList<Content> contents;
        std::optional<QImage> image;
    };
    /// Nothing when it takes too long to fetch, so that some of it would be lost. Of a long text
    /// the pictures that show it stay out.
    virtual std::optional<Snapshot> snapshot() const = 0;
    virtual void restore(const Snapshot& snapshot) = 0;

    static Pasteboard& real();

protected:
    bool offers(const QString& type) const;
};
