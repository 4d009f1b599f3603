#include "core/letter_order.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <tuple>

namespace velmo {

namespace {

auto order(const LetterRun& run) { return std::tie(run.first, run.place); }

void keep_first_places(std::vector<LetterRun>& runs) {
    const auto doubled = std::ranges::unique(runs, {}, &LetterRun::first);
    runs.erase(doubled.begin(), doubled.end());
}

} // namespace

LetterOrder::LetterOrder(std::vector<LetterRun> runs) : m_runs(std::move(runs)) {
    std::ranges::sort(m_runs, {}, order);
    keep_first_places(m_runs);
}

void LetterOrder::add(const LetterRun& run) { *this = with(LetterOrder({run})); }

LetterOrder LetterOrder::with(const LetterOrder& others) const {
    LetterOrder all;
    all.m_runs.reserve(m_runs.size() + others.m_runs.size());
    std::ranges::merge(m_runs, others.m_runs, std::back_inserter(all.m_runs), {}, order, order);
    keep_first_places(all.m_runs);
    return all;
}

LetterOrder LetterOrder::without(const LetterOrder& others) const {
    LetterOrder rest;
    std::ranges::set_difference(m_runs, others.m_runs, std::back_inserter(rest.m_runs), {}, &LetterRun::first,
                                &LetterRun::first);
    return rest;
}

LetterOrder::Run LetterOrder::run_of(LetterName name) const {
    const auto next = std::ranges::upper_bound(m_runs, name, {}, &LetterRun::first);
    return next != m_runs.begin() && std::prev(next)->first.writer == name.writer ? std::prev(next)
                                                                                  : m_runs.end();
}

bool LetterOrder::begins_run(LetterName name) const {
    return std::ranges::binary_search(m_runs, name, {}, &LetterRun::first);
}

bool LetterOrder::is_behind(LetterName name, LetterName other) const {
    // Somebody may have made a circle.
    for (auto steps = m_runs.size(); steps > 0 && name != LetterName(); --steps) {
        const auto run = run_of(name);
        if (run == m_runs.end())
            return false;
        if (run->first <= other && other < name)
            return true;
        name = run->place.beside;
        if (name == other)
            return !run->place.before;
    }
    return false;
}

std::vector<LetterRange> LetterOrder::sorted(const LetterNames& letters) const {
    std::vector<const LetterRun*> placed;
    placed.reserve(m_runs.size());
    for (const auto& run : m_runs)
        placed.push_back(&run);
    std::ranges::sort(placed, {}, [](const LetterRun* run) { return std::tie(run->place, run->first); });
    const auto first_beside = [&](LetterName name) {
        return std::ranges::lower_bound(placed, name, {},
                                        [](const LetterRun* run) { return run->place.beside; });
    };

    struct Part {
        const LetterRun* run;
        LetterRange letters{}; ///< none: the whole run, with everything that stands beside its letters
    };
    std::vector<Part> rest, next; // what is still to be read, the last one first
    const auto add_runs_behind = [&](auto at) {
        for (const auto name = (*at)->place.beside;
             at != placed.end() && (*at)->place.beside == name && !(*at)->place.before; ++at)
            next.push_back({*at});
    };
    std::vector<LetterRange> text;
    const auto read = [&](const LetterRun& run, const LetterRange& part) {
        const LetterName end{part.first.writer, part.end};
        for (auto at = letters.find(part.first); at != letters.ranges().end() && at->first < end; ++at) {
            const LetterRange here{std::max(at->first, part.first), std::min(at->end, part.end)};
            if (!text.empty() && here.first != run.first && text.back().first.writer == here.first.writer &&
                text.back().end == here.first.count)
                text.back().end = here.end;
            else
                text.push_back(here);
        }
    };

    if (!placed.empty() && placed.front()->place.beside == LetterName())
        add_runs_behind(placed.begin());
    std::vector<decltype(placed)::iterator> followed;
    while (!next.empty() || !rest.empty()) {
        rest.insert(rest.end(), next.rbegin(), next.rend());
        next.clear();
        const auto [run, part] = rest.back();
        rest.pop_back();
        if (part.size() > 0) {
            read(*run, part);
            continue;
        }
        const auto* following = run + 1;
        const bool is_last =
            following == m_runs.data() + m_runs.size() || following->first.writer != run->first.writer;
        const LetterName end{run->first.writer,
                             is_last ? std::numeric_limits<std::uint32_t>::max() : following->first.count};
        // What others wrote in front of its letters interrupts the run. What they wrote behind them follows
        // at its end, so that they don't interrupt somebody who is still typing.
        auto from = run->first;
        followed.clear();
        for (auto at = first_beside(from); at != placed.end() && (*at)->place.beside < end; ++at) {
            const auto& place = (*at)->place;
            if (!place.before) {
                if (followed.empty() || (*followed.back())->place.beside != place.beside)
                    followed.push_back(at);
                continue;
            }
            if (from < place.beside)
                next.push_back({run, {from, place.beside.count}});
            from = place.beside;
            next.push_back({*at});
        }
        if (from < end)
            next.push_back({run, {from, end.count}});
        for (auto at = followed.rbegin(); at != followed.rend(); ++at)
            add_runs_behind(*at);
    }
    return text;
}

LetterOrder LetterOrder::of(const LetterNames& letters) const {
    std::vector<bool> is_used(m_runs.size());
    const auto use = [&](Run run) {
        for (; run != m_runs.end(); run = run_of(run->place.beside)) {
            auto&& known = is_used[static_cast<std::size_t>(run - m_runs.begin())];
            if (known)
                break;
            known = true;
        }
    };
    for (const auto& part : letters.ranges()) {
        for (auto run = run_of(part.first); run != m_runs.end() && run->first <= part.last(); ++run)
            use(run);
    }
    LetterOrder used;
    // A run ends where the next one begins.
    const auto ends_run = [&](std::size_t i) {
        return i > 0 && is_used[i - 1] && m_runs[i - 1].first.writer == m_runs[i].first.writer;
    };
    for (std::size_t i = 0; i < m_runs.size(); ++i)
        if (is_used[i] || ends_run(i))
            used.m_runs.push_back(m_runs[i]);
    return used;
}

} // namespace velmo
