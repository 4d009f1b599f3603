#include "messenger/intake/handlers.h"

#include "core/envelope.h"
#include "core/ids.h"
#include "store/rows.h"

#include <fmt/format.h>

namespace velmo {

incoming::Handler incoming::handler_of(EnvelopeType type) {
    switch (type) {
    case EnvelopeType::ContactRequest:
        return contact_request;
    case EnvelopeType::ContactAccept:
        return contact_accept;
    case EnvelopeType::Conv:
        return conversation;
    case EnvelopeType::Text:
    case EnvelopeType::File:
        return message;
    case EnvelopeType::Reaction:
        return reaction;
    case EnvelopeType::Receipt:
        return receipt;
    case EnvelopeType::Typing:
        return typing;
    case EnvelopeType::Delete:
        return deletion;
    case EnvelopeType::Profile:
        return profile;
    case EnvelopeType::Status:
        return status;
    case EnvelopeType::Edit:
        return edit;
    case EnvelopeType::Vote:
        return vote;
    case EnvelopeType::PollEnd:
        return poll_end;
    case EnvelopeType::SyncReq:
        return history_request;
    case EnvelopeType::SyncPage:
        return history_page;
    case EnvelopeType::StickerAsk:
        return sticker_request;
    case EnvelopeType::StickerHave:
        return sticker_offer;
    case EnvelopeType::Note:
        return note;
    case EnvelopeType::FileAsk:
        return file_question;
    case EnvelopeType::FileHave:
        return file_offer;
    case EnvelopeType::Xfer:
        return file_request;
    case EnvelopeType::FileGot:
        return file_receipt;
    case EnvelopeType::Call:
        return call;
    case EnvelopeType::CallEnd:
        return call_end;
    case EnvelopeType::Voice:
        return voice;
    }
}

namespace effects {
namespace {

/// Envelopes are stored along with deleted messages, under names that no message can have.
std::string name_of(const Incoming& in) { return fmt::format("{}/{}", in.sender, in.envelope.id); }

} // namespace

sqlite::Result<bool> known(const Incoming& in) {
    const auto mark = TRY(TombstoneRow::get(in.db, name_of(in)));
    return mark && mark->author == in.sender; // others can't make somebody's envelopes look like repetitions
}

sqlite::Result<void> store(const Incoming& in, std::string_view conversation) {
    return TombstoneRow{
        .id = name_of(in), .conv = std::string(conversation), .author = in.sender, .ts = now_ms()}
        .upsert(in.db);
}

sqlite::Result<void> forget(sqlite::Connection& db, std::int64_t before) {
    TRY(db.run("DELETE FROM tombstone WHERE rec IS NULL AND ts < ? "
               "AND (conv NOT LIKE 'g:%' OR instr(id, author || '/') = 1)",
               before));
    return {};
}

} // namespace effects
} // namespace velmo
