#include "core/json.h"
#include "messenger/chats.h"
#include "messenger/engine/account_settings.h"
#include "messenger/engine/operate.h"

/// What the user has begun to write, for the next start.
namespace velmo {
namespace {

constexpr std::string_view drafts_key = "drafts";

Result<> keep_drafts(MessengerState& state, const Drafts& drafts) {
    json::Object kept;
    for (const auto& [conversation, text] : drafts)
        kept.set(conversation, text);
    return state.store->write([&](sqlite::Connection& db) -> Result<> {
        TRY(Store::set_meta(db, drafts_key, bytes_of(json::write(kept))));
        return {};
    });
}

Result<Drafts> take_drafts(MessengerState& state) {
    Drafts drafts;
    const auto kept = json::parse_object(settings::text(state, drafts_key));
    for (const auto& [conversation, text] : kept.value_or(json::Object()).members()) {
        if (const auto* written = text.as_text())
            drafts.emplace(conversation, *written);
    }
    return drafts;
}

} // namespace

Operation<> operations::keep_drafts(Messenger& messenger, Drafts drafts) {
    return in_turn(messenger.state(), velmo::keep_drafts, std::move(drafts));
}
Operation<Drafts> operations::take_drafts(Messenger& messenger) {
    return in_turn(messenger.state(), velmo::take_drafts);
}

} // namespace velmo
