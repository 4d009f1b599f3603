#pragma once
#include <QObject>
#include <QTimer>

#include <chrono>
#include <coroutine>
#include <exception>
#include <optional>
#include <utility>

namespace velmo {

/// Work on the window's thread that lets the window continue in between. The coroutine starts when it is
/// awaited, and ends early if the routine is destroyed:
///
///     Routine<bool> press_twice(Hand& hand) {
///         hand.press_key(Qt::Key_Down);
///         co_await Pause(20ms, context);
///         ...
template <class T = void> class [[nodiscard]] Routine {
    struct Outcome {
        std::optional<T> value;
        void return_value(T result) { value.emplace(std::move(result)); }
        T get() { return std::move(*value); }
    };
    struct NoOutcome {
        void return_void() {}
        void get() {}
    };
    struct Ending {
        bool await_ready() const noexcept { return false; }
        std::coroutine_handle<> await_suspend(auto ended) const noexcept { return ended.promise().caller; }
        void await_resume() const noexcept {}
    };

public:
    struct promise_type : std::conditional_t<std::is_void_v<T>, NoOutcome, Outcome> {
        std::coroutine_handle<> caller = std::noop_coroutine();

        Routine get_return_object() {
            return Routine(std::coroutine_handle<promise_type>::from_promise(*this));
        }
        std::suspend_always initial_suspend() noexcept { return {}; }
        Ending final_suspend() noexcept { return {}; }
        void unhandled_exception() { std::terminate(); }
    };

    Routine(Routine&& other) noexcept : m_work(std::exchange(other.m_work, nullptr)) {}
    Routine& operator=(Routine&&) = delete;
    ~Routine() {
        if (m_work)
            m_work.destroy();
    }

    /// Starts work that nobody awaits.
    void start() { m_work.resume(); }
    bool is_done() const { return m_work.done(); }

    bool await_ready() const noexcept { return false; }
    std::coroutine_handle<> await_suspend(std::coroutine_handle<> caller) noexcept {
        m_work.promise().caller = caller;
        return m_work;
    }
    T await_resume() { return m_work.promise().get(); }

private:
    explicit Routine(std::coroutine_handle<promise_type> work) : m_work(work) {}

    std::coroutine_handle<promise_type> m_work;
};

/// Continues after this time, but only if the context still exists, which must be destroyed together with the
/// routine.
struct Pause {
    std::chrono::milliseconds time;
    QObject* context;

    bool await_ready() const noexcept { return false; }
    void await_suspend(std::coroutine_handle<> caller) const {
        QTimer::singleShot(time, context, [caller] { caller.resume(); });
    }
    void await_resume() const noexcept {}
};

} // namespace velmo
