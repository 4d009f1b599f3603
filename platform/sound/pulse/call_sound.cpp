/*
 * Plays the sound of a call, records what other programs play and answers questions about devices
 * and programs, all through a PulseAudio server. Each speaker, recording or question is a
 * connection of its own: the constructor connects, on_connected() makes the requests, and their
 * callbacks run on the connection's thread. The thread that asked waits on a Beginning until it is
 * told Running or Refused. The final class must disconnect in its own destructor, while the
 * members that callbacks use still exist.
 */
#include "platform/sound/call_sound.h"

#include "platform/sound/pulse/pulse_connection.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <charconv>
#include <cstring>
#include <deque>
#include <map>
#include <string_view>
#include <unistd.h>

/// The sound of calls through PulseAudio or PipeWire.
namespace velmo {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

const pa_sample_spec stereo = sound_format(sound_rate, 2);
// Counts the samples of both channels, which alternate.
constexpr std::size_t piece = std::size_t{2} * sound_rate / 100; ///< samples in 10 ms

class PulseSpeaker final : public OpenSpeaker, PulseConnection {
public:
    // Connects in the body, when all members that the callbacks use have been initialized.
    explicit PulseSpeaker(std::optional<std::string> id) : m_wanted(std::move(id)) { connect(); }
    ~PulseSpeaker() override { disconnect(); }

    std::optional<std::string> wait_for_start(const std::stop_token& stop) {
        return m_beginning.wait(stop, "no audio device");
    }

    // Writes all samples or, if there is no room in time, drops them and still returns true. Only
    // a speaker that is gone returns false.
    bool play(std::span<const std::int16_t> samples) override {
        // A device can hang, for example headphones that are out of range, and a new one can take two seconds
        // to start. The call goes on at its own pace in the meantime.
        const auto end = Clock::now() + (m_hangs ? 10ms : 100ms);
        while (!m_gone) {
            // Cleared before the attempt, so that room reported between a failed write and the
            // wait below isn't missed.
            m_has_room = false;
            if (write(samples)) {
                m_hangs = false;
                break;
            }
            std::unique_lock lock(m_room_lock);
            // The end was fixed before the loop, so being woken repeatedly without enough room
            // doesn't prolong the wait.
            if (!m_room.wait_until(lock, end, [this] { return m_has_room || m_gone; })) {
                // From now on, each call waits only 10 ms, until a write succeeds again.
                m_hangs = true;
                break;
            }
        }
        return !m_gone;
    }

    bool is_gone() const override { return m_gone; }

private:
    void on_connected() override {
        pa_stream* stream = make_stream("call", stereo);
        if (!stream)
            return on_failed();
        pa_stream_set_write_callback(
            stream, [](pa_stream*, std::size_t, void* self) { static_cast<PulseSpeaker*>(self)->wake(); },
            this);
        // UINT32_MAX leaves a value to the server. Together with PA_STREAM_ADJUST_LATENCY, the
        // target of 60 ms applies to the whole delay and not only to the stream's own buffer.
        const pa_buffer_attr buffer{.maxlength = UINT32_MAX,
                                    .tlength = bytes_of(60ms, stereo),
                                    .prebuf = UINT32_MAX,
                                    .minreq = bytes_of(10ms, stereo),
                                    .fragsize = 0};
        // Null selects the server's default speaker.
        const char* device = m_wanted ? m_wanted->c_str() : nullptr;
        if (pa_stream_connect_playback(stream, device, &buffer, PA_STREAM_ADJUST_LATENCY, nullptr, nullptr) <
            0)
            on_failed();
    }
    void on_stream_ready() override { m_beginning.tell(Beginning::Running); }
    void on_failed() override {
        hang_up_soon();
        // Set before wake(), so that a play() waiting for room sees it and returns false at once.
        m_gone = true;
        m_beginning.tell(Beginning::Refused);
        wake();
    }

    bool write(std::span<const std::int16_t> samples) {
        // The caller's thread isn't the connection's, so the loop must be locked while the stream
        // is used.
        const Lock lock(loop());
        // There is no stream before the connection is up. If the size can't be queried, PulseAudio
        // returns the largest value, which passes this comparison, but then the write itself
        // fails.
        return !m_gone && stream() && pa_stream_writable_size(stream()) >= samples.size_bytes() &&
               pa_stream_write(stream(), samples.data(), samples.size_bytes(), nullptr, 0,
                               PA_SEEK_RELATIVE) == 0;
    }

