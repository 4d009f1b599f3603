#include "app/ui/emoji_font.h"

#include <QScopedValueRollback>

#include <memory>
#include <private/qfont_p.h>
#include <private/qfontengine_ft_p.h>

namespace velmo {
namespace {

/// Caches the sizes of emoji. Qt's own cache is off for such fonts, because it also keeps pictures and would
/// draw them unscaled.
class EmojiEngine final : public QFontEngineFT {
public:
    /// Returns null if that isn't possible. Qt counts the references to the engine and deletes it.
    static EmojiEngine* make(const QFontEngineFT& usual) {
        std::unique_ptr<EmojiEngine> made(new EmojiEngine(usual));
        if (!made->initFromFontEngine(&usual))
            return nullptr;
        made->cacheEnabled = true;
        return made.release();
    }

    bool hasInternalCaching() const override { return false; }
    /// Pictures aren't cached here: the caller keeps them at the size at which they are drawn.
    QImage bitmapForGlyph(glyph_t glyph, const QFixedPoint& place, const QTransform& transform,
                          const QColor& color) override {
        const QScopedValueRollback keep_none(cacheEnabled, false);
        return QFontEngineFT::bitmapForGlyph(glyph, place, transform, color);
    }

private:
    explicit EmojiEngine(const QFontEngineFT& usual) : QFontEngineFT(usual.fontDef) {}
};

} // namespace

void remember_sizes(const QFont& emoji) {
    // All equal fonts share the engines that Qt has found for them, one for each script.
    const auto* font = QFontPrivate::get(emoji);
    auto* found = font->engineForScript(QChar::Script_Common);
    if (found->type() != QFontEngine::Freetype || dynamic_cast<EmojiEngine*>(found))
        return;
    const auto& usual = static_cast<const QFontEngineFT&>(*found);
    auto* engine = usual.isScalableBitmap() ? EmojiEngine::make(usual) : nullptr;
    if (!engine)
        return;
    for (QFontEngine*& of_script : font->engineData->engines) {
        if (of_script != found)
            continue;
        found->ref.deref(); // Qt's own list still has a reference
        of_script = engine;
        engine->ref.ref();
    }
}

} // namespace velmo
