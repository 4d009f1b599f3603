#include "platform/sound/sound_server.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <pulse/pulseaudio.h>
#include <utility>

/// The way to PulseAudio and PipeWire: a module, which knows nothing of the rest of velmo.
namespace velmo {
namespace {

using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

pa_sample_spec format(int rate) {
    return {.format = PA_SAMPLE_S16LE, .rate = static_cast<std::uint32_t>(rate), .channels = 1};
}

std::uint32_t bytes_of(std::chrono::milliseconds length, int rate) {
    return static_cast<std::uint32_t>(length.count() * rate / 1000 * 2);
}

/// A connection to the server with one stream in it. The server is heard on a thread of its own, which sleeps
/// while nothing comes. Whoever derives from this calls connect() at last and disconnect() at first.
class Connection {
public:
    Connection() : m_loop(pa_threaded_mainloop_new()) {}
    virtual ~Connection() { pa_threaded_mainloop_free(m_loop); }
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

protected:
    // All of these are called on the connection's thread.
    virtual void on_connected() = 0;
    virtual void on_stream_ready() {}
    /// The server is not there, refuses the stream, or has gone.
    virtual void on_failed() = 0;

    void connect() {
        pa_threaded_mainloop_start(m_loop);
        const Lock lock(m_loop);
        m_context = pa_context_new(api(), "velmo");
        pa_context_set_state_callback(
            m_context, [](pa_context*, void* self) { static_cast<Connection*>(self)->take_state(); }, this);
        // The desktop starts its sound server; this program never does.
        if (pa_context_connect(m_context, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0)
            on_failed();
    }

    /// Nothing is called after this. Not on the connection's thread.
    void disconnect() {
        {
            const Lock lock(m_loop);
            hang_up();
        }
        pa_threaded_mainloop_stop(m_loop);
    }

    /// On the connection's thread: lets go of the device as soon as the library has finished what it is
    /// doing. A stream left open would keep both sides awake.
    void hang_up_soon() {
        pa_mainloop_api_once(
            api(), [](pa_mainloop_api*, void* self) { static_cast<Connection*>(self)->hang_up(); }, this);
    }

    pa_stream* make_stream(const char* name, int rate) {
        const pa_sample_spec spec = format(rate);
        m_stream = pa_stream_new(m_context, name, &spec, nullptr);
        if (m_stream)
            pa_stream_set_state_callback(
                m_stream,
                [](pa_stream* stream, void* self) {
                    const auto state = pa_stream_get_state(stream);
                    if (state == PA_STREAM_READY)
                        static_cast<Connection*>(self)->on_stream_ready();
                    else if (!PA_STREAM_IS_GOOD(state))
                        static_cast<Connection*>(self)->on_failed();
                },
                this);
        return m_stream;
    }

    pa_mainloop_api* api() const { return pa_threaded_mainloop_get_api(m_loop); }
    pa_context* context() const { return m_context; }
    pa_stream* stream() const { return m_stream; }

private:
    void hang_up() {
        if (m_stream) {
            // The server may still answer a stream that is being closed.
            pa_stream_set_write_callback(m_stream, nullptr, nullptr);
            pa_stream_set_read_callback(m_stream, nullptr, nullptr);
            pa_stream_set_started_callback(m_stream, nullptr, nullptr);
            pa_stream_set_state_callback(m_stream, nullptr, nullptr);
            pa_stream_disconnect(m_stream);
            pa_stream_unref(std::exchange(m_stream, nullptr));
        }
        if (m_context) {
            pa_context_set_state_callback(m_context, nullptr, nullptr);
            pa_context_disconnect(m_context);
            pa_context_unref(std::exchange(m_context, nullptr));
        }
    }

    struct Lock {
        explicit Lock(pa_threaded_mainloop* loop) : loop(loop) { pa_threaded_mainloop_lock(loop); }
        ~Lock() { pa_threaded_mainloop_unlock(loop); }
        Lock(const Lock&) = delete;
        Lock& operator=(const Lock&) = delete;
        pa_threaded_mainloop* loop;
    };

    void take_state() {
        const auto state = pa_context_get_state(m_context);
        if (state == PA_CONTEXT_READY)
            on_connected();
        else if (!PA_CONTEXT_IS_GOOD(state))
            on_failed();
    }

    pa_threaded_mainloop* m_loop;
    pa_context* m_context = nullptr;
    pa_stream* m_stream = nullptr;
};

class PulsePlayback final : public Playback, Connection {
public:
    explicit PulsePlayback(std::unique_ptr<SoundSource> source)
        : m_rate(source->rate()), m_source(std::move(source)) {
        connect();
    }
    ~PulsePlayback() override {
        m_stopped = true;
        disconnect();
    }