    void wake() {
        // Without the lock, the notification could fall between the check of the condition and the
        // start of the wait, and be lost.
        const std::lock_guard lock(m_room_lock);
        m_has_room = true;
        m_room.notify_all();
    }

    const std::optional<std::string> m_wanted;
    Beginning m_beginning;
    std::atomic<bool> m_gone = false;
    std::mutex m_room_lock;
    std::condition_variable m_room;
    // Atomic, because play() clears it without holding m_room_lock.
    std::atomic<bool> m_has_room = false;
    bool m_hangs = false; ///< only used by play()
};

/// A single query to the server.
template <class Answer> class Question : protected PulseConnection {
public:
    // Can be called only once, because it moves the answer out.
    std::expected<Answer, std::string> answer(const std::stop_token& stop) {
        if (auto failure = m_beginning.wait(stop, "no sound server"))
            return std::unexpected(std::move(*failure));
        return std::move(m_answer);
    }

protected:
    void on_failed() override { m_beginning.tell(Beginning::Refused); }
    // Must come after the last change to m_answer, since the waiting thread takes the answer as
    // soon as it is told.
    void done() { m_beginning.tell(Beginning::Running); }

    Answer m_answer{};

private:
    Beginning m_beginning;
};

// PulseAudio uses null for missing texts, from which no std::string may be made.
std::string text_of(const char* text) { return text ? text : ""; }

SoundFormat format_of(const pa_sample_spec& device) {
    // The bits are those of the storage: 2 bytes make 16, and 24-bit samples stored in 4 bytes
    // count as 32.
    return {.rate = device.rate,
            .channels = device.channels,
            .bits = static_cast<unsigned>(8 * pa_sample_size_of_format(device.format)),
            .is_float = device.format == PA_SAMPLE_FLOAT32LE || device.format == PA_SAMPLE_FLOAT32BE};
}

class DevicesQuestion final : public Question<SoundDevices> {
public:
    DevicesQuestion() { connect(); }
    ~DevicesQuestion() override { disconnect(); }

private:
    // The server is asked for last, because finish() looks up the default devices in both lists,
    // which must be complete by then. Each list ends with a call without an entry, which the
    // callbacks skip.
    void on_connected() override {
        // Answers arrive in the order of the questions.
        const bool all_asked =
            asked(pa_context_get_sink_info_list(
                context(),
                [](pa_context*, const pa_sink_info* sink, int, void* self) {
                    // Nobody hears what is played to the null sink.
                    if (sink && std::strcmp(sink->name, "auto_null") != 0)
                        static_cast<DevicesQuestion*>(self)->m_answer.speakers.push_back(
                            {text_of(sink->name), text_of(sink->description), format_of(sink->sample_spec)});
                },
                this)) &&
            asked(pa_context_get_source_info_list(
                context(),
                [](pa_context*, const pa_source_info* source, int, void* self) {
                    // A source that belongs to a sink records what that speaker plays and is no
                    // microphone.
                    if (source && source->monitor_of_sink == PA_INVALID_INDEX)
                        static_cast<DevicesQuestion*>(self)->m_answer.microphones.push_back(
                            {text_of(source->name), text_of(source->description),
                             format_of(source->sample_spec)});
                },
                this)) &&
            asked(pa_context_get_server_info(
                context(),
                [](pa_context*, const pa_server_info* server, void* self) {
                    static_cast<DevicesQuestion*>(self)->finish(server);
                },
                this));
        if (!all_asked)
            on_failed();
    }

