#pragma once
#include <QString>

#include <string_view>

/// Imported sets are recognised by the prefix of their id.
namespace velmo {

inline bool is_from_telegram(std::string_view set) { return set.starts_with("tg:"); }

/// The address of an imported set, such as "t.me/addstickers/Cats".
inline QString telegram_link(std::string_view set) {
    return "t.me/addstickers/" + QString::fromUtf8(set.substr(3));
}

} // namespace velmo