    State state() override {
        // Some servers take the connection and say nothing.
        constexpr auto patience = std::chrono::seconds(5);
        const State state = m_state;
        return state == State::Starting && Clock::now() > m_made + patience ? State::Failed : state;
    }

    Seconds heard() override {
        if (m_state == State::Starting)
            return {};
        const std::lock_guard lock(m_start_lock);
        return std::min<Seconds>(Clock::now() - m_started, Seconds(double(m_written) / m_rate));
    }

private:
    void on_connected() override {
        pa_stream* stream = make_stream("sound", m_rate);
        if (!stream)
            return on_failed();
        pa_stream_set_write_callback(
            stream,
            [](pa_stream*, std::size_t room, void* self) { static_cast<PulsePlayback*>(self)->write(room); },
            this);
        pa_stream_set_started_callback(
            stream, [](pa_stream*, void* self) { static_cast<PulsePlayback*>(self)->on_started(); }, this);
        const pa_buffer_attr buffer{.maxlength = UINT32_MAX,
                                    .tlength = bytes_of(std::chrono::milliseconds(200), m_rate),
                                    .prebuf = UINT32_MAX, // with 0 it never says that all was heard
                                    .minreq = UINT32_MAX,
                                    .fragsize = 0};
        if (pa_stream_connect_playback(stream, nullptr, &buffer, PA_STREAM_ADJUST_LATENCY, nullptr, nullptr) <
            0)
            on_failed();
    }

    void on_started() {
        if (m_state != State::Starting)
            return;
        {
            const std::lock_guard lock(m_start_lock);
            m_started = Clock::now();
        }
        m_state = State::Playing;
    }

    void on_failed() override { end(State::Failed); }

    void end(State state) {
        if (!m_source)
            return;
        m_state = state;
        m_source.reset();
        hang_up_soon();
    }

    /// Gives the server what it has room for, and no more: the source may be hours long.
    void write(std::size_t room) {
        while (!m_stopped && m_pending.size() * 2 < room) {
            if (!m_source->read(m_pending)) {
                send(m_pending.size());
                return drain();
            }
        }
        if (!m_stopped)
            send(room / 2);
    }

    void send(std::size_t count) {
        if (count == 0)
            return;
        pa_stream_write(stream(), m_pending.data(), count * 2, nullptr, 0, PA_SEEK_RELATIVE);
        m_pending.erase(m_pending.begin(), m_pending.begin() + static_cast<std::ptrdiff_t>(count));
        m_written += count;
    }

    void drain() {
        pa_stream_set_write_callback(stream(), nullptr, nullptr);
        pa_operation* draining = pa_stream_drain(
            stream(),
            [](pa_stream*, int, void* self) { static_cast<PulsePlayback*>(self)->end(State::Ended); }, this);
        if (draining)
            pa_operation_unref(draining);
        else
            on_failed();
    }

