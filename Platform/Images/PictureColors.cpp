/*
 * Picks a small palette for a picture by splitting its colours again and again. The pixels are
 * first gathered into at most 32,768 shades; then the group with the largest error is cut in two
 * until the limit is reached or no error is left, and each group gives its mean colour. The groups
 * are spans that don't overlap, over one vector in closestColors(), and sort their parts in place,
 * so it must neither move nor change its size meanwhile.
 */
#include "Platform/Images/PictureColors.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <ranges>
#include <span>
#include <vector>

namespace {

/// Pixels of nearly the same colour.
struct Shade {
    std::array<quint64, 3> sums {};
    quint64 count = 0;

    double channel(size_t index) const { return double(sums[index]) / double(count); }
    Shade operator+(const Shade& other) const
    {
        return { { sums[0] + other.sums[0], sums[1] + other.sums[1], sums[2] + other.sums[2] },
            count + other.count };
    }
    QRgb color() const
    {
        const auto rounded = [this](size_t index) { return int(std::lround(channel(index))); };
        return qRgb(rounded(0), rounded(1), rounded(2));
    }
};

std::vector<Shade> shadesOf(const QImage& picture)
{
    constexpr size_t most = 32 * 32 * 32;
    std::vector<Shade> shades(most);
    const auto pixels = picture.convertToFormat(QImage::Format_RGB32);
    for (int y = 0; y < pixels.height(); ++y) {
        const auto* line = reinterpret_cast<const QRgb*>(pixels.constScanLine(y));
        for (const auto pixel : std::span(line, size_t(pixels.width()))) {
            const auto red = qRed(pixel), green = qGreen(pixel), blue = qBlue(pixel);
            // Five bits of each channel make the index: 200, 100, 50 gives 25, 12, 6 and so 25600
            // + 384 + 6 = 25990. The sums keep the full values, so means aren't tied to steps of
            // 8.
            auto& shade = shades[size_t((red >> 3 << 10) + (green >> 3 << 5) + (blue >> 3))];
            shade = shade + Shade { { quint64(red), quint64(green), quint64(blue) }, 1 };
        }
    }
    // A mean of no pixels would divide by zero.
    std::erase_if(shades, [](const Shade& shade) { return shade.count == 0; });
    return shades;
}

/// Shades that will share a colour.
class Group {
public:
    explicit Group(std::span<Shade> shades)
        : m_shades(shades)
        , m_sum(std::reduce(shades.begin(), shades.end(), Shade()))
    {
        for (size_t channel = 0; channel < 3; ++channel) {
            const auto [least, most]
                = std::ranges::minmax(shades | std::views::transform([=](const Shade& shade) {
                      return shade.channel(channel);
                  }));
            if (most - least <= m_width)
                continue;
            m_width = most - least;
            m_widestChannel = channel;
        }
    }

    QRgb color() const { return m_sum.color(); }
    /// How far its pixels are from that colour.
    double error() const { return m_width * m_width * double(m_sum.count); }

    /// Takes the half with the higher values away.
    Group split()
    {
        std::ranges::sort(
            m_shades, {}, [this](const Shade& shade) { return shade.channel(m_widestChannel); });
        // The mean is weighted by pixels: three at 10 and one at 50 give 20, which parts the 10
        // from the 50.
        const auto middle = m_sum.channel(m_widestChannel);
        const auto half = std::ranges::find_if(
            m_shades, [&](const Shade& shade) { return shade.channel(m_widestChannel) > middle; });
        const auto count = size_t(half - m_shades.begin());
        // Has to be taken before the next line shortens m_shades.
        const Group upper(m_shades.subspan(count));
        *this = Group(m_shades.first(count));
        return upper;
    }

private:
    std::span<Shade> m_shades;
    Shade m_sum;
    double m_width = 0;
    size_t m_widestChannel = 0;
};

}

QList<QRgb> closestColors(const QImage& picture, size_t limit)
{
    auto shades = shadesOf(picture);
    std::vector<Group> groups { Group(shades) };
    while (groups.size() < limit) {
        const auto worst = std::ranges::max_element(groups, {}, &Group::error);
        // Groups of a single shade have no width, so a picture with few colours ends here with
        // fewer than the limit.
        if (worst->error() == 0)
            break;
        groups.push_back(worst->split());
    }
    QList<QRgb> colors;
    for (const auto& group : groups)
        colors.append(group.color());
    return colors;
}
