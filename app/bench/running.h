#pragma once
#include <QProcess>

#include <chrono>
#include <filesystem>
#include <functional>
#include <string>

namespace velmo::bench {

/// velmo itself, started as its user does, and watched from outside.
class Running {
public:
    /// Waits until the window shows the account.
    explicit Running(const std::string& server);
    ~Running();

    double until_first_picture() const { return m_until_first_picture; } ///< in milliseconds
    double processor_time_then() const { return m_processor_time_then; } ///< in milliseconds

    /// In megabytes: its share, which is less the more programs use the same libraries, and all that it sees.
    double shared_memory() const { return memory("Pss:"); }
    double whole_memory() const { return memory("Rss:"); }
    /// How often one of its threads wakes in that time.
    long wake_ups(std::chrono::seconds time) const;

private:
    double memory(std::string_view which) const;
    std::filesystem::path system_folder() const; ///< what the system tells about it

    QProcess m_process;
    double m_until_first_picture = 0;
    double m_processor_time_then = 0;
};

/// How often the threads of a process wake meanwhile: of the one whose folder in /proc this is.
long wake_ups(const std::filesystem::path& process, const std::function<void()>& meanwhile);

/// Runs this program once more for a part of it that needs a process of its own: the first word names it.
void run_again(const QStringList& arguments);

} // namespace velmo::bench
