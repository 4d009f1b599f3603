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
    std::condition_variable at_rest;
    std::deque<Job> jobs;
    bool working = false; ///< a thread is there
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
    at_rest.notify_all();
}

Locksmith::Locksmith(std::filesystem::path folder, std::shared_ptr<KeyWrapper> keys)
    : m_bench(std::make_shared<Bench>(std::move(folder), std::move(keys))) {}

Locksmith::~Locksmith() {
    std::unique_lock hold(m_bench->lock);
    m_bench->at_rest.wait_for(hold, std::chrono::seconds(5), [this] { return !m_bench->working; });
}

void Locksmith::run(Job job) {
    const std::lock_guard hold(m_bench->lock);
    m_bench->jobs.push_back(std::move(job));
    if (!std::exchange(m_bench->working, true))
        std::thread([bench = m_bench] { bench->work(); }).detach();
}

const Vault& Locksmith::vault() const { return m_bench->vault; }

} // namespace velmo
