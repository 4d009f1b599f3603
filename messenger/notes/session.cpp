#include "messenger/notes/session.h"

#include "core/log.h"
#include "messenger/notes/merge.h"

#include <unicode/uchar.h>
#include <unicode/utf16.h>

#include <algorithm>

namespace velmo::notes {
namespace {

/// How much text fits in the largest frame that the server accepts, in bytes of JSON.
constexpr std::size_t longest_seed = 61'000;

std::size_t json_length(std::u16string_view units) {
    return json::write(json::Value(textop::utf16_to_string(units))).size();
}

/// The first part of a text, as much as the server accepts in one frame. The rest is sent as edits.
std::u16string_view beginning(std::u16string_view text) {
    if (text.size() < longest_seed / 6 || json_length(text) <= longest_seed)
        return text;
    auto length = text.size();
    while (json_length(text.substr(0, length)) > longest_seed)
        length -= length / 8;
    // Don't cut a word in two: merging would treat the first half as a word of its own.
    auto end = length;
    while (end > length / 2 && !u_isUWhiteSpace(text[end - 1]))
        --end;
    if (end > length / 2)
        length = end;
    else if (U16_IS_LEAD(text[length - 1]))
        --length;
    return text.substr(0, length);
}

Selection moved(const Selection& selection, const TextOp& op) {
    const auto [first, second] =
        std::minmax(op.transform_position(selection.first), op.transform_position(selection.second));
    return {std::max<std::int64_t>(first, 0), std::max<std::int64_t>(second, 0)};
}

std::int64_t start_of(const TextOp& op) {
    const auto* before = op.parts().empty() ? nullptr : std::get_if<Retain>(&op.parts().front());
    return before ? static_cast<std::int64_t>(before->count) : 0;
}
std::int64_t end_of(const TextOp& op) {
    const auto* behind = op.parts().empty() ? nullptr : std::get_if<Retain>(&op.parts().back());
    return static_cast<std::int64_t>(op.target_len() - (behind ? behind->count : 0));
}

bool removes_space(const TextOp& op, std::u16string_view text) {
    for (const auto& part : op.parts()) {
        if (std::holds_alternative<Insert>(part))
            continue;
        const auto* remove = std::get_if<Delete>(&part);
        const auto count = remove ? remove->count : std::get<Retain>(part).count;
        if (remove &&
            std::ranges::any_of(text.substr(0, count), [](char16_t unit) { return u_isUWhiteSpace(unit); }))
            return true;
        text.remove_prefix(count);
    }
    return false;
}

/// Where an edit inserts a word that begins there.
std::set<std::size_t> begun_words(const TextOp& op, std::u16string_view text) {
    std::set<std::size_t> begun;
    std::size_t at = 0;
    for (const auto& part : op.parts()) {
        if (std::holds_alternative<Insert>(part)) {
            if (at == 0 || u_isUWhiteSpace(text[at - 1]))
                begun.insert(at);
            continue;
        }
        const auto* remove = std::get_if<Delete>(&part);
        at += remove ? remove->count : std::get<Retain>(part).count;
    }
    return begun;
}

/// Moves a new word in front of a word that begins with the same letters, instead of into it: somebody else
/// may be deleting that word.
TextOp at_word_start(const TextOp& op, std::u16string_view text) {
    const auto& parts = op.parts();
    const auto* before = parts.size() > 1 ? std::get_if<Retain>(&parts[0]) : nullptr;
    const auto* insert = before ? std::get_if<Insert>(&parts[1]) : nullptr;
    if (!insert || (parts.size() > 2 && !std::holds_alternative<Retain>(parts[2])))
        return op;
    const auto& units = insert->units;
    std::size_t back = 0;
    while (back < units.size() && back < before->count && !u_isUWhiteSpace(text[before->count - back - 1]))
        if (text[before->count - back - 1] != units[units.size() - back - 1])
            return op;
        else
            ++back;
    const auto at = before->count - back;
    if (at > 0 && !u_isUWhiteSpace(text[at - 1]))
        return op;
    TextOp moved;
    moved.retain(at);
    moved.insert(units.substr(units.size() - back) + units.substr(0, units.size() - back));
    moved.retain(text.size() - at);
    return moved;
}

/// What a merge changes in the user's text and in the server's, also when the user typed meanwhile.
std::pair<TextOp, TextOp> with_typed(const Merged& merged, std::u16string_view before,
                                     std::u16string_view now) {
    const auto typed = notes::diff(before, now);
    if (typed.is_noop())
        return {merged.change, merged.missing};
    auto both = typed.transform(merged.change);
    return {std::move(both->second), merged.missing.compose(both->first).value()};
}

/// Moves the end of what the user wrote last. What others write there goes behind it.
void move_end(std::optional<std::int64_t>& end, const TextOp& op) {
    if (end)
        end = op.transform_position(*end - 1) + 1;
}

std::optional<TextOp> after(std::optional<TextOp> first, const TextOp& next) {
    return first ? first->compose(next) : next;
}

} // namespace

Session::Session(std::string pad, std::u16string_view text, Version known)
    : m_pad_id(std::move(pad)), m_pad(textop::utf16_to_string(text)), m_known(std::move(known)) {}

json::Object Session::join() {
    disconnect();
    m_joining = true;
    m_too_long = false;
    const auto text = beginning(m_pad.text());
    m_offer = {
        .text = std::u16string(text), .is_whole = text.size() == m_pad.text().size(), .known = m_known};
    return {{"t", "pad-join"}, {"pad", m_pad_id}, {"seed", textop::utf16_to_string(text)}};
}

bool Session::leave() {
    const bool was_connected = m_connected;
    m_unsent = m_unsent || (m_connected && m_pad.has_pending());
    const bool others_know = m_connected && !m_people.empty();
    disconnect();
    if (others_know) // The last edit is already on its way to the others.
        m_last->left = m_pad.text();
    return was_connected;
}

void Session::disconnect() {
    if (m_connected) {
        m_last = there();
        m_last->is_over = true;
        // An edit that is still on its way may arrive, but nobody will confirm it.
        if (const auto& edit = m_pad.outstanding(); edit && !m_people.empty())
            m_last->sent = edit->apply(m_pad.server_text());
    }
    m_joining = false;
    m_connected = false;
    m_people.clear();
    m_is_first = true;
    m_sent_selection.reset();
}

Lesson Session::there() const {
    Lesson lesson{.visit = *m_visit, .server_text = m_pad.server_text(), .known = {}};
    lesson.visit.people.clear();
    for (const auto& [key, person] : m_people)
        lesson.visit.people.insert(key);
    const bool is_new = !m_has_learned || lesson.server_text != lesson.visit.text.text;
    lesson.others_are_there = is_new && !m_people.empty();
    return lesson;
}

std::optional<Lesson> Session::lesson() const {
    if (!m_last && (!m_connected || (m_has_learned && m_pad.server_text() == m_visit->text.text)))
        return std::nullopt;
    auto lesson = m_last ? *m_last : there();
    lesson.known = m_known;
    return lesson;
}

void Session::learn(Lesson lesson) {
    if (lesson.is_over != m_last.has_value())
        return; // the note was closed in the meantime, which resulted in another lesson
    m_visit = std::move(lesson.visit);
    m_known = std::move(lesson.known);
    if (lesson.is_over) // this is what the text offered since then is based on
        m_offer.known = m_known;
    m_has_learned = true;
    m_last.reset();
}

void Session::mark_known() {
    if (auto next = lesson()) {
        next->work_out();
        learn(std::move(*next));
    }
}

Versions Session::versions(const Arrival& arrival) const {
    Versions versions{.mine = m_pad.text(), .known = m_known};
    if (m_visit && std::ranges::any_of(arrival.visitors, [&](const Visitor& visitor) {
            return m_visit->people.contains(visitor.key);
        }))
        versions.visit = m_visit;
    else if (arrival.revision == 0 && arrival.text == m_offer.text)
        versions.taken = m_offer;
    return versions;
}

Session::Outcome Session::load(const Versions& versions, const Arrival& arrival, const Merged& merged,
                               std::string_view own_account) {
    if (!std::exchange(m_joining, false))
        return {};
    read_people(arrival.visitors, own_account);
    // Somebody is still sending the rest of the text, unless nothing has changed since we last asked.
    if (!m_people.empty() && begins(arrival.text, versions.mine) && m_unfinished != arrival.revision) {
        m_unfinished = arrival.revision;
        return {.people = true, .join = Outcome::Join::Later};
    }
    m_unfinished.reset();
    m_visit = Visit{.text = told(merged.there), .sent = {}};
    m_visit->sent = m_visit->text;
    for (const auto& [key, person] : m_people)
        m_visit->people.insert(key);
    // The person who deleted the words will say so in a moment.
    if (!m_people.empty() && merged.in_doubt && !std::exchange(m_doubted, true))
        return {.people = true, .join = Outcome::Join::Soon};
    m_doubted = false;
    // Words that only the server still has may have been deleted elsewhere.
    m_unsent |= !merged.missing.is_noop() || (m_people.empty() && !merged.change.is_noop());

    const auto [change, missing] = with_typed(merged, versions.mine, m_pad.text());
    Outcome outcome{.text = !change.is_noop(), .people = true};
    if (outcome.text)
        take_in(change);
    m_connected = true;
    m_pad.load(textop::utf16_to_string(arrival.text), arrival.revision, false);
    send(m_pad.local_edit(missing), outcome.frames);
    // Read them again, since their carets are positions in the server's text.
    read_people(arrival.visitors, own_account);
    m_merging = m_pad.has_pending();
    m_has_learned = false;
    send_selection(outcome.frames);
    return outcome;
}

bool Session::begins(std::u16string_view part, std::u16string_view whole) {
    return part.size() < whole.size() && part.size() >= longest_seed / 7 && whole.starts_with(part);
}

Session::Outcome Session::on_frame(const json::Object& frame, std::string_view own_account) {
    const auto type = frame.text("t").value_or("");
    const auto revision = frame.integer("rev");
    if (type == "error")
        return refused(frame.text("code").value_or(""));
    if (!m_connected)
        return {}; // The server's text is still to come, and already includes this.
    if (type == "pad-op")
        return take_op(frame);
    if (type == "pad-ack" && revision)
        return acknowledged(static_cast<std::uint64_t>(*revision));
    Outcome outcome;
    if (type == "pad-stale" && revision) {
        send(m_pad.resend(static_cast<std::uint64_t>(*revision)), outcome.frames);
    } else if (type == "pad-sel") {
        const auto person = m_people.find(std::string(frame.text("s").value_or("")));
        if (person != m_people.end()) {
            person->second.selection = here(selection_of(frame.find("sel")));
            outcome.people = true;
        }
    } else if (type == "pad-people") {
        const auto before = m_people;
        read_people(visitors(frame.array("people")), own_account);
        m_has_learned = false;
        for (const auto& [key, person] : m_people)
            if (!before.contains(key))
                outcome.newcomers.push_back(person.account);
        outcome.people = true;
    }
    return outcome;
}

Session::Outcome Session::refused(std::string_view code) {
    using Join = Outcome::Join;
    disconnect();
    m_too_long = code == "too_long"; // Asking again is pointless until the text is shorter.
    return {.people = true, .join = m_too_long ? Join::No : code == "bad_op" ? Join::Now : Join::Later};
}

Session::Outcome Session::take_op(const json::Object& frame) {
    const auto* value = frame.find("op");
    const auto op = value ? TextOp::from_json(*value) : std::nullopt;
    const auto revision = frame.integer("rev");
    if (!op || !revision)
        return {};
    if (op->target_len() > longest_on_server)
        return {.join = Outcome::Join::Now};
    if (auto met = meeting(*op, static_cast<std::uint64_t>(*revision)))
        return {.meeting = std::move(met)};
    return others_wrote(server_edit(*op, static_cast<std::uint64_t>(*revision)));
}

Session::Outcome Session::others_wrote(const std::optional<TextOp>& applied) {
    if (!applied)
        return {.join = Outcome::Join::Now};
    take_in(*applied);
    m_selection_met_edit = m_sent_selection.has_value();
    return {.text = true, .people = true};
}

Session::Outcome Session::settle(const Meeting& meeting, const std::optional<Merged>& merged) {
    if (!m_connected || m_pad.server_text() != meeting.before)
        return {}; // the note was closed in the meantime
    if (!merged)
        return others_wrote(server_edit(meeting.theirs, meeting.revision));
    const auto [change, missing] = with_typed(*merged, *meeting.mine.apply(meeting.before), m_pad.text());
    move_end(m_written_to, meeting.theirs);
    m_pad.merge(*meeting.theirs.apply(meeting.before), meeting.revision, missing);
    return others_wrote(change);
}

Session::Outcome Session::acknowledged(std::uint64_t revision) {
    Outcome outcome;
    if (const auto& edit = m_pad.outstanding())
        m_written_to = end_of(*edit);
    send(m_pad.ack(revision), outcome.frames);
    if (!m_pad.has_pending())
        m_merging = false;
    send_selection(outcome.frames);
    return outcome;
}

bool Session::goes_on() const {
    return m_pad.outstanding() && start_of(*m_pad.outstanding()) == m_written_to;
}

std::optional<TextOp> Session::server_edit(const TextOp& op, std::uint64_t revision) {
    const bool first = goes_on();
    move_end(m_written_to, op);
    const auto server_text = op.apply(m_pad.server_text());
    if (!server_text || !m_pad.outstanding() || first)
        return m_pad.server_op(op, revision);
    // The user has started typing right after a word that somebody else is still writing. Keep that word
    // whole.
    auto both = op.transform(m_pad.pending());
    m_pad.merge(*server_text, revision, both->second);
    return std::move(both->first);
}

std::optional<Meeting> Session::meeting(const TextOp& theirs, std::uint64_t revision) const {
    const auto& before = m_pad.server_text();
    if (!m_pad.has_pending() || theirs.base_len() != before.size())
        return std::nullopt;
    auto mine = m_pad.pending();
    const auto one = begun_words(theirs, before), other = begun_words(mine, before);
    if (!m_merging && !removes_space(theirs, before) && !removes_space(mine, before) &&
        std::ranges::none_of(one, [&](std::size_t place) { return other.contains(place); }))
        return std::nullopt;
    return Meeting{.before = before,
                   .theirs = theirs,
                   .mine = std::move(mine),
                   .revision = revision,
                   .may_be_same = m_merging,
                   .goes_on = goes_on()};
}

Session::Outcome Session::take_in(std::u16string_view before, TextOp change) {
    if (const auto typed = notes::diff(before, m_pad.text()); !typed.is_noop())
        change = std::move(typed.transform(change)->second);
    Outcome outcome{.text = !change.is_noop()};
    if (outcome.text) {
        send(m_pad.local_edit(change), outcome.frames);
        m_merging = true;
        take_in(change);
    }
    return outcome;
}

bool Session::edit(const TextOp& typed, Frames& frames) {
    auto op = typed;
    if (m_unseen) {
        auto both = typed.transform(*m_unseen);
        if (!both)
            return false;
        if (start_of(both->first) != m_typed_to) { // begins behind a word that somebody else is still writing
            both = m_unseen->transform(typed);
            std::swap(both->first, both->second);
        }
        op = std::move(both->first);
        m_unseen = std::move(both->second);
    }
    if (op.base_len() != m_pad.text().size())
        return false;
    send(m_pad.local_edit(at_word_start(op, m_pad.text())), frames);
    m_typed_to = end_of(op);
    move_selections(op);
    m_unsent = true;
    return true;
}

std::optional<TextOp> Session::take_edit() { return std::exchange(m_unseen, std::nullopt); }

void Session::select(std::optional<Selection> selection, Frames& frames) {
    m_selection = selection && m_unseen ? moved(*selection, *m_unseen) : selection;
    send_selection(frames);
}

Session::Frames Session::repeat_selection() {
    Frames frames;
    if (std::exchange(m_selection_met_edit, false))
        m_sent_selection.reset();
    if (m_selection)
        send_selection(frames);
    return frames;
}

void Session::take_in(const TextOp& op) {
    move_end(m_typed_to, op);
    m_unseen = after(std::move(m_unseen), op);
    move_selections(op);
}

/// Adjusts all selections to an edit, in the same way as the server.
void Session::move_selections(const TextOp& op) {
    for (auto& [key, person] : m_people)
        if (person.selection)
            person.selection = moved(*person.selection, op);
    for (auto* own : {&m_selection, &m_sent_selection})
        if (*own)
            *own = moved(**own, op);
}

void Session::send(const std::optional<PadState::Outgoing>& edit, Frames& frames) {
    if (!edit || !m_connected)
        return;
    if (auto op = edit->op.to_json())
        frames.push_back({{"t", "pad-op"}, {"pad", m_pad_id}, {"base", edit->base}, {"op", std::move(*op)}});
    else
        log::warn("velmo_messenger::notes", "a shared note's edit that isn't text: not sent");
}

/// Sends the selection, but only while the server has the text that it refers to.
void Session::send_selection(Frames& frames) {
    if (!m_connected || m_pad.has_pending() || m_selection == m_sent_selection)
        return;
    m_sent_selection = m_selection;
    auto ends =
        m_selection ? json::Value(json::Array{m_selection->first, m_selection->second}) : json::Value();
    frames.push_back({{"t", "pad-sel"}, {"pad", m_pad_id}, {"sel", std::move(ends)}});
}

void Session::read_people(const std::vector<Visitor>& visitors, std::string_view own_account) {
    m_people.clear();
    m_is_first = visitors.empty() || visitors.front().account == own_account;
    for (const auto& visitor : visitors)
        if (visitor.account != own_account)
            m_people[visitor.key] = {.account = visitor.account, .selection = here(visitor.selection)};
}

std::optional<Selection> Session::here(const std::optional<Selection>& selection) const {
    if (!selection)
        return std::nullopt;
    return Selection(m_pad.map_position(selection->first), m_pad.map_position(selection->second));
}

} // namespace velmo::notes
