#pragma once
#include "messenger/operation.h"
#include "messenger/own_account.h"

#include <QPointer>

#include <functional>
#include <utility>

namespace velmo {

/// Runs a job on the window's thread as soon as it has time, never at once. From any thread.
void on_window_thread(std::move_only_function<void()> job);

/// Runs a job on another thread, for what takes long. Never use Qt's own threads for that: they help to draw
/// the window, which would wait behind the job.
void off_window_thread(std::function<void()> job);

/// Tells a part of the window how an operation ended: on the window's thread, and only while that part still
/// lives. The operation itself runs to its end in any case.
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
