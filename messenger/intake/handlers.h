#pragma once
#include "core/envelope.h"
#include "messenger/engine/state.h"
#include "messenger/intake/aftermath.h"

namespace velmo {

/// An envelope while it is being processed, inside the write transaction.
struct Incoming {
    MessengerState& state;
    sqlite::Connection& db;
    const Envelope& envelope;
    const AccountId& sender;
    /// The key that sealed it, which is the sender's known key unless this is a stranger.
    const PublicKey& key;
    Aftermath& after;
    /// When the server received it, in milliseconds since 1970. Nothing for envelopes that the server doesn't
    /// store for people who are offline.
    std::optional<std::int64_t> stored_at{};

    const AccountId& own() const { return state.account(); }
    /// The author of the message that a reaction or vote refers to, as in rows: empty for the user. Not every
    /// program includes this.
    std::optional<std::string> target_author() const {
        return envelope.account == own() ? std::string() : envelope.account;
    }
};

/// The handlers for each type of envelope. Anything missing, malformed or beyond the sender's rights changes
/// nothing and is silently ignored. They return true if the user may want to be notified.
namespace incoming {

using Handler = sqlite::Result<bool> (*)(const Incoming&);

/// Null for types that this version can't process yet.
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
sqlite::Result<bool> group_photo(const Incoming& in);
sqlite::Result<bool> history_request(const Incoming& in);
sqlite::Result<bool> history_page(const Incoming& in);

// messenger/polls
sqlite::Result<bool> vote(const Incoming& in);
sqlite::Result<bool> poll_end(const Incoming& in);

// stickers.cpp
sqlite::Result<bool> sticker_request(const Incoming& in);
sqlite::Result<bool> sticker_offer(const Incoming& in);

// messenger/calls
sqlite::Result<bool> call(const Incoming& in);
sqlite::Result<bool> call_end(const Incoming& in);
sqlite::Result<bool> voice(const Incoming& in);

// notes.cpp
sqlite::Result<bool> note(const Incoming& in);

} // namespace incoming

/// The server redelivers what it has no acknowledgement for, and by then the user or the sender may have
/// undone its effect. Effects that could come back like this are noted here when they happen.
namespace effects {

sqlite::Result<bool> known(const Incoming& in);
sqlite::Result<void> store(const Incoming& in, std::string_view conversation);
/// Forgets everything that the server can't redeliver any more, including deleted messages. In groups, others
/// could bring those back as well.
sqlite::Result<void> forget(sqlite::Connection& db, std::int64_t before);

} // namespace effects
} // namespace velmo
