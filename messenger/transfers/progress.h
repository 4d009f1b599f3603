#pragma once
#include "messenger/event.h"

#include <chrono>
#include <memory>

namespace velmo {

class MessengerState;

/// Reports the progress of a file to the window, at most ten times a second. Whoever completes the transfer
/// reports its end.
class Progress {
public:
    Progress(std::shared_ptr<MessengerState> state, std::string conversation, std::string file,
             bool receiving);

    void tell(double fraction);

private:
    const std::shared_ptr<MessengerState> m_state;
    const events::FileProgress m_event;
    std::chrono::steady_clock::time_point m_next{};
};

} // namespace velmo
