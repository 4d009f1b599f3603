#include "messenger/engine/held_back.h"

#include "messenger/engine/presence.h"
#include "store/rows.h"

#include <algorithm>

namespace velmo {
namespace {

using Clock = std::chrono::steady_clock;

} // namespace

HeldBack::Waiting HeldBack::describe(const OutboxEntry& entry) const {
    Waiting waiting{.to = entry.to,
                    .message = entry.msg_id,
                    .conversation = {},
                    .target = {},
                    .was_online = m_presence.is_online(entry.to),
                    .until = {}};
    // Who seemed to be online has only just come or left, or can't keep up.
    waiting.until = Clock::now() + (waiting.was_online ? std::chrono::seconds(15) : std::chrono::hours(1));
    if (auto envelope = Envelope::from_json(entry.envelope)) {
        waiting.type = envelope->type;
        waiting.conversation = std::move(envelope->conv);
        waiting.target = std::move(envelope->target);
    }
    return waiting;
}

bool HeldBack::builds_on(const Waiting& earlier, const Waiting& later) {
    if (earlier.to != later.to)
        return false;
    if (earlier.type == EnvelopeType::ContactAccept) // before it, nothing of the user's counts there
        return true;
    if (earlier.message)
        return later.target == earlier.message;
    if (later.message || later.conversation != earlier.conversation)
        return false;
    // A group's record may bring somebody in. Of two profiles, or two reactions to a message, the one that
    // arrives last counts.
    return earlier.type == EnvelopeType::Conv ||
           (earlier.type == later.type && earlier.target == later.target);
}

void HeldBack::hold(const OutboxEntry& entry) { m_entries.insert_or_assign(*entry.seq, describe(entry)); }

bool HeldBack::hold_if_early(const OutboxEntry& entry) {
    const auto end = m_entries.lower_bound(*entry.seq);
    const auto is_for_same = [&](const auto& held) { return held.second.to == entry.to; };
    if (std::none_of(m_entries.begin(), end, is_for_same))
        return false;
    auto later = describe(entry);
    const bool is_early =
        std::any_of(m_entries.begin(), end, [&](const auto& held) { return builds_on(held.second, later); });
    if (is_early)
        m_entries.insert_or_assign(*entry.seq, std::move(later));
    return is_early;
}

std::vector<std::int64_t> HeldBack::entries() {
    const auto now = Clock::now();
    std::erase_if(m_entries, [&](const auto& held) {
        const auto& waiting = held.second;
        return now >= waiting.until || (!waiting.was_online && m_presence.is_online(waiting.to));
    });
    std::vector<std::int64_t> entries;
    entries.reserve(m_entries.size());
    for (const auto& [entry, waiting] : m_entries)
        entries.push_back(entry);
    return entries;
}

} // namespace velmo
