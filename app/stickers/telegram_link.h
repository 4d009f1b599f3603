#pragma once
#include <QString>

#include <string_view>

/// Sets from Telegram have ids that tell so.
namespace velmo {

inline bool is_from_telegram(std::string_view set) { return set.starts_with("tg:"); }

/// Where such a set is to be found: "t.me/addstickers/Cats".
inline QString telegram_link(std::string_view set) {
    const auto name = set.substr(3);
    return "t.me/addstickers/" + QString::fromUtf8(name.data(), std::ssize(name));
}

} // namespace velmo
