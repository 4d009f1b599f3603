/*
 * Reads JSON piece by piece from left to right, without building values. All methods share one
 * position: next() skips white space and only looks, take_here() consumes a character exactly at
 * the position, and accept() and expect() do both. Texts without escapes are views into the input;
 * the others are put together in one buffer that is used again and again. finish() must come last,
 * since it checks for leftovers and for valid UTF-8.
 */
#include "core/json_scanner.h"

#include "core/text.h"
#include "core/utf8.h"

#include <fmt/format.h>
#include <unicode/utf16.h>

#include <bitset>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <locale.h>

namespace velmo::json {

namespace {

/// Skipping needs only one bit for each open bracket, not a stack frame.
constexpr std::size_t deepest_skip = 1000;

constexpr bool is_digit(char c) { return c >= '0' && c <= '9'; }

// Without the cast, bytes from 0x80 up would be negative where char is signed, and would pass for
// control characters.
constexpr bool is_plain(char c) { return c != '"' && c != '\\' && static_cast<unsigned char>(c) >= 0x20; }

/// is_plain() for eight characters at once: the subtraction sets the highest bit of each byte that was
/// smaller.
bool are_plain(const char* eight) {
    constexpr std::uint64_t ones = 0x0101010101010101, high = ones * 0x80;
    std::uint64_t word;
    std::memcpy(&word, eight, sizeof word);
    auto below = [](std::uint64_t bytes, std::uint64_t limit) {
        // A byte below the limit wraps around: 0x1f - 0x20 gives 0xff, with the highest bit set.
        // `~bytes` leaves out bytes that had this bit before. A borrow can mark the neighbouring
        // byte wrongly, but only if a smaller byte was really found, so the yes or no stays right.
        return (bytes - ones * limit) & ~bytes & high;
    };
    // The exclusive or turns the wanted character into 0, the only value below 1.
    return !(below(word, 0x20) | below(word ^ ones * '"', 1) | below(word ^ ones * '\\', 1));
}

/// The character that a one-letter escape stands for; 0 if there is no such escape.
constexpr char meaning_of(char escape) {
    switch (escape) {
    case '"':
    case '\\':
    case '/':
        return escape;
    case 'b':
        return '\b';
    case 'f':
        return '\f';
    case 'n':
        return '\n';
    case 'r':
        return '\r';
    case 't':
        return '\t';
    default:
        return 0;
    }
}

/// Returns nothing if the type can't hold the number.
template <class T> std::optional<T> parse_number(std::string_view digits) {
    T value;
    // Doesn't report characters left over after the number, so the caller must pass a complete
    // literal.
    auto result = std::from_chars(digits.data(), digits.data() + digits.size(), value);
    return result.ec == std::errc() ? std::optional(value) : std::nullopt;
}

} // namespace

std::string Fault::message() const {
    return key.empty() ? fmt::format("{} at byte {}", what, position)
                       : fmt::format("{} `{}` at byte {}", what, key, position);
}

std::size_t plain_run(std::string_view text, std::size_t from) {
    auto at = from;
    // Whole blocks of eight first, then single characters up to the exact end. With 11 plain
    // characters before a quote, one block and three single steps give 11.
    while (at + 8 <= text.size() && are_plain(text.data() + at))
        at += 8;
    while (at < text.size() && is_plain(text[at]))
        ++at;
    return at - from;
}

// Returns 0 at the end, but also for a zero byte in the text; finish() tells them apart by the
// position.
char Scanner::next() {
    while (m_at < m_text.size()) {
        char c = m_text[m_at];
        if (c != ' ' && c != '\n' && c != '\t' && c != '\r')
            return c;
        ++m_at;
    }
    return 0;
}

bool Scanner::take_here(char wanted) {
    bool is_there = m_at < m_text.size() && m_text[m_at] == wanted;
    m_at += is_there;
    return is_there;
}

bool Scanner::accept(char wanted) {
    next();
    return take_here(wanted);
}

Scanned<> Scanner::expect(char wanted) {
    if (accept(wanted))
        return {};
    switch (wanted) {
    case '"':
        return fault("expected a text");
    case '[':
        return fault("expected a list");
    case '{':
        return fault("expected an object");
    case ':':
        return fault("expected a colon");
    default:
        return fault("expected a comma or the end of the list");
    }
}

// Compares only the beginning: in "truex" the word is accepted, and the "x" fails at whatever is
// expected next.
Scanned<> Scanner::word(std::string_view word) {
    next();
    if (!m_text.substr(m_at).starts_with(word))
        return fault("expected a value of another type");
    m_at += word.size();
    return {};
}

Scanned<bool> Scanner::flag() {
    // Anything that doesn't start with "t" is compared with "false", so values of other types end
    // in a fault.
    bool value = next() == 't';
    TRY(word(value ? "true" : "false"));
    return value;
}

std::size_t Scanner::take_digits() {
    auto start = m_at;
    while (m_at < m_text.size() && is_digit(m_text[m_at]))
        ++m_at;
    return m_at - start;
}

Scanned<Number> Scanner::number() {
    next();
    auto start = m_at;
    bool is_negative = take_here('-');
    bool is_zero = m_text.substr(m_at).starts_with('0');
    auto whole_digits = take_digits();
    // "0" is fine, but "012" isn't, as JSON allows no leading zeros.
    if (whole_digits == 0 || (is_zero && whole_digits > 1))
        return fault("expected a number");
    bool has_fraction = take_here('.');
    if (has_fraction && take_digits() == 0)
        return fault("malformed number");
    bool has_exponent = take_here('e') || take_here('E');
    if (has_exponent) {
        if (!take_here('-'))
            take_here('+');
        if (take_digits() == 0)
            return fault("malformed number");
    }
    // "-0" doesn't count as whole, because an integer would lose its sign; as a double it stays
    // -0.0.
    bool is_whole = !has_fraction && !has_exponent && !(is_negative && is_zero);
    return Number{m_text.substr(start, m_at - start), is_whole};
}

std::string_view Scanner::take_plain() {
    auto run = m_text.substr(m_at, plain_run(m_text, m_at));
    m_at += run.size();
    return run;
}

// A text without escapes is a view into the input. One with escapes is a view into m_unescaped and
// lasts only until the next such text is read, so callers that keep it must copy it.
Scanned<std::string_view> Scanner::text() {
    TRY(expect('"'));
    auto plain = take_plain();
    if (take_here('"'))
        return plain;
    m_unescaped = plain;
    // A plain run stops at a quote, a backslash, a control character or the end. Only a backslash
    // continues the loop, and only a quote passes the check after it.
    while (take_here('\\')) {
        if (char meaning = take_short_escape())
            m_unescaped += meaning;
        else
            utf8::append(m_unescaped, TRY(escaped_character()));
        m_unescaped += take_plain();
    }
    if (!take_here('"'))
        return fault("unterminated text or a control character in it");
    return m_unescaped;
}

// Leaves the position alone if there is no such escape, so that escaped_unit() still finds the
// "u". 0 can mean "none" because no one-letter escape stands for it.
char Scanner::take_short_escape() {
    char meaning = m_at < m_text.size() ? meaning_of(m_text[m_at]) : 0;
    m_at += meaning != 0;
    return meaning;
}

Scanned<char32_t> Scanner::escaped_character() {
    auto unit = TRY(escaped_unit());
    if (!U16_IS_SURROGATE(unit))
        return unit;
    if (U16_IS_SURROGATE_LEAD(unit) && take_here('\\')) {
        auto second = TRY(escaped_unit());
        if (U16_IS_TRAIL(second))
            return U16_GET_SUPPLEMENTARY(unit, second);
    }
    return fault("half of a surrogate pair");
}

Scanned<char16_t> Scanner::escaped_unit() {
    if (!take_here('u'))
        return fault("unknown escape");
    auto hex = m_text.substr(m_at, 4);
    std::uint16_t unit = 0;
    auto [end, error] = std::from_chars(hex.data(), hex.data() + hex.size(), unit, 16);
    // At the end of the text fewer than four characters may be left, and from_chars stops early at
    // a character that isn't a digit. Comparing the end catches both.
    if (error != std::errc() || end != hex.data() + 4)
        return fault("an escape needs four hexadecimal digits");
    m_at += 4;
    return unit;
}

// Checks the form of each escape but stores nothing, so a text still held in m_unescaped survives.
Scanned<> Scanner::skip_text() {
    TRY(expect('"'));
    for (take_plain(); take_here('\\'); take_plain())
        if (!take_short_escape())
            TRY(escaped_unit());
    return take_here('"') ? Scanned<>() : fault("unterminated text or a control character in it");
}

Scanned<> Scanner::skip_scalar() {
    switch (next()) {
    case '"':
        return skip_text();
    case 't':
    case 'f':
        TRY(flag());
        return {};
    case 'n':
        return null();
    default:
        TRY(number());
        return {};
    }
}

// Passes over one value of any kind without recursion. Each turn of the loop starts in front of a
// value; inside an object, its key and colon have already been consumed.
Scanned<> Scanner::skip() {
    std::bitset<deepest_skip> is_object;
    std::size_t depth = 0;
    auto key = [&]() -> Scanned<> {
        TRY(skip_text());
        return expect(':');
    };
    for (;;) {
        char opening = next();
        if (opening == '[' || opening == '{') {
            // Must come before the bracket is recorded, as the bitset has no room for another.
            if (depth == deepest_skip)
                return fault("nested too deeply");
            ++m_at;
            is_object[depth++] = opening == '{';
            // An empty list or object goes straight on to the closing loop below. Otherwise the
            // first value inside is next, after its key in an object.
            if (next() != (opening == '{' ? '}' : ']')) {
                if (opening == '{')
                    TRY(key());
                continue;
            }
        } else {
            TRY(skip_scalar());
        }
        // One value can end several levels: in [1,[2]] both brackets close after the 2, and depth
        // 0 ends the skip.
        while (depth > 0 && accept(is_object[depth - 1] ? '}' : ']'))
            --depth;
        if (depth == 0)
            return {};
        // After a comma the loop demands another value or key, so [1,] is a fault.
        TRY(expect(','));
        if (is_object[depth - 1])
            TRY(key());
    }
}

Scanned<> Scanner::finish() {
    next();
    if (m_at != m_text.size())
        return fault("more after the end");
    if (!text::is_valid_utf8(m_text))
        return fault("not UTF-8");
    return {};
}

std::optional<std::int64_t> to_integer(const Number& number) {
    return number.is_whole ? parse_number<std::int64_t>(number.digits) : std::nullopt;
}

// from_chars takes no minus sign for unsigned types, so negative numbers give nothing.
std::optional<std::uint64_t> to_unsigned(const Number& number) {
    return number.is_whole ? parse_number<std::uint64_t>(number.digits) : std::nullopt;
}

std::optional<double> to_double(const Number& number) {
    if (auto value = parse_number<double>(number.digits))
        return value;
    // from_chars also reports numbers close to zero as out of range. strtod rounds those, but must not expect
    // the user's decimal comma.
    static const locale_t plain = newlocale(LC_NUMERIC_MASK, "C", nullptr);
    // Here 1e-400 becomes 0, while 1e400 becomes infinity and is refused. The copy is needed
    // because strtod_l expects a terminating zero, which a view doesn't have.
    auto value = strtod_l(std::string(number.digits).c_str(), nullptr, plain);
    return std::isfinite(value) ? std::optional(value) : std::nullopt;
}

} // namespace velmo::json
