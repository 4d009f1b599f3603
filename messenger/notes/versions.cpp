#include "messenger/notes/versions.h"

#include <algorithm>
#include <tuple>

namespace velmo::notes {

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

void Lesson::work_out() {
    if (server_text != visit.text.text)
        visit.text = told(changed(visit.text, server_text));
    visit.sent = visit.text;
    if (others_are_there)
        known = told(merge(visit.text, known));
    if (sent) {
        visit.sent = told(merge(visit.text, known_version(*sent)));
        known = told(merge(known, known_version(*sent)));
    }
    if (left)
        known = told(changed(known, *left));
}

Merged merge(const Versions& versions, const Arrival& arrival) {
    if (const auto& offer = versions.taken)
        return {.text = versions.mine,
                .change = diff(versions.mine, versions.mine),
                .missing = diff(arrival.text, versions.mine),
                .there =
                    offer->is_whole ? changed(offer->known, offer->text) : found(offer->known, offer->text)};
    const auto mine = changed(versions.known, versions.mine);
    const auto& [known, visit] = std::tie(versions.known, versions.visit);
    auto theirs = found(visit ? visit->sent : known, arrival.text);
    if (visit) // Words of that version that are missing now were deleted there.
        theirs = merge(theirs, changed(visit->text, arrival.text));
    Merged merged{.text = merge(theirs, mine).text, .change = {}, .missing = {}, .there = {}};
    merged.change = diff(versions.mine, merged.text);
    merged.missing = diff(arrival.text, merged.text);
    merged.in_doubt = !visit && lacks_known(theirs, mine);
    merged.there = theirs;
    return merged;
}

std::optional<Merged> merge(const Meeting& meeting) {
    const auto& [before, theirs, mine, revision, may_be_same, goes_on] = meeting;
    const auto server_text = *theirs.apply(before), text = *mine.apply(before);
    if (!may_be_same || !write_the_same(theirs, mine)) {
        // Which one comes first where both insert something depends on where the user has just written.
        const auto theirs_first = *theirs.transform(mine)->second.apply(server_text);
        const auto mine_first = *mine.transform(theirs)->second.apply(text);
        if (!has_new_words(theirs_first, {server_text, text}) &&
            !has_new_words(mine_first, {server_text, text}))
            return std::nullopt;
    }
    const auto common = known_version(before);
    const auto one = changed(common, server_text), other = changed(common, text);
    Merged merged{.text = goes_on ? merge(other, one).text : merge(one, other).text,
                  .change = {},
                  .missing = {},
                  .there = {}};
    merged.change = diff(text, merged.text);
    merged.missing = diff(server_text, merged.text);
    return merged;
}

} // namespace velmo::notes
