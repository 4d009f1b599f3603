#pragma once
#include "app/start/log_filter.h"
#include "platform/descriptor.h"

#include <filesystem>

namespace velmo {

/// The log of one run, velmo.log in the data folder. That of the run before stays beside it, as
/// velmo.old.log. Each line is in the file as soon as it is written.
class LogFile final : public log::Sink {
public:
    /// Where the file can't be made, the lines go to standard error.
    LogFile(const std::filesystem::path& folder, LogFilter filter);
    /// Without a file: all of them go there.
    explicit LogFile(LogFilter filter) : m_filter(std::move(filter)) {}

    bool wants(log::Level level, std::string_view target) const override {
        return m_filter.lets_pass(level, target);
    }
    void write(log::Level level, std::string_view target, std::string_view text) override;

private:
    LogFilter m_filter;
    Descriptor m_file;
};

/// Begins the log of this run, for all components and for Qt. VELMO_LOG chooses what goes into it.
void start_log(const std::filesystem::path& folder);
/// The same on standard error, for a run that leaves the folder alone.
void start_log_on_terminal();

} // namespace velmo
