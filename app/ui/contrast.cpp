#include "app/ui/contrast.h"

#include <algorithm>
#include <cmath>

namespace velmo {
namespace {

/// The perceived brightness of a colour, from 0 for black to 1 for white.
double luminance(const QColor& colour) {
    const auto linear = [](double part) {
        return part <= 0.04045 ? part / 12.92 : std::pow((part + 0.055) / 1.055, 2.4);
    };
    return 0.2126 * linear(colour.redF()) + 0.7152 * linear(colour.greenF()) +
           0.0722 * linear(colour.blueF());
}

} // namespace

double contrast(const QColor& one, const QColor& other) {
    const auto [darker, lighter] = std::minmax({luminance(one), luminance(other)});
    return (lighter + 0.05) / (darker + 0.05);
}

QColor readable(const QColor& colour, const QColor& background) {
    constexpr double enough = 4.5;
    const float step = luminance(background) > 0.18 ? -0.01F : 0.01F;
    QColor shown = colour;
    for (float lightness = colour.lightnessF() + step;
         contrast(shown, background) < enough && lightness >= 0 && lightness <= 1; lightness += step)
        shown.setHslF(colour.hslHueF(), colour.hslSaturationF(), lightness, colour.alphaF());
    return shown;
}

} // namespace velmo
