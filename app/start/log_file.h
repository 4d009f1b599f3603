#pragma once
#include "app/start/log_filter.h"
#include "platform/descriptor.h"

#include <filesystem>

namespace velmo {

/// The log of this run, velmo.log in the data folder. The previous run's log is kept beside it as
/// velmo.old.log. Every line is written to the file at once.
class LogFile final : public log::Sink {
public:
    /// Logs to standard error if the file can't be created.
    LogFile(const std::filesystem::path& folder, LogFilter filter);
    /// Logs to standard error only.
    explicit LogFile(LogFilter filter) : m_filter(std::move(filter)) {}

    bool wants(log::Level level, std::string_view target) const override {
        return m_filter.lets_pass(level, target);
    }
    void write(log::Level level, std::string_view target, std::string_view text) override;

private:
    LogFilter m_filter;
    Descriptor m_file;
};

/// Starts the log of this run, for all components and for Qt. VELMO_LOG selects what is logged.
void start_log(const std::filesystem::path& folder);
/// Logs to standard error instead, for a run that doesn't touch the data folder.
void start_log_on_terminal();

} // namespace velmo