    void finish(const pa_server_info* server) {
        if (!server)
            return on_failed();
        const auto find = [](const std::vector<SoundDevice>& devices, std::string id) {
            const bool is_listed =
                std::ranges::any_of(devices, [&](const SoundDevice& device) { return device.id == id; });
            return is_listed ? std::optional(std::move(id)) : std::nullopt;
        };
        // A default that isn't in the list, such as a monitor or the null sink, is reported as
        // nothing, so that the answer never names a device it doesn't contain.
        m_answer.microphone = find(m_answer.microphones, text_of(server->default_source_name));
        m_answer.server = text_of(server->server_name) + ' ' + text_of(server->server_version);
        m_answer.speaker = find(m_answer.speakers, text_of(server->default_sink_name));
        done();
    }
};

/// A property of a stream that plays or records.
std::string property(const auto& stream, const char* key) {
    return text_of(pa_proplist_gets(stream.proplist, key));
}

/// Returns 0 for streams without a process on this computer.
std::uint32_t process_number(const auto& stream) {
    const auto text = property(stream, PA_PROP_APPLICATION_PROCESS_ID);
    // Stays 0 if the text is empty or no number, because std::from_chars then leaves its result
    // alone.
    std::uint32_t process = 0;
    std::from_chars(text.data(), text.data() + text.size(), process);
    return process;
}

/// Returns nothing for the desktop's own event sounds and for streams without a process on this computer.
std::optional<std::uint32_t> process_of(const pa_sink_input_info& stream) {
    const auto process = process_number(stream);
    if (process == 0 || property(stream, PA_PROP_MEDIA_ROLE) == "event")
        return std::nullopt;
    return process;
}

/// Asks whether this program has a stream on the server.
class OwnStreamsQuestion final : public Question<bool> {
public:
    OwnStreamsQuestion() { connect(); }
    ~OwnStreamsQuestion() override { disconnect(); }

private:
    // Asks about playback as well as recording. This connection has no stream itself, so the
    // question doesn't influence its own answer.
    void on_connected() override {
        // Answers arrive in the order of the questions.
        const bool all_asked = asked(pa_context_get_sink_input_info_list(
                                   context(),
                                   [](pa_context*, const pa_sink_input_info* stream, int end, void* self) {
                                       static_cast<OwnStreamsQuestion*>(self)->on(stream, end);
                                   },
                                   this)) &&
                               asked(pa_context_get_source_output_info_list(
                                   context(),
                                   [](pa_context*, const pa_source_output_info* stream, int end, void* self) {
                                       static_cast<OwnStreamsQuestion*>(self)->on(stream, end);
                                       // The end of the second list completes the answer, because
                                       // the first list has ended before it.
                                       if (end > 0)
                                           static_cast<OwnStreamsQuestion*>(self)->done();
                                   },
                                   this));
        if (!all_asked)
            on_failed();
    }

    void on(const auto* stream, int end) {
        // PulseAudio passes a negative value for an error, 0 with each entry and a positive value,
        // without an entry, at the end of a list.
        if (end < 0)
            on_failed();
        else if (end == 0)
            m_answer |= process_number(*stream) == static_cast<std::uint32_t>(::getpid());
    }
};

class ProgramsQuestion final : public Question<std::vector<SoundProgram>> {
public:
    ProgramsQuestion() { connect(); }
    ~ProgramsQuestion() override { disconnect(); }

private:
    void on_connected() override {
        const bool is_asked = asked(pa_context_get_sink_input_info_list(
            context(),
            [](pa_context*, const pa_sink_input_info* stream, int end, void* me) {
                auto* self = static_cast<ProgramsQuestion*>(me);
                if (end != 0)
                    self->done();
                else
                    self->add(*stream);
            },
            this));
        if (!is_asked)
            on_failed();
    }

    /// A program may play several streams at once.
    void add(const pa_sink_input_info& stream) {
        const auto process = process_of(stream);
        // This program is left out, because its own sound isn't that of another program.
        if (!process || *process == static_cast<std::uint32_t>(::getpid()))
            return;
        // A corked stream is paused.
        const bool playing = stream.corked == 0;
        // Streams are merged by process, and the name and icon come from the first one. A program
        // with one paused and one running stream counts as playing.
        const auto known = std::ranges::find(m_answer, *process, &SoundProgram::process);
        if (known == m_answer.end())
            m_answer.push_back({*process, property(stream, PA_PROP_APPLICATION_NAME),
                                property(stream, PA_PROP_APPLICATION_ICON_NAME), playing});
        else
            known->playing |= playing;
    }
};

/// A stream that is being recorded, buffered until it is mixed with the others.
class Overheard {
public:
    void add(std::span<const std::int16_t> samples) {
        constexpr std::size_t most = 20 * piece; // anything beyond this is too late already
        m_samples.insert(m_samples.end(), samples.begin(), samples.end());
        // Beyond 200 ms, only the latest 100 ms are kept. Cutting back to half and not just to the
        // limit avoids dropping a little with every call. The number kept is even, so left and
        // right don't change places.
        if (m_samples.size() > most)
            m_samples.erase(m_samples.begin(), m_samples.end() - static_cast<std::ptrdiff_t>(most / 2));
    }

