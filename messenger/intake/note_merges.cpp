#include "messenger/intake/note_merges.h"

#include "messenger/notes/merge.h"

#include <sqlite3.h>

#include <algorithm>

namespace velmo {
namespace {

NoteMerges::Merged merged(const NoteMerges::Texts& texts) {
    const auto copy = textop::string_to_utf16(texts.copy), stored = textop::string_to_utf16(texts.stored),
               common = textop::string_to_utf16(texts.common);
    std::optional<std::u16string> before;
    if (texts.origin == texts.common)
        before = common;
    else if (texts.origin) // They may have got some of the later words as well.
        before = notes::with_arrived(textop::string_to_utf16(*texts.origin), common, copy);
    const auto text =
        notes::merge(before ? *before : notes::with_arrived(common, stored, copy), stored, copy);
    return {.text = textop::utf16_to_string(text), .before = std::move(before)};
}

} // namespace

sqlite::Result<NoteMerges::Merged> NoteMerges::of(Texts texts) {
    const auto done = std::ranges::find(m_done, texts, &std::pair<Texts, Merged>::first);
    if (done != m_done.end())
        return done->second;
    m_needed = std::move(texts);
    return std::unexpected(sqlite::Error(SQLITE_BUSY, "two texts have to be merged first"));
}

void NoteMerges::run() {
    if (auto texts = std::exchange(m_needed, std::nullopt)) {
        auto result = merged(*texts);
        m_done.emplace_back(std::move(*texts), std::move(result));
    }
}

} // namespace velmo
