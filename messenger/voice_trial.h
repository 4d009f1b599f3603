#pragma once
#include "core/bytes.h"

#include <expected>
#include <string>

/// What voice notes are made with, tried out without a microphone and without an account: for reports about a
/// PC.
namespace velmo::voice_trial {

/// Whether the codecs can be loaded.
bool has_codecs();

struct SilentNote {
    std::size_t frames = 0; ///< of encoded sound
    Bytes file{};
};
/// One second of silence. An error is for people.
std::expected<SilentNote, std::string> encode_silence();

} // namespace velmo::voice_trial
