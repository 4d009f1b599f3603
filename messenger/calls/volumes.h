#pragma once
#include "messenger/calls/table.h"

#include <cstdint>

/// What is remembered about the people in calls: that the user has met them, and how loud to play them.
namespace velmo::calls {

/// Somebody in a call has proved who they are.
void meet(MessengerState& state, std::uint64_t serial, const rtc::call_report::PeerVerified& peer);

Result<> set_volume(MessengerState& state, const std::string& peer, float volume);
Result<> set_sound_volume(MessengerState& state, const std::string& peer, float volume);

} // namespace velmo::calls
