#include "messenger/engine/account_settings.h"
#include "messenger/engine/operate.h"
#include "messenger/last_chat.h"
#include "messenger/own_account.h"

#include <array>

/// The user's choices for this account. Each is stored as a word; an unknown word counts as the first choice.
namespace velmo {
namespace {

/// One word for each choice, in the order of its enum.
struct Words {
    std::string_view key;
    std::array<std::string_view, 3> words;
};
constexpr Words lock_words{"lock", {"immediately", "oneMinute", "onRestart"}};
constexpr Words preview_words{"notify_preview", {"full", "name", "none"}};
constexpr std::string_view call_link_key = "last_call_link";
constexpr std::string_view last_chat_key = "last_chat";

template <class Choice> Choice read(const Messenger& messenger, const Words& words) {
    const auto word = settings::text(messenger.state(), words.key);
    const auto* found = std::ranges::find(words.words, word);
    return static_cast<Choice>(found == words.words.end() ? 0 : found - words.words.begin());
}

Operation<> keep(Messenger& messenger, std::string_view key, std::string text) {
    return in_turn(messenger.state(), [key, text = std::move(text)](MessengerState& state) -> Result<> {
        return state.store->write([&](sqlite::Connection& db) -> Result<> {
            TRY(Store::set_meta(db, key, bytes_of(text)));
            return {};
        });
    });
}

template <class Choice> Operation<> keep(Messenger& messenger, const Words& words, Choice choice) {
    return keep(messenger, words.key, std::string(words.words.at(static_cast<std::size_t>(choice))));
}

} // namespace

LockTiming views::lock_timing(const Messenger& messenger) { return read<LockTiming>(messenger, lock_words); }
NotifyPreview views::notify_preview(const Messenger& messenger) {
    return read<NotifyPreview>(messenger, preview_words);
}
std::string views::last_call_link(const Messenger& messenger) {
    return settings::text(messenger.state(), call_link_key);
}
std::string views::last_chat(const Messenger& messenger) {
    return settings::text(messenger.state(), last_chat_key);
}
Operation<> operations::set_lock_timing(Messenger& messenger, LockTiming timing) {
    return keep(messenger, lock_words, timing);
}
Operation<> operations::set_notify_preview(Messenger& messenger, NotifyPreview preview) {
    return keep(messenger, preview_words, preview);
}
Operation<> operations::remember_call_link(Messenger& messenger, std::string link) {
    return keep(messenger, call_link_key, std::move(link));
}
Operation<> operations::remember_chat(Messenger& messenger, std::string chat) {
    return keep(messenger, last_chat_key, std::move(chat));
}

} // namespace velmo
