#pragma once
#include "core/try.h"

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

namespace velmo::json {

/// What is wrong with a text, where, and in which member if that is known.
struct Fault {
    std::string_view what;
    std::size_t position;
    std::string_view key = {};

    std::string message() const;
};
template <class T = void> using Scanned = std::expected<T, Fault>;

/// A number as written. `is_whole`: no fraction, no exponent, and not -0, which only a double can hold.
struct Number {
    std::string_view digits;
    bool is_whole;
};

/// Reads JSON text value by value without copying it, as strictly as RFC 8259. Everything that reads JSON
/// from outside is built on it. Call finish() at the end, or the rest of the text stays unchecked.
class Scanner {
public:
    explicit Scanner(std::string_view text) : m_text(text) {}

    /// The first character of the next value, after white space; 0 at the end.
    char next();

    /// A string with its escapes resolved. The view is valid until the next call of text().
    Scanned<std::string_view> text();
    Scanned<Number> number();
    Scanned<bool> flag();
    Scanned<> null() { return word("null"); }

    /// Calls read() for each element, or read(key) for each member. The callback must read exactly that
    /// value.
    template <class Read> Scanned<> array(Read read) { return list('[', ']', read); }
    template <class Read> Scanned<> object(Read read) {
        return list('{', '}', [&]() -> Scanned<> {
            auto key = TRY(text());
            TRY(expect(':'));
            return read(key);
        });
    }

    /// Skips a value of any type. It must be well-formed, but may contain what no string or double can hold:
    /// lone surrogates and numbers out of range.
    Scanned<> skip();

    /// Checks that only white space follows and that the whole text is UTF-8.
    Scanned<> finish();

    std::unexpected<Fault> fault(std::string_view what) const { return std::unexpected(Fault{what, m_at}); }

private:
    template <class Read> Scanned<> list(char open, char close, Read read) {
        TRY(expect(open));
        if (accept(close))
            return {};
        do
            TRY(read());
        while (accept(','));
        return expect(close);
    }

    bool accept(char wanted);
    bool take_here(char wanted); ///< doesn't skip white space
    std::size_t take_digits();
    std::string_view take_plain();
    Scanned<> expect(char wanted);
    Scanned<> word(std::string_view word);
    char take_short_escape(); ///< returns the character that it stands for; 0 if there is no such escape here
    Scanned<char32_t> escaped_character();
    Scanned<char16_t> escaped_unit();
    Scanned<> skip_text();
    Scanned<> skip_scalar();

    std::string_view m_text;
    std::size_t m_at = 0;
    std::string m_unescaped;
};

/// The value of a number; nothing if it doesn't fit.
std::optional<std::int64_t> to_integer(const Number& number);
std::optional<std::uint64_t> to_unsigned(const Number& number);
std::optional<double> to_double(const Number& number);

/// How many characters from `from` on can be written in a JSON string without escaping.
std::size_t plain_run(std::string_view text, std::size_t from);

} // namespace velmo::json
