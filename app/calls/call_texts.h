#pragma once
#include "messenger/call_media.h"
#include "messenger/calls.h"

#include <QString>

/// What the window says about calls.
namespace velmo::call_texts {

/// How long a call is: "0:07", "59:59", "1:00:00". Longer than a day, too.
QString length(std::int64_t milliseconds);

/// Why a call ended. Empty when there is nothing to say.
QString end_of(const Call& call, const events::CallEnded& end);
/// What the server warns of. The number is that of seconds or minutes.
QString warning(const std::string& code, std::int64_t number, bool server_call);
/// What no longer works in a call: a camera, a screen or a sound that the user shared, or files. Empty for
/// other words.
QString loss(const std::string& code);

/// Why a call couldn't begin.
QString start_failure(const MessengerError& error);
/// Why the user didn't get into one that others began.
QString join_failure(const MessengerError& error);
/// Why the user didn't get into a group's voice channel.
QString channel_failure(const MessengerError& error);
/// Why the camera stays off.
QString camera_failure(const MessengerError& error);

/// "1080p", "Source"
QString resolution(int size);
/// "30 fps", "Text · 5 fps"
QString rate(int frames);
/// The most that a shared screen takes: "up to 6.2 Mbit/s".
QString bit_rate(ScreenQuality quality);

} // namespace velmo::call_texts
