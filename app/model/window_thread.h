#pragma once
#include "messenger/operation.h"
#include "messenger/own_account.h"

#include <QPointer>

#include <functional>
#include <utility>

namespace velmo {

/// Runs a job on the window's thread as soon as possible, but never immediately. Can be called from any
/// thread.
void on_window_thread(std::move_only_function<void()> job);

/// Runs a slow job on another thread. Never use Qt's own thread pool for this: it helps to draw the window,
/// which would have to wait.
void off_window_thread(std::function<void()> job);

/// Makes a job for another thread. It does the work and passes the result to a part of the window: on the
/// window's thread, and only if that part still exists.
template <class Work, class Callback> auto job_for(QObject* receiver, Work work, Callback callback) {
    return [receiver = QPointer(receiver), work = std::move(work),
            callback = std::move(callback)](auto&... arguments) mutable {
        on_window_thread([receiver, callback = std::move(callback), result = work(arguments...)]() mutable {
            if (receiver)
                callback(std::move(result));
        });
    };
}

/// Runs such a job on a thread for slow work:
///
///     in_background(this, [path] { return read(path); }, [this](const QImage& picture) { show(picture); });
template <class Work, class Callback> void in_background(QObject* receiver, Work work, Callback callback) {
    off_window_thread(job_for(receiver, std::move(work), std::move(callback)));
}

/// Reports the result of an operation to a part of the window: on the window's thread, and only if that part
/// still exists. The operation itself always runs to its end.
///
///     when_done(operations::set_name(messenger, "Ann"), this, [this](Result<> saved) { ... });
template <class T, class Callback>
void when_done(Operation<T> operation, QObject* receiver, Callback callback) {
    std::move(operation).then(
        [receiver = QPointer(receiver), callback = std::move(callback)](Result<T> result) mutable {
            on_window_thread([receiver = std::move(receiver), callback = std::move(callback),
                              result = std::move(result)]() mutable {
                if (receiver)
                    callback(std::move(result));
            });
        });
}

} // namespace velmo
