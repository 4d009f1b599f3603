#pragma once
#include "core/kinds.h"
#include "store/record.h"

/// The rows of the database as records. Each record's `columns` is the only list of its columns; reading,
/// inserting and replacing are built from it (store/record.h). Fields without a default must be named when a
/// row is created: ContactRow{.account = ..., .ik = ..., .name = ..., .state = ...}. Times are milliseconds
/// since 1970.
namespace velmo {

/// A record exactly as its author signed it.
struct SignedBytes {
    Bytes rec;
    Bytes sig;
    Bytes spk; ///< the signer's key
};

/// The base of rows that may store their signed record.
struct SignedRow {
    std::optional<Bytes> rec = {};
    std::optional<Bytes> sig = {};
    std::optional<Bytes> spk = {};

    void keep(const std::optional<SignedBytes>& record) {
        if (record)
            std::tie(rec, sig, spk) = std::tie(record->rec, record->sig, record->spk);
    }
};

/// Somebody in the user's contact list, or a blocked stranger.
struct ContactRow : Record<ContactRow> {
    std::string account;
    Bytes ik; ///< identity key
    std::string name;
    Word<ContactState> state;
    std::int64_t added_at = 0;
    std::optional<std::string> alias = {}; ///< the user's own name for them
    /// Whether received files are saved in the user's folder; nothing: as set for everybody.
    std::optional<bool> save_files = {};
    std::optional<std::string> folder = {};
    bool stranger = false; ///< not a contact, only listed because they are blocked

    static constexpr std::string_view table = "contact";
    static constexpr std::tuple columns{
        key_column("account", &ContactRow::account),
        column("ik", &ContactRow::ik),
        column("name", &ContactRow::name),
        column("state", &ContactRow::state),
        column("addedAt", &ContactRow::added_at),
        column("alias", &ContactRow::alias),
        column("saveFiles", &ContactRow::save_files),
        column("folder", &ContactRow::folder),
        column("stranger", &ContactRow::stranger),
    };
};

/// Somebody who isn't a contact but was met in a call or a group.
struct KnownPeerRow : Record<KnownPeerRow> {
    std::string account;
    std::string name;
    std::optional<std::string> alias = {}; ///< the user's own name for them
    std::optional<bool> save_files = {};
    std::optional<std::string> folder = {};
    std::int64_t seen_at = 0;

    static constexpr std::string_view table = "knownPeer";
    static constexpr std::tuple columns{
        key_column("account", &KnownPeerRow::account), column("name", &KnownPeerRow::name),
        column("alias", &KnownPeerRow::alias),         column("saveFiles", &KnownPeerRow::save_files),
        column("folder", &KnownPeerRow::folder),       column("seenAt", &KnownPeerRow::seen_at),
    };
};

/// One chat.
struct ConversationRow : Record<ConversationRow> {
    std::string id;
    Word<ChatKind> kind;
    std::optional<std::string> title = {};
    std::optional<std::string> peer = {};
    std::int64_t timer = 0; ///< how long its messages last; 0: forever
    std::int64_t created_at = 0;
    std::int64_t last_ts = 0;                ///< the time of the newest message
    std::optional<std::string> preview = {}; ///< the line shown in the list of chats
    std::int64_t unread = 0;
    bool muted = false;
    std::optional<Word<GroupRole>> my_role = {};
    std::optional<std::int64_t> joined_at = {};
    bool left = false; ///< the user left
    bool history = true;
    std::int64_t roster_ts = 0; ///< the time of the newest change
    bool hist_done = false;     ///< the user has had a group's history to its beginning
    bool invite = false;        ///< not accepted yet
    std::optional<std::string> invited_by = {};
    std::int64_t heard_ts =
        0; ///< the latest time given with a change of the chat, even if the change was rejected
    std::string photo_id = {}; ///< the photo named by the newest change; it may not have arrived yet
    std::optional<std::int64_t> answer_at =
        {}; ///< when the user, as the owner, tells everybody the current state of the group
    /// The latest time given with a message by others, according to their clocks.
    std::int64_t written_ts = 0;
    /// The time of the change that the newest one of a group is based on; nothing if its author didn't say.
    std::optional<std::int64_t> roster_since = {};
    /// Since when the user has been in a group, until they have asked twice for what was said before.
    std::optional<std::int64_t> arrived_at = {};
    std::int64_t arrival_heard_at = 0; ///< when they learned of it

