#include "messenger/engine/operate.h"
#include "messenger/engine/settings.h"
#include "messenger/own_account.h"

#include <array>

/// What the user chooses for this account. Each choice is kept as a word; an unknown one counts as the first.
namespace velmo {
namespace {

/// In the order of the choices.
struct Words {
    std::string_view key;
    std::array<std::string_view, 3> words;
};
constexpr Words lock_words{"lock", {"immediately", "oneMinute", "onRestart"}};
constexpr Words preview_words{"notify_preview", {"full", "name", "none"}};

template <class Choice> Choice read(const Messenger& messenger, const Words& words) {
    const auto word = settings::text(messenger.state(), words.key);
    const auto* found = std::ranges::find(words.words, word);
    return static_cast<Choice>(found == words.words.end() ? 0 : found - words.words.begin());
}

template <class Choice> Operation<> keep(Messenger& messenger, const Words& words, Choice choice) {
    return in_turn(messenger.state(), [&words, choice](MessengerState& state) -> Result<> {
        return state.store->write([&](sqlite::Connection& db) -> Result<> {
            TRY(Store::set_meta(db, words.key, bytes_of(words.words.at(static_cast<std::size_t>(choice)))));
            return {};
        });
    });
}

} // namespace

LockTiming views::lock_timing(const Messenger& messenger) { return read<LockTiming>(messenger, lock_words); }
NotifyPreview views::notify_preview(const Messenger& messenger) {
    return read<NotifyPreview>(messenger, preview_words);
}
Operation<> operations::set_lock_timing(Messenger& messenger, LockTiming timing) {
    return keep(messenger, lock_words, timing);
}
Operation<> operations::set_notify_preview(Messenger& messenger, NotifyPreview preview) {
    return keep(messenger, preview_words, preview);
}

} // namespace velmo
