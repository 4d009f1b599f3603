#pragma once
#include <QProcess>

#include <chrono>
#include <filesystem>
#include <map>
#include <set>
#include <string>

namespace velmo::bench {

/// Runs velmo as its user would start it, and observes it from outside.
class Running {
public:
    /// Waits until the window shows the account. `steps` are those of a script that the program then runs.
    explicit Running(const std::string& server, const QStringList& steps = {});
    ~Running();

    double until_first_picture() const { return m_until_first_picture; } ///< in milliseconds
    double processor_time_then() const { return m_processor_time_then; } ///< in milliseconds

    /// In megabytes: its proportional share, which shrinks if other programs use the same libraries, and
    /// everything that it can access.
    double shared_memory() const { return memory("Pss:"); }
    double whole_memory() const { return memory("Rss:"); }
    /// The names of the libraries that it has loaded.
    std::set<std::string> libraries() const;
    /// How often its threads wake up during this time.
    long wake_ups(std::chrono::seconds time) const;

private:
    double memory(std::string_view which) const;
    std::map<std::string, long> wake_ups_of_threads() const;

    std::filesystem::path system_folder() const; ///< the system's information about it

    QProcess m_process;
    double m_until_first_picture = 0;
    double m_processor_time_then = 0;
};

/// Runs this program again for a measurement that needs a separate process, which is named by the first word.
void run_again(const QStringList& arguments);

} // namespace velmo::bench
