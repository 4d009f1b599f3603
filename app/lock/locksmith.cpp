#include "app/lock/locksmith.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

namespace velmo {

/// Passes everything on to the keyring, and so knows when it may be asking the user.
struct Locksmith::Bench : KeyWrapper {
    Bench(std::filesystem::path folder, std::shared_ptr<KeyWrapper> wrapper)
        : keys(std::move(wrapper)), vault(std::move(folder), *this) {}

    KeyResult<Bytes> wrap(const Secret<32>& key, std::string_view label) override {
        return ask([&] { return keys->wrap(key, label); });
    }
    KeyResult<Secret<32>> unwrap(ByteView wrapped, std::string_view label) override {
        return ask([&] { return keys->unwrap(wrapped, label); });
    }

    template <class Question> std::invoke_result_t<Question> ask(Question question);
    void work();

    std::shared_ptr<KeyWrapper> keys;
    Vault vault;

    std::mutex lock;
    std::condition_variable rests;
    std::deque<Job> jobs;
    bool working = false; ///< a thread is running
    bool asking = false;  ///< that thread waits for the keyring
    bool ended = false;   ///< the locksmith is gone
    int to_end = 0;       ///< jobs to finish before the program ends
};

template <class Question> std::invoke_result_t<Question> Locksmith::Bench::ask(Question question) {
    const auto set_asking = [this](bool on) {
        const std::lock_guard hold(lock);
        asking = on;
        rests.notify_all();
        return ended;
    };
    set_asking(true);
    auto answer = question();
    if (set_asking(false)) // Too late: the program may be ending right now.
        return std::unexpected(KeyError(KeyError::Problem::KeyringLocked, "velmo has been closed"));
    return answer;
}

void Locksmith::Bench::work() {
    std::unique_lock hold(lock);
    while (!jobs.empty()) {
        auto job = std::move(jobs.front());
        jobs.pop_front();
        hold.unlock();
        job(vault);
        job = {}; // frees everything that the job holds
        hold.lock();
    }
    working = false;
    rests.notify_all();
}

Locksmith::Locksmith(std::filesystem::path folder, std::shared_ptr<KeyWrapper> keys)
    : m_bench(std::make_shared<Bench>(std::move(folder), std::move(keys))) {}

Locksmith::~Locksmith() {
    // Closing an account may take some 10 seconds, and its remaining work mustn't outlive the program's
    // libraries.
    std::unique_lock hold(m_bench->lock);
    m_bench->rests.wait_for(hold, std::chrono::seconds(20), [this] {
        return m_bench->to_end == 0 && (!m_bench->working || m_bench->asking);
    });
    m_bench->ended = true;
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
        bench->rests.notify_all();
    });
}

const Vault& Locksmith::vault() const { return m_bench->vault; }

} // namespace velmo
