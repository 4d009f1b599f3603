#include "net/queue.h"
#include "rtc/call_task.h"

#include <boost/asio/co_spawn.hpp>

#include <algorithm>

namespace velmo::rtc {

using namespace std::chrono_literals;

boost::asio::awaitable<std::map<std::string, PeerStats>> CallTask::stats(std::shared_ptr<CallTask> task) {
    co_return co_await boost::asio::co_spawn(task->m_strand, task->stats(), boost::asio::use_awaitable);
}

/// Rates are the difference between two counts, so newcomers are counted for the first time here.
boost::asio::awaitable<std::map<std::string, PeerStats>> CallTask::stats() {
    std::vector<std::string> all, unknown;
    for (const auto& [peer, link] : m_peers) {
        all.push_back(peer);
        if (!m_stats.knows(peer))
            unknown.push_back(peer);
    }
    if (!unknown.empty()) {
        CallStats::Time now = net::Clock::now();
        m_stats.begin(co_await count(std::move(unknown)), now);
        co_await net::sleep_for(400ms);
    }
    auto counts = co_await count(std::move(all));
    const bool shares = m_setup.media.screen && m_setup.media.screen->is_on();
    co_return m_stats.update(std::move(counts), shares ? screen_limits(m_setup.quality).bits : std::nullopt,
                             net::Clock::now());
}

/// Leaves out people who have gone by then.
boost::asio::awaitable<std::map<std::string, LinkCount>> CallTask::count(std::vector<std::string> peers) {
    std::map<std::string, LinkCount> counts;
    for (const auto& peer : peers) {
        const auto found = m_peers.find(peer);
        if (found == m_peers.end())
            continue;
        const bool closed = found->second.closed_screen;
        const bool outgoing = m_setup.media.screen->is_on() && !closed;
        const auto counted = std::make_shared<net::Queue<LinkCount>>(m_strand);
        found->second->count(outgoing ? std::optional(screen_track) : std::nullopt,
                             m_videos.arrives(peer, VideoKind::Screen),
                             [weak = std::weak_ptr(counted)](LinkCount count) {
                                 if (const auto awaited = weak.lock())
                                     awaited->push(std::move(count));
                             });
        if (auto count = co_await counted->pop_until(net::Clock::now() + 2s)) {
            count->closed = closed;
            counts[peer] = std::move(*count);
        }
    }
    co_return counts;
}

} // namespace velmo::rtc
