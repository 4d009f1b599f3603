#include "messenger/notes/live_note.h"

#include "core/log.h"
#include "messenger/engine/operate.h"
#include "messenger/engine/sending.h"
#include "messenger/notes/copies.h"
#include "messenger/notes/live_notes.h"
#include "messenger/notes/merge.h"
#include "messenger/notes/stored_note.h"
#include "messenger/records/conversations.h"
#include "messenger/records/names.h"

#include <boost/asio/this_coro.hpp>

#include <algorithm>
#include <array>

namespace velmo::notes {
namespace {

constexpr auto pause_before_saving = std::chrono::milliseconds(800);
/// After this many checks, the text is stored even if the user is still typing.
constexpr int most_pauses = 5;
/// Somebody who types without a pause mustn't keep a copy from being merged.
constexpr int most_merges = 3;

std::uint32_t colour_of(std::string_view account) {
    constexpr std::array<std::uint32_t, 10> colours{0x1f6feb, 0x8250df, 0xbf3989, 0xcf222e, 0xbc4c00,
                                                    0x1a7f37, 0x0e7c86, 0x9a6700, 0x0550ae, 0x8c3b6b};
    std::uint64_t hash = 14695981039346656037U; // FNV-1a
    for (const char byte : account)
        hash = (hash ^ static_cast<unsigned char>(byte)) * 1099511628211U;
    return colours[hash % colours.size()];
}

/// The current session with the server, if it is ready for frames.
std::optional<std::string> session_of(const MessengerState& state) {
    auto session = state.net.session_nonce();
    return state.net.link_state() == LinkState::Online ? session : std::nullopt;
}

Envelope empty_copy(MessengerState& state, std::string_view conversation) {
    auto copy = state.envelope(EnvelopeType::Note);
    copy.conv = conversation;
    return copy;
}

} // namespace

LiveNote::LiveNote(const std::shared_ptr<MessengerState>& state, std::string conversation, std::string pad)
    : conversation(std::move(conversation)), pad(std::move(pad)), m_state(state),
      m_session(this->pad, {}, {}) {}

Result<> LiveNote::load() {
    const auto state = m_state.lock();
    if (m_is_loaded || !state)
        return {};
    std::lock_guard merging(m_merging);
    if (m_is_loaded)
        return {};
    m_stored = TRY(state->store->read([&](sqlite::Connection& db) { return notes::load(db, conversation); }));
    std::lock_guard lock(m_lock);
    m_session = Session(pad, m_stored.text, m_stored.known);
    m_session.set_unsent(m_stored.unsent);
    m_is_loaded = true;
    return {};
}

void LiveNote::show() {
    ++m_windows;
    join();
}

void LiveNote::join() {
    const auto state = m_state.lock();
    if (!state || m_windows == 0)
        return;
    std::lock_guard lock(m_lock);
    const auto session = session_of(*state);
    if (session && (m_joined_in != session || !(m_session.joining() || m_session.connected())))
        join(*state);
}

void LiveNote::join(MessengerState& state) {
    m_joined_in = session_of(state);
    m_awaits_answer = true;
    state.net.send(m_session.join());
}

void LiveNote::mark_answered() {
    std::lock_guard lock(m_lock);
    m_awaits_answer = false;
}

void LiveNote::disconnect() {
    const auto state = m_state.lock();
    std::unique_lock lock(m_lock);
    // The end of a session may be reported after the note was already joined in the next one.
    if (!state || (m_joined_in && m_joined_in == session_of(*state)))
        return;
    m_session.disconnect();
    lock.unlock();
    save_soon(*state);
    state->emit(events::NoteChanged{conversation});
}

void LiveNote::on_frame(const json::Object& frame) {
    const auto state = m_state.lock();
    if (!state)
        return;
    const auto arrived = arrival(frame);
    if (frame.text("t") == "pad-people") {
        std::lock_guard merging(m_merging);
        std::unique_lock lock(m_lock);
        learn(lock); // what the people who were there until now know
        const auto outcome = m_session.on_frame(frame, state->account());
        learn(lock); // and who are there now
        return follow(*state, outcome, std::move(lock));
    }
    if (!arrived) {
        std::unique_lock lock(m_lock);
        auto outcome = m_session.on_frame(frame, state->account());
        if (const auto meeting = std::move(outcome.meeting)) {
            lock.unlock();
            const auto merged = merge(*meeting);
            lock.lock();
            outcome = m_session.settle(*meeting, merged);
        }
        return follow(*state, outcome, std::move(lock));
    }
    std::lock_guard merging(m_merging);
    if (const auto merged = merge_copies(*state); !merged)
        log::warn("velmo_messenger::notes", "can't read copies of a note: {}", merged.error().message());
    std::unique_lock lock(m_lock);
    learn(lock); // what the last visit there left
    // Merges without the lock, since two long texts take longer than the window can wait for it.
    const auto versions = m_session.versions(*arrived);
    lock.unlock();
    const auto merged = merge(versions, *arrived);
    lock.lock();
    follow(*state, m_session.load(versions, *arrived, merged, state->account()), std::move(lock));
}

bool LiveNote::take_copies() {
    const auto state = m_state.lock();
    if (!state)
        return false;
    std::lock_guard merging(m_merging);
    auto taken = merge_copies(*state);
    if (taken)
        taken = save(*state, Others::HearLater);
    if (!taken)
        log::warn("velmo_messenger::notes", "can't take in copies of a note: {}", taken.error().message());
    return m_stored.unsent;
}

Result<> LiveNote::merge_copies(MessengerState& state) {
    const auto copies =
        TRY(state.store->read([&](sqlite::Connection& db) { return waiting_copies(db, conversation); }));
    for (const auto& [row, copy] : copies) {
        if (std::ranges::find(m_taken, row) != m_taken.end())
            continue;
        StoredNote before, merged;
        TextOp change;
        std::unique_lock lock(m_lock);
        // If others write meanwhile, merges again: these may be the same words, and would stand there twice.
        for (int merges = 0; merges == 0 || (merges < most_merges && m_session.text() != before.text);
             ++merges) {
            lock.unlock();
            before = now();
            merged = with_copy(before, copy);
            change = diff(before.text, merged.text);
            lock.lock();
        }
        const auto outcome = m_session.take_in(before.text, std::move(change));
        m_session.set_known(merged.known);
        m_session.set_unsent(merged.unsent || m_session.text() != merged.text);
        m_stored.common = merged.common;
        m_stored.updated_at = merged.updated_at;
        m_taken.push_back(row);
        follow(state, outcome, std::move(lock));
    }
    return {};
}

void LiveNote::learn(std::unique_lock<std::mutex>& lock) {
    if (auto lesson = m_session.lesson()) {
        lock.unlock();
        lesson->work_out();
        forget_oldest(*lesson, m_stored.common);
        lock.lock();
        m_session.learn(std::move(*lesson));
    }
}

StoredNote LiveNote::now() {
    std::unique_lock lock(m_lock);
    learn(lock);
    return {.text = m_session.text(),
            .known = m_session.known(),
            .common = m_stored.common,
            .updated_at = m_stored.updated_at,
            .unsent = m_session.unsent()};
}

void LiveNote::hide() {
    const auto state = m_state.lock();
    if (--m_windows == 0 && state) {
        std::lock_guard lock(m_lock);
        // The server counts us as present even before we get its answer.
        const bool is_asking = m_session.joining();
        const auto session = session_of(*state);
        if (is_asking && m_awaits_answer && session && session == m_joined_in)
            state->notes.expect_late_answer(pad, *session);
        if (m_session.leave() || is_asking)
            state->net.send({{"t", "pad-leave"}, {"pad", pad}});
    }
    leave();
}

void LiveNote::leave() {
    const auto state = m_state.lock();
    if (!state)
        return;
    state->notes.close(*this);
    const auto others = m_windows == 0 ? Others::Hear : Others::HearLater;
    at_once(*state, [note = shared_from_this(), others](MessengerState& state) -> Result<> {
        std::lock_guard merging(note->m_merging);
        TRY(note->save(state, others));
        // If the link came up meanwhile, whoever sends what was written offline looked too early.
        if (note->m_stored.unsent)
            TRY(note->save(state, others));
        state.notes.remove(*note);
        state.wake_outbox();
        return {};
    });
}

std::u16string LiveNote::text() {
    std::lock_guard lock(m_lock);
    m_session.take_edit();
    return m_session.text();
}

Result<> LiveNote::edit(const TextOp& typed) {
    const auto state = m_state.lock();
    if (!state)
        return std::unexpected(MessengerError::Stopped);
    Session::Frames frames;
    {
        std::lock_guard lock(m_lock);
        const auto length = m_session.text().size() + typed.target_len() - typed.base_len();
        if (length > OpenNote::longest && typed.target_len() > typed.base_len())
            return std::unexpected(MessengerError::TooMany);
        if (!m_session.edit(typed, frames))
            return std::unexpected(MessengerError(MessengerError::Failed, "the edit doesn't fit the note"));
        send(*state, frames);
        if (m_session.too_long() && m_session.text().size() <= OpenNote::longest)
            join(*state);
    }
    save_soon(*state);
    return {};
}

std::optional<TextOp> LiveNote::take_edit() {
    std::lock_guard lock(m_lock);
    return m_session.take_edit();
}

void LiveNote::select(std::optional<Selection> selection) {
    const auto state = m_state.lock();
    if (!state)
        return;
    Session::Frames frames;
    std::lock_guard lock(m_lock);
    m_session.select(selection, frames);
    send(*state, frames);
}

bool LiveNote::connected() const {
    std::lock_guard lock(m_lock);
    return m_session.connected();
}

bool LiveNote::is_first() const {
    std::lock_guard lock(m_lock);
    return m_session.is_first();
}

bool LiveNote::too_long() const {
    std::lock_guard lock(m_lock);
    return m_session.too_long();
}

std::vector<NotePerson> LiveNote::people() const {
    const auto state = m_state.lock();
    std::vector<NotePerson> people;
    {
        std::lock_guard lock(m_lock);
        for (const auto& [key, person] : m_session.people())
            people.push_back({.key = key,
                              .account = person.account,
                              .name = {},
                              .colour = colour_of(person.account),
                              .selection = person.selection});
    }
    if (!state || people.empty())
        return people;
    std::vector<AccountId> accounts;
    std::ranges::transform(people, std::back_inserter(accounts), &NotePerson::account);
    const auto known =
        state->store->read([&](sqlite::Connection& db) { return names::display_names(db, accounts); });
    if (known)
        for (auto& person : people)
            person.name = known->at(person.account);
    std::ranges::sort(people, {}, [](const NotePerson& person) { return std::tie(person.name, person.key); });
    return people;
}

/// Sends frames under the lock, to keep them in order. Emits events without it: they only say that something
/// has changed, and a window then asks for the note.
void LiveNote::follow(MessengerState& state, const Session::Outcome& outcome,
                      std::unique_lock<std::mutex> lock) {
    using Join = Session::Outcome::Join;
    send(state, outcome.frames);
    if (outcome.join == Join::Now)
        join(state);
    if (!outcome.newcomers.empty() && m_session.unsent())
        tell(state, outcome.newcomers);
    lock.unlock();
    if ((outcome.join == Join::Soon || outcome.join == Join::Later) && !m_joining.exchange(true))
        state.spawn(join_later(weak_from_this(), std::chrono::seconds(outcome.join == Join::Soon ? 1 : 3)));
    if (outcome.text) {
        state.emit(events::NoteEdit{conversation});
        save_soon(state);
    }
    if (outcome.people)
        state.emit(events::NoteChanged{conversation});
}

void LiveNote::send(MessengerState& state, const Session::Frames& frames) const {
    for (const auto& frame : frames)
        state.net.send(frame);
}

void LiveNote::tell(MessengerState& state, const std::vector<AccountId>& newcomers) const {
    in_turn(
        state,
        [conversation = conversation, newcomers,
         note = StoredNote{.text = m_session.text(), .known = m_session.known(), .common = m_stored.common}](
            MessengerState& state) -> Result<> {
            const auto copy = copy_for_newcomer(empty_copy(state, conversation), note);
            TRY(state.store->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
                for (const auto& newcomer : newcomers) // The server could name anybody.
                    if (TRY(is_recipient(db, conversation, newcomer)) &&
                        !TRY(awaits_copy(db, conversation, newcomer)))
                        TRY(queue_copy(db, {newcomer}, copy));
                return {};
            }));
            state.wake_outbox();
            return {};
        });
}

