#pragma once
#include "core/envelope.h"
#include "messenger/records/message_rows.h"

#include <optional>
#include <string_view>

/// What people are allowed to do here by sending a message.
namespace velmo {

/// What is known about a sender.
struct Sender {
    std::optional<Bytes> key; ///< nothing for strangers and for people whose request the user hasn't answered
    bool blocked = false;     ///< nothing from them may get through
};
/// Looks up a sender as far as it matters for this conversation.
sqlite::Result<Sender> find_sender(sqlite::Connection& db, std::string_view account,
                                   const std::optional<std::string>& conversation = {});

/// Whether somebody may write to a conversation. A chat between two people doesn't have to exist yet.
sqlite::Result<bool> may_write(sqlite::Connection& db, const AccountId& own, std::string_view conversation,
                               const AccountId& sender);

/// Whether somebody is in a group that the user is also in.
sqlite::Result<bool> is_member(sqlite::Connection& db, std::string_view group, const AccountId& account);

/// The conversation that somebody writes to. A missing chat between two people is created. Returns nothing if
/// they may not write there.
sqlite::Result<std::optional<ConversationRow>> open_conversation(sqlite::Connection& db, const AccountId& own,
                                                                 const std::string& conversation,
                                                                 const AccountId& sender);

/// The signed record that a group message carries; nothing if it doesn't match the message or its sender.
std::optional<SignedBytes> signed_record(const Envelope& envelope, const AccountId& sender);

/// Whether this can be the id of a message; ids are chosen by the senders.
bool is_usable_id(std::string_view id);

} // namespace velmo
