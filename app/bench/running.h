#pragma once
#include <QProcess>

#include <chrono>
#include <filesystem>
#include <map>
#include <set>
#include <string>

namespace velmo::bench {

/// velmo itself, started as its user does, and watched from outside.
class Running {
public:
    /// Waits until the window shows the account. Steps are those of a script, and it goes on after them.
    explicit Running(const std::string& server, const QStringList& steps = {});
    ~Running();

    double until_first_picture() const { return m_until_first_picture; } ///< in milliseconds
    double processor_time_then() const { return m_processor_time_then; } ///< in milliseconds

    /// In megabytes: its share, which is less the more programs use the same libraries, and all that it sees.
    double shared_memory() const { return memory("Pss:"); }
    double whole_memory() const { return memory("Rss:"); }
    /// The names of the libraries that it has loaded.
    std::set<std::string> libraries() const;
    /// How often one of its threads wakes in that time.
    long wake_ups(std::chrono::seconds time) const;

private:
    double memory(std::string_view which) const;
    std::map<std::string, long> wake_ups_of_threads() const;

    std::filesystem::path system_folder() const; ///< what the system tells about it

    QProcess m_process;
    double m_until_first_picture = 0;
    double m_processor_time_then = 0;
};

/// Runs this program once more for a part of it that needs a process of its own: the first word names it.
void run_again(const QStringList& arguments);

} // namespace velmo::bench
