/*
 * Turns JSON text into values and gives typed access to them. The scanner deals with the syntax,
 * while the mutually recursive readers build the values and count the nesting; the first fault
 * ends the whole parse. Objects keep their members in a plain vector, so lookups go through it
 * from the front. Whole numbers are stored by sign, so the same number has the same form whichever
 * integer type it came from.
 */
#include "core/json.h"

#include "core/json_scanner.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace velmo::json {

namespace {

Scanned<Value> read_value(Scanner& scanner, std::size_t depth_left);

Scanned<Value> read_array(Scanner& scanner, std::size_t depth_left) {
    Array items;
    TRY(scanner.array([&]() -> Scanned<> {
        items.push_back(TRY(read_value(scanner, depth_left)));
        return {};
    }));
    return items;
}

Scanned<Value> read_object(Scanner& scanner, std::size_t depth_left) {
    std::vector<Object::Member> members;
    TRY(scanner.object([&](std::string_view key) -> Scanned<> {
        // The key is copied before the value is read, because its view may point into the
        // scanner's buffer, which the next text with an escape overwrites. The reference stays
        // valid since nested objects fill vectors of their own.
        auto& member = members.emplace_back(key, nullptr);
        member.second = TRY(read_value(scanner, depth_left));
        return {};
    }));
    return Object(std::move(members));
}

/// Whole numbers stay whole if they fit; all others become doubles.
Scanned<Value> read_number(Scanner& scanner) {
    auto number = TRY(scanner.number());
    // The order matters: 18446744073709551615 is too large for the signed type but fits the
    // unsigned one. One more fits neither and becomes a double.
    if (auto integer = to_integer(number))
        return *integer;
    if (auto integer = to_unsigned(number))
        return *integer;
    if (auto value = to_double(number))
        return *value;
    return scanner.fault("number out of range");
}

Scanned<Value> read_value(Scanner& scanner, std::size_t depth_left) {
    char first = scanner.next();
    // Only lists and objects use up depth: with a limit of 1, [1] is read and [[1]] is refused.
    // Checking for 0 first also keeps the subtraction below from wrapping around.
    if ((first == '[' || first == '{') && depth_left == 0)
        return scanner.fault("nested too deeply");
    switch (first) {
    case '[':
        return read_array(scanner, depth_left - 1);
    case '{':
        return read_object(scanner, depth_left - 1);
    case '"':
        return TRY(scanner.text());
    case 't':
    case 'f':
        return TRY(scanner.flag());
    case 'n':
        TRY(scanner.null());
        return nullptr;
    // The end of the text arrives here too, as 0, and is reported as a missing number.
    default:
        return read_number(scanner);
    }
}

Scanned<Value> read_all(std::string_view text, std::size_t max_depth) {
    Scanner scanner(text);
    auto value = TRY(read_value(scanner, max_depth));
    // Also checks the whole text for UTF-8, so the value mustn't be handed out before this
    // succeeds.
    TRY(scanner.finish());
    return value;
}

} // namespace

std::expected<Value, ParseError> parse(std::string_view text, std::size_t max_depth) {
    auto value = read_all(text, max_depth);
    if (!value)
        return std::unexpected(ParseError{value.error().message()});
    return std::move(*value);
}

std::expected<Object, ParseError> parse_object(std::string_view text, std::size_t max_depth) {
    auto value = TRY(parse(text, max_depth));
    if (!value.as_object())
        return std::unexpected(ParseError{"expected an object"});
    return std::get<Object>(std::move(value).variant());
}

// Going through set() means that a repeated key keeps its first place and gets its last value.
Object::Object(std::initializer_list<Member> members) {
    for (const auto& [key, value] : members)
        set(key, value);
}

