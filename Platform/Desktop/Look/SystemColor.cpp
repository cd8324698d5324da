/*
 * Turns a role into the colour to paint with. One table holds a light and a dark shade for each
 * role, `color()` picks by the scheme that `Appearance` has at the moment, and the transparency is
 * put on last. Nothing is cached here, so each call looks the scheme up anew.
 */
#include "Platform/Desktop/Look/SystemColor.h"

#include "Platform/Desktop/Look/Appearance.h"

namespace {

struct Shades {
    QRgb light;
    QRgb dark;
};

Shades shades(SystemColor::Role role)
{
    switch (role) {
    case SystemColor::Window: return { 0xf4f4f6, 0x242528 };
    case SystemColor::TextBackground: return { 0xffffff, 0x1b1c1e };
    case SystemColor::Separator:
    case SystemColor::Label: return { 0x1d1d1f, 0xececee };
    case SystemColor::SecondaryLabel: return { 0x5a5a61, 0xa9aab1 };
    case SystemColor::TertiaryLabel:
    case SystemColor::Placeholder: return { 0x6f6f76, 0x8d8e95 };
    case SystemColor::Outline: return { 0xc4c4ca, 0x5c5d64 };
    case SystemColor::Accent:
    case SystemColor::Selection: return { 0x2f6fde, 0x3a70dc };
    case SystemColor::CalmSelection: return { 0x6c6c73, 0x55565d };
    case SystemColor::Link:
    case SystemColor::Blue: return { 0x2560c8, 0x7aa9ff };
    case SystemColor::Red: return { 0xd1302b, 0xff6b62 };
    case SystemColor::Orange: return { 0xa85200, 0xff9f3d };
    case SystemColor::Green: return { 0x1d7d3a, 0x4cc46f };
    }
    // The switch has no default, so that compilers can warn of a role without shades.
    Q_UNREACHABLE();
}

}

SystemColor SystemColor::withAlpha(double alpha) const
{
    auto color = *this;
    color.m_alpha = alpha;
    return color;
}

QColor SystemColor::color() const { return color(Appearance::shared().scheme()); }

QColor SystemColor::color(ColorScheme scheme) const
{
    const auto [light, dark] = shades(m_role);
    QColor color(scheme == ColorScheme::Dark ? dark : light);
    // A transparency that was asked for wins, even 0, since only an unset one is passed over; a
    // separator then loses its 0.12.
    if (m_alpha)
        color.setAlphaF(*m_alpha);
    else if (m_role == Separator)
        color.setAlphaF(0.12);
    return color;
}
