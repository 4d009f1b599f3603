#pragma once
#include "core/bytes.h"

#include <expected>
#include <string>

/// Tests what voice notes need without using a microphone or an account, for reports about a PC.
namespace velmo::voice_trial {

/// Whether the codecs can be loaded.
bool has_codecs();

struct SilentNote {
    std::size_t frames = 0; ///< of encoded sound
    Bytes file{};
};
/// Encodes one second of silence. Errors are meant for users.
std::expected<SilentNote, std::string> encode_silence();

} // namespace velmo::voice_trial
