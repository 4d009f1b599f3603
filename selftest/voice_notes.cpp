/*
 * Adds two results to the self-test's list: whether the sound codecs load, and a timed trial that
 * encodes silence and writes it to the given folder. The trial runs even if the codecs are
 * missing.
 */
#include "core/try.h"
#include "messenger/voice_trial.h"
#include "platform/file_io.h"
#include "selftest/checks.h"
#include "selftest/own_thread.h"

namespace velmo::selftest {

void check_voice_notes(const std::filesystem::path& folder, CheckList& checks) {
    if (voice_trial::has_codecs())
        checks.add("sound codecs", Outcome::Ok, {}, "there (velmo-aac loads)");
    else
        checks.add("sound codecs", Outcome::Fail, {}, "missing (velmo-aac doesn't load): no voice messages");

    checks.time("AAC encoder", [&]() -> Finding {
        const auto note = TRY(on_own_thread(5s, voice_trial::encode_silence, "the encoder broke"));
        if (const auto written = files::replace(folder / "selftest.m4a", note.file); !written)
            return std::unexpected("written: " + written.error().text());
        // Adding 1023 before the division rounds up, so 1025 bytes count as 2 KB.
        return fmt::format("FFmpeg: 1 s of silence, {} frames, a {} KB .m4a", note.frames,
                           (note.file.size() + 1023) / 1024);
    });
}

} // namespace velmo::selftest
