/*
 * Words the sentences and short labels that the window shows about calls: how they ended, why
 * something failed, warnings, durations and the quality of a shared screen. The functions keep no
 * state and choose by reason, error kind or code word. Unknown words mostly lead to a general
 * sentence, while some functions return an empty text when there is nothing to tell.
 */
#include "app/calls/call_texts.h"

#include <fmt/format.h>

#include <algorithm>
#include <string_view>

namespace velmo::call_texts {
namespace {

using Reason = events::CallEnded::Reason;

// Whether the user is the host matters only for "ended". An unknown word gives the general last
// sentence.
QString closed(std::string_view word, bool host) {
    if (word == "ended")
        return host ? "You ended the call for everyone." : "The host ended the call.";
    if (word == "traffic")
        return "The host's traffic ran out, so the call ended.";
    if (word == "removed")
        return "You were removed from the call.";
    if (word == "host_gone")
        return "The host left, so the call ended.";
    return "The call ended.";
}

QString refused(std::string_view word) {
    if (word == "full")
        return "The call is full.";
    if (word == "locked")
        return "This call is locked by the host.";
    if (word == "traffic")
        return "There's no traffic left for this call.";
    if (word == "not_found")
        return "This call has ended or doesn't exist.";
    return "Couldn't join the call.";
}

/// Ends the sentence about a call that failed, with the reason if it's a missing audio device.
QString because_of(const MessengerError& error) {
    // The error is recognised by its exact text, so this has to stay the same as where the error
    // is made.
    const bool is_silent_pc = error == MessengerError(MessengerError::Failed, "webrtc: no audio device");
    return is_silent_pc ? ": this PC has no speaker or headphones." : ".";
}

} // namespace

// Hours appear only from 60 minutes on: 65,000 ms gives "1:05" and 3,725,000 ms gives "1:02:05".
// Parts of a second are cut off, so 59,999 ms is "0:59", and negative lengths count as zero.
QString length(std::int64_t milliseconds) {
    const auto seconds = std::max<std::int64_t>(milliseconds, 0) / 1000;
    const auto minutes = seconds / 60;
    return QString::fromStdString(
        minutes < 60 ? fmt::format("{}:{:02}", minutes, seconds % 60)
                     : fmt::format("{}:{:02}:{:02}", minutes / 60, minutes % 60, seconds % 60));
}

QString end_of(const Call& call, const events::CallEnded& end) {
    switch (end.reason) {
    case Reason::Left:
        return "You left the call.";
    case Reason::Declined:
        // Only a caller whose call was never connected reads that it was declined. For others the
        // text is empty.
        return call.outgoing && !call.connected_at ? "They declined the call." : "";
    case Reason::Busy:
        return "They're in another call.";
    case Reason::NoAnswer:
        return "No answer.";
    case Reason::Ended:
        return "The call ended.";
    case Reason::Withdrawn:
        return {};
    case Reason::Closed:
        // These two reasons cover several cases, which the word that comes with them tells apart.
        return closed(end.word, call.host);
    case Reason::Refused:
        return refused(end.word);
    }
    return {};
}

// NUMBER means seconds for "ending" and minutes for "traffic_out". The other texts have no place
// for it and ignore it. SERVER_CALL chooses between wording about the call and about its relay:
// "ending" with 30 gives "The call ends in 30 seconds." or "The relay stops in 30 s."
QString warning(const std::string& code, std::int64_t number, bool server_call) {
    QString text = "The call's traffic is running out.";
    if (code == "ending")
        text = server_call ? "The call ends in %1 seconds." : "The relay stops in %1 s.";
    else if (code == "traffic_low")
        text = server_call ? "The host's traffic is running low." : "The relay's traffic is running low.";
    else if (code == "traffic_out")
        text = server_call ? "The host is out of traffic. The call ends in %1 min unless they top up."
                           : "The relay's traffic is used up. It stops in %1 min unless more is added.";
    return text.replace("%1", QString::number(number));
}

// An unknown code gives an empty text.
QString loss(const std::string& code) {
    if (code == "sound_lost")
        return "Sharing sound stopped: its device is gone.";
    if (code == "screen_lost")
        return "Sharing stopped: what you shared was closed.";
    if (code == "camera_lost")
        return "Your camera stopped: it was unplugged, or another app is using it.";
    if (code == "files_full")
        return "This call has as many files as it can hold. New ones from others aren't received.";
    return {};
}

QString start_failure(const MessengerError& error) {
    if (error.kind() == MessengerError::InCall)
        return "You're in a call already.";
    if (error.kind() == MessengerError::Offline)
        return "Not connected.";
    // Only this word from the server has a sentence of its own. Its other errors get the general
    // one below.
    if (error == MessengerError(MessengerError::Server, "traffic"))
        return "There's no traffic left to host a call.";
    // The sentence has no full stop here, because because_of() adds the ending.
    return "Couldn't start the call" + because_of(error);
}

QString join_failure(const MessengerError& error) {
    if (error.kind() == MessengerError::BadLink)
        return "That isn't a call link.";
    if (error.kind() == MessengerError::InCall)
        return "You're in a call already.";
    return "Couldn't join the call" + because_of(error);
}

QString channel_failure(const MessengerError& error) {
    return error.kind() == MessengerError::TooMany
               ? "The voice channel is full: it holds 4."
               : "Couldn't join the voice channel: " + QString::fromStdString(error.message());
}

QString camera_failure(const MessengerError& error) {
    const QString reason = QString::fromStdString(error.message());
    // Other kinds of errors are shown with their whole text. Only an unsupported camera is
    // searched for a known sentence.
    if (error.kind() != MessengerError::Unsupported)
        return "The camera didn't turn on: " + reason;
    // The device's own error text may precede the known one.
    for (const auto* known :
         {"Camera access is off", "Another app is using the camera", "The camera was unplugged"}) {
        // Cuts off what comes before the known sentence and keeps what follows: "error 5: Another
        // app is using the camera" becomes "Another app is using the camera".
        if (const auto place = reason.indexOf(known); place >= 0)
            return reason.sliced(place);
    }
    return "No camera could be opened.";
}

// SIZE is the width of a 16:9 picture, while the label names its height: 1280 × 9 / 16 = 720.
QString resolution(int size) {
    switch (size) {
    case 1280:
        return "720p";
    case 1920:
        return "1080p";
    case 2560:
        return "1440p";
    default:
        return "Source";
    }
}

// A rate of 5 marks the text mode, as it does in bit_rate(), so both have to change together.
QString rate(int frames) { return QString(frames == 5 ? "Text · %1 fps" : "%1 fps").arg(frames); }

// Estimates a tenth of a bit for each pixel of each frame, with the height taken as 9/16 of the
// width. A width of 1920 at 30 frames gives 1920 × 1080 × 30 × 0.1 = 6,220,800 bits, shown as "up
// to 6.2 Mbit/s". The text mode has a fixed value at every size.
QString bit_rate(ScreenQuality quality) {
    constexpr double text_mode = 5'529'600;
    const double pixels = quality.size * (quality.size * 9 / 16.);
    const double bits = quality.rate == 5 ? text_mode : quality.rate * pixels * 0.1;
    // The limits apply before rounding: 1280 at 15 frames comes to about 1.38 million bits and is
    // shown as 1.5.
    auto number = fmt::format("{:.1f}", std::clamp(bits, 1.5e6, 25e6) / 1e6);
    // Whole numbers lose their decimal, so the upper limit reads "25" and not "25.0".
    if (number.ends_with(".0"))
        number.resize(number.size() - 2);
    return QString::fromStdString("up to " + number + " Mbit/s");
}

} // namespace velmo::call_texts
