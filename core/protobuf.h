#pragma once
#include "core/bytes.h"

#include <bit>
#include <concepts>
#include <optional>
#include <string>
#include <tuple>
#include <type_traits>
#include <variant>

/// Protocol Buffers for messages that are plain structs. A table assigns field numbers to their members:
///
///     template <> inline constexpr auto protobuf::fields<Ping> = std::tuple{Field{1, &Ping::timestamp}};
///
/// A member can be a flag, a number, an enumeration, a text (or bytes), another message, or an optional or a
/// list of those. A variant is a choice between fields; its first alternative is std::monostate. Members
/// without a value, such as 0 or an empty text, aren't written.
namespace velmo::protobuf {

/// Returns nothing if the bytes aren't a message. Unknown fields are ignored.
template <class Message> std::optional<Message> read(ByteView bytes);
template <class Message> std::string write(const Message& message);

template <class Message, class T> struct Field {
    int number;
    T Message::* member;
};
/// The field numbers of a choice, in the order of its alternatives.
template <class Message, class... Contents> struct Choice {
    std::variant<std::monostate, Contents...> Message::* member;
    std::array<int, sizeof...(Contents)> numbers;
};
template <class Message> inline constexpr std::tuple<> fields;

/// Splits a message into its fields.
class Reader {
public:
    explicit Reader(ByteView bytes) : m_rest(bytes) {}

    enum class Type : std::uint8_t { Number = 0, Fixed64 = 1, Bytes = 2, Fixed32 = 5 };
    struct Value {
        int number;
        Type type;
        std::uint64_t bits = 0; ///< the number's bits, whatever its type
        ByteView bytes{};
    };
    /// Returns nothing at the end and at the first error.
    std::optional<Value> next();
    /// Reads a number as put_number() writes it.
    std::optional<std::uint64_t> number();
    /// Whether everything was read without an error.
    bool is_done() const { return m_rest.empty() && !m_failed; }

private:
    std::optional<ByteView> read(std::uint64_t size);
    std::optional<Value> fail();

    ByteView m_rest;
    bool m_failed = false;
};

/// Small numbers take less room.
void put_number(std::string& out, std::uint64_t number);

namespace detail {

/// A few bytes can stand for a large struct. This limit keeps a sender from filling the memory.
constexpr int most_parts = 10'000;

template <class Message> bool read_message(ByteView bytes, Message& message, int& parts);

template <class T>
concept Number = std::integral<T> || std::is_enum_v<T>;

/// A value of an unexpected type comes from a version that we don't know, and is ignored.
template <Number T> bool read_into(const Reader::Value& value, T& member, int&) {
    if (value.type == Reader::Type::Number)
        member = static_cast<T>(value.bits);
    return true;
}
inline bool read_into(const Reader::Value& value, float& member, int&) {
    if (value.type == Reader::Type::Fixed32)
        member = std::bit_cast<float>(static_cast<std::uint32_t>(value.bits));
    return true;
}
inline bool read_into(const Reader::Value& value, std::string& member, int&) {
    if (value.type == Reader::Type::Bytes)
        member = text_of(value.bytes);
    return true;
}
template <class Message>
    requires std::is_class_v<Message>
bool read_into(const Reader::Value& value, Message& member, int& parts) {
    return value.type != Reader::Type::Bytes || read_message(value.bytes, member, parts);
}
template <class T> bool read_into(const Reader::Value& value, std::optional<T>& member, int& parts) {
    return read_into(value, member ? *member : member.emplace(), parts);
}
template <class T> bool read_into(const Reader::Value& value, std::vector<T>& member, int& parts) {
    if (--parts < 0)
        return false;
    return read_into(value, member.emplace_back(), parts);
}

/// Returns nothing if the value belongs to another field.
template <class Message, class Member, class T>
std::optional<bool> take_field(const Reader::Value& value, const Field<Member, T>& field, Message& message,
                               int& parts) {
    if (value.number != field.number)
        return std::nullopt;
    return read_into(value, message.*field.member, parts);
}
template <class Message, class Member, class... Contents>
std::optional<bool> take_field(const Reader::Value& value, const Choice<Member, Contents...>& choice,
                               Message& message, int& parts) {
    std::optional<bool> taken;
    const auto take_one = [&]<std::size_t index>(std::integral_constant<std::size_t, index>) {
        if (value.number == choice.numbers[index])
            taken = read_into(value, (message.*choice.member).template emplace<index + 1>(), parts);
    };
    [&]<std::size_t... index>(std::index_sequence<index...>) {
        (take_one(std::integral_constant<std::size_t, index>()), ...);
    }(std::index_sequence_for<Contents...>());
    return taken;
}

template <class Message> bool read_message(ByteView bytes, Message& message, int& parts) {
    Reader reader(bytes);
    while (const auto value = reader.next()) {
        std::optional<bool> taken;
        std::apply(
            [&](const auto&... field) {
                ((taken = take_field(*value, field, message, parts)).has_value() || ...);
            },
            fields<Message>);
        if (!taken.value_or(true))
            return false;
    }
    return reader.is_done();
}

void put_bytes(std::string& out, int field, std::string_view bytes);
void put_float(std::string& out, int field, float value);

/// `always`: write it even if it has no value, as for an element of a list or a choice.
template <Number T> void put(std::string& out, int field, const T& value, bool always) {
    if (value == T() && !always)
        return;
    put_number(out, static_cast<std::uint64_t>(field) << 3);
    put_number(out, static_cast<std::uint64_t>(value));
}
inline void put(std::string& out, int field, float value, bool always) {
    if (value != 0 || always)
        put_float(out, field, value);
}
inline void put(std::string& out, int field, const std::string& value, bool always) {
    if (!value.empty() || always)
        put_bytes(out, field, value);
}
template <class Message>
    requires std::is_class_v<Message>
void put(std::string& out, int field, const Message& value, bool always) {
    if (const auto bytes = write(value); !bytes.empty() || always)
        put_bytes(out, field, bytes);
}
template <class T> void put(std::string& out, int field, const std::optional<T>& value, bool) {
    if (value)
        put(out, field, *value, true);
}
template <class T> void put(std::string& out, int field, const std::vector<T>& values, bool) {
    for (const auto& value : values)
        put(out, field, value, true);
}

template <class Message, class Member, class T>
void put_field(std::string& out, const Message& message, const Field<Member, T>& field) {
    put(out, field.number, message.*field.member, false);
}
template <class Message, class Member, class... Contents>
void put_field(std::string& out, const Message& message, const Choice<Member, Contents...>& choice) {
    const auto& content = message.*choice.member;
    std::visit(
        [&]<class Content>(const Content& value) {
            if constexpr (!std::is_same_v<Content, std::monostate>)
                put(out, choice.numbers[content.index() - 1], value, true);
        },
        content);
}

} // namespace detail

template <class Message> std::optional<Message> read(ByteView bytes) {
    Message message;
    int parts = detail::most_parts;
    if (!detail::read_message(bytes, message, parts))
        return std::nullopt;
    return message;
}

template <class Message> std::string write(const Message& message) {
    std::string out;
    std::apply([&](const auto&... field) { (detail::put_field(out, message, field), ...); }, fields<Message>);
    return out;
}

} // namespace velmo::protobuf
