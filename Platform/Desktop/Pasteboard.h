#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Service.h"

#include <functional>
#include <optional>
#include <QByteArray>
#include <QImage>
#include <QList>
#include <QStringList>

/// The clipboard. On the main thread.
class Pasteboard : public Service<Pasteboard> {
public:
    /// One kind of data on the clipboard, in the order of preference.
    struct Content {
        QString type;
        QByteArray data;
    };

    virtual std::optional<QString> text() const = 0;
    virtual std::optional<QImage> image() const = 0;
    virtual QList<Content> contents() const = 0;
    /// Nothing when this type isn't on offer.
    virtual std::optional<QByteArray> data(const QString& type) const = 0;

    /// Each replaces all that was there.
    virtual void setText(const QString& text) = 0;
    virtual void setContents(const QList<Content>& contents) = 0;
    /// Files that the file manager moves when they are pasted.
    virtual void setCutFiles(const QStringList& paths) = 0;

    /// Grows with every change, whoever makes it.
    virtual qint64 changeCount() const = 0;
    /// Calls after each change, with true when this program made it.
    virtual Disposable observeChanges(std::function<void(bool isOurs)> changed) = 0;

    /// All that is there, to be put back after the clipboard has served for something else.
    struct Snapshot {
        QList<Content> contents;
        std::optional<QImage> image;
    };
    virtual Snapshot snapshot() const = 0;
    virtual void restore(const Snapshot& snapshot) = 0;

    static Pasteboard& real();
};
