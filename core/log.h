#pragma once
#include <fmt/format.h>

#include <string_view>
#include <utility>

/// The program's log. Each component writes lines under its own name, such as "velmo_net"; the program
/// decides which lines are kept and where they go. Lines never contain message texts, keys, tokens or nonces.
namespace velmo::log {

enum class Level { Error, Warn, Info, Debug, Trace };

/// Called from any thread, possibly from several at once.
class Sink {
public:
    virtual ~Sink() = default;
    virtual bool wants(Level level, std::string_view target) const = 0;
    virtual void write(Level level, std::string_view target, std::string_view text) = 0;
};

/// Sends all lines to this sink, which must live until another one replaces it. Without a sink, errors and
/// warnings go to standard error.
void set_sink(Sink& sink);
Sink& sink();

template <class... Values>
void write(Level level, std::string_view target, fmt::format_string<Values...> format, Values&&... values) {
    if (auto& out = sink(); out.wants(level, target))
        out.write(level, target, fmt::format(format, std::forward<Values>(values)...));
}

template <class... Values>
void error(std::string_view target, fmt::format_string<Values...> format, Values&&... values) {
    write(Level::Error, target, format, std::forward<Values>(values)...);
}
template <class... Values>
void warn(std::string_view target, fmt::format_string<Values...> format, Values&&... values) {
    write(Level::Warn, target, format, std::forward<Values>(values)...);
}
template <class... Values>
void info(std::string_view target, fmt::format_string<Values...> format, Values&&... values) {
    write(Level::Info, target, format, std::forward<Values>(values)...);
}
template <class... Values>
void debug(std::string_view target, fmt::format_string<Values...> format, Values&&... values) {
    write(Level::Debug, target, format, std::forward<Values>(values)...);
}

} // namespace velmo::log
