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

std::optional<TextOp> after(std::optional<TextOp> first, const TextOp& next) {
    return first ? first->compose(next) : next;
}

} // namespace

Session::Session(std::string pad, std::string_view text, std::string_view common, bool unsent,
                 std::vector<std::string> readers)
    : m_pad_id(std::move(pad)), m_readers(std::move(readers)), m_pad(text),
      m_common(textop::string_to_utf16(common)), m_told{m_pad.text()}, m_known{{.text = m_common}},
      m_unsent(unsent) {}

json::Object Session::join() {
    disconnect();
    m_joining = true;
    m_too_long = false;
    m_seed = beginning(m_pad.text());
    return {{"t", "pad-join"}, {"pad", m_pad_id}, {"seed", textop::utf16_to_string(m_seed)}};
}

bool Session::leave() {
    const bool was_connected = m_connected;
    m_unsent = m_unsent || (m_connected && m_pad.has_pending());
    disconnect();
    return was_connected;
}

void Session::disconnect() {
    if (std::exchange(m_joining, false))
        note_told(m_seed);
    m_told = told();
    m_connected = false;
    for (auto& [key, person] : std::exchange(m_people, {}))
        note_gone(key, std::move(person));
    m_sent_selection.reset();
}

/// Of the edits since, at most one has left this PC.
std::vector<std::u16string> Session::told() const {
    auto told = m_told;
    if (m_connected) {
        told.push_back(m_pad.server_text());
        if (const auto& edit = m_pad.outstanding())
            told.push_back(edit->apply(m_pad.server_text()).value_or(m_pad.text()));
    }
    return told;
}

Versions Session::versions() const {
    return {.mine = m_pad.text(),
            .common = m_common,
            .told = told(),
            .seed = m_seed,
            .readers = m_readers,
            .revision = m_pad.revision(),
            .last_seen = m_last_seen};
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
    m_unsent |= !merged.missing.is_noop();

    // Add what the user typed during the merge.
    auto change = merged.change;
    auto missing = merged.missing;
    if (const auto typed = notes::diff(versions.mine, m_pad.text()); !typed.is_noop()) {
        auto both = typed.transform(change);
        missing = missing.compose(both->first).value();
        change = std::move(both->second);
    }
    Outcome outcome{.text = !change.is_noop(), .people = true};
    if (outcome.text)
        take_in(change);
    m_connected = true;
    m_pad.load(textop::utf16_to_string(arrival.text), arrival.revision, false);
    note_common();
    send(m_pad.local_edit(missing), outcome.frames);
    // Again, since their carets are positions in the server's text.
    read_people(arrival.visitors, own_account);
    m_merging = m_pad.has_pending();
    m_told.clear();
    send_selection(outcome.frames);
    return outcome;
}

bool Session::begins(std::u16string_view part, std::u16string_view whole) {
    return part.size() < whole.size() && part.size() >= longest_seed / 7 && whole.starts_with(part);
}

Session::Outcome Session::take(const json::Object& frame, std::string_view own_account) {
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
            person->second.had = m_pad.server_text();
            outcome.people = true;
        }
    } else if (type == "pad-people") {
        read_people(visitors(frame.array("people")), own_account);
        note_common();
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
    const auto applied = op->target_len() > longest_on_server
                             ? std::nullopt
                             : server_edit(*op, static_cast<std::uint64_t>(*revision));
    if (!applied)
        return {.join = Outcome::Join::Now};
    take_in(*applied);
    m_selection_met_edit = m_sent_selection.has_value();
    note_common();
    return {.text = true, .people = true};
}

Session::Outcome Session::acknowledged(std::uint64_t revision) {
    Outcome outcome;
    if (const auto& edit = m_pad.outstanding())
        m_written_to = end_of(*edit);
    send(m_pad.ack(revision), outcome.frames);
    if (!m_pad.has_pending()) {
        m_merging = false;
        m_told.clear();
    }
    note_common();
    send_selection(outcome.frames);
    return outcome;
}

std::optional<TextOp> Session::server_edit(const TextOp& op, std::uint64_t revision) {
    const auto before = m_pad.server_text(), ours = m_pad.text();
    const auto server_text = op.apply(before);
    if (server_text && m_merging && write_the_same(op, notes::diff(before, ours))) {
        const auto merged = notes::merge(with_arrived(before, ours, *server_text), ours, *server_text);
        m_pad.merge(*server_text, revision, notes::diff(*server_text, merged));
        return notes::diff(ours, merged);
    }
    const auto written_to = m_written_to;
    if (m_written_to) // What others write at this position goes behind the user's text.
        m_written_to = op.transform_position(*m_written_to - 1) + 1;
    if (!server_text || !m_pad.outstanding() || start_of(*m_pad.outstanding()) == written_to)
        return m_pad.server_op(op, revision);
    // The user has started typing right after a word that somebody else is still writing. Keep that word
    // whole.
    auto both = op.transform(m_pad.pending());
    m_pad.merge(*server_text, revision, both->second);
    return std::move(both->first);
}