    /// A new, empty chat.
    static ConversationRow make(std::string id, ChatKind kind, std::optional<std::string> peer,
                                std::int64_t time);

    static constexpr std::string_view table = "conversation";
    static constexpr std::tuple columns{
        key_column("id", &ConversationRow::id),
        column("kind", &ConversationRow::kind),
        column("title", &ConversationRow::title),
        column("peer", &ConversationRow::peer),
        column("timer", &ConversationRow::timer),
        column("createdAt", &ConversationRow::created_at),
        column("lastTs", &ConversationRow::last_ts),
        column("preview", &ConversationRow::preview),
        column("unread", &ConversationRow::unread),
        column("muted", &ConversationRow::muted),
        column("myRole", &ConversationRow::my_role),
        column("joinedAt", &ConversationRow::joined_at),
        column("left", &ConversationRow::left),
        column("history", &ConversationRow::history),
        column("rosterTs", &ConversationRow::roster_ts),
        column("histDone", &ConversationRow::hist_done),
        column("invite", &ConversationRow::invite),
        column("invitedBy", &ConversationRow::invited_by),
        column("heardTs", &ConversationRow::heard_ts),
        column("photoId", &ConversationRow::photo_id),
        column("answerAt", &ConversationRow::answer_at),
        column("writtenTs", &ConversationRow::written_ts),
        column("rosterSince", &ConversationRow::roster_since),
        column("arrivedAt", &ConversationRow::arrived_at),
        column("arrivalHeardAt", &ConversationRow::arrival_heard_at),
    };
};

/// A member of a group.
struct MemberRow : Record<MemberRow> {
    std::string conv;
    std::string account;
    Bytes ik; ///< identity key
    std::optional<std::string> name = {};
    std::optional<Word<GroupRole>> role = {}; ///< nothing: a plain member
    std::optional<std::int64_t> added_at = {};

    static constexpr std::string_view table = "member";
    static constexpr std::tuple columns{
        column("conv", &MemberRow::conv), column("account", &MemberRow::account),
        column("ik", &MemberRow::ik),     column("name", &MemberRow::name),
        column("role", &MemberRow::role), column("addedAt", &MemberRow::added_at),
    };
};

/// Somebody who is or was in a group, with their key.
struct GroupPersonRow : Record<GroupPersonRow> {
    std::string conv;
    std::string account;
    Bytes ik;
    /// Since when they have made changes that they aren't allowed to make.
    std::optional<std::int64_t> refused_at = {};
    std::optional<std::int64_t> answered_at = {}; ///< when they were last told so
    std::int64_t answers = 0;                     ///< how often they were told so

    static constexpr std::string_view table = "groupPerson";
    static constexpr std::tuple columns{
        key_column("conv", &GroupPersonRow::conv),
        key_column("account", &GroupPersonRow::account),
        column("ik", &GroupPersonRow::ik),
        column("refusedAt", &GroupPersonRow::refused_at),
        column("answeredAt", &GroupPersonRow::answered_at),
        column("answers", &GroupPersonRow::answers),
    };
};

/// Somebody whom the user still has to tell the current state of a group.
struct GroupNewsRow : Record<GroupNewsRow> {
    std::string conv;
    std::string account;
    Bytes ik;
    bool photo = false;                  ///< include the group's photo
    std::optional<std::int64_t> ts = {}; ///< the time of the group's record; nothing until it has been made
    std::int64_t due = 0;                ///< don't send it before

