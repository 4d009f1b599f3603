#pragma once
#include "core/json.h"
#include "platform/descriptor.h"

#include <chrono>
#include <functional>
#include <string>
#include <string_view>
#include <sys/types.h>
#include <vector>

namespace velmo::test {

/// A participant that runs as a separate program. It reports everything it notices as a line of JSON, such as
/// {"t": "hears", "who": "anna", "hertz": 440}, and reads commands.
class Witness {
public:
    /// `first` is sent to it at the start.
    explicit Witness(const std::vector<std::string>& command, std::string_view first = {});
    ~Witness();
    Witness(const Witness&) = delete;
    Witness& operator=(const Witness&) = delete;

    void tell(std::string_view command) const;

    using Fits = std::function<bool(const json::Object& fact)>;
    /// Waits for the next report of this kind with these details. Returns nothing if it doesn't come.
    std::optional<json::Object> notices(const Fits& fits,
                                        std::chrono::seconds patience = std::chrono::seconds(60));
    std::optional<json::Object> notices(const json::Object& part);
    /// Like notices(), but also accepts earlier reports.
    std::optional<json::Object> knows(const Fits& fits);
    std::optional<json::Object> knows(const json::Object& part);

    /// Everything it has reported so far, for the message of a failed test.
    const std::string& log() const { return m_log; }

private:
    bool read_line(std::chrono::steady_clock::time_point until, std::string& line);

    pid_t m_process = -1;
    Descriptor m_input;
    Descriptor m_output;
    std::string m_unread;
    std::string m_log;
};

} // namespace velmo::test
