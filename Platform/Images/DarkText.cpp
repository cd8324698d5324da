#include "Platform/Images/DarkText.h"

#include <algorithm>
#include <vector>

namespace {

/// How many samples on each side belong to a place.
constexpr int reach = 4;

/// The brightness that most of a place has. A text covers less than half of what is around it.
QImage grounds(const QImage& samples)
{
    auto grounds = samples;
    std::vector<uchar> around;
    for (int y = 0; y < samples.height(); ++y) {
        const int bottom = std::min(samples.height() - 1, y + reach);
        for (int x = 0; x < samples.width(); ++x) {
            const int left = std::max(0, x - reach);
            const int right = std::min(samples.width() - 1, x + reach);
            around.clear();
            for (int row = std::max(0, y - reach); row <= bottom; ++row) {
                const auto* line = samples.constScanLine(row);
                around.insert(around.end(), line + left, line + right + 1);
            }
            const auto middle = around.begin() + qsizetype(around.size() / 2);
            std::nth_element(around.begin(), middle, around.end());
            grounds.scanLine(y)[x] = *middle;
        }
    }
    return grounds;
}

}

QImage darkText(const QImage& gray)
{
    // So that a title bar is wide enough for a ground, and a headline thin enough for a text.
    const int step = std::max(3, std::min(gray.width(), gray.height()) / 360);
    const QSize size((gray.width() + step - 1) / step, (gray.height() + step - 1) / step);
    QImage samples(size, QImage::Format_Grayscale8);
    for (int y = 0; y < size.height(); ++y) {
        for (int x = 0; x < size.width(); ++x)
            samples.scanLine(y)[x] = gray.constScanLine(y * step)[x * step];
    }
    const auto behind = grounds(samples);

    QImage dark(gray.size(), QImage::Format_Grayscale8);
    for (int y = 0; y < gray.height(); ++y) {
        const auto* source = gray.constScanLine(y);
        const auto* ground = behind.constScanLine(y / step);
        auto* target = dark.scanLine(y);
        for (int x = 0; x < gray.width(); ++x) {
            const int usual = ground[x / step];
            const int strongest = std::max(usual, 255 - usual);
            target[x] = uchar(255 - std::abs(source[x] - usual) * 255 / strongest);
        }
    }
    return dark;
}
