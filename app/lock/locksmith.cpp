#include "app/lock/locksmith.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

namespace velmo {

struct Locksmith::Bench {
    Bench(std::filesystem::path folder, std::shared_ptr<KeyWrapper> wrapper)
        : keys(std::move(wrapper)), vault(std::move(folder), *keys) {}

    void work();

    std::shared_ptr<KeyWrapper> keys;
    Vault vault;

    std::mutex lock;
    std::condition_variable closed;
    std::deque<Job> jobs;
    bool working = false; ///< a thread is there
    int to_end = 0;       ///< jobs that the program's end waits for
};

void Locksmith::Bench::work() {
    std::unique_lock hold(lock);
    while (!jobs.empty()) {
        auto job = std::move(jobs.front());
        jobs.pop_front();
        hold.unlock();
        job(vault);
        job = {}; // with all that it holds
        hold.lock();
    }
    working = false;
}

Locksmith::Locksmith(std::filesystem::path folder, std::shared_ptr<KeyWrapper> keys)
    : m_bench(std::make_shared<Bench>(std::move(folder), std::move(keys))) {}

Locksmith::~Locksmith() {
    // An account may take some 10 seconds to close, and what it still does mustn't outlive the program's
    // libraries.
    std::unique_lock hold(m_bench->lock);
    m_bench->closed.wait_for(hold, std::chrono::seconds(20), [this] { return m_bench->to_end == 0; });
}

void Locksmith::run(Job job) {
    const std::lock_guard hold(m_bench->lock);
    m_bench->jobs.push_back(std::move(job));
    if (!std::exchange(m_bench->working, true))
        std::thread([bench = m_bench] { bench->work(); }).detach();
}

void Locksmith::run_to_the_end(Job job) {
    {
        const std::lock_guard hold(m_bench->lock);
        ++m_bench->to_end;
    }
    run([job = std::move(job), bench = m_bench.get()](Vault& vault) mutable {
        job(vault);
        const std::lock_guard hold(bench->lock);
        --bench->to_end;
        bench->closed.notify_all();
    });
}

const Vault& Locksmith::vault() const { return m_bench->vault; }

} // namespace velmo