    /// Adds the next 10 ms. After running dry, it waits until there is enough to continue without gaps.
    void mix_into(std::array<int, piece>& sum) {
        constexpr std::size_t enough = 4 * piece;
        // The threshold depends on the previous state. With 30 ms stored, a flowing stream
        // delivers its next 10 ms, but one that ran dry stays silent until it has 40 ms.
        m_flows = m_samples.size() >= (m_flows ? piece : enough);
        if (!m_flows)
            return;
        for (std::size_t i = 0; i < piece; ++i)
            sum[i] += m_samples[i];
        m_samples.erase(m_samples.begin(), m_samples.begin() + piece);
    }

private:
    std::deque<std::int16_t> m_samples;
    bool m_flows = false;
};

/// Records every playing stream that is wanted, and mixes them.
class PulseOverhearing final : public Listening, PulseConnection {
public:
    // A stream is entered by take_input(), which asks for its speaker. With the answer, open_all()
    // and open() start recording from that speaker's monitor, read() fills the buffer, and tick()
    // mixes all buffers for the listener. This happens on the connection's thread, so m_recordings
    // needs no lock.
    PulseOverhearing(std::function<bool(std::uint32_t)> is_wanted, Listener listener)
        : m_is_wanted(std::move(is_wanted)), m_listener(std::move(listener)) {
        connect();
    }
    ~PulseOverhearing() override { disconnect(); }

    std::optional<std::string> wait_for_start(const std::stop_token& stop) {
        return m_beginning.wait(stop, "no sound server");
    }

private:
    struct Recording {
        PulseOverhearing* owner;
        std::uint32_t input;
        std::uint32_t speaker; ///< the speaker that the stream plays on
        // Null while the speaker is still being asked for. The entry exists already, so that
        // further reports about the stream don't add it twice.
        pa_stream* stream = nullptr;
        Overheard sound{};
    };

    void on_connected() override {
        // Subscribes before asking for the list, so that a stream starting in between isn't
        // missed. If it is reported both ways, take_input() ignores the second time.
        pa_context_set_subscribe_callback(
            context(),
            [](pa_context*, pa_subscription_event_type_t event, std::uint32_t input, void* self) {
                static_cast<PulseOverhearing*>(self)->notice(event, input);
            },
            this);
        const bool is_asked =
            asked(pa_context_subscribe(context(), PA_SUBSCRIPTION_MASK_SINK_INPUT, nullptr, nullptr)) &&
            asked(pa_context_get_sink_input_info_list(context(), take_input, this));
        if (!is_asked)
            return on_failed();
        m_began = Clock::now();
        m_clock = pa_context_rttime_new(context(), pa_rtclock_now() + tick_length, tick, this);
        m_beginning.tell(Beginning::Running);
    }

    void on_failed() override {
        hang_up_soon();
        // The listener is told of the end only if listening had begun. Before that,
        // wait_for_start() returns the failure.
        if (m_beginning.tell(Beginning::Refused) == Beginning::Running)
            m_listener.end();
    }

    void on_hang_up() override {
        // Exchanged for null, so that the clock can't be freed twice.
        if (m_clock)
            api()->time_free(std::exchange(m_clock, nullptr));
        // Each close() removes its entry, even one without a stream, so the loop ends.
        while (!m_recordings.empty())
            close(m_recordings.begin()->first);
    }

    /// The server reports when a stream starts, changes, moves to another speaker or ends.
    void notice(pa_subscription_event_type_t event, std::uint32_t input) {
        // The event also contains the kind of object, which the mask removes. New and changed
        // streams are handled alike, since take_input() skips those already known.
        if ((event & PA_SUBSCRIPTION_EVENT_TYPE_MASK) == PA_SUBSCRIPTION_EVENT_REMOVE)
            close(input);
        else
            asked(pa_context_get_sink_input_info(context(), input, take_input, this));
    }

