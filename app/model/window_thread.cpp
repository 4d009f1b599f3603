#include "app/model/window_thread.h"

#include <QCoreApplication>
#include <QThread>
#include <QThreadPool>

#include <memory>

namespace velmo {
namespace {

/// The object that receives jobs for the window's thread. It outlives the application object, since a thread
/// may still post a job when the program ends. That job is no longer run.
QObject& desk() {
    static QObject& desk = [] -> QObject& {
        auto* made = new QObject;
        made->moveToThread(QCoreApplication::instance()->thread());
        return *made;
    }();
    return desk;
}

/// The program waits for these threads' jobs before it ends.
QThreadPool& other_threads() {
    static QThreadPool* const threads = [] {
        qAddPostRoutine([] { other_threads().waitForDone(); });
        return new QThreadPool;
    }();
    return *threads;
}

} // namespace

void on_window_thread(std::move_only_function<void()> job) {
    // Qt needs a function that can be copied.
    auto shared = std::make_shared<std::move_only_function<void()>>(std::move(job));
    QMetaObject::invokeMethod(&desk(), [shared] { (*shared)(); }, Qt::QueuedConnection);
}

void off_window_thread(std::function<void()> job) { other_threads().start(std::move(job)); }

} // namespace velmo
