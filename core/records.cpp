#include "core/records.h"

#include "core/text.h"

#include <algorithm>

namespace velmo {

FileCore FileRef::core() const {
    return {.id = id,
            .name = name,
            .mime = mime,
            .size = size,
            .kind = kind,
            .sha256 = sha256,
            .thumb = thumb,
            .duration = duration,
            .sticker = sticker};
}

FileRef FileRef::from_core(FileCore core) {
    FileRef file;
    file.id = std::move(core.id);
    file.name = std::move(core.name);
    file.mime = std::move(core.mime);
    file.size = core.size;
    file.kind = std::move(core.kind);
    file.sha256 = std::move(core.sha256);
    file.thumb = std::move(core.thumb);
    file.duration = core.duration;
    file.sticker = std::move(core.sticker);
    return file;
}

std::optional<PollSpec> PollSpec::normalize() const {
    PollSpec poll;
    poll.q = text::clip(text::trim(q), longest_question);
    std::vector<std::string> seen;
    for (const auto& option : opts) {
        auto cleaned = text::clip(text::trim(option), longest_option);
        auto lower = text::lower(cleaned);
        if (cleaned.empty() || std::ranges::count(seen, lower) > 0)
            continue;
        if (seen.size() == most_options)
            return std::nullopt;
        seen.push_back(std::move(lower));
        poll.opts.push_back(std::move(cleaned));
    }
    if (poll.q.empty() || poll.opts.size() < fewest_options)
        return std::nullopt;
    if (multi == true)
        poll.multi = true;
    return poll;
}

std::vector<std::int64_t> PollSpec::clean_choices(const std::vector<std::int64_t>& choices) const {
    std::vector<std::int64_t> kept;
    std::vector<bool> is_kept(opts.size());
    for (auto choice : choices) {
        if (choice < 0 || std::cmp_greater_equal(choice, opts.size()) || is_kept[choice])
            continue;
        is_kept[choice] = true;
        kept.push_back(choice);
        if (multi != true)
            return kept;
    }
    std::ranges::sort(kept);
    return kept;
}

} // namespace velmo
