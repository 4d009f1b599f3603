#pragma once
#include "core/bytes.h"
#include "core/identity.h"
#include "core/kinds.h"
#include "messenger/operation.h"
#include "messenger/polls.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Messages as a window shows them. These functions read the account's data on the calling thread, may be
/// called from any thread, and take a few milliseconds. When the data can't be read the log says why. A list
/// is an error then, so that a window keeps the rows that it has; a single thing is missing.
namespace velmo {

class Messenger;

/// One emoji under a message, with everybody who put it there, the earliest first.
struct ReactionGroup {
    std::string emoji;
    std::vector<AccountId> authors;
    bool mine = false;
    bool operator==(const ReactionGroup&) const = default;
};

/// The message that another one answers.
struct ReplyPreview {
    std::string id;
    bool missing = false; ///< it isn't here (any more): the rest is empty
    AccountId author{};
    std::string author_name;
    std::optional<std::string> text;
    std::optional<MessageKind> kind;
    bool mine = false;
    bool operator==(const ReplyPreview&) const = default;
};

struct StickerView {
    std::string set;
    std::string title;
    std::optional<std::string> emoji;
    bool operator==(const StickerView&) const = default;
};

struct FileView {
    std::string id;
    std::string name;
    std::string mime;
    FileKind kind = FileKind::File;
    FileState state = FileState::Remote;
    std::string sha256;
    std::int64_t size = 0;
    std::optional<std::string> error;
    std::optional<Bytes> thumb;
    std::optional<double> duration; ///< seconds
    std::optional<StickerView> sticker;
    bool operator==(const FileView&) const = default;
};

/// Who has one of the user's messages, and since when.
struct MessageReceipts {
    struct Person {
        AccountId account;
        std::string name;
        std::optional<std::int64_t> ts; ///< none for those who are still waited for
        bool operator==(const Person&) const = default;
    };
    std::vector<Person> read;
    std::vector<Person> delivered;
    std::vector<Person> waiting;
    bool operator==(const MessageReceipts&) const = default;
};

struct MessageEntry {
    std::string id;
    std::string conversation;
    std::int64_t ts = 0; ///< milliseconds since 1970
    MessageKind kind = MessageKind::Text;
    MessageStatus status = MessageStatus::Queued;
    bool mine = false;
    AccountId author; ///< the user's own account for their messages
    std::string author_name;
    std::optional<std::string> text;
    std::optional<FileView> file;
    std::optional<ReplyPreview> reply;
    std::optional<std::string> forwarded_from;
    std::vector<ReactionGroup> reactions;
    std::optional<std::string> error; ///< why sending failed
    std::optional<std::int64_t> edited_at;
    std::optional<std::int64_t> expires_at;
    std::optional<PollView> poll{};
    std::vector<AccountId> mentions{};         ///< as they were picked; empty outside groups
    bool everyone = false;                     ///< it mentions all members
    bool mentions_me = false;                  ///< it mentions or answers the user
    std::optional<MessageReceipts> receipts{}; ///< of the user's own messages in groups
    bool operator==(const MessageEntry&) const = default;
};

/// A message's place in its conversation. The id decides between messages of the same millisecond.
struct MessageCursor {
    std::int64_t ts = 0;
    std::string id;
    auto operator<=>(const MessageCursor&) const = default;
};

/// A text on its way out.
struct Draft {
    std::string text;
    std::optional<std::string> reply{}; ///< the message that it answers
    std::vector<AccountId> mentions{};  ///< counts in groups only, as does everyone
    bool everyone = false;
};

namespace views {

/// The newest messages of a conversation, or those before the cursor; the oldest of them first.
Result<std::vector<MessageEntry>> message_page(const Messenger& messenger, std::string_view conversation,
                                               std::size_t count,
                                               const std::optional<MessageCursor>& before = {});
/// The messages that follow the cursor, the oldest first.
Result<std::vector<MessageEntry>> messages_after(const Messenger& messenger, std::string_view conversation,
                                                 const MessageCursor& after, std::size_t count);
/// Those that brought a file: the newest of a conversation, the newest first.
Result<std::vector<MessageEntry>> messages_with_files(const Messenger& messenger,
                                                      std::string_view conversation, std::size_t count);
std::optional<MessageEntry> message(const Messenger& messenger, std::string_view id);
/// None unless the message is the user's own.
std::optional<MessageReceipts> message_receipts(const Messenger& messenger, std::string_view id);

} // namespace views

namespace operations {

/// Gives the id of the new message. A long text becomes several; the id is that of the first.
Operation<std::string> send_text(Messenger& messenger, std::string conversation, Draft draft);
/// Replaces the text of an own message, or the caption of an own file. The draft's reply doesn't count.
Operation<> edit_message(Messenger& messenger, std::string message, Draft draft);
Operation<> react(Messenger& messenger, std::string message, std::string emoji, bool on);
/// Sends what the server has refused once more. Succeeds without doing anything when the message isn't
/// failed.
Operation<> retry_message(Messenger& messenger, std::string message);
/// Deletes messages on this computer.
Operation<> delete_message(Messenger& messenger, std::string message);
/// Deletes own messages here and with everybody else. Those of others stay.
Operation<> delete_for_everyone(Messenger& messenger, std::vector<std::string> messages);

} // namespace operations
} // namespace velmo
