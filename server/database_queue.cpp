#include "server/database_queue.h"

#include "core/log.h"

#include <boost/asio/post.hpp>

namespace velmo::server {

sqlite::Result<std::unique_ptr<DatabaseQueue>> DatabaseQueue::open(const std::filesystem::path& file,
                                                                   const std::string& schema,
                                                                   boost::asio::any_io_executor executor) {
    auto database = TRY(sqlite::Connection::open(file));
    TRY(database.execute("PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL"));
    TRY(database.write([&](sqlite::Connection& fresh) { return fresh.execute(schema); }));
    return std::unique_ptr<DatabaseQueue>(new DatabaseQueue(std::move(database), std::move(executor)));
}

DatabaseQueue::DatabaseQueue(sqlite::Connection database, boost::asio::any_io_executor executor)
    : m_database(std::move(database)), m_executor(std::move(executor)), m_thread([this] { work(); }) {}

DatabaseQueue::~DatabaseQueue() {
    {
        std::lock_guard lock(m_mutex);
        m_closing = true;
    }
    m_arrived.notify_one();
    m_thread.join();
}

void DatabaseQueue::submit(std::unique_ptr<Task> task) {
    {
        std::lock_guard lock(m_mutex);
        m_waiting.push_back(std::move(task));
    }
    m_arrived.notify_one();
}

void DatabaseQueue::work() {
    for (;;) {
        auto tasks = wait_for_tasks();
        if (tasks.empty())
            return;
        settle(tasks);
        boost::asio::post(m_executor, [tasks = std::move(tasks)] {
            for (const auto& task : tasks)
                task->finish();
        });
    }
}

DatabaseQueue::Tasks DatabaseQueue::wait_for_tasks() {
    std::unique_lock lock(m_mutex);
    m_arrived.wait(lock, [this] { return m_closing || !m_waiting.empty(); });
    return std::exchange(m_waiting, {});
}

void DatabaseQueue::settle(Tasks& tasks) {
    auto together = m_database.write([&](sqlite::Connection& database) -> sqlite::Result<void> {
        for (const auto& task : tasks)
            TRY(task->run(database));
        return {};
    });
    if (together)
        return;
    // One of them failed and undid them all. Each on its own: the others needn't suffer for it.
    for (const auto& task : tasks) {
        auto alone = m_database.write([&](sqlite::Connection& database) { return task->run(database); });
        if (!alone) {
            log::error("velmo_server", "database: {}", alone.error().message);
            task->fail(alone.error());
        }
    }
}

} // namespace velmo::server
