#pragma once
#include "platform/sound/call_sound.h"
#include "selftest/check_list.h"

#include <filesystem>

/// The checks, in the order of the report. Each adds its lines. What they write lies in the folder that they
/// are given, which goes afterwards.
namespace velmo::selftest {

void check_system(CheckList& checks);
void check_storage(const std::filesystem::path& folder, CheckList& checks);
/// What voice notes are made with.
void check_voice_notes(const std::filesystem::path& folder, CheckList& checks);

// What the devices of this PC say about themselves. None of them is turned on.
void check_sound(CheckList& checks);
void check_cameras(CheckList& checks);
void check_screen(CheckList& checks);
/// Those that calls offer.
std::expected<SoundDevices, std::string> sound_devices();

/// What calls are made with. Without devices, as in a test run, their part is left out.
void check_calls(CheckList& checks, bool with_devices);
/// The way to the account server, given by its full address, and what calls need beside it.
void check_network(const std::string& server, CheckList& checks);

} // namespace velmo::selftest
