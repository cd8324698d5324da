#pragma once

#include "Platform/Base/Bundle.h"

#include <QColor>
#include <QImage>

/// One drawing of a bundle and how it is to look.
struct SvgDrawing {
    /// The file for a name in a folder of the bundle's resources, when there is one.
    static std::optional<QString> find(
        const Bundle& bundle, const QString& folder, const QString& name);

    QString path;
    /// Replaces the width of lines that the drawing's root gives.
    QByteArray strokeWidth = {};
    /// Paints all that is drawn in one colour.
    std::optional<QColor> color = {};

    /// Recently drawn images are kept. Null when the file can't be read or isn't a drawing.
    QImage image(int size, qreal devicePixelRatio) const;

private:
    QByteArray markup() const;
    QImage render(int pixels) const;
};
