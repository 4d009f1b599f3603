#include "core/record_reader.h"

#include <algorithm>

namespace velmo::reading {

namespace {

/// Writers follow the order of the table, so the search starts after the last field that was found.
std::size_t index_of(std::string_view key, std::span<const FieldReader> fields, std::size_t expected) {
    auto has_key = [&](const FieldReader& field) { return field.key == key; };
    auto rest = fields.subspan(expected);
    if (auto found = std::ranges::find_if(rest, has_key); found != rest.end())
        return expected + (found - rest.begin());
    auto start = fields.first(expected);
    auto found = std::ranges::find_if(start, has_key);
    return found == start.end() ? fields.size() : found - start.begin();
}

/// Reads a record's fields one by one and remembers which were present.
class FieldWalk {
public:
    FieldWalk(Scanner& scanner, std::span<const FieldReader> fields, void* record)
        : m_scanner(scanner), m_fields(fields), m_record(record) {}

    Scanned<> member(std::string_view key) {
        auto index = index_of(key, m_fields, m_next);
        return index == m_fields.size() ? m_scanner.skip() : value(index);
    }

    Scanned<> element() {
        return m_next == m_fields.size() ? m_scanner.fault("too many values") : value(m_next);
    }

    Scanned<> nothing_missing() const {
        for (std::size_t index = 0; index < m_fields.size(); ++index)
            if (!m_fields[index].may_be_missing && !was_read(index))
                return fault("missing field", index);
        return {};
    }

private:
    Scanned<> value(std::size_t index) {
        if (was_read(index))
            return fault("repeated field", index);
        m_read |= std::uint64_t{1} << index;
        m_next = index + 1;
        auto result = m_fields[index].read(m_scanner, m_record);
        if (!result && result.error().key.empty())
            result.error().key = m_fields[index].key;
        return result;
    }

    bool was_read(std::size_t index) const { return m_read >> index & 1; }

    std::unexpected<json::Fault> fault(std::string_view what, std::size_t index) const {
        auto fault = m_scanner.fault(what);
        fault.error().key = m_fields[index].key;
        return fault;
    }

    Scanner& m_scanner;
    std::span<const FieldReader> m_fields;
    void* m_record;
    std::uint64_t m_read = 0;
    std::size_t m_next = 0;
};

} // namespace

Scanned<> read_fields(Scanner& scanner, std::span<const FieldReader> fields, void* record) {
    FieldWalk walk(scanner, fields, record);
    if (scanner.next() == '[')
        TRY(scanner.array([&] { return walk.element(); }));
    else
        TRY(scanner.object([&](std::string_view key) { return walk.member(key); }));
    return walk.nothing_missing();
}

Scanned<> read(Scanner& scanner, std::string& text) {
    text = TRY(scanner.text());
    return {};
}

Scanned<> read(Scanner& scanner, std::int64_t& number) {
    auto integer = json::to_integer(TRY(scanner.number()));
    if (!integer)
        return scanner.fault("expected a 64-bit integer");
    number = *integer;
    return {};
}

Scanned<> read(Scanner& scanner, double& number) {
    auto value = json::to_double(TRY(scanner.number()));
    if (!value)
        return scanner.fault("number out of range");
    number = *value;
    return {};
}

Scanned<> read(Scanner& scanner, bool& flag) {
    flag = TRY(scanner.flag());
    return {};
}

/// A type is written as its tag, or as an object whose only key is the tag, with the value null.
Scanned<> read(Scanner& scanner, EnvelopeType& type) {
    auto set_tag = [&](std::string_view tag) -> Scanned<> {
        const auto known = envelope_type_of(tag);
        if (!known)
            return scanner.fault("unknown type");
        type = *known;
        return {};
    };
    if (scanner.next() != '{')
        return set_tag(TRY(scanner.text()));
    int members = 0;
    TRY(scanner.object([&](std::string_view tag) -> Scanned<> {
        ++members;
        TRY(set_tag(tag));
        return scanner.null();
    }));
    return members == 1 ? Scanned<>() : scanner.fault("expected one type");
}

Scanned<> read(Scanner& scanner, StatusState& state) {
    auto known = status_state_of(TRY(scanner.text()));
    if (!known)
        return scanner.fault("unknown state");
    state = *known;
    return {};
}

} // namespace velmo::reading
