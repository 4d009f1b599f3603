#include "messenger/engine/account_settings.h"

#include "core/text.h"
#include "messenger/engine/state.h"

namespace velmo::settings {

std::string text(MessengerState& state, std::string_view key) {
    return state.store->read([&](sqlite::Connection& db) -> Result<std::string> { return text(db, key); })
        .value_or(std::string());
}

std::string text(sqlite::Connection& db, std::string_view key) {
    auto value = Store::get_meta(db, key);
    if (!value || !*value || !velmo::text::is_valid_utf8(text_of(**value)))
        return {};
    return std::string(text_of(**value));
}

} // namespace velmo::settings