/// Saves the text once nobody has typed for a moment, not with every key press.
void LiveNote::save_soon(MessengerState& state) {
    ++m_changes;
    if (!m_saving.exchange(true))
        state.spawn(save_after_pause(weak_from_this()));
}

awaitable<void> LiveNote::save_after_pause(std::weak_ptr<LiveNote> weak) {
    asio::steady_timer timer(co_await asio::this_coro::executor);
    std::uint64_t seen = 0;
    for (int pauses = 0; pauses < most_pauses; ++pauses) {
        timer.expires_after(pause_before_saving);
        co_await timer.async_wait(use_awaitable);
        const auto note = weak.lock();
        if (!note)
            co_return;
        if (std::exchange(seen, note->m_changes) == seen)
            break;
    }
    const auto note = weak.lock();
    const auto state = note ? note->m_state.lock() : nullptr;
    if (!state)
        co_return;
    note->m_saving = false;
    {
        std::lock_guard lock(note->m_lock);
        note->send(*state, note->m_session.repeat_selection());
    }
    if (state->notes.find(note->pad) != note)
        co_return;
    std::lock_guard merging(note->m_merging);
    if (const auto saved = note->save(*state, Others::HearLater); !saved)
        log::warn("velmo_messenger::notes", "can't keep a note: {}", saved.error().message());
}

