#pragma once
#include "core/identity.h"
#include "messenger/event.h"
#include "messenger/operation.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Calls: who is in them, what is said beside the talking, and the voice channels of groups. What people see
/// and hear there is in messenger/call_media.h. Everything here is kept in memory, so that reading it never
/// waits; CallChanged and the other events of calls tell when to read it anew.
///
/// There is at most one call at a time. It goes straight from PC to PC between up to four people, or through
/// the server. Within it people are named by the id that they have there ("peer"), since somebody may be in
/// it whose account isn't known.
namespace velmo {

class Messenger;

struct CallMember {
    std::string peer;
    std::optional<AccountId> account; ///< none until they have proved who they are
    std::string name;                 ///< as the user knows them, or as they call themselves; may be empty
    bool mic = true;
    bool speaking = false;
    float level = 0;     ///< of their voice, from 0 to 1
    bool camera = false; ///< its picture arrives here
    bool screen = false; ///< they share one
    bool sound = false;  ///< they share what a program of theirs plays
    std::optional<std::string> sound_app{};
    float volume = 1;       ///< how loud they are played here, from 0 to 2
    float sound_volume = 1; ///< the same for what they share, from 0 to 1
    bool operator==(const CallMember&) const = default;
};

/// The call that the user is in.
struct Call {
    std::string id;
    std::optional<std::string> conversation{};  ///< none for calls by a link
    std::optional<std::string> voice_channel{}; ///< the group whose channel this is
    std::string link;                           ///< by which others can join; it holds the call's secret
    std::int64_t started_at = 0;                ///< milliseconds since 1970
    std::optional<std::int64_t> connected_at{}; ///< when the first of the others was there; none until then
    bool outgoing = false;                      ///< the user called the others
    bool video = false;
    bool server = false; ///< goes through the server
    bool host = false;   ///< the user may lock and end it, and remove people
    bool locked = false; ///< nobody else gets in
    bool away = false;   ///< the server can't be reached just now, and nobody can be heard

    std::string own_peer;
    bool mic = true;
    bool lacks_microphone = false; ///< there is none, or none that opens: nobody hears the user
    bool speaking = false;
    float level = 0;
    bool camera = false;
    bool sound = false;                         ///< what a program plays is shared
    std::optional<std::string> sound_app{};     ///< the program; none for all that the PC plays
    std::optional<std::string> shared_screen{}; ///< the ScreenSource that the others see
    std::vector<CallMember> members{};          ///< the others who are there now
    bool operator==(const Call&) const = default;
};

/// A call that waits for the user's answer.
struct RingingCall {
    std::string id;
    std::string conversation;
    AccountId caller;
    std::string caller_name; ///< never empty
    std::int64_t since = 0;  ///< milliseconds since 1970
    bool video = false;
    bool operator==(const RingingCall&) const = default;
};

/// A call that a group is in, whether the user took part or not.
struct GroupCall {
    std::string id;
    std::string conversation;
    AccountId caller;
    std::int64_t since = 0; ///< milliseconds since 1970
    bool video = false;
    bool operator==(const GroupCall&) const = default;
};

/// The link of a call through the server that the user opened.
struct CallLink {
    std::string link;
    std::string call;            ///< its id
    std::int64_t created_at = 0; ///< milliseconds since 1970
    bool video = false;
    bool operator==(const CallLink&) const = default;
};

/// A file sent within a call. It goes when the call ends, unless it was saved.
struct CallFile {
    std::string id;
    std::string peer; ///< who sent it
    std::string name;
    std::string mime;
    std::int64_t size = 0;
    double progress = 0; ///< from 0 to 1
    bool own = false;
    bool complete = false;
    bool failed = false;
    std::optional<std::filesystem::path> saved_as{};
    bool operator==(const CallFile&) const = default;
};

/// Every group has a place where its members can drop in and talk.
struct VoiceChannel {
    std::vector<AccountId> members; ///< the others who are there
    bool joined = false;            ///< the user is there too
    bool muted = false;             ///< with the microphone off
    bool full = false;              ///< the user can't join
    bool operator==(const VoiceChannel&) const = default;
};

namespace views {

std::optional<Call> call(const Messenger& messenger);
/// The one that the user was in last, as it was when it ended, but for its people and its link. Some are over
/// before anybody could read them.
std::optional<Call> ended_call(const Messenger& messenger);
std::optional<RingingCall> ringing_call(const Messenger& messenger);
/// Their name as the user knows it, or the beginning of their id.
std::string caller_name(const Messenger& messenger, const AccountId& account);
/// The newest first.
std::vector<GroupCall> group_calls(const Messenger& messenger);
/// Those of the last six hours, the newest first.
std::vector<CallLink> recent_call_links(const Messenger& messenger);
/// What was written in the call so far, files included.
std::vector<events::CallChat> call_chat(const Messenger& messenger);
std::vector<CallFile> call_files(const Messenger& messenger);

VoiceChannel voice_channel(const Messenger& messenger, std::string_view group);
/// The group whose voice channel the user is in.
std::optional<std::string> current_voice_channel(const Messenger& messenger);

} // namespace views

namespace operations {

// Getting into a call and out of it. While the user is in one, they can't start or join another: InCall. A
// voice channel doesn't count, and is left.

enum class CallRoad : std::uint8_t { Direct, Server };
/// Calls everybody in a conversation. Failed when this computer can't play any sound.
Operation<> start_call(Messenger& messenger, std::string conversation, CallRoad road = CallRoad::Direct,
                       bool video = false);
/// Answers the ringing call of this id. NoCall when it rings no more.
Operation<> answer_call(Messenger& messenger, std::string call);
Operation<> decline_call(Messenger& messenger, std::string call);
/// Joins the call that a group is in.
Operation<> join_call(Messenger& messenger, std::string conversation);
/// Opens a call through the server that people join by its link. Gives its id.
Operation<std::string> start_link_call(Messenger& messenger, bool video = false);
/// Gives the id of the call.
Operation<std::string> join_link_call(Messenger& messenger, std::string link);
/// Hangs up, or leaves the voice channel.
Operation<> leave_call(Messenger& messenger);

/// Leaves a running call. TooMany when the channel is full: nothing changes then.
Operation<> join_voice_channel(Messenger& messenger, std::string group);
Operation<> leave_voice_channel(Messenger& messenger);

// Beside the talking. Without a call these give NoCall.

Operation<> write_in_call(Messenger& messenger, std::string text);
/// Sends a file to everybody in a direct call. TooBig above 200 MiB.
Operation<> send_call_file(Messenger& messenger, std::filesystem::path file);
/// Keeps a received file in a folder, and gives its path. Without a folder it goes where files of its sender
/// go.
Operation<std::filesystem::path> save_call_file(Messenger& messenger, std::string file,
                                                std::optional<std::filesystem::path> folder = {});

// For the host of a call through the server. Others get NotAllowed.

Operation<> lock_call(Messenger& messenger, bool locked);
Operation<> remove_from_call(Messenger& messenger, std::string peer);
Operation<> end_call_for_everyone(Messenger& messenger);

} // namespace operations
} // namespace velmo
