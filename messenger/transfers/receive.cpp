#include "core/envelope.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/records/sent_ids.h"
#include "messenger/transfers/block_keeper.h"
#include "messenger/transfers/routes.h"
#include "store/blocks.h"

namespace velmo {

std::string sent_id(MessengerState& state, const std::string& file) {
    return state.store->read([&](sqlite::Connection& db) { return sent_ids::of_file(db, file); })
        .value_or(file);
}

awaitable<Delivery> receive(std::shared_ptr<MessengerState> state, SentFile sent,
                            std::vector<std::uint32_t> missing, AccountId holder) {
    const auto stored = blocks::count_for(sent.file.size) - std::ssize(missing);
    auto keeper = std::make_shared<BlockKeeper>(state, sent, stored);
    if (missing.empty())
        co_return Delivery::Whole;

    const auto room = Room::generate(false);
    auto invitation = state->envelope(EnvelopeType::Xfer);
    invitation.conv = sent.message.conv; // other groups may name another key for the holder
    invitation.target = sent_id(*state, sent.file.id);
    invitation.have = stored;
    invitation.room = room.link();
    send_now(*state, holder, invitation);
    const bool whole = co_await rtc::fetch_blocks(
        {.server = state->server, .room = room},
        {.file = *invitation.target, .size = sent.file.size, .missing = std::move(missing)},
        std::move(keeper));
    co_return whole ? Delivery::Whole : Delivery::NotWhole;
}

} // namespace velmo