    static void take_input(pa_context* context, const pa_sink_input_info* input, int, void* me) {
        auto* self = static_cast<PulseOverhearing*>(me);
        // There is no input at the end of a list or if the stream has ended in the meantime.
        if (!input || self->m_recordings.contains(input->index))
            return;
        const auto process = process_of(*input);
        if (!process || !self->m_is_wanted(*process))
            return;
        self->m_recordings.emplace(input->index, Recording{self, input->index, input->sink});
        // Each speaker has a monitor source, which records what it plays.
        const bool is_asked = asked(pa_context_get_sink_info_by_index(
            context, input->sink,
            [](pa_context*, const pa_sink_info* speaker, int, void* listener) {
                if (speaker)
                    static_cast<PulseOverhearing*>(listener)->open_all(*speaker);
            },
            self));
        // No answer will come, so the entry is removed. Otherwise it would keep later reports from
        // trying again.
        if (!is_asked)
            self->m_recordings.erase(input->index);
    }

    void open_all(const pa_sink_info& speaker) {
        // Collected first, because open() may remove an entry on failure, which must not happen
        // while the map is being traversed. The first answer for a speaker opens all streams
        // waiting for it, and further answers find none left.
        std::vector<std::uint32_t> waiting;
        for (const auto& [input, recording] : m_recordings)
            if (!recording.stream && recording.speaker == speaker.index)
                waiting.push_back(input);
        for (const auto input : waiting)
            open(input, speaker.monitor_source_name);
    }

    void open(std::uint32_t input, const char* monitor) {
        // The callbacks below receive the address of this entry. That works because a std::map
        // doesn't move its elements when others come and go.
        auto& recording = m_recordings.at(input);
        recording.stream = pa_stream_new(context(), "shared sound", &stereo, nullptr);
        if (!recording.stream)
            return close(input);
        // Limits the recording to this one stream instead of everything the speaker plays. It has
        // to be set before connecting.
        pa_stream_set_monitor_stream(recording.stream, input);
        pa_stream_set_state_callback(
            recording.stream,
            [](pa_stream* stream, void* listener) {
                if (!PA_STREAM_IS_GOOD(pa_stream_get_state(stream)))
                    static_cast<Recording*>(listener)->owner->close_soon(
                        static_cast<Recording*>(listener)->input);
            },
            &recording);
        pa_stream_set_read_callback(
            recording.stream,
            [](pa_stream*, std::size_t, void* listener) { read(*static_cast<Recording*>(listener)); },
            &recording);
        const pa_buffer_attr buffer{.maxlength = UINT32_MAX,
                                    .tlength = 0,
                                    .prebuf = 0,
                                    .minreq = 0,
                                    .fragsize = bytes_of(10ms, stereo)};
        // PA_STREAM_DONT_MOVE keeps the server from moving the recording to another source, where
        // it would no longer match the stream's speaker.
        const auto flags = static_cast<pa_stream_flags_t>(PA_STREAM_ADJUST_LATENCY | PA_STREAM_DONT_MOVE);
        if (pa_stream_connect_record(recording.stream, monitor, &buffer, flags) < 0)
            close(input);
    }

    /// A stream that moves to another speaker is lost here. The server reports it as changed, and then it is
    /// reopened.
    void close_soon(std::uint32_t input) { m_lost.push_back(input); }

    void close(std::uint32_t input) {
        // Taken out of the map but kept alive until the end of this method, while its stream is
        // closed.
        const auto recording = m_recordings.extract(input);
        if (recording.empty() || !recording.mapped().stream)
            return;
        auto* stream = recording.mapped().stream;
        // The callbacks go first, because disconnecting changes the state, which would report this
        // recording as lost.
        pa_stream_set_state_callback(stream, nullptr, nullptr);
        pa_stream_set_read_callback(stream, nullptr, nullptr);
        pa_stream_disconnect(stream);
        pa_stream_unref(stream);
    }

    static void read(Recording& recording) {
        const void* data = nullptr;
        std::size_t bytes = 0;
        while (pa_stream_readable_size(recording.stream) > 0 &&
               pa_stream_peek(recording.stream, &data, &bytes) == 0 && bytes > 0) {
            // Bytes without data are a hole in the recording. There is nothing to add, but it must
            // be dropped like any other piece to get to the next one.
            if (data)
                recording.sound.add({static_cast<const std::int16_t*>(data), bytes / 2});
            pa_stream_drop(recording.stream);
        }
    }

