#pragma once
#include "core/identity.h"
#include "core/status.h"
#include "net/link_state.h"
#include "rtc/call_report.h"

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

/// Everything that the messenger reports to a window. An event says what changed, but rarely how: read the
/// data again to find out. Events are sent only after the change has been stored.
///
/// Conversations, accounts, messages, files and calls are identified by their ids. Within a call, people are
/// identified by their id in that call ("peer").
namespace velmo::events {

/// The link to the server went down, is being established, or is up.
struct LinkState {
    velmo::LinkState state;
};
/// The server reported what it grants the account, or how much of it is used up.
struct LinkReport {
    AccountLimits limits;
};
struct Presence {
    AccountId account;
    bool online;
};
/// Somebody published a new status; nothing: it was removed.
struct ContactStatus {
    AccountId account;
    std::optional<PeerStatus> status;
};
/// The status that is in effect for the user was announced.
struct MyStatusChanged {
    MyStatus status;
};
/// A chat's position, title, preview or counters in the chat list changed, or whether it is an invitation.
struct ConversationChanged {
    std::string conversation;
};
struct ConversationRemoved {
    std::string conversation;
};
/// Messages of a chat were added, removed or changed, including their states and reactions.
struct MessagesChanged {
    std::string conversation;
};
/// A contact or contact request changed.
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
/// Something arrived that deserves a notification with this content.
struct MessageArrived {
    std::string open; ///< the chat to open on a click; empty: the contact requests
    std::string message;
    AccountId sender;
    std::string sender_name; ///< the name by which the user knows them; may be empty
    std::string title;
    std::string body;
    std::optional<std::string> server_id;
    bool request;        ///< a contact request, or a message from a group that the user hasn't joined
    bool do_not_disturb; ///< the user currently doesn't want to be disturbed
};
/// A message has failed: nobody will receive it. Names the recipient whose copy was rejected last.
struct Dropped {
    std::string conversation;
    std::string message;
    AccountId recipient;
    std::string reason; ///< the server's reason, or "no_key"
};
/// This receiver fell behind and missed events, so everything on display must be read again.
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
/// Somebody became a contact through one of the user's one-time links. Other requests are reported as
/// ContactsChanged.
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
/// How much of a sent file one recipient has received.
struct RecipientProgress {
    std::string conversation;
    std::string file;
    AccountId recipient;
    double fraction;
    bool confirmed; ///< they confirmed that they have all of it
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
        Received, ///< the last page has been processed, its files are on their way
        Done,
        NobodyOnline,
    };
    std::string conversation;
    std::optional<AccountId> peer; ///< the member being asked
    std::uint64_t count;           ///< records applied so far
    Stage stage;
};
struct CallOffered {
    std::string call;
    std::string conversation;
    AccountId caller;
    bool video;
    std::int64_t since; ///< when it started to ring, in milliseconds since 1970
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
/// Something that the call itself reports.
template <class Report> struct InCall : Report {
    std::string call;
};
using PeerJoined = InCall<rtc::call_report::PeerJoined>;
using PeerLeft = InCall<rtc::call_report::PeerLeft>;
using MicChanged = InCall<rtc::call_report::PeerMic>;
using MediaChanged = InCall<rtc::call_report::PeerVideo>;
using Watching = InCall<rtc::call_report::PeerWatch>;
using Speaking = InCall<rtc::call_report::Speaking>;
using Levels = InCall<rtc::call_report::Levels>;
using Caption = InCall<rtc::call_report::Caption>;
/// Its reason can also be "camera_lost", "screen_lost" or "sound_lost".
using CallNotice = InCall<rtc::call_report::Notice>;
struct CallEnded {
    enum class Reason : std::uint8_t {
        Left,
        Declined,
        Busy,
        NoAnswer,
        Ended,
        Withdrawn, ///< before the user answered, or it goes on in another room; nothing is shown
        Closed,    ///< by the server, which gives a reason
        Refused,   ///< the server didn't let the user in, and gives a reason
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
/// The computer's sound devices changed.
struct CallEngineReport {
    std::vector<std::string> microphones;
    std::vector<std::string> speakers;
};
struct VoiceChannelChanged {
    std::string conversation;
};
/// The list of ongoing calls changed.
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
    std::optional<std::string> file; ///< the file that this line represents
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
/// Others edited the open shared note: see OpenNote::take_edit().
struct NoteEdit {
    std::string conversation;
};
/// The people who have the shared note open, or their selections, changed.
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
