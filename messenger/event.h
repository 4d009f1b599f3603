#pragma once
#include "core/identity.h"
#include "core/status.h"
#include "net/link_state.h"

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

/// Everything that the messenger tells a window. An event says what changed and seldom how: whoever shows
/// that reads it anew. Events come only after the change is stored.
///
/// A conversation, an account, a message, a file and a call are named by their ids. Within a call people are
/// named by the id that they have in that call ("peer").
namespace velmo::events {

/// The link to the server went down, is being built or is up.
struct LinkState {
    velmo::LinkState state;
};
/// What the server grants the account, or what of it is used up, was reported anew.
struct LinkReport {
    AccountLimits limits;
};
struct Presence {
    AccountId account;
    bool online;
};
/// What somebody published as their status; none when it is gone.
struct ContactStatus {
    AccountId account;
    std::optional<PeerStatus> status;
};
/// The user's own status in force was announced.
struct MyStatusChanged {
    MyStatus status;
};
/// A chat's place, title, preview or counters in the chat list changed, or whether it is an invitation.
struct ConversationChanged {
    std::string conversation;
};
struct ConversationRemoved {
    std::string conversation;
};
/// Messages of a chat came, went or changed, with their states and reactions.
struct MessagesChanged {
    std::string conversation;
};
/// Somebody's contact or contact request changed.
struct ContactsChanged {
    AccountId account;
};
struct MyNameChanged {};
struct PhotoChanged {
    std::string id; ///< an account or a group
};
struct Typing {
    std::string conversation;
    AccountId account;
};
/// Something arrived that is worth a notification, which says this.
struct MessageArrived {
    std::string open; ///< the chat that a click opens; empty: the contact requests
    std::string message;
    AccountId sender;
    std::string sender_name; ///< as known here; may be empty
    std::string title;
    std::string body;
    std::optional<std::string> server_id;
    bool request;        ///< a contact request, or from a group that the user hasn't joined
    bool do_not_disturb; ///< the user doesn't want to be disturbed now
};
/// A message has failed: nobody gets it. Tells whose copy was the last to be refused.
struct Dropped {
    std::string conversation;
    std::string message;
    AccountId recipient;
    std::string reason; ///< the server's word, or "no_key"
};
/// This receiver fell behind and lost events: everything shown must be read anew.
struct Refresh {
    std::uint64_t missed;
};
struct GroupJoined {
    std::string conversation;
};
struct TypingStopped {
    std::string conversation;
    AccountId account;
};
/// Somebody became a contact by a one-time link of the user's. Other requests come as ContactsChanged.
struct PassRedeemed {
    AccountId account;
};
struct FileProgress {
    std::string conversation;
    std::string file;
    double fraction;
    bool receiving;
};
struct FileDone {
    std::string conversation;
    std::string file;
};
struct FileFailed {
    std::string conversation;
    std::string file;
    std::string reason; ///< a word such as "disk_full"
};
/// How much of a sent file one recipient has.
struct RecipientProgress {
    std::string conversation;
    std::string file;
    AccountId recipient;
    double fraction;
    bool confirmed; ///< they said that they have all of it
};
struct FileSaved {
    std::string conversation;
    std::string file;
    std::string path;
};
struct SyncProgressChanged {
    enum class Stage : std::uint8_t {
        Recent,
        Earlier,
        Received, ///< the last page is in, its files are on their way
        Done,
        NobodyOnline,
    };
    std::string conversation;
    std::optional<AccountId> peer; ///< who is asked
    std::uint64_t count;           ///< records applied so far
    Stage stage;
};
struct CallOffered {
    std::string call;
    std::string conversation;
    AccountId caller;
    bool video;
    std::int64_t since; ///< when it began to ring, in milliseconds since 1970
};
struct CallStarted {
    std::string call;
    std::string conversation;
};
struct CallConnected {
    std::string call;
};
struct CallChanged {
    std::string call;
};
struct PeerJoined {
    std::string call;
    std::string peer;
};
struct PeerLeft {
    std::string call;
    std::string peer;
};
struct MicChanged {
    std::string call;
    std::string peer;
    bool muted;
};
struct Speaking {
    std::string call;
    std::string peer;
    bool speaking;
};
struct Levels {
    std::string call;
    std::vector<std::pair<std::string, float>> peers;
    float own;
};
struct Caption {
    std::string call;
    std::string peer;
    std::string text; ///< empty: the peer's caption is gone
    std::uint64_t line;
    bool final;
};
struct CallNotice {
    std::string call;
    std::string
        code; ///< "camera_lost", "screen_lost", "sound_lost", "files_full", or a warning of the server
    std::optional<std::int64_t> number;
};
struct CallEnded {
    enum class Reason : std::uint8_t {
        Left,
        Declined,
        Busy,
        NoAnswer,
        Ended,
        Withdrawn, ///< before the user answered; nothing is shown
        Closed,    ///< by the server, with its word
        Refused,   ///< the server didn't let the user in, with its word
    };
    std::string call;
    Reason reason;
    std::string word;
};
struct MissedCall {
    std::string call;
    std::string conversation;
    AccountId caller;
    bool video;
    bool busy; ///< the user was in another call
};
/// The sound devices of the computer changed.
struct CallEngineReport {
    std::vector<std::string> microphones;
    std::vector<std::string> speakers;
};
struct MediaChanged {
    std::string call;
    std::string peer;
    bool screen; ///< the screen, else the camera
    bool on;
};
/// Somebody began (true) or stopped (false) to watch the screen that the user shares.
struct Watching {
    std::string call;
    std::string peer;
    bool watching;
};
struct VoiceChannelChanged {
    std::string conversation;
};
/// The list of calls in progress changed.
struct CallsChanged {
    std::string conversation;
};
struct StickerFetch {
    enum class State : std::uint8_t { Asked, Downloading, Stored, NoAnswer, Failed };
    std::string set;
    State state;
    double fraction; ///< while downloading
};
struct CallChat {
    std::string call;
    std::string id;
    std::string peer;
    std::string text;
    std::optional<std::string> file; ///< the file that the line stands for
    std::int64_t ts;
    bool own;
};
/// A file offered within a call changed.
struct CallFile {
    std::string call;
    std::string file;
};
struct TodosChanged {
    std::string conversation;
};
/// Others edited the open shared note: see OpenNote::take_edit.
struct NoteEdit {
    std::string conversation;
};
/// Who edits the shared note, or what they have selected, changed.
struct NoteChanged {
    std::string conversation;
};

} // namespace velmo::events

namespace velmo {

using Event = std::variant<
    events::LinkState, events::LinkReport, events::Presence, events::ContactStatus, events::MyStatusChanged,
    events::ConversationChanged, events::ConversationRemoved, events::MessagesChanged,
    events::ContactsChanged, events::MyNameChanged, events::PhotoChanged, events::Typing,
    events::MessageArrived, events::Dropped, events::Refresh, events::GroupJoined, events::TypingStopped,
    events::PassRedeemed, events::FileProgress, events::FileDone, events::FileFailed,
    events::RecipientProgress, events::FileSaved, events::SyncProgressChanged, events::CallOffered,
    events::CallStarted, events::CallConnected, events::CallChanged, events::PeerJoined, events::PeerLeft,
    events::MicChanged, events::Speaking, events::Levels, events::Caption, events::CallNotice,
    events::CallEnded, events::MissedCall, events::CallEngineReport, events::MediaChanged, events::Watching,
    events::VoiceChannelChanged, events::CallsChanged, events::StickerFetch, events::CallChat,
    events::CallFile, events::TodosChanged, events::NoteEdit, events::NoteChanged>;
static_assert(std::variant_size_v<Event> == 48);

} // namespace velmo
