/*
 * Measures voice notes in the program's window with a test sound server: how soon a click leads to
 * sound, how quickly a lost microphone is noticed and how the window copes with a huge note.
 * run_with_voice prepares the account and starts this program again for measure_voice. The id of a
 * note connects the steps: minute-0 is the file in the database, voice-minute-0 the element to
 * click, and the player reports the same id while it plays. The huge note comes last, so that its
 * memory doesn't affect the other figures.
 */
#include "messenger/voice.h"

#include "app/bench/bench_account.h"
#include "app/bench/figures.h"
#include "app/bench/running.h"
#include "app/bench/used_window.h"
#include "app/bench/window_sections.h"
#include "app/start/program.h"
#include "app/ui/window.h"
#include "core/ids.h"
#include "messenger/records/conversations.h"
#include "messenger/samples/sample_account.h"
#include "messenger/voice/codec.h"
#include "messenger/voice/m4a.h"
#include "platform/sound/player.h"
#include "platform/sound/tests/test_sound_server.h"
#include "platform/tests/desktop_session.h"
#include "store/blocks.h"

#include <QDeadlineTimer>
#include <QGuiApplication>
#include <fmt/format.h>

#include <cmath>
#include <random>
#include <thread>

namespace velmo::bench {
namespace {

namespace fs = std::filesystem;

// The first is measured separately, and the other five give the median.
constexpr int notes_of_a_minute = 6;

fs::path folder() { return account_folder().parent_path() / "voice"; }
std::string minute(int number) { return fmt::format("minute-{}", number); }
constexpr auto hour = "hour";
constexpr auto trap = "trap";

/// Makes a voice note of the largest size that is downloaded automatically. It contains only silence, and so
/// lasts for days.
Bytes make_trap() {
    // Encodes a second of silence and then repeats the last frame of it, so the large file needs
    // hardly any encoding.
    const auto encoder = voice_codec()->make_encoder().value();
    std::vector<Bytes> frames;
    encoder->encode(Samples(sound_rate), frames).value();
    // Each frame takes its own bytes and 4 more in the file's table. With frames of 6 bytes, 190
    // MiB would hold 19,922,944 of them.
    constexpr std::size_t size = 190 << 20, size_in_table = 4;
    return write_m4a(std::vector<Bytes>(size / (frames.back().size() + size_in_table), frames.back()));
}

/// Records a minute of somebody humming next to a fan.
std::vector<Bytes> record_minute() {
    const auto encoder = voice_codec()->make_encoder().value();
    std::vector<Bytes> frames;
    std::minstd_rand random(1);
    Samples piece(sound_rate / 100);
    // 6000 pieces of 10 ms make the minute. The time runs on across pieces, so the tone has no
    // jumps between them.
    for (int number = 0; number < 6000; ++number) {
        for (std::size_t i = 0; i < piece.size(); ++i) {
            const double time = double(number) / 100 + double(i) / sound_rate;
            // A tone of about 223 Hz that swells and fades about every 0.63 seconds.
            const double hum = 6000 * std::sin(1400 * time) * std::sin(5 * time);
            // The tone lies within ±6000 and the noise adds 0 to 1999, so the sum always fits into
            // 16 bits.
            piece[i] = static_cast<std::int16_t>(hum + double(random() % 2000));
        }
        encoder->encode(piece, frames).value();
    }
    encoder->finish(frames).value();
    return frames;
}

sqlite::Result<void> write_note(sqlite::Connection& db, const std::string& chat, const std::string& id,
                                const Bytes& content, double seconds) {
    // The message, its file and the content are stored in this order and linked by ids: the
    // message names the file, the file names the message, and the content is stored under the
    // file's id. A failure ends the function at that step.
    MessageRow message{.id = "message-" + id,
                       .conv = chat,
                       .author = samples::contact(0).account(),
                       .ts = now_ms(),
                       .type = MessageKind::File,
                       .text = "",
                       .status = MessageStatus::Seen};
    message.file_id = id;
    TRY(message.insert(db));
    const FileRow file{.id = id,
                       .msg = message.id,
                       .name = "Voice note.m4a",
                       .mime = "audio/mp4",
                       .size = static_cast<std::int64_t>(content.size()),
                       .kind = FileKind::Voice,
                       .sha256 = "",
                       .state = FileState::Complete,
                       .progress = 1,
                       .duration = seconds};
    TRY(file.insert(db));
    return blocks::insert(db, id, content);
}

void write_notes(Store& store, const std::string& chat) {
    const auto frames = record_minute();
    // Joins the frames of 60 minutes before they are packed, which gives one file of an hour
    // rather than 60 files in a row.
    std::vector<Bytes> of_an_hour;
    for (int i = 0; i < 60; ++i)
        of_an_hour.insert(of_an_hour.end(), frames.begin(), frames.end());
    store
        .write([&](sqlite::Connection& db) -> sqlite::Result<void> {
            // The row says 3 seconds although the content lasts for days, so the stated duration
            // tells nothing about the work that this note causes.
            TRY(write_note(db, chat, trap, make_trap(), 3));
            TRY(write_note(db, chat, hour, write_m4a(of_an_hour), 3600));
            for (int number = 0; number < notes_of_a_minute; ++number)
                TRY(write_note(db, chat, minute(number), write_m4a(frames), 60));
            // Comes after the notes, so that the preview in the chat list can take them into
            // account.
            return conversations::update_preview(db, chat);
        })
        .value();
}

/// Returns the milliseconds from calling `act` until `seen` is true, which is checked continuously.
double time_until(const std::function<void()>& act, const std::function<bool()>& seen) {
    QElapsedTimer clock;
    clock.start();
    // Unlike Used::time, this doesn't wait for a new picture, since sound can start without one.
    // The short sleep limits the error to a fraction of a millisecond as long as handling events
    // is quick.
    for (act(); !seen(); std::this_thread::sleep_for(std::chrono::microseconds(200))) {
        VERIFY(clock.elapsed() < 60'000);
        QCoreApplication::processEvents();
    }
    return double(clock.nsecsElapsed()) / 1e6;
}

/// Measures the time from the click to the first sound.
double time_to_play(Used& window, const std::string& note) {
    const auto place = middle_of(window.element("voice-" + QString::fromStdString(note)));
    return time_until([&] { window.hand().click(place); },
                      [&] {
                          const auto playing = sound_player().voice_note();
                          // Compares the file as well, because the note from the previous
                          // measurement can still be playing when the click happens.
                          return playing && playing->file == note && playing->position > 0;
                      });
}

void measure_playing(Used& window) {
    // Without a real speaker, the sound server buffers two seconds ahead unless a client records with low
    // latency.
    const ChildProcess listener({"parec", "--device=air.monitor", "--latency-msec=10", "/dev/null"}, "");
    // Gives the listener time to connect, and the sound server time to leave its long buffer
    // behind.
    std::this_thread::sleep_for(std::chrono::seconds(4));
    // Measured apart from the others, as the first playback may include work that later ones are
    // spared.
    const double first = time_to_play(window, minute(0));
    std::vector<double> later;
    for (int number = 1; number < notes_of_a_minute; ++number)
        later.push_back(time_to_play(window, minute(number)));
    print("a voice note of a minute, from the click to its sound", median(later), "ms", "200 at most");
    print("  the first one", first, "ms", "400 at most");
    print("  one of an hour", time_to_play(window, hour), "ms", "1000 at most");
    double most = 0;
    // Needs no action because the note of an hour is already playing from the line above. The
    // condition also collects the highest memory use at each check until the position passes 3.
    time_until([] {},
               [&] {
                   most = std::max(most, whole_memory());
                   return sound_player().voice_note()->position > 3;
               });
    print("  memory of the whole program while that plays", most, "MB", "150 at most");
    window.hand().click(middle_of(window.element("voice-" + QString(hour))));
}

void measure_trap(Used& window) {
    using namespace std::chrono_literals;
    const auto place = middle_of(window.element("voice-" + QString(trap)));
    print("190 MB of tiny pieces from a stranger: longest stop",
          longest_stop(20s, [&] { window.hand().click(place); }), "ms", "50 at most");
    // The note must still be there after the 20 seconds. Otherwise a program that gave up on it
    // would get a good figure for doing nothing.
    VERIFY(sound_player().voice_note());
    print("  the most memory that it took", most_memory(), "MB", "1200 at most");
    window.hand().click(place);
}

void measure_recording(Used& window, TestSoundServer& sound) {
    std::vector<double> times;
    // The nine rounds unplug the microphone after 500, 531 and so on up to 748 ms, which spreads
    // the moments over about a quarter of a second.
    for (int round = 0; round < 9; ++round) {
        window.hand().click(middle_of(window.element("record")));
        time_until([] {}, [&] { return window.shows("recording-time"); });
        // Varies the moment of unplugging, so that it falls anywhere between two checks of the microphone.
        time_until([] {}, [end = QDeadlineTimer(500 + 31 * round)] { return end.hasExpired(); });
        times.push_back(time_until([&] { sound.unplug_microphone(); },
                                   [&] { return window.shows("recording-stopped"); }));
        // Restores the state from before the round, as the next one needs the record button and a
        // microphone again.
        window.hand().click(middle_of(window.element("recording-cancel")));
        sound.plug_in_microphone();
        window.rest();
    }
    // A percentile of 1 is the slowest of the nine rounds, so the goal applies to the worst case.
    print("the microphone is unplugged, until the window says so", percentile(times, 1), "ms", "250 at most");
}

} // namespace

void run_with_voice(const std::string& server) {
    // Done before the new process starts. Building the large note takes hundreds of megabytes,
    // which would otherwise count towards the peak that measure_trap prints.
    make_account_once(folder(), "Recording voice notes", {.chats = 2, .messages = 2000}, write_notes);
    run_again({"voice", QString::fromStdString(server)});
}

int measure_voice(int count, char** arguments) {
    ::setenv("QT_QPA_PLATFORM", "xcb", 1);
    // Declared before the program, so it is there when the program starts and is destroyed after
    // it.
    TestSoundServer sound;
    const QGuiApplication application(count, arguments);
    prepare_windows();
    Program program({.server = arguments[2], .data_folder = folder()}, Instance::acquire(folder()));
    program.start();
    Used window(shown_window());
    window.rest();
    fmt::print("\nVoice notes:\n");
    measure_playing(window);
    // Records before the huge note is played, so that a program still busy with that note can't
    // delay the notice about the microphone.
    measure_recording(window, sound);
    measure_trap(window);
    return 0;
}

} // namespace velmo::bench
