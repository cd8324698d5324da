/*
 * Looks a name up in the picture folders of a bundle and turns the SVG file found there into an
 * image or an icon. The public overloads differ only in the bundle: a bare name is sought in the
 * main one, a resource in its own.
 */
#include "Platform/Images/Pictures.h"

#include "Platform/Images/SvgDrawing.h"

namespace {

std::optional<QString> drawingPath(const Bundle& bundle, const QString& name)
{
    // The order decides: of drawings with the same name, the one in the earlier folder wins.
    for (const auto* folder : { "Images/Builtin", "Images/Windows", "Images" }) {
        if (const auto path = SvgDrawing::find(bundle, QLatin1String(folder), name))
            return path;
    }
    return std::nullopt;
}

QImage render(const Bundle& bundle, const QString& name, int size, qreal devicePixelRatio)
{
    const auto path = drawingPath(bundle, name);
    return path ? SvgDrawing { .path = *path }.image(size, devicePixelRatio) : QImage();
}

QIcon makeIcon(const Bundle& bundle, const QString& name)
{
    const auto path = drawingPath(bundle, name);
    return path ? QIcon(*path) : QIcon();
}

}

QImage Pictures::image(const QString& name, int size, qreal devicePixelRatio)
{
    return render(Bundle::main(), name, size, devicePixelRatio);
}

QImage Pictures::image(const ImageResource& resource, int size, qreal devicePixelRatio)
{
    return render(*resource.bundle, resource.name, size, devicePixelRatio);
}

QIcon Pictures::icon(const QString& name) { return makeIcon(Bundle::main(), name); }

QIcon Pictures::icon(const ImageResource& resource)
{
    return makeIcon(*resource.bundle, resource.name);
}
