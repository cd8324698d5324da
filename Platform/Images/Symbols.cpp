/*
 * Finds a line drawing by name in the main bundle and has it drawn in one colour, with the line
 * width that belongs to the weight. Both public methods look the name up in the same way, so
 * exists() logs a warning for a missing name, too.
 */
#include "Platform/Images/Symbols.h"

#include "Platform/Base/Log.h"
#include "Platform/Images/SvgDrawing.h"

namespace {

std::optional<QString> drawingPath(const QString& name)
{
    auto path = SvgDrawing::find(Bundle::main(), QStringLiteral("Symbols"), name);
    // Most names come from plugins, whose authors learn it here.
    if (!path && !name.isEmpty())
        Log::warning("[Symbols] No drawing '", name, "'");
    return path;
}

// As text, because it goes into the SVG's attribute unchanged.
QByteArray strokeWidth(Symbols::Weight weight)
{
    switch (weight) {
    case Symbols::Weight::Light: return "1.2";
    case Symbols::Weight::Regular: return "1.6";
    case Symbols::Weight::Bold: return "2.2";
    }
    Q_UNREACHABLE();
}

}

bool Symbols::exists(const QString& name) { return drawingPath(name).has_value(); }

QImage Symbols::image(
    const QString& name, int size, const QColor& color, Weight weight, qreal devicePixelRatio)
{
    const auto path = drawingPath(name);
    if (!path)
        return {};
    const SvgDrawing drawing { .path = *path, .strokeWidth = strokeWidth(weight), .color = color };
    return drawing.image(size, devicePixelRatio);
}
