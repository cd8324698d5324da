// Prints how long plugins need for a thumbnail of a large photo, beside the system's tool.

#include "Tests/Support/PluginSandbox.h"
#include "Tests/Support/TestContainer.h"
#include "Tests/Support/Timing.h"

#include <QApplication>
#include <QImage>

namespace {

/// 12 megapixels without large plain areas.
void makePhoto(const QString& path)
{
    QImage photo(4000, 3000, QImage::Format_RGB32);
    for (int y = 0; y < photo.height(); ++y) {
        // The cast fits because Format_RGB32 stores one QRgb for each pixel.
        auto* line = reinterpret_cast<QRgb*>(photo.scanLine(y));
        // qRgb keeps the low 8 bits of each value, so the colours wrap around: at x = 1000 and y =
        // 1000, red is 2000 & 255 = 208 and green is 142 ^ 200 = 70.
        for (int x = 0; x < photo.width(); ++x)
            line[x] = qRgb(x * y / 500, (x / 7) ^ (y / 5), x + y);
    }
    photo.save(path);
}

}

int main(int argumentCount, char** arguments)
{
    const QApplication application(argumentCount, arguments);
    const TestContainer container;
    const auto photo = container.path("photo.jpg");
    makePhoto(photo);
    PluginSandbox sandbox;

    measure("convert -thumbnail", [&] {
        runTool("convert", { photo, "-thumbnail", "256x256", container.path("tool.jpg") });
    });
    // Lua's assert raises an error when the result is false or nil, so a thumbnail that reports
    // failure doesn't pass as a fast one.
    measure("app.image.thumbnail", [&] {
        sandbox.run("assert(app.image.thumbnail('" + photo + "', '" + container.path("own.jpg")
            + "', 256))");
    });
}
