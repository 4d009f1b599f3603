#pragma once
#include "messenger/error.h"

#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

namespace velmo {

/// An action of the user that has started on the messenger's own threads. It works on copies of its arguments
/// and runs to its end whether or not anybody waits for it, so this object can simply be dropped.
///
///     operations::mark_read(messenger, chat);
///     operations::send_text(messenger, chat, {.text = "Hello"}).then([](Result<std::string> message) { ...
///     });
template <class T = void> class Operation {
    class Outcome;

public:
    using Callback = std::move_only_function<void(Result<T>)>;

    /// Calls back once with the result: on one of the messenger's threads, or immediately if the result is
    /// already available. The callback must not block; a window should only pass the result on to its own
    /// thread. If the messenger ends first, the result is Stopped.
    void then(Callback callback) && { m_outcome->deliver_to(std::move(callback)); }

    /// Waits on the calling thread, which must not belong to the messenger. For tests and programs without a
    /// window.
    Result<T> wait() && {
        std::promise<Result<T>> result;
        std::move(*this).then([&](Result<T> value) { result.set_value(std::move(value)); });
        return result.get_future().get();
    }

    /// The side that does the work. If it is destroyed without a result, that is Stopped.
    class Promise {
    public:
        Promise() = default;
        Promise(Promise&&) noexcept = default;
        Promise& operator=(Promise&&) = delete;
        ~Promise() {
            if (m_outcome)
                finish(std::unexpected(MessengerError::Stopped));
        }

        Operation operation() const { return Operation(m_outcome); }
        void finish(Result<T> result) { std::exchange(m_outcome, nullptr)->set(std::move(result)); }

    private:
        std::shared_ptr<Outcome> m_outcome = std::make_shared<Outcome>();
    };

private:
    /// Brings the result and the callback together, whichever comes first.
    class Outcome {
    public:
        void set(Result<T> result) {
            std::unique_lock lock(m_lock);
            if (!m_callback) {
                m_result.emplace(std::move(result));
                return;
            }
            lock.unlock();
            m_callback(std::move(result));
        }
        void deliver_to(Callback callback) {
            std::unique_lock lock(m_lock);
            if (!m_result) {
                m_callback = std::move(callback);
                return;
            }
            lock.unlock();
            callback(std::move(*m_result));
        }

    private:
        std::mutex m_lock;
        std::optional<Result<T>> m_result;
        Callback m_callback;
    };

    explicit Operation(std::shared_ptr<Outcome> outcome) : m_outcome(std::move(outcome)) {}

    std::shared_ptr<Outcome> m_outcome;
};

} // namespace velmo
