#pragma once
#include "core/try.h"

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

namespace velmo::json {

/// What is wrong with a text, where, and in which member when that is known.
struct Fault {
    std::string_view what;
    std::size_t position;
    std::string_view key = {};

    std::string message() const;
};
template <class T = void> using Scanned = std::expected<T, Fault>;

/// A number as it is written. Whole: without fraction and exponent, and not -0, which only a double can hold.
struct Number {
    std::string_view digits;
    bool is_whole;
};

/// Walks through JSON text from value to value, without copying it. As strict as RFC 8259: whatever reads
/// foreign JSON is built on this one grammar. Call finish at the end, or the text isn't checked whole.
class Scanner {
public:
    explicit Scanner(std::string_view text) : m_text(text) {}

    /// The first character of what comes next, after white space; 0 at the end.
    char next();

    /// A string without its escapes. The view holds until the next call of text.
    Scanned<std::string_view> text();
    Scanned<Number> number();
    Scanned<bool> flag();
    Scanned<> null() { return word("null"); }

    /// Calls read() at each element; read(key) at the value of each member. Both must read that value.
    template <class Read> Scanned<> array(Read read) { return list('[', ']', read); }
    template <class Read> Scanned<> object(Read read) {
        return list('{', '}', [&]() -> Scanned<> {
            auto key = TRY(text());
            TRY(expect(':'));
            return read(key);
        });
    }

    /// Passes over a value of any kind. It must be well-formed, but may hold what no text or double can: lone
    /// surrogates and numbers out of range.
    Scanned<> skip();

    /// Nothing but white space may follow, and all of the text must be UTF-8.
    Scanned<> finish();

    std::unexpected<Fault> fault(std::string_view what) const { return std::unexpected(Fault{what, m_at}); }

private:
    template <class Read> Scanned<> list(char open, char close, Read read) {
        TRY(expect(open));
        if (take(close))
            return {};
        do
            TRY(read());
        while (take(','));
        return expect(close);
    }

    bool take(char wanted);
    bool take_here(char wanted); ///< without passing over white space
    std::size_t take_digits();
    std::string_view take_plain();
    Scanned<> expect(char wanted);
    Scanned<> word(std::string_view word);
    char take_short_escape(); ///< its meaning; 0 when there is none here
    Scanned<char32_t> escaped_character();
    Scanned<char16_t> escaped_unit();
    Scanned<> skip_text();
    Scanned<> skip_scalar();

    std::string_view m_text;
    std::size_t m_at = 0;
    std::string m_unescaped;
};

/// The value of a number; none when it doesn't fit.
std::optional<std::int64_t> to_integer(const Number& number);
std::optional<std::uint64_t> to_unsigned(const Number& number);
std::optional<double> to_double(const Number& number);

/// How many characters from there on may stand in a JSON string as they are.
std::size_t plain_run(std::string_view text, std::size_t from);

} // namespace velmo::json