Object::Object(std::vector<Member> members) : m_members(std::move(members)) {
    // After sorting, equal keys are neighbours. An object from outside may have too many members to compare
    // each with each.
    auto key_of = [&](std::size_t index) -> std::string_view { return m_members[index].first; };
    std::vector<std::size_t> order(m_members.size());
    std::iota(order.begin(), order.end(), std::size_t{0});
    // The index breaks ties, so repeats of a key stand in the order in which they appeared.
    std::ranges::sort(order, {}, [&](std::size_t index) { return std::pair(key_of(index), index); });

    std::vector<bool> is_repeated(m_members.size());
    // Going backwards hands the last value of a key down to its first occurrence, as repeated
    // calls of set() would. For a:1, b:2, a:3 the order is 0, 2, 1; member 0 takes the 3, member 2
    // is dropped, and a:3, b:2 remain. With fewer than two members the loop doesn't run.
    for (auto i = order.size(); i-- > 1;) {
        if (key_of(order[i]) != key_of(order[i - 1]))
            continue;
        m_members[order[i - 1]].second = std::move(m_members[order[i]].second);
        is_repeated[order[i]] = true;
    }
    std::size_t index = 0;
    // The counter follows the members as they are visited from front to back. It is captured by
    // reference so that copies of the lambda share it.
    std::erase_if(m_members, [&](const Member&) { return is_repeated[index++]; });
}

void Object::set(std::string key, Value value) {
    auto known = std::ranges::find(m_members, key, &Member::first);
    if (known != m_members.end())
        known->second = std::move(value);
    else
        m_members.emplace_back(std::move(key), std::move(value));
}

// The pointer is good only until a member is added, which may move the vector's contents.
const Value* Object::find(std::string_view key) const {
    auto member = std::ranges::find(m_members, key, &Member::first);
    return member == m_members.end() ? nullptr : &member->second;
}

const std::vector<Object::Member>& Object::members() const { return m_members; }
bool Object::empty() const { return m_members.empty(); }

// The view points into the stored text and isn't a copy. A missing key and a value of another type
// look the same to the caller.
std::optional<std::string_view> Object::text(std::string_view key) const {
    const auto* value = find(key);
    const auto* text = value ? value->as_text() : nullptr;
    return text ? std::optional<std::string_view>(*text) : std::nullopt;
}

std::optional<std::int64_t> Object::integer(std::string_view key) const {
    const auto* value = find(key);
    return value ? value->as_integer() : std::nullopt;
}

std::optional<bool> Object::flag(std::string_view key) const {
    const auto* value = find(key);
    return value ? value->as_flag() : std::nullopt;
}

const Array* Object::array(std::string_view key) const {
    const auto* value = find(key);
    return value ? value->as_array() : nullptr;
}

const Object* Object::object(std::string_view key) const {
    const auto* value = find(key);
    return value ? value->as_object() : nullptr;
}

// Only negative numbers use the signed alternative: 5 is stored as unsigned, just as if it had
// been given as uint64_t.
Value::Value(std::int64_t number) {
    if (number < 0)
        m_value = number;
    else
        m_value = static_cast<std::uint64_t>(number);
}

// Infinity and NaN have no form in JSON; m_value then stays at its default, null.
Value::Value(double number) {
    if (std::isfinite(number))
        m_value = number;
}

std::optional<bool> Value::as_flag() const {
    const auto* flag = std::get_if<bool>(&m_value);
    return flag ? std::optional(*flag) : std::nullopt;
}

std::optional<std::int64_t> Value::as_integer() const {
    if (const auto* negative = std::get_if<std::int64_t>(&m_value))
        return *negative;
    const auto* number = std::get_if<std::uint64_t>(&m_value);
    // Numbers from 2^63 up are stored but don't fit the result.
    if (!number || !std::in_range<std::int64_t>(*number))
        return std::nullopt;
    return static_cast<std::int64_t>(*number);
}

// Whole numbers beyond 2^53 may be rounded here.
std::optional<double> Value::as_double() const {
    if (const auto* negative = std::get_if<std::int64_t>(&m_value))
        return static_cast<double>(*negative);
    if (const auto* whole = std::get_if<std::uint64_t>(&m_value))
        return static_cast<double>(*whole);
    const auto* number = std::get_if<double>(&m_value);
    return number ? std::optional(*number) : std::nullopt;
}

} // namespace velmo::json
