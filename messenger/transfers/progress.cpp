#include "messenger/transfers/progress.h"

#include "messenger/engine/state.h"

#include <algorithm>

namespace velmo {
namespace {

constexpr std::chrono::milliseconds between_events{100};
constexpr double nearly_all = 0.999;

} // namespace

Progress::Progress(std::shared_ptr<MessengerState> state, std::string conversation, std::string file,
                   bool receiving)
    : m_state(std::move(state)), m_event{.conversation = std::move(conversation),
                                         .file = std::move(file),
                                         .fraction = 0,
                                         .receiving = receiving} {}

void Progress::tell(double fraction) {
    const auto now = std::chrono::steady_clock::now();
    if (now < m_next)
        return;
    m_next = now + between_events;
    auto event = m_event;
    event.fraction = std::min(fraction, nearly_all);
    m_state->emit(std::move(event));
}

} // namespace velmo
