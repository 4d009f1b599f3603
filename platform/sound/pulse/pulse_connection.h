#pragma once
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <optional>
#include <pulse/pulseaudio.h>
#include <stop_token>
#include <string>
#include <utility>

namespace velmo {

inline std::uint32_t bytes_of(std::chrono::milliseconds length, const pa_sample_spec& format) {
    return static_cast<std::uint32_t>(
        pa_usec_to_bytes(static_cast<pa_usec_t>(std::chrono::microseconds(length).count()), &format));
}
inline pa_sample_spec sound_format(int rate, std::uint8_t channels) {
    return {.format = PA_SAMPLE_S16LE, .rate = static_cast<std::uint32_t>(rate), .channels = channels};
}

/// A connection to the sound server with at most one stream. Events are handled on its own thread, which
/// sleeps when there are none. Derived classes call connect() at the end of their constructor and
/// disconnect() at the start of their destructor.
class PulseConnection {
public:
    PulseConnection() : m_loop(pa_threaded_mainloop_new()) {}
    virtual ~PulseConnection() { pa_threaded_mainloop_free(m_loop); }
    PulseConnection(const PulseConnection&) = delete;
    PulseConnection& operator=(const PulseConnection&) = delete;

protected:
    // All of these are called on the connection's thread.
    virtual void on_connected() = 0;
    virtual void on_stream_ready() {}
    /// The server isn't available, refused the stream, or has gone.
    virtual void on_failed() = 0;
    /// Releases anything else that was created in the context.
    virtual void on_hang_up() {}

    /// For other threads that use the stream.
    struct Lock {
        explicit Lock(pa_threaded_mainloop* loop) : loop(loop) { pa_threaded_mainloop_lock(loop); }
        ~Lock() { pa_threaded_mainloop_unlock(loop); }
        Lock(const Lock&) = delete;
        Lock& operator=(const Lock&) = delete;
        pa_threaded_mainloop* loop;
    };

    void connect() {
        pa_threaded_mainloop_start(m_loop);
        const Lock lock(m_loop);
        m_context = pa_context_new(api(), "velmo");
        pa_context_set_state_callback(
            m_context, [](pa_context*, void* self) { static_cast<PulseConnection*>(self)->take_state(); },
            this);
        // Starting the sound server is up to the desktop; this program never does it.
        if (pa_context_connect(m_context, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0)
            on_failed();
    }

    /// No callback runs after this. Don't call it on the connection's thread.
    void disconnect() {
        {
            const Lock lock(m_loop);
            hang_up();
        }
        pa_threaded_mainloop_stop(m_loop);
    }

    /// Call this on the connection's thread. Releases the device as soon as the library has finished its
    /// current work. An open stream would keep both sides awake.
    void hang_up_soon() {
        pa_mainloop_api_once(
            api(), [](pa_mainloop_api*, void* self) { static_cast<PulseConnection*>(self)->hang_up(); },
            this);
    }

    pa_stream* make_stream(const char* name, const pa_sample_spec& format) {
        m_stream = pa_stream_new(m_context, name, &format, nullptr);
        if (m_stream)
            pa_stream_set_state_callback(
                m_stream,
                [](pa_stream* stream, void* self) {
                    const auto state = pa_stream_get_state(stream);
                    if (state == PA_STREAM_READY)
                        static_cast<PulseConnection*>(self)->on_stream_ready();
                    else if (!PA_STREAM_IS_GOOD(state))
                        static_cast<PulseConnection*>(self)->on_failed();
                },
                this);
        return m_stream;
    }

    pa_threaded_mainloop* loop() const { return m_loop; }
    pa_mainloop_api* api() const { return pa_threaded_mainloop_get_api(m_loop); }
    pa_context* context() const { return m_context; }
    pa_stream* stream() const { return m_stream; }

private:
    void hang_up() {
        if (m_context)
            on_hang_up();
        if (m_stream) {
            // The server can still send events for a stream that is being closed.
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

/// The start of something on the server, for another thread that waits for it.
class Beginning {
public:
    enum State : std::uint8_t { Waiting, Running, Refused };

    /// Returns the previous state.
    State tell(State state) {
        const std::lock_guard lock(m_lock);
        m_changed.notify_all();
        return std::exchange(m_state, state);
    }
    /// Returns nothing once it has started, or why it can't.
    std::optional<std::string> wait(const std::stop_token& stop, const char* refused) {
        std::unique_lock lock(m_lock);
        if (!m_changed.wait_for(lock, stop, std::chrono::seconds(10), [this] { return m_state != Waiting; }))
            return stop.stop_requested() ? "stopped" : "it took too long to start";
        return m_state == Running ? std::nullopt : std::optional<std::string>(refused);
    }

private:
    std::mutex m_lock;
    std::condition_variable_any m_changed;
    State m_state = Waiting;
};

/// Releases the object that the library returns for each query. Returns false if there was none, which means
/// that the query wasn't sent.
inline bool asked(pa_operation* question) {
    if (question)
        pa_operation_unref(question);
    return question != nullptr;
}

} // namespace velmo
