#pragma once

#include "Platform/Base/Queues/Rx.h"
#include "Platform/Base/Service.h"

#include <QImage>

/// The displays of the desktop. From any thread.
class Displays : public Service<Displays> {
public:
    struct Description {
        /// Made from the connector's name, so it survives replugging.
        quint32 id = 0;
        QString name {};
        /// In logical pixels.
        QSize size {};
        double scale = 1;
        bool isBuiltIn = false;

        bool operator==(const Description&) const = default;
    };

    virtual QList<Description> all() = 0;
    /// The display that shows the active window, else the primary one.
    virtual std::optional<Description> main() = 0;
    /// What the display shows in real pixels, or a part of it given in logical ones. Without an id
    /// it is the primary display. A null picture when there is no such display, or when the desktop
    /// shows no program the windows of others.
    virtual QImage picture(std::optional<quint32> id = {}, const QRect& part = {}) = 0;
    /// All displays after each change, on the main thread.
    virtual Observable<QList<Description>> changes() = 0;

    static Displays& real();
};
