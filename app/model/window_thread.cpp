#include "app/model/window_thread.h"

#include <QCoreApplication>
#include <QThreadPool>

#include <memory>

namespace velmo {
namespace {

/// Both outlive the application object, since a thread may still post a job when the program ends.
struct Threads {
    QObject window; ///< receives the jobs for the window's thread
    QThreadPool others;
};

Threads& threads() {
    static Threads* const both = [] {
        auto* made = new Threads;
        made->window.moveToThread(QCoreApplication::instance()->thread());
        qAddPostRoutine([] {
            threads().others.waitForDone();
            // These no longer run. What they hold, such as an account that has just opened, is closed here.
            QCoreApplication::removePostedEvents(&threads().window);
        });
        return made;
    }();
    return *both;
}

} // namespace

void on_window_thread(std::move_only_function<void()> job) {
    // Qt needs a function that can be copied.
    auto shared = std::make_shared<std::move_only_function<void()>>(std::move(job));
    QMetaObject::invokeMethod(&threads().window, [shared] { (*shared)(); }, Qt::QueuedConnection);
}

void off_window_thread(std::function<void()> job) { threads().others.start(std::move(job)); }

} // namespace velmo
