#include "server/media/size_choice.h"

#include <algorithm>

namespace velmo::forwarding {

namespace {

/// A larger size must fit with a margin, or it would keep coming and going.
constexpr double reserve = 1.2;
/// The smallest sizes may exceed the estimate a little, which is better than a frozen picture.
constexpr double tolerance = 0.75;
/// How long to wait before trying a size again that was too large.
constexpr auto raise_after = 5s;

/// The typical rate of a video with this width, if it isn't currently being sent.
double usual_rate(int width) { return 40'000 + 1.1 * width * width; }

/// How many of the sizes, starting with the smallest, somebody wants.
std::size_t wanted_sizes(const media::TrackSettings& settings, const std::vector<int>& widths) {
    if (settings.width > 0) {
        const auto enough = std::ranges::lower_bound(widths, static_cast<int>(settings.width));
        return std::min(widths.size(), static_cast<std::size_t>(enough - widths.begin()) + 1);
    }
    if (settings.tracks.empty() || settings.quality == media::Quality::High)
        return widths.size();
    return std::min<std::size_t>(widths.size(), settings.quality == media::Quality::Medium ? 2 : 1);
}

} // namespace

SizeChoice::SizeChoice(Relay& relay, const media::TrackSettings& settings, Time now) : m_relay(relay) {
    const auto& streams = relay.track().streams;
    for (std::size_t i = 0; i < streams.size(); ++i)
        if (const auto& stream = streams[i]; stream.is_available(now)) {
            const auto rate = static_cast<double>(stream.rate());
            m_sizes.push_back({i, stream.width(), rate > 0 ? rate : usual_rate(stream.width())});
        }
    std::ranges::sort(m_sizes, {}, &Size::width);
    std::vector<int> widths;
    widths.reserve(m_sizes.size());
    for (const auto& size : m_sizes)
        widths.push_back(size.width);
    m_sizes.erase(m_sizes.begin() + static_cast<std::ptrdiff_t>(wanted_sizes(settings, widths)),
                  m_sizes.end());
    for (std::size_t i = 0; i < m_sizes.size(); ++i)
        if (m_sizes[i].stream == relay.aim())
            m_present = i;
}

double SizeChoice::take_smallest(double left) {
    if (m_sizes[0].rate * tolerance > left)
        return 0;
    m_chosen = 0;
    return m_sizes[0].rate;
}

std::optional<double> SizeChoice::take_larger(double left, Time now) {
    if (!m_chosen || *m_chosen + 1 == m_sizes.size())
        return std::nullopt;
    const auto next = *m_chosen + 1;
    const bool is_raise = m_present && next > *m_present;
    const auto more = m_sizes[next].rate - m_sizes[*m_chosen].rate;
    if (more * (is_raise ? reserve : 1) > left || (is_raise && now - m_relay.last_lowered < raise_after))
        return std::nullopt;
    m_chosen = next;
    return more;
}

void SizeChoice::apply(Time now) {
    const bool is_lower = m_present && (!m_chosen || *m_chosen < *m_present);
    if (is_lower)
        m_relay.last_lowered = now;
    m_relay.aim_at(m_chosen ? std::optional(m_sizes[*m_chosen].stream) : std::nullopt, is_lower);
    m_relay.begin(now);
}

} // namespace velmo::forwarding