    const int m_rate;
    const Clock::time_point m_made = Clock::now();
    std::unique_ptr<SoundSource> m_source;
    Samples m_pending; ///< read, and not yet sent
    std::atomic<bool> m_stopped = false;
    std::atomic<State> m_state = State::Starting;
    std::atomic<std::uint64_t> m_written = 0;
    std::mutex m_start_lock;
    Clock::time_point m_started;
};

class PulseListening final : public Listening, Connection {
public:
    PulseListening(std::optional<std::string> microphone, Listener listener)
        : m_wanted(std::move(microphone)), m_listener(std::move(listener)) {
        connect();
    }
    ~PulseListening() override { disconnect(); }

    /// None once it listens, or why it can't.
    std::optional<std::string> wait_for_start(const std::stop_token& stop) {
        std::unique_lock lock(m_start_lock);
        if (!m_start_changed.wait_for(lock, stop, std::chrono::seconds(10),
                                      [this] { return m_start != Waiting; }))
            return stop.stop_requested() ? "stopped" : "it took too long to start";
        return m_start == Running ? std::nullopt : std::optional<std::string>("no microphone");
    }

private:
    enum Start { Waiting, Running, Refused };

    void on_connected() override { ask_for(m_wanted ? m_wanted->c_str() : default_source); }

    /// Asks whether this is a microphone: where there is none, servers offer what the speakers play.
    void ask_for(const char* name) {
        m_is_microphone = false;
        pa_operation* question = pa_context_get_source_info_by_name(
            context(), name,
            [](pa_context*, const pa_source_info* source, int end, void* me) {
                auto* self = static_cast<PulseListening*>(me);
                if (end != 0)
                    return self->take_answer();
                self->m_is_microphone = source->monitor_of_sink == PA_INVALID_INDEX;
                self->m_found = source->name;
            },
            this);
        if (question)
            pa_operation_unref(question);
        else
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
        pa_stream* stream = make_stream("microphone", sound_rate);
        if (!stream)
            return on_failed();
        pa_stream_set_read_callback(
            stream, [](pa_stream*, std::size_t, void* self) { static_cast<PulseListening*>(self)->read(); },
            this);
        const pa_buffer_attr buffer{.maxlength = UINT32_MAX,
                                    .tlength = 0,
                                    .prebuf = 0,
                                    .minreq = 0,
                                    .fragsize = bytes_of(std::chrono::milliseconds(20), sound_rate)};
        // Otherwise an unplugged microphone is replaced, without a word, by whatever else the server has.
        const auto flags = static_cast<pa_stream_flags_t>(PA_STREAM_ADJUST_LATENCY | PA_STREAM_DONT_MOVE);
        if (pa_stream_connect_record(stream, name.c_str(), &buffer, flags) < 0)
            on_failed();
    }

    void on_stream_ready() override { tell_start(Running); }

    void on_failed() override {
        hang_up_soon();
        if (tell_start(Refused) == Running)
            m_listener.end();
    }

    /// Gives what was known before.
    Start tell_start(Start start) {
        const std::lock_guard lock(m_start_lock);
        m_start_changed.notify_all();
        return std::exchange(m_start, start);
    }

    void read() {
        const void* data = nullptr;
        std::size_t bytes = 0;
        while (pa_stream_readable_size(stream()) > 0 && pa_stream_peek(stream(), &data, &bytes) == 0 &&
               bytes > 0) {
            if (data)
                m_listener.hear({static_cast<const std::int16_t*>(data), bytes / 2});
            else // a gap
                m_listener.hear(Samples(std::min(bytes / 2, std::size_t{sound_rate})));
            pa_stream_drop(stream());
        }
    }

    static constexpr auto default_source = "@DEFAULT_SOURCE@";

    std::optional<std::string> m_wanted;
    const Listener m_listener;
    bool m_is_microphone = false;
    std::string m_found;
    std::mutex m_start_lock;
    std::condition_variable_any m_start_changed;
    Start m_start = Waiting;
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
        if (const auto failure = listening->wait_for_start(stop))
            return std::unexpected(*failure);
        return listening;
    }
};

} // namespace
} // namespace velmo

extern "C" velmo::SoundServer* velmo_sound_server() { return new velmo::PulseServer; }
