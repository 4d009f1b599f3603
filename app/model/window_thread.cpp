#include "app/model/window_thread.h"

#include <QCoreApplication>
#include <QThread>
#include <QThreadPool>

#include <memory>

namespace velmo {
namespace {

/// Takes the jobs. It outlives the application object, since a thread may still hand one over when the
/// program ends; that job isn't run any more.
QObject& desk() {
    static QObject& desk = [] -> QObject& {
        auto* made = new QObject;
        made->moveToThread(QCoreApplication::instance()->thread());
        return *made;
    }();
    return desk;
}

/// A program that ends waits for their jobs.
QThreadPool& other_threads() {
    static QThreadPool* const threads = [] {
        qAddPostRoutine([] { other_threads().waitForDone(); });
        return new QThreadPool;
    }();
    return *threads;
}

} // namespace

void on_window_thread(std::move_only_function<void()> job) {
    // Qt copies what it keeps.
    auto shared = std::make_shared<std::move_only_function<void()>>(std::move(job));
    QMetaObject::invokeMethod(&desk(), [shared] { (*shared)(); }, Qt::QueuedConnection);
}

void off_window_thread(std::function<void()> job) { other_threads().start(std::move(job)); }

} // namespace velmo
