#include "messenger/notes/session.h"

#include "core/log.h"
#include "core/secret.h"
#include "messenger/notes/twins.h"

#include <algorithm>
#include <bit>

namespace velmo::notes {
namespace {

/// The server accepts no larger frames about notes, in bytes.
constexpr std::size_t largest_frame = 61'440;
/// How many letters to try first. Most texts take one or two bytes for each.
constexpr std::size_t most_at_once = 30'000;

/// Not 0, which stands for no letter.
std::uint64_t new_writer() {
    return (std::bit_cast<std::uint64_t>(random_bytes<8>()) & ~LetterName::made_up) | 1;
}

Selection moved(const Selection& selection, const TextOp& op) {
    return std::minmax(op.transform_position(selection.first), op.transform_position(selection.second));
}

} // namespace

Session::Session(std::string pad, StoredNote note) : m_pad(std::move(pad)), m_note(std::move(note)) {}

/// The first part of a long text; the rest follows as edits.
json::Object Session::join() {
    disconnect();
    m_joining = true;
    m_too_long = false;
    for (auto most = most_at_once;; most /= 2) {
        const auto seed = most > 0 ? SharedText().towards(m_note.text, most) : SharedText();
        json::Object frame{{"t", "pad-join"},
                           {"pad", m_pad},
                           {"seed", textop::utf16_to_string(seed.units())},
                           {"runs", seed.names()}};
        if (json::write(frame).size() <= largest_frame)
            return frame;
    }
}

json::Object Session::leave() {
    disconnect();
    m_was_refused = false;
    return {{"t", "pad-leave"}, {"pad", m_pad}, {"runs", ""}};
}

void Session::disconnect() {
    remember_there();
    if (m_connected) // Others know which names would follow, and could use them.
        m_next = {};
    m_joining = m_connected = m_is_apart = false;
    m_sent.reset();
    m_people.clear();
    m_sent_selection.reset();
}

/// Whoever leaves may tell others of the text that they had in common.
void Session::remember_there() {
    if (m_connected && !m_people.empty())
        remember(m_note, m_there);
}

Session::Outcome Session::on_frame(const json::Object& frame, std::string_view own_account) {
    const auto type = frame.text("t").value_or("");
    const auto revision = frame.integer("rev");
    if (m_is_apart)
        return {};
    if (type == "error")
        return on_refusal(frame.text("code").value_or(""));
    if (type == "pad")
        return on_text(frame, own_account);
    if (!m_connected)
        return {}; // The server's text is still to come, and already includes this.
    if (type == "pad-op")
        return on_edit(frame);
    Outcome outcome;
    if ((type == "pad-ack" || type == "pad-stale") && revision) {
        if (type == "pad-ack" && m_sent)
            m_there = std::move(*m_sent);
        m_sent.reset();
        m_was_refused = false;
        m_revision = std::max(m_revision, static_cast<std::uint64_t>(*revision));
        send_news(outcome.frames);
        send_selection(outcome.frames);
    } else if (type == "pad-sel") {
        const auto person = m_people.find(std::string(frame.text("s").value_or("")));
        if (person != m_people.end()) {
            person->second.selection = here(frame.find("sel"));
            outcome.people = true;
        }
    } else if (type == "pad-people") {
        remember_there();
        read_people(frame.array("people"), own_account);
        outcome.people = true;
    }
    return outcome;
}

Session::Outcome Session::on_text(const json::Object& frame, std::string_view own_account) {
    const auto text = textop::string_to_utf16(frame.text("text").value_or(""));
    if (text.size() > longest_on_server || m_note.text.units().size() > longest_together)
        return {};
    auto there = SharedText::read(text, frame.text("runs").value_or(""));
    m_joining = m_too_long = false;
    if (!there) {
        Outcome outcome{.people = true};
        stay_apart(outcome.frames);
        return outcome;
    }
    m_there = std::move(*there);
    m_revision = static_cast<std::uint64_t>(std::max<std::int64_t>(frame.integer("rev").value_or(0), 0));
    m_connected = true;
    auto outcome = merge_there();
    read_people(frame.array("people"), own_account);
    outcome.people = true;
    return outcome;
}

Session::Outcome Session::on_edit(const json::Object& frame) {
    const auto* value = frame.find("op");
    const auto op = value ? TextOp::from_json(*value) : std::nullopt;
    const auto revision = frame.integer("rev");
    if (!op || !revision)
        return {};
    if (op->target_len() > longest_on_server || !m_there.apply(*op, frame.text("runs").value_or("")))
        return {.frames = {join()}, .people = true};
    m_revision = static_cast<std::uint64_t>(*revision);
    m_selection_met_edit = m_sent_selection.has_value();
    return merge_there();
}

Session::Outcome Session::on_refusal(std::string_view code) {
    disconnect();
    m_too_long = code == "too_long"; // Asking again is pointless until the text is shorter.
    Outcome outcome{.people = true};
    if (code != "bad_op")
        outcome.joins_later = !m_too_long;
    else if (!std::exchange(m_was_refused, true))
        outcome.frames.push_back(join());
    else // Somebody has told others that these letters stand elsewhere.
        stay_apart(outcome.frames);
    return outcome;
}

Session::Outcome Session::merge_there() {
    auto there = m_there;
    if (!m_note.text.agrees_with(there))
        m_note.text = renamed(m_note.text); // The server's can't change.
    const auto before = m_note.text;
    drop_twins(m_note.text, there);
    m_note.text.merge(there);
    m_note.unsent |= m_note.text.units() != before.units();
    return take_in(before);
}

Session::Outcome Session::take_copy(const Envelope& copy) {
    const auto before = m_note.text;
    notes::take_copy(m_note, copy);
    return take_in(before);
}

/// Call this after others have changed the text. The window doesn't know about it yet.
Session::Outcome Session::take_in(const SharedText& before) {
    Outcome outcome;
    if (before.units() != text()) {
        if (!m_shown)
            m_shown = before;
        move_selections(before.edit_to(m_note.text));
        outcome.text = outcome.people = true;
    }
    send_news(outcome.frames);
    send_selection(outcome.frames);
    return outcome;
}

std::optional<TextOp> Session::take_edit() {
    const auto shown = std::exchange(m_shown, std::nullopt);
    return shown ? std::optional(shown->change_to(m_note.text)) : std::nullopt;
}

bool Session::edit(const TextOp& typed, Frames& frames) {
    // Letters with names that were used before would get lost: others take them for known, or for deleted.
    if (m_next.writer == 0 || !m_note.text.is_unused(m_next))
        m_next = {new_writer(), 1};
    const auto before = m_note.text;
    if (!(m_shown ? *m_shown : m_note.text).edit(typed, m_next))
        return false;
    if (m_shown)
        m_note.text.merge(*m_shown);
    move_selections(
        before.edit_to(m_note.text)); // The server gets whole words, which may be more than was typed.
    m_note.unsent = true;
    m_note.is_answered = false;
    send_news(frames);
    return true;
}

void Session::stay_apart(Frames& frames) {
    frames.push_back(leave());
    m_is_apart = true;
}

/// Sends what the server's text lacks. While an edit is on its way, the next one waits.
void Session::send_news(Frames& frames) {
    if (!m_connected || m_sent || m_note.text.is_known_to(m_there))
        return;
    for (auto most = most_at_once; most > 0; most /= 2) {
        auto next = m_there.towards(m_note.text, most);
        const auto op = m_there.edit_to(next);
        auto value = op.to_json();
        if (!value) {
            log::warn("velmo_messenger::notes", "a shared note's edit that isn't text: not sent");
            break;
        }
        json::Object frame{{"t", "pad-op"},
                           {"pad", m_pad},
                           {"base", m_revision},
                           {"op", std::move(*value)},
                           {"runs", next.since(m_there).names()}};
        if (json::write(frame).size() > largest_frame)
            continue;
        m_sent = std::move(next);
        return frames.push_back(std::move(frame));
    }
    stay_apart(frames); // Too much was deleted that the server has never heard of.
}

void Session::select(std::optional<Selection> selection, Frames& frames) {
    m_selection = selection && m_shown ? moved(*selection, m_shown->change_to(m_note.text)) : selection;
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

/// Sends the selection, but only while the server has the text that it refers to.
void Session::send_selection(Frames& frames) {
    if (!m_connected || m_sent || m_selection == m_sent_selection)
        return;
    m_sent_selection = m_selection;
    auto ends =
        m_selection ? json::Value(json::Array{m_selection->first, m_selection->second}) : json::Value();
    frames.push_back({{"t", "pad-sel"}, {"pad", m_pad}, {"sel", std::move(ends)}, {"runs", ""}});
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

void Session::read_people(const json::Array* people, std::string_view own_account) {
    m_people.clear();
    for (const auto& entry : people ? *people : json::Array()) {
        const auto* person = entry.as_object();
        const auto key = person ? person->text("s") : std::nullopt;
        const auto account = person ? person->text("a") : std::nullopt;
        if (key && account && account != own_account && m_people.size() < most_people)
            m_people[std::string(*key)] = {.account = std::string(*account),
                                           .selection = here(person->find("sel"))};
    }
}

/// Translates positions in the server's text.
std::optional<Selection> Session::here(const json::Value* selection) const {
    const auto* ends = selection ? selection->as_array() : nullptr;
    if (!ends || ends->size() != 2)
        return std::nullopt;
    const auto first = (*ends)[0].as_integer(), second = (*ends)[1].as_integer();
    if (!first || !second || *first < 0 || *second < 0)
        return std::nullopt;
    const auto [begin, end] = moved({*first, *second}, m_there.edit_to(m_note.text));
    const auto length = static_cast<std::int64_t>(text().size());
    return Selection(std::min(begin, length), std::min(end, length));
}

} // namespace velmo::notes
