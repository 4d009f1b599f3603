/*
 * Plays sounds and records microphones through libpulse, with a separate connection and thread for
 * each. A playback pulls samples from its source as the server reports room, then drains the
 * stream when the source ends. A recording first asks the server about its device and opens a
 * stream if that isn't the monitor of a speaker. These steps are callbacks that follow one another
 * on the connection's thread, beginning with on_connected(). Other threads see the progress
 * through atomics, a start time behind a mutex, or a Beginning that they wait for.
 */
#include "platform/sound/pulse/pulse_connection.h"
#include "platform/sound/sound_server.h"

#include <algorithm>
#include <atomic>

/// Connects velmo to PulseAudio or PipeWire. This is a separate module that knows nothing about the rest of
/// velmo.
namespace velmo {
namespace {

using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

// Goes from Starting to Playing, then to Ended or Failed. A null m_source means that the outcome
// is settled.
class PulsePlayback final : public Playback, PulseConnection {
public:
    // m_format is declared before m_source, so the rate is read before the source is moved.
    explicit PulsePlayback(std::unique_ptr<SoundSource> source)
        : m_format(sound_format(source->rate(), 1)), m_source(std::move(source)) {
        // Has to come last: callbacks can run from here on, and they use the other members.
        connect();
    }
    ~PulsePlayback() override {
        // Set before disconnect(), which must wait for the lock that a running callback holds. It
        // makes write() leave its loop between two reads instead of filling all the room first.
        m_stopped = true;
        disconnect();
    }

    State state() override {
        // Some servers accept the connection and then never respond.
        constexpr auto patience = std::chrono::seconds(5);
        const State state = m_state;
        // The timeout is worked out on each call and isn't stored in m_state.
        return state == State::Starting && Clock::now() > m_made + patience ? State::Failed : state;
    }

    Seconds heard() override {
        const State state = m_state;
        if (state == State::Starting)
            return {};
        const Seconds written(double(m_written) / m_format.rate);
        if (state == State::Ended) // It may have begun before the server said so.
            return written;
        const std::lock_guard lock(m_start_lock);
        // The clock runs on while the last samples drain, so the result is capped at what was
        // written: 24'000 samples at 48'000 Hz are at most 0.5 s.
        return std::min<Seconds>(Clock::now() - m_started, written);
    }

private:
    void on_connected() override {
        pa_stream* stream = make_stream("sound", m_format);
        if (!stream)
            return on_failed();
        // Callbacks are set before the stream is connected, so that the first request for data
        // isn't missed.
        pa_stream_set_write_callback(
            stream,
            [](pa_stream*, std::size_t room, void* self) { static_cast<PulsePlayback*>(self)->write(room); },
            this);
        pa_stream_set_started_callback(
            stream, [](pa_stream*, void* self) { static_cast<PulsePlayback*>(self)->on_started(); }, this);
        // UINT32_MAX leaves a value to the server. 200 ms of 16-bit mono at 48'000 Hz are 19'200
        // bytes.
        const pa_buffer_attr buffer{.maxlength = UINT32_MAX,
                                    .tlength = bytes_of(std::chrono::milliseconds(200), m_format),
                                    // With 0, it never reports that everything was played.
                                    .prebuf = UINT32_MAX,
                                    .minreq = UINT32_MAX,
                                    .fragsize = 0};
        if (pa_stream_connect_playback(stream, nullptr, &buffer, PA_STREAM_ADJUST_LATENCY, nullptr, nullptr) <
            0)
            on_failed();
    }

    void on_started() {
        // The server also reports a start after an underrun. Only the first one counts, or heard()
        // would jump back.
        if (m_state != State::Starting)
            return;
        {
            const std::lock_guard lock(m_start_lock);
            m_started = Clock::now();
        }
        // Comes after m_started is set, because heard() uses that time as soon as it sees Playing.
        m_state = State::Playing;
    }

    void on_failed() override { end(State::Failed); }

    void end(State state) {
        // The first outcome stays: a connection that fails after the end doesn't turn Ended into
        // Failed.
        if (!m_source)
            return;
        m_state = state;
        m_source.reset();
        hang_up_soon();
    }

    /// Writes only as much as the server has room for, since the source may be hours long.
    void write(std::size_t room) {
        // Room is in bytes, m_pending in samples of two bytes. With room for 19'200 bytes and
        // 9'000 samples pending, it reads again; if that makes 10'000, it sends 9'600 and keeps
        // 400 for the next request.
        while (!m_stopped && m_pending.size() * 2 < room) {
            if (!m_source->read(m_pending)) {
                send(m_pending.size());
                // Nothing may touch m_source after this, since a drain that can't be sent resets
                // it.
                return drain();
            }
        }
        if (!m_stopped)
            send(room / 2);
    }

    // The count must not exceed m_pending.size(). The loop in write() ensures that for room / 2.
    void send(std::size_t count) {
        if (count == 0)
            return;
        // Without a function to free the data, the library copies it, so the samples can be erased
        // right after.
        pa_stream_write(stream(), m_pending.data(), count * 2, nullptr, 0, PA_SEEK_RELATIVE);
        m_pending.erase(m_pending.begin(), m_pending.begin() + static_cast<std::ptrdiff_t>(count));
        m_written += count;
    }

    void drain() {
        // A later request for data would read from a source that has already ended.
        pa_stream_set_write_callback(stream(), nullptr, nullptr);
        const bool is_draining = asked(pa_stream_drain(
            stream(),
            [](pa_stream*, int, void* self) { static_cast<PulsePlayback*>(self)->end(State::Ended); }, this));
        if (!is_draining)
            on_failed();
    }

