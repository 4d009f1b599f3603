#pragma once
#include "platform/sound/call_sound.h"
#include "selftest/check_list.h"

#include <filesystem>

/// The checks, in the order of the report. Each adds its lines. Files they write are in the given folder,
/// which is deleted afterwards.
namespace velmo::selftest {

void check_system(CheckList& checks);
void check_storage(const std::filesystem::path& folder, CheckList& checks);
/// The encoder, decoder and files of voice notes.
void check_voice_notes(const std::filesystem::path& folder, CheckList& checks);

// The sound devices of this PC as they describe themselves. None of them is turned on.
void check_sound(CheckList& checks);
void check_cameras(CheckList& checks);
void check_screen(CheckList& checks);
/// The devices that calls offer.
std::expected<SoundDevices, std::string> sound_devices();

/// The parts that calls are made of. The devices are skipped if there are none to test, as in a test run.
void check_calls(CheckList& checks, bool with_devices);
/// The connection to the account server, given by its full address, and the other servers that calls need.
void check_network(const std::string& server, CheckList& checks);

} // namespace velmo::selftest
