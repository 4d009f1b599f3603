#pragma once
#include "messenger/calls/table.h"

#include <optional>
#include <string>

/// How people learn about a call before they join it, and that it has ended.
namespace velmo::calls {

/// Somebody is calling the user, who may be in another call. If it is too late to ring, this becomes a missed
/// call.
void take_offer(MessengerState& state, const Offer& offer);
/// Tells somebody who has come online about the group call that the user is in: they may have been part of it
/// before their program was restarted. The person who started the call tells everybody, and the others only
/// tell that person, unless somebody rings the group because they want in.
void tell_running(MessengerState& state, const AccountId& account, bool wants_in = false);
/// Does the same for people who have just been added to a group. Those who are offline hear of it when they
/// come online.
void offer_to_newcomers(MessengerState& state, const std::vector<AccountId>& newcomers);

/// Somebody has announced that a call is over for them.
struct End {
    std::string call;
    AccountId sender;
    std::string reason; ///< "busy", "declined", "ended" or, from the last person in a group's call, "over"
};
void take_end(MessengerState& state, const End& end);
/// Whether the caller has already given up.
bool is_given_up(MessengerState& state, const Offer& offer);
/// Whether the only other person in a conversation has declared that call over.
bool is_over(MessengerState& state, const std::string& call, const std::string& conversation);

/// Tells the others that the user has left a call, or won't join it.
struct EndNotice {
    std::string call;
    std::string conversation;
    std::string reason;
    bool may_ring = false;            ///< the user called them, and some may not have answered yet
    std::optional<AccountId> to = {}; ///< nothing: everybody in the conversation
};
void tell_end(MessengerState& state, const EndNotice& notice);

/// Ends a call that others have declared over, unless somebody is still there after a moment. A call between
/// two people also ends, but later, if the other one disappears without notice: their connection may come
/// back, but if their program has crashed, the user's microphone must not stay on.
void wait_alone(MessengerState& state, std::uint64_t serial);
/// Ends a call that the user has joined if nobody is there: its caller's program may have crashed.
void wait_for_others(MessengerState& state, std::uint64_t serial);
/// How long this PC has slept since it started.
std::chrono::nanoseconds time_asleep();

/// Everybody else in a conversation.
std::vector<AccountId> people_of(MessengerState& state, const std::string& conversation);

/// Removes and returns the ringing call, in order to answer or decline it.
std::optional<Offer> take_ringing(MessengerState& state, std::string_view call);
/// The user failed to join the call that they answered, and may try again.
void ring_on(MessengerState& state, const Offer& offer);
/// The user calls somebody or joins a call instead of answering the one that is ringing. If they are calling
/// that very caller, or a group that has only just begun to ring, it keeps ringing.
void refuse_ringing(MessengerState& state, std::string_view called = {});

/// Rings everybody in a conversation and tells them where the call takes place.
void ring(MessengerState& state, const std::vector<AccountId>& people, const Envelope& call);

} // namespace velmo::calls
