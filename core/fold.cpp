#include "core/fold.h"

#include "core/text.h"
#include "core/utf8.h"

#include <unicode/normalizer2.h>
#include <unicode/uchar.h>

#include <utility>

namespace velmo::text {

namespace {

bool is_mark(UChar32 character) { return (U_GET_GC_MASK(character) & U_GC_M_MASK) != 0; }

/// Some lower-case letters have a second form that capitals don't tell: a sigma at the end of a word, and the
/// Turkish i without a dot.
char32_t one_form(UChar32 letter) { return letter == U'ς' ? U'σ' : letter == U'ı' ? U'i' : char32_t(letter); }

} // namespace

bool is_vowel_sign(char32_t character) {
    const auto code = static_cast<UChar32>(character);
    return is_mark(code) && u_getCombiningClass(code) == 0 && u_isUAlphabetic(code);
}

void append_folded(std::string& folded, char32_t character) {
    if (character < 0x80) {
        folded += static_cast<char>(character >= 'A' && character <= 'Z' ? character + 32 : character);
        return;
    }
    static const auto* const compatibility = [] {
        UErrorCode status = U_ZERO_ERROR;
        return icu::Normalizer2::getNFKDInstance(status);
    }();
    const auto code = static_cast<UChar32>(character);
    icu::UnicodeString parts;
    if (!compatibility->getDecomposition(code, parts))
        parts.setTo(code);
    for (int at = 0; at < parts.length(); at = parts.moveIndex32(at, 1)) {
        const auto part = parts.char32At(at);
        if (!is_mark(part) || is_vowel_sign(static_cast<char32_t>(part)))
            utf8::append(folded, one_form(u_tolower(part)));
    }
}

std::string fold(std::string_view text) {
    std::string folded;
    folded.reserve(text.size());
    for (std::size_t at = 0; at < text.size();)
        append_folded(folded, utf8::next(text, at));
    return folded;
}

std::string fold_words(std::string_view text) {
    const auto folded = fold(text);
    std::string words;
    words.reserve(folded.size());
    bool stands_alone = false;
    for (std::size_t at = 0; at < folded.size();) {
        const auto start = at;
        const auto letter = utf8::next(folded, at);
        if (!is_vowel_sign(letter)) {
            const bool follows_one = std::exchange(stands_alone, is_unspaced(letter));
            if (follows_one || stands_alone)
                words += ' ';
        }
        words.append(folded, start, at - start);
    }
    return words;
}

} // namespace velmo::text
