#pragma once
#include "core/json_scanner.h"
#include "core/record_fields.h"

#include <array>
#include <span>

/// Reads records by their field tables without copying the text first. Reading is strict: it fails if a known
/// key has a value of the wrong type, is repeated, or is missing although required. Null means absent,
/// unknown keys are ignored, and an array stands for the fields' values in order.
namespace velmo {

/// Reads one record and nothing after it. On an error, the record keeps what was read before.
template <class Record> json::Scanned<> read_record(std::string_view text, Record& record);

namespace reading {

using json::Scanned;
using json::Scanner;

Scanned<> read(Scanner& scanner, std::string& text);
Scanned<> read(Scanner& scanner, std::int64_t& number);
Scanned<> read(Scanner& scanner, double& number);
Scanned<> read(Scanner& scanner, bool& flag);
Scanned<> read(Scanner& scanner, EnvelopeType& type);
Scanned<> read(Scanner& scanner, StatusState& state);
template <class T> Scanned<> read(Scanner& scanner, std::optional<T>& value);
template <class T> Scanned<> read(Scanner& scanner, std::vector<T>& items);
template <class Record> Scanned<> read(Scanner& scanner, Record& record);

/// A field without its type, so that one function can serve all records.
struct FieldReader {
    std::string_view key;
    bool may_be_missing;
    Scanned<> (*read)(Scanner& scanner, void* record);
};
Scanned<> read_fields(Scanner& scanner, std::span<const FieldReader> fields, void* record);

template <class Record, std::size_t index> Scanned<> read_field(Scanner& scanner, void* record) {
    return read(scanner, static_cast<Record*>(record)->*std::get<index>(fields<Record>).member);
}

template <class Record> constexpr auto field_readers() {
    return []<std::size_t... index>(std::index_sequence<index...>) {
        return std::array{FieldReader{std::get<index>(fields<Record>).key,
                                      std::get<index>(fields<Record>).may_be_missing,
                                      read_field<Record, index>}...};
    }(std::make_index_sequence<std::tuple_size_v<decltype(fields<Record>)>>());
}

template <class T> Scanned<> read(Scanner& scanner, std::optional<T>& value) {
    if (scanner.next() == 'n')
        return scanner.null();
    return read(scanner, value.emplace());
}

template <class T> Scanned<> read(Scanner& scanner, std::vector<T>& items) {
    return scanner.array([&] { return read(scanner, items.emplace_back()); });
}

template <class Record> Scanned<> read(Scanner& scanner, Record& record) {
    static constexpr auto readers = field_readers<Record>();
    return read_fields(scanner, readers, &record);
}

} // namespace reading

template <class Record> json::Scanned<> read_record(std::string_view text, Record& record) {
    json::Scanner scanner(text);
    TRY(reading::read(scanner, record));
    return scanner.finish();
}

} // namespace velmo
