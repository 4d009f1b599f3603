#pragma once
#include "store/sqlite.h"

#include <boost/asio/any_io_executor.hpp>
#include <boost/asio/async_result.hpp>
#include <boost/asio/use_awaitable.hpp>

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

namespace velmo::server {

/// Takes the result of a job.
template <class T> using Done = std::move_only_function<void(sqlite::Result<T>)>;

/// A database on a thread of its own.
///
/// Jobs run in the order in which they were given. All that wait at a time share one transaction, and with it
/// one flush to the disk: that is what lets many senders store their messages at once. Results come back on
/// the executor, in the same order, and only once the transaction is on the disk.
class DatabaseQueue {
public:
    /// The schema must change nothing when it is there already.
    static sqlite::Result<std::unique_ptr<DatabaseQueue>>
    open(const std::filesystem::path& file, const std::string& schema, boost::asio::any_io_executor executor);
    /// Does what it has been given, then closes the database.
    ~DatabaseQueue();
    DatabaseQueue(const DatabaseQueue&) = delete;
    DatabaseQueue& operator=(const DatabaseQueue&) = delete;

    /// The job is called with the database and returns a Result, which is handed to `done`. It may be called
    /// again when its transaction failed, and then finds the database as it was before.
    template <class Job, class Done> void run(Job job, Done done) {
        submit(std::make_unique<TaskOf<Job, Done>>(std::move(job), std::move(done)));
    }
    /// The same for a coroutine, which gets the result.
    template <class Job> auto ask(Job job) {
        using Outcome = std::invoke_result_t<Job&, sqlite::Connection&>;
        return boost::asio::async_initiate<const boost::asio::use_awaitable_t<>, void(Outcome)>(
            [this](auto resume, Job work) { this->run(std::move(work), std::move(resume)); },
            boost::asio::use_awaitable, std::move(job));
    }

private:
    struct Task {
        virtual ~Task() = default;
        virtual sqlite::Result<void> run(sqlite::Connection& database) = 0;
        virtual void fail(const sqlite::Error& error) = 0;
        virtual void finish() = 0;
    };
    using Tasks = std::vector<std::unique_ptr<Task>>;

    template <class Job, class Done> struct TaskOf final : Task {
        TaskOf(Job job_, Done done_) : job(std::move(job_)), done(std::move(done_)) {}

        sqlite::Result<void> run(sqlite::Connection& database) override {
            result = job(database);
            if (!result)
                return std::unexpected(result.error());
            return {};
        }
        void fail(const sqlite::Error& error) override { result = std::unexpected(error); }
        void finish() override { done(std::move(result)); }

        Job job;
        Done done;
        std::invoke_result_t<Job&, sqlite::Connection&> result;
    };

    DatabaseQueue(sqlite::Connection database, boost::asio::any_io_executor executor);
    void submit(std::unique_ptr<Task> task);
    void work();
    Tasks wait_for_tasks();
    void settle(Tasks& tasks);

    sqlite::Connection m_database;
    boost::asio::any_io_executor m_executor;
    std::mutex m_mutex;
    std::condition_variable m_arrived;
    Tasks m_waiting;
    bool m_closing = false;
    std::thread m_thread;
};

} // namespace velmo::server
