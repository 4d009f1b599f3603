#include "messenger/notes/versions.h"

#include "messenger/notes/merge.h"

#include <algorithm>

namespace velmo::notes {
namespace {

/// What they lack of this text, they deleted: they had it before.
std::u16string had_there(const Versions& versions, const Arrival& arrival) {
    const auto& [mine, common, told, seed, readers, revision, last_seen] = versions;
    const bool readers_are_there = std::ranges::any_of(arrival.visitors, [&](const Visitor& visitor) {
        return std::ranges::count(readers, visitor.account) > 0;
    });
    if (last_seen.empty() && arrival.revision > 0 && readers_are_there)
        return common;
    std::vector<std::u16string_view> had{arrival.text};
    for (const auto& [key, account, selection] : arrival.visitors) {
        const auto person = last_seen.find(account);
        if (person == last_seen.end())
            continue;
        if (person->second.key == key && arrival.revision >= revision)
            return common; // They have been there all the time.
        // Mostly they all had the same.
        if (std::ranges::find(had, person->second.text) == had.end())
            had.push_back(person->second.text);
    }
    return shared(common, had);
}

/// What two texts come from, when the other one may also have got some of the user's words.
std::u16string origin(std::u16string had, const std::vector<std::u16string>& told,
                      std::u16string_view theirs) {
    for (const auto& text : told)
        had = with_arrived(had, text, theirs);
    return had;
}

} // namespace

std::optional<Selection> selection_of(const json::Value* value) {
    const auto* ends = value ? value->as_array() : nullptr;
    if (!ends || ends->size() != 2)
        return std::nullopt;
    const auto first = (*ends)[0].as_integer(), second = (*ends)[1].as_integer();
    if (!first || !second || *first < 0 || *second < 0)
        return std::nullopt;
    return Selection(std::minmax(*first, *second));
}

std::vector<Visitor> visitors(const json::Array* people) {
    std::vector<Visitor> visitors;
    for (const auto& entry : people ? *people : json::Array()) {
        const auto* person = entry.as_object();
        const auto key = person ? person->text("s") : std::nullopt;
        const auto account = person ? person->text("a") : std::nullopt;
        if (key && account && visitors.size() < most_visitors)
            visitors.push_back({.key = std::string(*key),
                                .account = std::string(*account),
                                .selection = selection_of(person->find("sel"))});
    }
    return visitors;
}

std::optional<Arrival> arrival(const json::Object& frame) {
    auto text = textop::string_to_utf16(frame.text("text").value_or(""));
    if (frame.text("t") != "pad" || text.size() > longest_on_server)
        return std::nullopt;
    return Arrival{
        .text = std::move(text),
        .revision = static_cast<std::uint64_t>(std::max<std::int64_t>(frame.integer("rev").value_or(0), 0)),
        .visitors = visitors(frame.array("people"))};
}

Merged merge(const Versions& versions, const Arrival& arrival) {
    const auto& mine = versions.mine;
    const bool is_seed = arrival.revision == 0 && arrival.text == versions.seed;
    Merged merged{.text = mine, .change = {}, .missing = {}};
    if (arrival.text != mine && !is_seed)
        merged.text =
            merge(origin(had_there(versions, arrival), versions.told, arrival.text), mine, arrival.text);
    merged.change = diff(mine, merged.text);
    merged.missing = diff(arrival.text, merged.text);
    return merged;
}

MergedCopy merge(const Versions& versions, const Copy& copy) {
    const auto before = copy.sure ? copy.before : shared(copy.before, copy.text);
    const auto& [mine, common] = std::tie(versions.mine, versions.common);
    const auto joined = [&](const std::u16string& text, const std::vector<std::u16string>& told) {
        return merge(origin(before, told, copy.text), text, copy.text);
    };
    // The words may stand in another order here: two PCs merged them at the same time.
    const bool brings_nothing = has_all_words(mine, copy.text) && has_all_words(copy.text, before);
    return {.text = brings_nothing ? mine : joined(mine, versions.told), .common = joined(common, {common})};
}

} // namespace velmo::notes
