#pragma once
#include "core/bytes.h"

#include <expected>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

/// JSON as values, for server frames, text operations and settings. Envelopes and their records have a
/// stricter and faster reader (core/record_reader.h).
namespace velmo::json {

class Value;
using Array = std::vector<Value>;

/// Keeps its members in insertion order; setting a key again replaces its value.
class Object {
public:
    using Member = std::pair<std::string, Value>;
    Object() = default;
    Object(std::initializer_list<Member> members);
    explicit Object(std::vector<Member> members);

    void set(std::string key, Value value);
    const Value* find(std::string_view key) const;
    const std::vector<Member>& members() const;
    bool empty() const;

    /// The value of a key, if it is present and has that type. A number counts as whole only if it is written
    /// without fraction and exponent, and fits.
    std::optional<std::string_view> text(std::string_view key) const;
    std::optional<std::int64_t> integer(std::string_view key) const;
    std::optional<bool> flag(std::string_view key) const;
    const Array* array(std::string_view key) const;
    const Object* object(std::string_view key) const;

private:
    std::vector<Member> m_members;
};

class Value {
public:
    Value() = default; ///< null
    Value(std::nullptr_t) {}
    Value(bool flag) : m_value(flag) {}
    Value(int number) : Value(static_cast<std::int64_t>(number)) {}
    Value(std::int64_t number);
    Value(std::uint64_t number) : m_value(number) {}
    Value(double number); ///< null if the number isn't finite
    Value(std::string text) : m_value(std::move(text)) {}
    Value(std::string_view text) : m_value(std::string(text)) {}
    Value(const char* text) : m_value(std::string(text)) {}
    Value(Array items) : m_value(std::move(items)) {}
    Value(Object members) : m_value(std::move(members)) {}
    template <class T> Value(const std::optional<T>& value) {
        if (value)
            *this = Value(*value);
    }

    bool is_null() const { return std::holds_alternative<std::monostate>(m_value); }
    std::optional<bool> as_flag() const;
    std::optional<std::int64_t> as_integer() const;
    std::optional<double> as_double() const; ///< accepts any number
    const std::string* as_text() const { return std::get_if<std::string>(&m_value); }
    const Array* as_array() const { return std::get_if<Array>(&m_value); }
    const Object* as_object() const { return std::get_if<Object>(&m_value); }

    /// Negative whole numbers are int64_t, other whole numbers uint64_t; numbers with a fraction or an
    /// exponent are doubles.
    using Variant =
        std::variant<std::monostate, bool, std::uint64_t, std::int64_t, double, std::string, Array, Object>;
    const Variant& variant() const& { return m_value; }
    Variant&& variant() && { return std::move(m_value); }

private:
    Variant m_value;
};

struct ParseError {
    std::string message;
};

/// Reads one JSON value and nothing after it. Fails on nesting deeper than max_depth, so that input from
/// outside can't exhaust the stack.
std::expected<Value, ParseError> parse(std::string_view text, std::size_t max_depth = 128);
/// Like parse(), but the value must be an object.
std::expected<Object, ParseError> parse_object(std::string_view text, std::size_t max_depth = 128);

/// Compact, with members in their order. Doubles keep a fraction or an exponent: 12.0 stays 12.0.
std::string write(const Value& value);
std::string write(const Object& object);

/// Appends a text as a JSON string, quotes included.
void append_string(std::string& out, std::string_view text);

/// Appends the value in the one form that signatures cover: sorted keys, fixed number formats.
void canonical_json(const Value& value, std::string& out);

} // namespace velmo::json
