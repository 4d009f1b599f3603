#pragma once
#include "messenger/calls/own_media.h"
#include "messenger/calls/table.h"
#include "messenger/engine/async.h"

#include <future>
#include <memory>
#include <optional>
#include <string>

/// The way into a call and out of it, however it came about.
namespace velmo::calls {

struct Start {
    std::string id;
    Room room;
    std::optional<std::string> conversation{};
    std::optional<std::string> voice_channel{}; ///< the group whose channel this is
    bool video = false;
    bool outgoing = false; ///< the user calls the others
    bool muted = false;
    bool host = false; ///< the user opened its room on the server
};

/// Puts the user into a call. InCall when they are in one, and Failed when no sound can be played.
awaitable<Result<>> start(std::shared_ptr<MessengerState> state, Start start);

struct Ending {
    events::CallEnded::Reason reason;
    std::string word{};
};
/// Ends the call, or only the one with this serial. Returns at once, with its id; none when there is none.
std::optional<std::string> end(MessengerState& state, Ending ending,
                               std::optional<std::uint64_t> serial = {});

/// Hangs up, or leaves the voice channel. False when the user was nowhere.
bool leave(MessengerState& state);
/// The same when the messenger ends. The others know of it once the result is there.
std::future<void> leave_for_good(const std::shared_ptr<MessengerState>& state);

/// Whether the user is in a call that isn't a voice channel's.
bool is_busy(MessengerState& state);

/// Switches the microphone, and tells everybody. False when there is no call.
bool switch_microphone(MessengerState& state, bool on);

/// Tells the others, and the window, that one of the user's media was started or stopped. Nothing when the
/// call is over by now. Shared sound may have the name of its program.
void tell_changed(MessengerState& state, const std::shared_ptr<OwnMedia>& media, Medium medium,
                  std::optional<std::string> app = {});

} // namespace velmo::calls
