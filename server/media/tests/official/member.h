#pragma once
#include "core/json.h"
#include "platform/descriptor.h"

#include <chrono>
#include <string>
#include <string_view>
#include <sys/types.h>

namespace velmo::test {

/// A member of a call on LiveKit's official client, in a process of its own. It sings a tone, and may show a
/// picture.
class OfficialMember {
public:
    struct Options {
        std::string url;
        std::string token;
        std::string key = "secret"; ///< the text that frames are encrypted with
        int hertz = 440;
        int width = 0; ///< of its pictures; 0: it shows none
        int height = 0;
    };
    explicit OfficialMember(const Options& options);
    ~OfficialMember();
    OfficialMember(const OfficialMember&) = delete;
    OfficialMember& operator=(const OfficialMember&) = delete;

    /// "mute", "unmute", "say TEXT" or "leave".
    void tell(std::string_view command) const;

    /// Waits until it notices this, such as {"t": "hears", "who": "anna", "hertz": 440}. What it notices is
    /// listed in member.mjs. False when it doesn't come.
    bool notices(const json::Object& fact, std::chrono::seconds patience = std::chrono::seconds(30));
    /// Everything that it has written so far, for the message of a test that fails.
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
