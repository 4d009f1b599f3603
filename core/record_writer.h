#pragma once
#include "core/json.h"
#include "core/json_write.h"
#include "core/record_fields.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

/// Writes records by their field tables: compact, leaving out absent fields.
namespace velmo {

enum class RecordForm {
    Wire,      ///< keys in the table's order
    Canonical, ///< as json::canonical_json() writes it: the form that signatures cover
};

template <RecordForm form> class RecordWriter {
public:
    explicit RecordWriter(std::string& out) : m_out(out) {}

    void write(const std::string& text) { json::append_string(m_out, text); }
    void write(std::int64_t number) { json::append_integer(m_out, number); }
    void write(bool flag) { m_out += flag ? "true" : "false"; }
    void write(EnvelopeType type) { json::append_string(m_out, tag_of(type)); }
    void write(StatusState state) { json::append_string(m_out, word_of(state)); }

    void write(double number) {
        if (!std::isfinite(number))
            m_out += "null";
        else if constexpr (form == RecordForm::Canonical)
            json::append_canonical(m_out, number);
        else
            json::append_double(m_out, number);
    }

    template <class T> void write(const std::vector<T>& items) {
        m_out += '[';
        for (bool is_first = true; const auto& item : items) {
            if (!std::exchange(is_first, false))
                m_out += ',';
            write(item);
        }
        m_out += ']';
    }

    template <class Record> void write(const Record& record) {
        constexpr auto order = field_order<Record>();
        m_out += '{';
        [&]<std::size_t... place>(std::index_sequence<place...>) {
            (write_member(std::get<order[place]>(fields<Record>), record), ...);
        }(std::make_index_sequence<order.size()>());
        m_out += '}';
    }

private:
    template <class Record> static constexpr auto field_order() {
        return []<std::size_t... index>(std::index_sequence<index...>) {
            std::array order{index...};
            std::array keys{std::get<index>(fields<Record>).key...};
            if (form == RecordForm::Canonical)
                std::ranges::sort(order, {}, [&](std::size_t place) { return keys[place]; });
            return order;
        }(std::make_index_sequence<std::tuple_size_v<decltype(fields<Record>)>>());
    }

    template <class Record, class T>
    void write_member(const Field<Record, std::optional<T>>& field, const Record& record) {
        if (const auto& value = record.*field.member)
            write_member(field.key, *value);
    }
    template <class Record, class T> void write_member(const Field<Record, T>& field, const Record& record) {
        write_member(field.key, record.*field.member);
    }
    void write_member(std::string_view key, const auto& value) {
        if (m_out.back() != '{')
            m_out += ',';
        m_out += '"';
        m_out += key;
        m_out += "\":";
        write(value);
    }

    std::string& m_out;
};

template <RecordForm form, class Record> std::string write_record(const Record& record) {
    std::string out;
    RecordWriter<form>(out).write(record);
    return out;
}

} // namespace velmo