    static constexpr std::string_view table = "groupNews";
    static constexpr std::tuple columns{
        key_column("conv", &GroupNewsRow::conv), key_column("account", &GroupNewsRow::account),
        column("ik", &GroupNewsRow::ik),         column("photo", &GroupNewsRow::photo),
        column("ts", &GroupNewsRow::ts),         column("due", &GroupNewsRow::due),
    };
};

/// What is remembered of a chat that the user left or deleted.
struct GoneChatRow : Record<GoneChatRow> {
    std::string conv;
    std::int64_t ts = 0; ///< nothing older brings the chat back
    std::int64_t timer = 0;
    std::optional<std::int64_t> left_at = {}; ///< when the user left the group
    std::int64_t goodbyes = 0;                ///< how often others were told again that the user left

    static constexpr std::string_view table = "goneChat";
    static constexpr std::tuple columns{
        key_column("conv", &GoneChatRow::conv),     column("ts", &GoneChatRow::ts),
        column("timer", &GoneChatRow::timer),       column("leftAt", &GoneChatRow::left_at),
        column("goodbyes", &GoneChatRow::goodbyes),
    };
};

/// A message in any conversation.
struct MessageRow : Record<MessageRow>, SignedRow {
    std::string id;
    std::string conv;
    std::string author; ///< empty: the user
    std::int64_t ts = 0;
    Word<MessageKind> type;
    std::optional<std::string> text = {};
    std::optional<std::string> file_id = {};
    std::optional<std::string> reply_to = {};
    std::optional<std::string> fwd = {};
    std::optional<std::string> mentions = {};
    bool mentions_me = false;
    bool everyone = false;
    Word<MessageStatus> status;
    std::optional<std::string> error = {};
    std::optional<std::int64_t> expires_at = {};
    std::optional<std::int64_t> edited_at = {};

    static constexpr std::string_view table = "message";
    static constexpr std::tuple columns{
        key_column("id", &MessageRow::id),
        column("conv", &MessageRow::conv),
        column("author", &MessageRow::author),
        column("ts", &MessageRow::ts),
        column("type", &MessageRow::type),
        column("text", &MessageRow::text),
        column("fileId", &MessageRow::file_id),
        column("replyTo", &MessageRow::reply_to),
        column("fwd", &MessageRow::fwd),
        column("mentions", &MessageRow::mentions),
        column("mentionsMe", &MessageRow::mentions_me),
        column("everyone", &MessageRow::everyone),
        column("status", &MessageRow::status),
        column("error", &MessageRow::error),
        column("expiresAt", &MessageRow::expires_at),
        column("rec", &MessageRow::rec),
        column("sig", &MessageRow::sig),
        column("spk", &MessageRow::spk),
        column("editedAt", &MessageRow::edited_at),
    };
};

/// The newest edit of a message by each person. Only the edit of the message's author is shown.
struct MessageEditRow : Record<MessageEditRow>, SignedRow {
    std::string msg;
    std::string author; ///< empty: the user
    std::string conv;
    std::int64_t ts = 0;
    std::string id; ///< the id of the edit itself
    std::string text;
    std::optional<std::string> mentions = {};
    bool everyone = false;
    std::optional<std::int64_t> expires_at = {}; ///< set while the edited message hasn't arrived yet

    static constexpr std::string_view table = "messageEdit";
    static constexpr std::tuple columns{
        key_column("msg", &MessageEditRow::msg),
        key_column("author", &MessageEditRow::author),
        column("conv", &MessageEditRow::conv),
        column("ts", &MessageEditRow::ts),
        column("id", &MessageEditRow::id),
        column("text", &MessageEditRow::text),
        column("mentions", &MessageEditRow::mentions),
        column("everyone", &MessageEditRow::everyone),
        column("rec", &MessageEditRow::rec),
        column("sig", &MessageEditRow::sig),
        column("spk", &MessageEditRow::spk),
        column("expiresAt", &MessageEditRow::expires_at),
    };
};

/// A group message that was deleted for everyone and must not return when history is synchronised.
struct TombstoneRow : Record<TombstoneRow>, SignedRow {
    std::string id;
    std::string conv;
    std::string author;
    std::int64_t ts = 0;

