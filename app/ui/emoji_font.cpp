#include "app/ui/emoji_font.h"

#include <QScopedValueRollback>

#include <memory>
#include <private/qfont_p.h>
#include <private/qfontengine_ft_p.h>

namespace velmo {
namespace {

/// Qt has a memory for sizes, but doesn't use it here: it also holds pictures, and draws those as they are.
class EmojiEngine final : public QFontEngineFT {
public:
    /// Null when that isn't possible. Qt counts who uses it, and deletes it.
    static EmojiEngine* make(const QFontEngineFT& usual) {
        std::unique_ptr<EmojiEngine> made(new EmojiEngine(usual));
        if (!made->initFromFontEngine(&usual))
            return nullptr;
        made->cacheEnabled = true;
        return made.release();
    }

    bool hasInternalCaching() const override { return false; }
    /// Whoever draws keeps it, as large as it is drawn.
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
    // All equal fonts share what Qt has found for them, one for each script.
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
        found->ref.deref(); // Qt's own list has it as well
        of_script = engine;
        engine->ref.ref();
    }
}

} // namespace velmo
