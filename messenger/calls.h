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

/// Calls: their participants, their chat, and the voice channels of groups. For what people see and hear, see
/// messenger/call_media.h. All of this is kept in memory, so reading it never waits. CallChanged and the
/// other call events say when to read it again.
///
/// There is at most one call at a time. It connects up to four PCs directly, or goes through the server.
/// Participants are identified by their id in the call ("peer"), because their account may be unknown.
namespace velmo {

class Messenger;

struct CallMember {
    std::string peer;
    std::optional<AccountId> account; ///< nothing until they have proved who they are
    std::string name;                 ///< as the user knows them, or as they call themselves; may be empty
    bool mic = true;
    bool speaking = false;
    float level = 0;     ///< the loudness of their voice, from 0 to 1
    bool camera = false; ///< pictures from their camera are arriving
    bool screen = false; ///< they are sharing a screen
    bool sound = false;  ///< they are sharing the sound of a program
    std::optional<std::string> sound_app{};
    float volume = 1;       ///< how loud they are played here, from 0 to 2
    float sound_volume = 1; ///< how loud their shared sound is played here, from 0 to 1
    bool operator==(const CallMember&) const = default;
};

/// The call that the user is in.
struct Call {
    std::string id;
    std::optional<std::string> conversation{};  ///< nothing for calls by link
    std::optional<std::string> voice_channel{}; ///< the group, if this is its voice channel
    std::string link;                           ///< lets others join; contains the secret of the call
    std::int64_t started_at = 0;                ///< milliseconds since 1970
    /// When the first other participant was present; nothing until then.
    std::optional<std::int64_t> connected_at{};
    bool outgoing = false; ///< the user started the call
    bool video = false;
    bool server = false;       ///< goes through the server
    bool host = false;         ///< the user may lock and end the call and remove people
    bool locked = false;       ///< nobody else can join
    bool reconnecting = false; ///< the server can't be reached at the moment, so nobody can be heard

    std::string own_peer;
    bool mic = true;
    bool lacks_microphone = false; ///< there is no microphone, or none that works: nobody hears the user
    bool speaking = false;
    float level = 0;
    bool camera = false;
    bool sound = false;                         ///< the sound of a program is being shared
    std::optional<std::string> sound_app{};     ///< the program; nothing: all of the PC's sound
    std::optional<std::string> shared_screen{}; ///< the ScreenSource that is being shared
    std::vector<CallMember> members{};          ///< the other participants who are present
    bool operator==(const Call&) const = default;
};

/// A call that is waiting for the user's answer.
struct RingingCall {
    std::string id;
    std::string conversation;
    AccountId caller;
    std::string caller_name; ///< never empty
    std::int64_t since = 0;  ///< milliseconds since 1970
    bool video = false;
    bool operator==(const RingingCall&) const = default;
};

/// A call that is going on in a group, whether or not the user took part.
struct GroupCall {
    std::string id;
    std::string conversation;
    AccountId caller;
    std::int64_t since = 0; ///< milliseconds since 1970
    bool video = false;
    bool operator==(const GroupCall&) const = default;
};

/// The link of a server call that the user created.
struct CallLink {
    std::string link;
    std::string call;            ///< the id of the call
    std::int64_t created_at = 0; ///< milliseconds since 1970
    bool video = false;
    bool operator==(const CallLink&) const = default;
};

/// A file sent within a call. It is deleted when the call ends, unless it was saved.
struct CallFile {
    std::string id;
    std::string peer; ///< the sender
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

/// The voice channel of a group, where members can drop in to talk.
struct VoiceChannel {
    std::vector<AccountId> members; ///< the other members who are in it
    bool joined = false;            ///< the user is in it
    bool muted = false;             ///< the user's microphone is off
    bool full = false;              ///< there is no room for the user
    bool operator==(const VoiceChannel&) const = default;
};

namespace views {

std::optional<Call> call(const Messenger& messenger);
/// The user's previous call as it was when it ended, but without its participants and its link. Some calls
/// end before anybody could read them.
std::optional<Call> ended_call(const Messenger& messenger);
std::optional<RingingCall> ringing_call(const Messenger& messenger);
/// Their name as the user knows it, or the beginning of their id.
std::string caller_name(const Messenger& messenger, const AccountId& account);
/// The newest first.
std::vector<GroupCall> group_calls(const Messenger& messenger);
/// The links created within the last six hours, with the newest first.
std::vector<CallLink> recent_call_links(const Messenger& messenger);
/// Everything written in the call so far, including files.
std::vector<events::CallChat> call_chat(const Messenger& messenger);
std::vector<CallFile> call_files(const Messenger& messenger);

VoiceChannel voice_channel(const Messenger& messenger, std::string_view group);
/// The group whose voice channel the user is in.
std::optional<std::string> current_voice_channel(const Messenger& messenger);

} // namespace views

namespace operations {

// Joining and leaving calls. While the user is in a call, starting or joining another one fails with InCall.
// A voice channel doesn't count as a call here, and is left automatically.

enum class CallRoad : std::uint8_t { Direct, Server };
/// Calls everybody in a conversation. Fails with Failed if this computer can't play any sound.
Operation<> start_call(Messenger& messenger, std::string conversation, CallRoad road = CallRoad::Direct,
                       bool video = false);
/// Answers the ringing call with this id. Fails with NoCall if it has stopped ringing.
Operation<> answer_call(Messenger& messenger, std::string call);
Operation<> decline_call(Messenger& messenger, std::string call);
/// Joins the call that is going on in a group.
Operation<> join_call(Messenger& messenger, std::string conversation);
/// Starts a server call that people join by its link, and returns its id.
Operation<std::string> start_link_call(Messenger& messenger, bool video = false);
/// Returns the id of the call.
Operation<std::string> join_link_call(Messenger& messenger, std::string link);
/// Hangs up, or leaves the voice channel.
Operation<> leave_call(Messenger& messenger);

/// Leaves the current call first. If the channel is full, fails with TooMany and changes nothing.
Operation<> join_voice_channel(Messenger& messenger, std::string group);
Operation<> leave_voice_channel(Messenger& messenger);

// The chat of the call. These fail with NoCall if there is no call.

Operation<> write_in_call(Messenger& messenger, std::string text);
/// Sends a file to everybody in a direct call. Fails with TooBig above 200 MiB.
Operation<> send_call_file(Messenger& messenger, std::filesystem::path file);
/// Saves a received file and returns its path. If no folder is given, it is saved where files from this
/// sender usually go.
Operation<std::filesystem::path> save_call_file(Messenger& messenger, std::string file,
                                                std::optional<std::filesystem::path> folder = {});

// For the host of a server call. Others get NotAllowed.

Operation<> lock_call(Messenger& messenger, bool locked);
Operation<> remove_from_call(Messenger& messenger, std::string peer);
Operation<> end_call_for_everyone(Messenger& messenger);

} // namespace operations
} // namespace velmo