    static constexpr std::string_view table = "tombstone";
    static constexpr std::tuple columns{
        key_column("id", &TombstoneRow::id),     column("conv", &TombstoneRow::conv),
        column("author", &TombstoneRow::author), column("ts", &TombstoneRow::ts),
        column("rec", &TombstoneRow::rec),       column("sig", &TombstoneRow::sig),
        column("spk", &TombstoneRow::spk),
    };
};

/// One emoji that one person put on one message.
struct ReactionRow : Record<ReactionRow> {
    std::string msg;
    std::string author;
    std::string emoji;

    static constexpr std::string_view table = "reaction";
    static constexpr std::tuple columns{
        key_column("msg", &ReactionRow::msg),
        key_column("author", &ReactionRow::author),
        key_column("emoji", &ReactionRow::emoji),
    };
};

/// The delivery state of one of the user's messages for one recipient.
struct ReceiptRow : Record<ReceiptRow> {
    std::string msg;
    std::string account;
    Word<MessageStatus> state; ///< Delivered or Read
    std::int64_t ts = 0;

    static constexpr std::string_view table = "receipt";
    static constexpr std::tuple columns{
        key_column("msg", &ReceiptRow::msg),
        key_column("account", &ReceiptRow::account),
        column("state", &ReceiptRow::state),
        column("ts", &ReceiptRow::ts),
    };
};

/// A sent or received file. Its content is stored in blocks (store/blocks.h).
struct FileRow : Record<FileRow> {
    std::string id;
    std::optional<std::string> msg = {};
    std::string name;
    std::string mime;
    std::int64_t size = 0;
    Word<FileKind> kind;
    std::string sha256;
    std::optional<Bytes> thumb = {};
    std::optional<Bytes> preview = {};
    std::optional<Bytes> key = {};
    std::optional<std::string> blob = {};
    std::optional<std::string> get_token = {};
    Word<FileState> state;
    std::optional<std::string> saved_ref = {};
    double progress = 0;
    std::optional<double> duration = {};
    std::optional<std::string> sticker_set = {};
    std::optional<std::string> sticker_title = {};
    std::optional<std::string> sticker_emoji = {};

    /// The whole content; nothing if the file is unknown or incomplete.
    static sqlite::Result<std::optional<Bytes>> read_content(sqlite::Connection& db, std::string_view id);

    static constexpr std::string_view table = "file";
    static constexpr std::tuple columns{
        key_column("id", &FileRow::id),
        column("msg", &FileRow::msg),
        column("name", &FileRow::name),
        column("mime", &FileRow::mime),
        column("size", &FileRow::size),
        column("kind", &FileRow::kind),
        column("sha256", &FileRow::sha256),
        column("thumb", &FileRow::thumb),
        column("preview", &FileRow::preview),
        column("key", &FileRow::key),
        column("blob", &FileRow::blob),
        column("getToken", &FileRow::get_token),
        column("state", &FileRow::state),
        column("savedRef", &FileRow::saved_ref),
        column("progress", &FileRow::progress),
        column("duration", &FileRow::duration),
        column("stickerSet", &FileRow::sticker_set),
        column("stickerTitle", &FileRow::sticker_title),
        column("stickerEmoji", &FileRow::sticker_emoji),
    };
};

/// An envelope waiting to be sent. It is sealed on sending.
struct OutboxEntry : Record<OutboxEntry> {
    std::optional<std::int64_t> seq = {}; ///< determines the sending order; assigned by the database
    std::string to;
    std::string kind; ///< "msg", "call", "eph" or "sync"
    Bytes envelope;
    std::optional<std::string> msg_id = {};
    std::int64_t created_at = 0;
    std::int64_t attempts = 0;
    std::optional<Bytes> ik = {};
    bool parked = false;