awaitable<void> LiveNote::join_later(std::weak_ptr<LiveNote> weak, std::chrono::seconds pause) {
    asio::steady_timer timer(co_await asio::this_coro::executor, pause);
    co_await timer.async_wait(use_awaitable);
    const auto note = weak.lock();
    if (!note)
        co_return;
    note->m_joining = false;
    const auto state = note->m_state.lock();
    if (state && state->notes.find(note->pad) == note)
        note->join();
}

Result<> LiveNote::save(MessengerState& state, Others others) {
    auto note = now();
    const bool publishes = others == Others::Hear && note.unsent && session_of(state);
    if (note == m_stored && !publishes && m_taken.empty())
        return {};
    if (publishes) {
        std::lock_guard lock(m_lock);
        m_session.set_unsent(m_session.text() != note.text);
    }
    const auto copy =
        publishes ? std::optional(publish(empty_copy(state, conversation), note)) : std::nullopt;
    const auto saved = state.store->write([&](sqlite::Connection& db) -> Result<> {
        const auto chat = TRY(ConversationRow::get(db, conversation));
        if (!chat)
            return {}; // deleted while its note was open
        TRY(forget_copies(db, m_taken));
        if (copy)
            TRY(queue_copy(db, TRY(recipients(db, *chat)), *copy));
        TRY(notes::save(db, conversation, note));
        return {};
    });
    if (saved) {
        m_stored = std::move(note);
        m_taken.clear();
    }
    if (publishes) {
        std::lock_guard lock(m_lock);
        saved ? m_session.set_known(m_stored.known) : m_session.set_unsent(true);
    }
    return saved;
}

Result<std::shared_ptr<LiveNote>> open(MessengerState& state, std::string_view conversation) {
    auto pad =
        TRY(state.store->read([&](sqlite::Connection& db) { return pad_id(state, db, conversation); }));
    if (!pad)
        return std::unexpected(MessengerError::NotAllowed);
    auto note = state.notes.open(
        std::make_shared<LiveNote>(state.shared_from_this(), std::string(conversation), std::move(*pad)));
    if (const auto loaded = note->load(); !loaded) {
        note->leave();
        return std::unexpected(loaded.error());
    }
    return note;
}

} // namespace velmo::notes