    static void tick(pa_mainloop_api*, pa_time_event* clock, const timeval*, void* me) {
        auto* self = static_cast<PulseOverhearing*>(me);
        // A lost stream may merely have moved, so it is asked for again after closing. If it has
        // ended, no input comes back and nothing is reopened.
        for (const auto input : std::exchange(self->m_lost, {})) {
            self->close(input);
            asked(pa_context_get_sink_input_info(self->context(), input, take_input, self));
        }
        // After a long delay, start over instead of catching up.
        const auto due = (Clock::now() - self->m_began) / 10ms;
        // Up to 20 missed pieces are made up for. With 100 delivered and 121 due, the count jumps
        // to 120 and a single piece follows.
        if (due > self->m_told + 20)
            self->m_told = due - 1;
        // What is due follows from the time since the beginning and not from the number of ticks,
        // so late ticks don't slow down the sound.
        while (self->m_told < due) {
            ++self->m_told;
            self->tell_next();
        }
        // A time event fires only once and must be set again each time.
        pa_context_rttime_restart(self->context(), clock, pa_rtclock_now() + tick_length);
    }

    void tell_next() {
        // Summed as int, because several streams can exceed 16 bits together: 30000 + 10000
        // becomes 32767 only when clamped below.
        std::array<int, piece> sum{};
        for (auto& [input, recording] : m_recordings)
            recording.sound.mix_into(sum);
        std::array<std::int16_t, piece> samples{};
        std::ranges::transform(sum, samples.begin(), [](int sample) {
            return static_cast<std::int16_t>(std::clamp(sample, INT16_MIN, INT16_MAX));
        });
        // Delivered even if no stream is playing, as silence, so the listener gets a steady flow.
        m_listener.hear(samples);
    }

    static constexpr pa_usec_t tick_length = 10'000;

    const std::function<bool(std::uint32_t)> m_is_wanted;
    const Listener m_listener;
    Beginning m_beginning;
    // For the connection's thread:
    std::map<std::uint32_t, Recording> m_recordings; ///< by the stream that they record
    // Closed by the next tick() and not in the state callback, which is still using the stream and
    // the entry that close() releases.
    std::vector<std::uint32_t> m_lost;
    pa_time_event* m_clock = nullptr;
    Clock::time_point m_began;
    std::int64_t m_told = 0; ///< pieces delivered since then
};

class PulseCallSound final : public CallSound {
public:
    std::expected<SoundDevices, std::string> devices(const std::stop_token& stop) override {
        // The temporary question lives until the answer is returned, and its connection ends with
        // it.
        return DevicesQuestion().answer(stop);
    }
    std::expected<bool, std::string> is_in_use(const std::stop_token& stop) override {
        return OwnStreamsQuestion().answer(stop);
    }
    std::expected<std::vector<SoundProgram>, std::string> programs(const std::stop_token& stop) override {
        return ProgramsQuestion().answer(stop);
    }

    std::expected<std::unique_ptr<OpenSpeaker>, std::string>
    open_speaker(const std::optional<std::string>& id, const std::stop_token& stop) override {
        auto speaker = std::make_unique<PulseSpeaker>(id);
        auto failure = speaker->wait_for_start(stop);
        // If the wanted speaker can't be opened, the default one is tried, unless that was the one
        // that failed or the caller has given up.
        if (failure && id && !stop.stop_requested()) {
            speaker = std::make_unique<PulseSpeaker>(std::nullopt);
            failure = speaker->wait_for_start(stop);
        }
        if (failure)
            return std::unexpected(std::move(*failure));
        return speaker;
    }

    std::expected<std::unique_ptr<Listening>, std::string>
    overhear(std::function<bool(std::uint32_t)> is_wanted, Listener listener,
             const std::stop_token& stop) override {
        auto overhearing = std::make_unique<PulseOverhearing>(std::move(is_wanted), std::move(listener));
        // On failure, the object is destroyed on return, which disconnects it.
        if (auto failure = overhearing->wait_for_start(stop))
            return std::unexpected(std::move(*failure));
        return overhearing;
    }
};

} // namespace
} // namespace velmo

// The caller takes ownership. The C linkage keeps the plain name, by which the function can be
// looked up in the loaded library.
extern "C" velmo::CallSound* velmo_call_sound() { return new velmo::PulseCallSound; }
