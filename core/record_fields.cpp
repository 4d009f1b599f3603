#include "core/record_fields.h"

#include <type_traits>
#include <utility>

/// Checks the tables while they are compiled.
namespace velmo {

/// Converts to a value of any type, to try with how many values a record can be initialised.
struct AnyValue {
    template <class T> operator T() const;
};
template <class Record, std::size_t... I> consteval bool has_members(std::index_sequence<I...>) {
    return requires { Record{((void)I, AnyValue())...}; };
}
template <class Record, std::size_t count = 0> consteval std::size_t count_members() {
    if constexpr (has_members<Record>(std::make_index_sequence<count + 1>()))
        return count_members<Record, count + 1>();
    else
        return count;
}

template <class Record, class T, class U>
consteval bool are_same(const Field<Record, T>& one, const Field<Record, U>& other) {
    if constexpr (std::is_same_v<T, U>)
        return one.member == other.member || one.key == other.key;
    else
        return one.key == other.key;
}

/// Whether the table has every member once: one that is missing would never be sent.
template <class Record> consteval bool is_complete() {
    const auto count_same = [](const auto& one) {
        return std::apply([&](const auto&... other) { return (are_same(one, other) + ...); }, fields<Record>);
    };
    return std::apply([&](const auto&... field) { return ((count_same(field) == 1) && ...); },
                      fields<Record>) &&
           std::tuple_size_v<std::remove_const_t<decltype(fields<Record>)>> == count_members<Record>();
}
static_assert(is_complete<StickerRef>() && is_complete<FileCore>() && is_complete<FileRef>() &&
              is_complete<PollSpec>() && is_complete<Member>() && is_complete<SignedRecord>() &&
              is_complete<Envelope>() && is_complete<GroupRecord>() && is_complete<MyStatus>());

} // namespace velmo