    static constexpr std::string_view table = "outbox";
    static constexpr std::tuple columns{
        column("seq", &OutboxEntry::seq),           column("to", &OutboxEntry::to),
        column("kind", &OutboxEntry::kind),         column("envelope", &OutboxEntry::envelope),
        column("msgId", &OutboxEntry::msg_id),      column("createdAt", &OutboxEntry::created_at),
        column("attempts", &OutboxEntry::attempts), column("ik", &OutboxEntry::ik),
        column("parked", &OutboxEntry::parked),
    };
};

/// An opened envelope that this version can't process, kept for a version that can.
struct DeferredRow : Record<DeferredRow> {
    std::optional<std::int64_t> seq = {}; ///< determines the order of arrival; assigned by the database
    std::optional<std::string> mid = {};  ///< id of the message, if it has one
    std::string from;
    std::string kind;
    Bytes sender_ik; ///< the key that sealed it
    std::string type;
    std::optional<std::string> conv = {};
    Bytes envelope;
    std::int64_t ts = 0;
    std::int64_t received_at = 0;

    static constexpr std::string_view table = "deferred";
    static constexpr std::tuple columns{
        column("seq", &DeferredRow::seq),
        column("mid", &DeferredRow::mid),
        column("from", &DeferredRow::from),
        column("kind", &DeferredRow::kind),
        column("senderIk", &DeferredRow::sender_ik),
        column("type", &DeferredRow::type),
        column("conv", &DeferredRow::conv),
        column("envelope", &DeferredRow::envelope),
        column("ts", &DeferredRow::ts),
        column("receivedAt", &DeferredRow::received_at),
    };
};

/// A poll's options; its question is the text of the message.
struct PollRow : Record<PollRow> {
    std::string msg;
    std::string conv;
    std::string options;
    bool multi = false; ///< several options may be chosen
    std::optional<std::int64_t> closed_at = {};
    std::optional<std::string> close_id = {};
    std::optional<Bytes> close_rec = {};
    std::optional<Bytes> close_sig = {};
    std::optional<Bytes> close_spk = {};

    static constexpr std::string_view table = "poll";
    static constexpr std::tuple columns{
        key_column("msg", &PollRow::msg),        column("conv", &PollRow::conv),
        column("options", &PollRow::options),    column("multi", &PollRow::multi),
        column("closedAt", &PollRow::closed_at), column("closeId", &PollRow::close_id),
        column("closeRec", &PollRow::close_rec), column("closeSig", &PollRow::close_sig),
        column("closeSpk", &PollRow::close_spk),
    };
};

/// One person's vote in one poll.
struct PollVoteRow : Record<PollVoteRow>, SignedRow {
    std::string msg;
    std::string voter;
    std::string conv;
    std::string choices;
    std::int64_t ts = 0;
    std::string id;

    static constexpr std::string_view table = "pollVote";
    static constexpr std::tuple columns{
        key_column("msg", &PollVoteRow::msg), key_column("voter", &PollVoteRow::voter),
        column("conv", &PollVoteRow::conv),   column("choices", &PollVoteRow::choices),
        column("ts", &PollVoteRow::ts),       column("id", &PollVoteRow::id),
        column("rec", &PollVoteRow::rec),     column("sig", &PollVoteRow::sig),
        column("spk", &PollVoteRow::spk),
    };
};

/// The latest profile photo of a person.
struct ProfilePhotoRow : Record<ProfilePhotoRow> {
    std::string account;
    std::string photo_id;
    Bytes data; ///< a small JPEG
    std::int64_t updated_at = 0;

    static constexpr std::string_view table = "profilePhoto";
    static constexpr std::tuple columns{
        key_column("account", &ProfilePhotoRow::account),
        column("photoId", &ProfilePhotoRow::photo_id),
        column("data", &ProfilePhotoRow::data),
        column("updatedAt", &ProfilePhotoRow::updated_at),
    };
};

/// The name shown for somebody: the alias, unless it is blank.
std::string display_name(std::string_view name, const std::optional<std::string>& alias);

} // namespace velmo
