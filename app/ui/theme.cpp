#include "app/ui/theme.h"

#include <QFontDatabase>
#include <QJSEngine>

namespace velmo {

namespace {

QColor solid(QRgb colour) { return QColor(colour); }

QColor white(float alpha) { return QColor::fromRgbF(1, 1, 1, alpha); }

QColor black(float alpha) { return QColor::fromRgbF(0, 0, 0, alpha); }

} // namespace

const Palette& Palette::light() {
    static const Palette colours{
        .background = solid(0xFFFFFF),
        .sidebar = solid(0xEFEFF1),
        .surface = solid(0xF6F6F6),
        .text = black(0.85F),
        .text_secondary = black(0.57F),
        .text_faint = black(0.26F),
        .border = black(0.1F),
        .accent = solid(0x007AFF),
        .fill = black(0.05F),
        .fill_faint = black(0.035F),
        .page = solid(0xF3F3F3),
        .card = solid(0xFFFFFF),
        .green = solid(0x34C759),
        .yellow = solid(0xFFCC00),
        .red = solid(0xFF3B30),
        .red_text = solid(0xD70015),
        .orange = solid(0xFF9500),
    };
    return colours;
}

const Palette& Palette::dark() {
    static const Palette colours{
        .background = solid(0x1E1E1E),
        .sidebar = solid(0x2A2A2C),
        .surface = solid(0x262626),
        .text = white(0.85F),
        .text_secondary = white(0.55F),
        .text_faint = white(0.25F),
        .border = white(0.1F),
        .accent = solid(0x0A84FF),
        .fill = white(0.08F),
        .fill_faint = white(0.04F),
        .page = solid(0x1E1E1E),
        .card = solid(0x2B2B2D),
        .green = solid(0x30D158),
        .yellow = solid(0xFFD60A),
        .red = solid(0xFF453A),
        .red_text = solid(0xFF6B62),
        .orange = solid(0xFF9F0A),
    };
    return colours;
}

Theme* Theme::create(QQmlEngine*, QJSEngine*) {
    QJSEngine::setObjectOwnership(&theme(), QJSEngine::CppOwnership);
    return &theme();
}

void Theme::set_dark(bool dark) {
    if (dark == is_dark())
        return;
    m_colours = dark ? &Palette::dark() : &Palette::light();
    Q_EMIT changed();
}

QString Theme::monospace() const { return QFontDatabase::systemFont(QFontDatabase::FixedFont).family(); }

QFont Theme::font(int pixels) const {
    QFont font;
    font.setFamilies({"Inter", "Noto Color Emoji"});
    font.setPixelSize(pixels);
    return font;
}

Theme& theme() {
    static Theme the_theme;
    return the_theme;
}

} // namespace velmo
