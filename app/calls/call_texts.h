#pragma once
#include "messenger/call_media.h"
#include "messenger/calls.h"

#include <QString>

/// The texts about calls in the window.
namespace velmo::call_texts {

/// The duration of a call: "0:07", "59:59", "1:00:00". Also works for more than a day.
QString length(std::int64_t milliseconds);

/// Why a call ended; empty if there is nothing to say.
QString end_of(const Call& call, const events::CallEnded& end);
/// A warning from the server. The number is in seconds or minutes.
QString warning(const std::string& code, std::int64_t number, bool server_call);
/// What has stopped working in a call: a camera, screen or sound that the user shared, or file transfer.
/// Empty for unknown codes.
QString loss(const std::string& code);

/// Why a call couldn't be started.
QString start_failure(const MessengerError& error);
/// Why the user couldn't join a call that others started.
QString join_failure(const MessengerError& error);
/// Why the user couldn't join a group's voice channel.
QString channel_failure(const MessengerError& error);
/// Why the camera couldn't be switched on.
QString camera_failure(const MessengerError& error);

/// "1080p", "Source"
QString resolution(int size);
/// "30 fps", "Text · 5 fps"
QString rate(int frames);
/// The maximum data rate of a shared screen: "up to 6.2 Mbit/s".
QString bit_rate(ScreenQuality quality);

} // namespace velmo::call_texts
