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

/// Messages as a window shows them. These functions read the account's data on the calling thread, can be
/// called from any thread, and take a few milliseconds. If the data can't be read, the log says why:
/// functions that return a list then fail, so that a window can keep the rows it has, and a single object is
/// missing.
namespace velmo {

class Messenger;

/// An emoji under a message with everybody who used it, in the order they did.
struct ReactionGroup {
    std::string emoji;
    std::vector<AccountId> authors;
    bool mine = false;
    bool operator==(const ReactionGroup&) const = default;
};

/// The message that another one replies to.
struct ReplyPreview {
    std::string id;
    bool missing = false; ///< the message isn't here, or not any more; the rest is empty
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
    std::optional<double> duration; ///< in seconds
    std::optional<StickerView> sticker;
    bool operator==(const FileView&) const = default;
};

/// Who has received or read one of the user's messages, and when.
struct MessageReceipts {
    struct Person {
        AccountId account;
        std::string name;
        std::optional<std::int64_t> ts; ///< nothing while the receipt is still awaited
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
    std::optional<std::string> error; ///< why sending it failed
    std::optional<std::int64_t> edited_at;
    std::optional<std::int64_t> expires_at;
    std::optional<PollView> poll{};
    std::vector<AccountId> mentions{};         ///< in the order they were picked; empty outside of groups
    bool everyone = false;                     ///< it mentions all members
    bool mentions_me = false;                  ///< it mentions the user or replies to them
    std::optional<MessageReceipts> receipts{}; ///< for the user's own messages in groups
    bool operator==(const MessageEntry&) const = default;
};

/// A message's position in its conversation. The id determines the order within the same millisecond.
struct MessageCursor {
    std::int64_t ts = 0;
    std::string id;
    auto operator<=>(const MessageCursor&) const = default;
};

/// A text to be sent.
struct Draft {
    std::string text;
    std::optional<std::string> reply{}; ///< the message that it replies to
    std::vector<AccountId> mentions{};  ///< only used in groups, like `everyone`
    bool everyone = false;
};

namespace views {

/// The newest messages of a conversation, or those before the cursor, with the oldest first.
Result<std::vector<MessageEntry>> message_page(const Messenger& messenger, std::string_view conversation,
                                               std::size_t count,
                                               const std::optional<MessageCursor>& before = {});
/// The messages after the cursor, with the oldest first.
Result<std::vector<MessageEntry>> messages_after(const Messenger& messenger, std::string_view conversation,
                                                 const MessageCursor& after, std::size_t count);
/// The newest messages with files in a conversation, with the newest first.
Result<std::vector<MessageEntry>> messages_with_files(const Messenger& messenger,
                                                      std::string_view conversation, std::size_t count);
std::optional<MessageEntry> message(const Messenger& messenger, std::string_view id);
/// Returns nothing unless it is the user's own message.
std::optional<MessageReceipts> message_receipts(const Messenger& messenger, std::string_view id);

} // namespace views

namespace operations {

/// Returns the id of the new message. A long text is split into several messages; the id is that of the
/// first.
Operation<std::string> send_text(Messenger& messenger, std::string conversation, Draft draft);
/// Replaces the text of one of the user's messages, or the caption of a file. The draft's reply is ignored.
Operation<> edit_message(Messenger& messenger, std::string message, Draft draft);
Operation<> react(Messenger& messenger, std::string message, std::string emoji, bool on);
/// Sends a message again that the server rejected. Succeeds without doing anything if it hasn't failed.
Operation<> retry_message(Messenger& messenger, std::string message);
/// Deletes messages only on this computer.
Operation<> delete_message(Messenger& messenger, std::string message);
/// Deletes the user's own messages here and for everybody else. Messages of others stay.
Operation<> delete_for_everyone(Messenger& messenger, std::vector<std::string> messages);

} // namespace operations
} // namespace velmo
