#pragma once
#include "core/envelope.h"
#include "messenger/records/messages.h"

#include <optional>
#include <string_view>

/// Who may do what here by sending a message.
namespace velmo {

/// What is known of somebody who sends.
struct Sender {
    std::optional<Bytes> key; ///< none for strangers, and for those whom the user hasn't answered yet
    bool blocked = false;     ///< and nothing of theirs is to be heard
};
/// As far as it matters for what they send to that conversation.
sqlite::Result<Sender> find_sender(sqlite::Connection& db, std::string_view account,
                                   const std::optional<std::string>& conversation = {});

/// Whether somebody may write to a conversation. That of two people needn't exist yet.
sqlite::Result<bool> may_write(sqlite::Connection& db, const AccountId& own, std::string_view conversation,
                               const AccountId& sender);

/// Whether somebody is in a group that the user is in too.
sqlite::Result<bool> is_member(sqlite::Connection& db, std::string_view group, const AccountId& account);

/// The conversation that somebody writes to; that of two people is made when it is missing. None when they
/// may not write there.
sqlite::Result<std::optional<ConversationRow>> open_conversation(sqlite::Connection& db, const AccountId& own,
                                                                 const std::string& conversation,
                                                                 const AccountId& sender);

/// The signed record that a group message carries; none when it doesn't fit the message or its sender.
std::optional<SignedBytes> signed_record(const Envelope& envelope, const AccountId& sender);

/// Ids of messages come from their senders.
bool is_usable_id(std::string_view id);

} // namespace velmo
