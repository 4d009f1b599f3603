#include "messenger/engine/sending.h"
#include "messenger/intake/handlers.h"
#include "messenger/records/sent_ids.h"
#include "messenger/stickers/exchange.h"
#include "messenger/transfers/fetching.h"
#include "messenger/transfers/serving.h"

/// What people tell each other about files that are missing.
namespace velmo {
namespace {

/// The file that somebody asks for, if they may have it.
sqlite::Result<std::optional<SentFile>> find_wanted(const Incoming& in) {
    for (const auto& file : TRY(sent_ids::files(in.db, *in.envelope.target)))
        if (auto sent = TRY(serving::find(in.db, file, in.sender)))
            return sent;
    return std::nullopt;
}

} // namespace

sqlite::Result<bool> incoming::file_question(const Incoming& in) {
    if (!in.envelope.target || !in.envelope.conv)
        return false;
    if (auto sent = TRY(find_wanted(in)))
        in.after.then([sent = std::move(*sent), asker = in.sender, conversation = *in.envelope.conv](
                          MessengerState& state) { serving::offer(state, sent, asker, conversation); });
    return false;
}

sqlite::Result<bool> incoming::file_offer(const Incoming& in) {
    if (!in.envelope.target)
        return false;
    for (const auto& file : TRY(sent_ids::files(in.db, *in.envelope.target))) {
        const auto sent = TRY(file_rows::with_message(in.db, file));
        // Only members of the file's chat may have it, whatever somebody claims.
        if (sent && TRY(is_recipient(in.db, sent->message.conv, in.sender)))
            in.after.then([file, holder = in.sender](MessengerState& state) {
                fetching::take_offer(state, file, holder);
            });
    }
    return false;
}

sqlite::Result<bool> incoming::file_request(const Incoming& in) {
    const auto room = in.envelope.room ? parse_room_link(*in.envelope.room) : std::nullopt;
    if (!room || !in.envelope.target)
        return false;
    if (auto pack = in.state.sticker_exchange.pack_for(in.sender, *in.envelope.target))
        in.after.then([pack = std::move(pack), file = *in.envelope.target, account = in.sender, room = *room](
                          MessengerState& state) { stickers::serve(state, pack, file, account, room); });
    else if (auto sent = TRY(find_wanted(in)))
        in.after.then([sent = std::move(*sent), account = in.sender, room = *room,
                       stored = in.envelope.have.value_or(0)](MessengerState& state) {
            serving::serve(state, sent, account, room, stored);
        });
    return false;
}

sqlite::Result<bool> incoming::file_receipt(const Incoming& in) {
    if (!in.envelope.target)
        return false;
    const auto sent = TRY(file_rows::with_message(in.db, *in.envelope.target));
    if (sent && sent->message.author.empty() && TRY(is_recipient(in.db, sent->message.conv, in.sender)) &&
        TRY(file_rows::add_holder(in.db, sent->file.id, in.sender)))
        in.after.tell(events::RecipientProgress{sent->message.conv, sent->file.id, in.sender, 1, true});
    return false;
}

} // namespace velmo