    const pa_sample_spec m_format;
    // Where the patience in state() starts to count.
    const Clock::time_point m_made = Clock::now();
    std::unique_ptr<SoundSource> m_source;
    Samples m_pending; ///< read from the source, but not sent yet
    std::atomic<bool> m_stopped = false;
    std::atomic<State> m_state = State::Starting;
    std::atomic<std::uint64_t> m_written = 0;
    // Guards m_started, which the connection's thread sets and heard() reads.
    std::mutex m_start_lock;
    Clock::time_point m_started;
};

const pa_sample_spec mono = sound_format(sound_rate, 1);

// Runs through ask_for(), take_answer() and listen_to(), the first two once more if the wanted
// device is no use. m_beginning carries the result to the thread in wait_for_start().
class PulseListening final : public Listening, PulseConnection {
public:
    PulseListening(std::optional<std::string> microphone, Listener listener)
        : m_wanted(std::move(microphone)), m_listener(std::move(listener)) {
        connect();
    }
    ~PulseListening() override { disconnect(); }

    /// Returns nothing once it is recording, or why it can't.
    std::optional<std::string> wait_for_start(const std::stop_token& stop) {
        return m_beginning.wait(stop, "no microphone");
    }

private:
    void on_connected() override { ask_for(m_wanted ? m_wanted->c_str() : default_source); }

    /// Checks that this is a microphone: without one, servers offer what the speakers play.
    void ask_for(const char* name) {
        m_is_microphone = false;
        const bool is_asked = asked(pa_context_get_source_info_by_name(
            context(), name,
            [](pa_context*, const pa_source_info* source, int end, void* me) {
                auto* self = static_cast<PulseListening*>(me);
                // The answer ends with a call that has no source, also when the name is unknown.
                // In that case m_is_microphone is still false.
                if (end != 0)
                    return self->take_answer();
                self->m_is_microphone = source->monitor_of_sink == PA_INVALID_INDEX;
                // Copied because the source is valid only during the callback. For the default
                // source, this is the real name behind the alias.
                self->m_found = source->name;
            },
            this));
        if (!is_asked)
            on_failed();
    }

    void take_answer() {
        if (m_is_microphone)
            listen_to(m_found);
        else if (std::exchange(m_wanted, std::nullopt))
            ask_for(default_source);
        else
            on_failed();
    }

    void listen_to(const std::string& name) {
        pa_stream* stream = make_stream("microphone", mono);
        if (!stream)
            return on_failed();
        pa_stream_set_read_callback(
            stream, [](pa_stream*, std::size_t, void* self) { static_cast<PulseListening*>(self)->read(); },
            this);
        // Asks for pieces of 20 ms, which are 1'920 bytes or 960 samples.
        const pa_buffer_attr buffer{.maxlength = UINT32_MAX,
                                    .tlength = 0,
                                    .prebuf = 0,
                                    .minreq = 0,
                                    .fragsize = bytes_of(std::chrono::milliseconds(20), mono)};
        // Otherwise the server silently replaces an unplugged microphone with whatever else it has.
        const auto flags = static_cast<pa_stream_flags_t>(PA_STREAM_ADJUST_LATENCY | PA_STREAM_DONT_MOVE);
        if (pa_stream_connect_record(stream, name.c_str(), &buffer, flags) < 0)
            on_failed();
    }

    void on_stream_ready() override { m_beginning.tell(Beginning::Running); }

    void on_failed() override {
        hang_up_soon();
        // Before the start, the waiting caller gets the error instead. A repeated failure finds
        // Refused here, so the listener isn't told twice.
        if (m_beginning.tell(Beginning::Refused) == Beginning::Running)
            m_listener.end();
    }

    void read() {
        const void* data = nullptr;
        std::size_t bytes = 0;
        while (pa_stream_readable_size(stream()) > 0 && pa_stream_peek(stream(), &data, &bytes) == 0 &&
               bytes > 0) {
            // Without data but with a length, it is a hole in the recording. Silence of the same
            // length keeps the timing, up to one second at a time to limit the memory.
            if (data)
                m_listener.hear({static_cast<const std::int16_t*>(data), bytes / 2});
            else // a gap
                m_listener.hear(Samples(std::min(bytes / 2, std::size_t{sound_rate})));
            // Moves on to the next piece and invalidates data, so the listener has to be called
            // before.
            pa_stream_drop(stream());
        }
    }

    static constexpr auto default_source = "@DEFAULT_SOURCE@";

    std::optional<std::string> m_wanted;
    const Listener m_listener;
    bool m_is_microphone = false;
    std::string m_found;
    Beginning m_beginning;
};

class PulseServer final : public SoundServer {
public:
    std::unique_ptr<Playback> play(std::unique_ptr<SoundSource> source) override {
        return std::make_unique<PulsePlayback>(std::move(source));
    }

    std::expected<std::unique_ptr<Listening>, std::string>
    listen(const std::optional<std::string>& microphone, Listener listener,
           const std::stop_token& stop) override {
        auto listening = std::make_unique<PulseListening>(microphone, std::move(listener));
        // On failure, returning destroys the connection too, which ends its thread before the
        // listener goes.
        if (const auto failure = listening->wait_for_start(stop))
            return std::unexpected(*failure);
        return listening;
    }
};

} // namespace
} // namespace velmo

// Has C linkage so that it can be looked up by its plain name. The caller owns the result.
extern "C" velmo::SoundServer* velmo_sound_server() { return new velmo::PulseServer; }
