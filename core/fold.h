#pragma once
#include <string>
#include <string_view>

/// How texts are compared when somebody searches: letter case, accents and variants of a character don't
/// matter.
namespace velmo::text {

/// A text as it is compared: "Café" and "CAFE" both give "cafe".
std::string fold(std::string_view text);
/// Adds one character of it.
void append_folded(std::string& folded, char32_t character);

/// The same for an index that finds words by their beginnings: where people put no spaces between words, as
/// in Chinese, Japanese and Thai, each letter is a word.
std::string fold_words(std::string_view text);

/// In the scripts of India, for example, vowels are marks, and words differ by them alone. Accents can be
/// left out when somebody types, and so can the vowels of Arabic and Hebrew.
bool is_vowel_sign(char32_t character);

} // namespace velmo::text
