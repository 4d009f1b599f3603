#pragma once
#include "messenger/calls/table.h"

#include <optional>
#include <string>

/// How people learn of a call before they are in it, and that it is over.
namespace velmo::calls {

/// Somebody calls the user, who may be in another call. What would no longer ring is a missed call.
void take_offer(MessengerState& state, const Offer& offer);
/// Somebody tells of a call that their group is in already. It doesn't ring, but the user can join it.
void take_running(MessengerState& state, const Offer& call);
/// Tells somebody who has come online of the call that the user and their group are in: they may have been in
/// it, and know nothing of it any more. Whoever began it tells everybody, and the others tell only that one.
void tell_running(MessengerState& state, const AccountId& account);

/// Somebody says that a call is over for them.
struct End {
    std::string call;
    AccountId sender;
    std::string reason; ///< "busy", "declined" or "ended"
};
void take_end(MessengerState& state, const End& end);
/// Whether the only other person of a conversation has said it of that call.
bool is_over(MessengerState& state, const std::string& call, const std::string& conversation);

/// Tells the others that the user is out of a call, or won't come.
struct EndNotice {
    std::string call;
    std::string conversation;
    std::string reason;
    bool may_ring = false;            ///< the user called them, and some may not have answered yet
    std::optional<AccountId> to = {}; ///< none: everybody in the conversation
};
void tell_end(MessengerState& state, const EndNotice& notice);

/// Ends a call that others have called over, unless somebody is still there after a moment. One for two
/// people ends too, but later, when the other one has gone without a word: their line may come back, or their
/// program has crashed, and the user's microphone would stay on.
void wait_alone(MessengerState& state, std::uint64_t serial);
/// Ends a call that the user has joined if nobody is there: its caller's program may have crashed.
void wait_for_others(MessengerState& state, std::uint64_t serial);
/// How long this PC has slept since it started.
std::chrono::nanoseconds time_asleep();

/// Everybody else in a conversation.
std::vector<AccountId> people_of(MessengerState& state, const std::string& conversation);

/// Takes the ringing call out, for whoever answers or declines it.
std::optional<Offer> take_ringing(MessengerState& state, std::string_view call);
/// The user couldn't get into the call that they answered, and may try again.
void ring_on(MessengerState& state, const Offer& offer);
/// The user has something else to do than to answer what rings: they call somebody, or join a call. When it
/// is the caller whom they call, it rings on.
void refuse_ringing(MessengerState& state, std::string_view called = {});

/// Rings everybody in a conversation. They learn where the call is held.
void ring(MessengerState& state, const std::vector<AccountId>& people, const Envelope& call);

} // namespace velmo::calls
