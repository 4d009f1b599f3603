#pragma once
#include "core/envelope.h"
#include "messenger/engine/state.h"
#include "messenger/intake/aftermath.h"

namespace velmo {

/// An envelope while it is taken in, inside the write transaction.
struct Incoming {
    MessengerState& state;
    sqlite::Connection& db;
    const Envelope& envelope;
    const AccountId& sender;
    const PublicKey& key; ///< that sealed it: the one known as the sender's, unless this is a stranger
    Aftermath& after;

    const AccountId& own() const { return state.account(); }
};

/// What an envelope of each type does. What is missing, malformed or beyond the sender's rights changes
/// nothing, and nobody is told. True when it brought something that the user may want to hear of.
namespace incoming {

using Handler = sqlite::Result<bool> (*)(const Incoming&);

/// None for what this version can't take in yet.
Handler handler_of(EnvelopeType type);

// texts.cpp
sqlite::Result<bool> message(const Incoming& in);

// files.cpp
sqlite::Result<bool> file_question(const Incoming& in);
sqlite::Result<bool> file_offer(const Incoming& in);
sqlite::Result<bool> file_request(const Incoming& in);
sqlite::Result<bool> file_receipt(const Incoming& in);

// changes.cpp
sqlite::Result<bool> edit(const Incoming& in);
sqlite::Result<bool> deletion(const Incoming& in);
sqlite::Result<bool> reaction(const Incoming& in);
sqlite::Result<bool> receipt(const Incoming& in);

// conversations.cpp
sqlite::Result<bool> conversation(const Incoming& in);

// people.cpp
sqlite::Result<bool> contact_request(const Incoming& in);
sqlite::Result<bool> contact_accept(const Incoming& in);
sqlite::Result<bool> profile(const Incoming& in);
sqlite::Result<bool> status(const Incoming& in);
sqlite::Result<bool> typing(const Incoming& in);

// messenger/groups
sqlite::Result<bool> group_record(const Incoming& in);
sqlite::Result<bool> history_request(const Incoming& in);
sqlite::Result<bool> history_page(const Incoming& in);

// messenger/polls
sqlite::Result<bool> vote(const Incoming& in);
sqlite::Result<bool> poll_end(const Incoming& in);
// stickers.cpp
sqlite::Result<bool> sticker_question(const Incoming& in);
sqlite::Result<bool> sticker_offer(const Incoming& in);

// messenger/calls
sqlite::Result<bool> call(const Incoming& in);
sqlite::Result<bool> call_end(const Incoming& in);
sqlite::Result<bool> voice(const Incoming& in);

// notes.cpp
sqlite::Result<bool> note(const Incoming& in);

} // namespace incoming

/// The server delivers again what it has no acknowledgement for, and by then the user or the sender may have
/// undone what it did. Whatever could come back like this is noted here when it takes effect.
namespace effects {

sqlite::Result<bool> known(const Incoming& in);
sqlite::Result<void> note(const Incoming& in, std::string_view conversation);
/// Forgets what is older than anything that the server still has, of deleted messages too. In groups it isn't
/// the server alone that could bring those back.
sqlite::Result<void> forget(sqlite::Connection& db, std::int64_t before);

} // namespace effects
} // namespace velmo
