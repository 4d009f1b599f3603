#include "core/json_write.h"

#include "core/json.h"
#include "core/json_scanner.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace velmo::json {

namespace {

void append_escaped(std::string& out, char c) {
    constexpr std::string_view meanings = "\"\\\b\t\n\f\r", escapes = "\"\\btnfr", hex = "0123456789abcdef";
    out += '\\';
    if (auto index = meanings.find(c); index != meanings.npos) {
        out += escapes[index];
    } else {
        out += "u00";
        out += hex[c >> 4];
        out += hex[c & 15];
    }
}

template <class... Format> void append_digits(std::string& out, auto number, Format... format) {
    std::array<char, 32> digits;
    auto result = std::to_chars(digits.data(), digits.data() + digits.size(), number, format...);
    out.append(digits.data(), result.ptr);
}

/// Writes the fewest digits that read back as the same number, with an exponent only outside the given
/// magnitudes.
void append_shortest(std::string& out, double number, double smallest, double largest) {
    auto magnitude = std::abs(number);
    bool is_plain = magnitude == 0 || (magnitude >= smallest && magnitude <= largest);
    append_digits(out, number, is_plain ? std::chars_format::fixed : std::chars_format::scientific);
}

/// Writes a value in either form. They differ in the order of members and in how doubles look.
struct Writer {
    std::string& out;
    bool is_canonical;

    void operator()(std::monostate) { out += "null"; }
    void operator()(bool flag) { out += flag ? "true" : "false"; }
    void operator()(std::uint64_t number) { append_digits(out, number); }
    void operator()(std::int64_t number) { append_digits(out, number); }
    void operator()(double number) {
        is_canonical ? append_canonical(out, number) : append_double(out, number);
    }
    void operator()(const std::string& text) { append_string(out, text); }

    void operator()(const Array& items) {
        out += '[';
        for (char separator = 0; const auto& item : items) {
            if (std::exchange(separator, ','))
                out += ',';
            std::visit(*this, item.variant());
        }
        out += ']';
    }

    void operator()(const Object& object) {
        std::vector<const Object::Member*> members;
        for (const auto& member : object.members())
            members.push_back(&member);
        if (is_canonical)
            std::ranges::sort(members, {}, &Object::Member::first);
        out += '{';
        for (const auto* member : members) {
            if (member != members.front())
                out += ',';
            append_string(out, member->first);
            out += ':';
            std::visit(*this, member->second.variant());
        }
        out += '}';
    }
};

} // namespace

void append_string(std::string& out, std::string_view text) {
    out += '"';
    for (std::size_t at = 0; at < text.size(); ++at) {
        auto run = plain_run(text, at);
        out.append(text, at, run);
        at += run;
        if (at < text.size())
            append_escaped(out, text[at]);
    }
    out += '"';
}

void append_integer(std::string& out, std::int64_t number) { append_digits(out, number); }

void append_double(std::string& out, double number) {
    auto start = out.size();
    append_shortest(out, number, 1e-5, 1e16);
    if (out.find_first_of(".e", start) == out.npos)
        out += ".0";
}

void append_canonical(std::string& out, double number) {
    append_shortest(out, number, 0.0001, 9007199254740992);
}

std::string write(const Value& value) {
    std::string out;
    std::visit(Writer{out, false}, value.variant());
    return out;
}

std::string write(const Object& object) {
    std::string out;
    Writer{out, false}(object);
    return out;
}

void canonical_json(const Value& value, std::string& out) { std::visit(Writer{out, true}, value.variant()); }

} // namespace velmo::json
