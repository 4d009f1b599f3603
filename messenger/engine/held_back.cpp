#include "messenger/engine/held_back.h"

#include "core/envelope.h"
#include "messenger/engine/presence.h"
#include "store/rows.h"

#include <algorithm>

namespace velmo {
namespace {

using Clock = std::chrono::steady_clock;

} // namespace

HeldBack::Waiting HeldBack::describe(const OutboxEntry& entry) {
    Waiting waiting{.to = entry.to, .message = entry.msg_id, .conversation = {}, .target = {}};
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
    if (earlier.type == EnvelopeType::ContactAccept) // until this answer arrives, everything else from the
                                                     // user is ignored there
        return true;
    if (earlier.message)
        return later.target == earlier.message;
    if (later.message || later.conversation != earlier.conversation)
        return false;
    // A group's record may add somebody. Of two profiles, or two reactions to the same message, the one that
    // arrives last counts.
    return earlier.type == EnvelopeType::Conv ||
           (earlier.type == later.type && earlier.target == later.target);
}

void HeldBack::hold(const OutboxEntry& entry, bool seemed_online) {
    auto waiting = describe(entry);
    waiting.seemed_online = seemed_online;
    waiting.until = Clock::now() + (seemed_online ? std::chrono::seconds(15) : std::chrono::hours(1));
    m_entries.insert_or_assign(*entry.seq, std::move(waiting));
}

bool HeldBack::hold_if_early(const OutboxEntry& entry) {
    const auto end = m_entries.lower_bound(*entry.seq);
    const auto is_for_same = [&](const auto& held) { return held.second.to == entry.to; };
    if (std::none_of(m_entries.begin(), end, is_for_same))
        return false;
    auto later = describe(entry);
    const auto earlier =
        std::find_if(m_entries.begin(), end, [&](const auto& held) { return builds_on(held.second, later); });
    if (earlier == end)
        return false;
    later.behind = earlier->first;
    m_entries.insert_or_assign(*entry.seq, std::move(later));
    return true;
}

sqlite::Result<std::vector<std::int64_t>> HeldBack::entries(sqlite::Connection& db) {
    const auto now = Clock::now();
    std::vector<std::int64_t> entries;
    for (auto held = m_entries.begin(); held != m_entries.end();) {
        const auto& [entry, waiting] = *held;
        const bool can_go = waiting.behind ? !m_entries.contains(*waiting.behind)
                                           : now >= waiting.until ||
                                                 (!waiting.seemed_online && m_presence.is_online(waiting.to));
        if (can_go ||
            !TRY(db.one<bool>("SELECT EXISTS (SELECT 1 FROM outbox WHERE seq = ? AND parked = 0)", entry))) {
            held = m_entries.erase(held);
            continue;
        }
        entries.push_back(entry);
        ++held;
    }
    return entries;
}

} // namespace velmo
