#pragma once
#include "messenger/calls/own_media.h"
#include "messenger/calls/table.h"
#include "messenger/engine/async.h"

#include <future>
#include <memory>
#include <optional>
#include <string>

/// Starting and ending a call, however it came about.
namespace velmo::calls {

struct Start {
    std::string id;
    Room room;
    std::optional<std::string> conversation{};
    std::optional<std::string> voice_channel{}; ///< the group, if this is its voice channel
    AccountId caller{};                         ///< who started the call in this chat
    std::optional<std::int64_t> since{};        ///< when they did; nothing: now
    bool video = false;
    bool outgoing = false; ///< the user started the call
    bool muted = false;
    bool host = false; ///< the user opened its room on the server
};

/// Puts the user into a call. Fails with InCall if they are already in one, and with Failed if no sound can
/// be played.
awaitable<Result<>> start(std::shared_ptr<MessengerState> state, Start start);

struct Ending {
    events::CallEnded::Reason reason;
    std::string word{};
};
/// Ends the current call, or only the one with this serial. Returns its id immediately; nothing if there was
/// none.
std::optional<std::string> end(MessengerState& state, Ending ending,
                               std::optional<std::uint64_t> serial = {});

/// Hangs up, or leaves the voice channel. Returns false if the user was in neither.
bool leave(MessengerState& state);
/// Does the same when the messenger ends. Once the result is available, the others have been told.
std::future<void> leave_for_good(const std::shared_ptr<MessengerState>& state);

/// Whether the user is in a call other than a voice channel.
bool is_busy(MessengerState& state);

/// Switches the microphone and tells everybody. Returns false if there is no call.
bool switch_microphone(MessengerState& state, bool on);

/// Tells the others and the window that one of the user's media was started or stopped. Does nothing if the
/// call has ended. Shared sound can carry the name of its program.
void tell_changed(MessengerState& state, const std::shared_ptr<OwnMedia>& media, Medium medium,
                  std::optional<std::string> app = {});

} // namespace velmo::calls