Copy Session::copy(std::string_view writer, std::u16string text,
                   const std::function<bool(std::u16string_view)>& is_made_of) {
    Copy copy{
        .writer = std::string(writer), .text = std::move(text), .before = m_common, .sure = !m_met_others};
    const auto known = std::ranges::find_if(m_known.rbegin(), m_known.rend(), [&](const Known& known) {
        return known.copy_of == writer || is_made_of(known.text);
    });
    if (is_made_of(m_pad.text()))
        std::tie(copy.before, copy.sure) = std::pair(m_pad.text(), true);
    else if (known != m_known.rend())
        std::tie(copy.before, copy.sure) = std::pair(known->text, true);
    else if (const auto seen = m_last_seen.find(writer); seen != m_last_seen.end())
        std::tie(copy.before, copy.sure) = std::pair(seen->second.text, true);
    note_known({.text = copy.text, .copy_of = std::string(writer)});
    return copy;
}

Session::Outcome Session::load(const Versions& versions, const Copy& copy, const MergedCopy& merged) {
    auto change = notes::diff(versions.mine, merged.text);
    if (const auto typed = notes::diff(versions.mine, m_pad.text()); !typed.is_noop())
        change = std::move(typed.transform(change)->second);
    if (m_people.empty())
        m_common = merged.common;
    m_unsent |= merged.text != copy.text;
    Outcome outcome{.text = !change.is_noop()};
    if (outcome.text) {
        note_told(merged.common);
        send(m_pad.local_edit(change), outcome.frames);
        m_merging = true;
        take_in(change);
    }
    return outcome;
}

bool Session::is_here(std::string_view account) const {
    return std::ranges::any_of(m_people,
                               [&](const auto& person) { return person.second.account == account; });
}

bool Session::edit(const TextOp& typed, Frames& frames) {
    auto op = typed;
    if (m_unseen) {
        auto both = typed.transform(*m_unseen);
        if (!both)
            return false;
        op = std::move(both->first);
        m_unseen = std::move(both->second);
    }
    if (op.base_len() != m_pad.text().size())
        return false;
    send(m_pad.local_edit(op), frames);
    move_selections(op);
    m_unsent = true;
    return true;
}

std::optional<TextOp> Session::take_edit() { return std::exchange(m_unseen, std::nullopt); }

void Session::select(Selection selection, Frames& frames) {
    m_selection = m_unseen ? moved(selection, *m_unseen) : selection;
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
    frames.push_back({{"t", "pad-sel"},
                      {"pad", m_pad_id},
                      {"sel", json::Value(json::Array{m_selection->first, m_selection->second})}});
}

void Session::read_people(const std::vector<Visitor>& visitors, std::string_view own_account) {
    auto before = std::exchange(m_people, {});
    for (const auto& [key, account, selection] : visitors) {
        if (account == own_account)
            continue;
        auto& person = m_people[key];
        if (const auto known = before.find(key); known != before.end())
            person.had = std::move(known->second.had);
        else if (const auto last = m_last_seen.find(account); last != m_last_seen.end())
            person.had = last->second.text;
        person.account = account;
        person.selection = here(selection);
    }
    for (auto& [key, person] : before)
        if (!m_people.contains(key))
            note_gone(key, std::move(person));
}

void Session::note_gone(const std::string& key, Person person) {
    if (m_last_seen.size() < most_visitors || m_last_seen.contains(person.account))
        m_last_seen.insert_or_assign(std::move(person.account), LastSeen{key, std::move(person.had)});
}

std::optional<Selection> Session::here(const std::optional<Selection>& selection) const {
    if (!selection)
        return std::nullopt;
    return Selection(m_pad.map_position(selection->first), m_pad.map_position(selection->second));
}

void Session::note_common() {
    if (m_people.empty())
        return;
    if (m_common != m_pad.server_text())
        note_known({.text = m_pad.server_text()});
    m_common = m_pad.server_text();
    m_met_others = true;
}

void Session::note_told(const std::u16string& text) {
    if (std::ranges::find(m_told, text) != m_told.end())
        return;
    if (m_told.size() >= 10)
        m_told.erase(m_told.begin());
    m_told.push_back(text);
}

void Session::note_known(Known known) {
    if (m_known.size() == 20)
        m_known.erase(m_known.begin());
    m_known.push_back(std::move(known));
}

} // namespace velmo::notes
