#include "messenger/notes/live_note.h"

#include "core/envelope.h"
#include "core/ids.h"
#include "messenger/engine/operate.h"
#include "messenger/notes/live_notes.h"
#include "messenger/notes/merge.h"
#include "messenger/notes/stored_note.h"
#include "messenger/records/contacts.h"
#include "messenger/records/conversations.h"

#include <boost/asio/this_coro.hpp>

#include <algorithm>
#include <array>

namespace velmo::notes {
namespace {

constexpr auto pause_before_saving = std::chrono::milliseconds(800);
/// Before joining once more, and before taking in a copy.
constexpr auto pause_before_joining = std::chrono::seconds(3);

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

} // namespace

LiveNote::LiveNote(const std::shared_ptr<MessengerState>& state, std::string conversation, std::string pad,
                   const StoredNote& stored)
    : conversation(std::move(conversation)), pad(std::move(pad)), m_state(state),
      m_session(this->pad, stored.text, stored.common, stored.unsent, stored.readers) {}

void LiveNote::join() {
    const auto state = m_state.lock();
    if (!state || !state->notes.is_open(*this))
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

void LiveNote::note_answer() {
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
    state->emit(events::NoteChanged{conversation});
}

void LiveNote::take(const json::Object& frame) {
    const auto state = m_state.lock();
    if (!state)
        return;
    const auto arrived = arrival(frame);
    if (!arrived) {
        std::unique_lock lock(m_lock);
        return follow(*state, m_session.take(frame, state->account()), std::move(lock));
    }
    std::lock_guard merging(m_merging);
    std::unique_lock lock(m_lock);
    // Merges without the lock, since two long texts take longer than the window can wait for it.
    const auto versions = m_session.versions();
    lock.unlock();
    const auto merged = merge(versions, *arrived);
    lock.lock();
    follow(*state, m_session.load(versions, *arrived, merged, state->account()), std::move(lock));
}

void LiveNote::take_copy_soon(const Envelope& copy, const AccountId& writer,
                              const std::optional<std::u16string>& before) {
    const auto state = m_state.lock();
    if (!state)
        return;
    std::lock_guard lock(m_lock);
    const auto last = std::ranges::find(m_copies.rbegin(), m_copies.rend(), writer, &Copy::writer);
    const bool another_waits = last != m_copies.rend();
    if (another_waits && last->sent_at >= copy.ts)
        return; // The transaction that took it in was undone, and came again.
    auto& taken =
        m_copies.emplace_back(m_session.copy(writer, textop::string_to_utf16(copy.text.value_or("")),
                                             [&](std::u16string_view text) {
                                                 return is_made_of(copy, textop::utf16_to_string(text));
                                             }),
                              copy.ts);
    // They went on from the one that waits, which the session doesn't have yet.
    if (before && (another_waits || !is_made_of(copy, textop::utf16_to_string(taken.before))))
        std::tie(taken.before, taken.sure) = std::pair(*before, true);
    state->spawn(take_copies_later(weak_from_this(), state->workers));
}

awaitable<void> LiveNote::take_copies_later(std::weak_ptr<LiveNote> weak, asio::any_io_executor workers) {
    asio::steady_timer timer(co_await asio::this_coro::executor, pause_before_joining);
    co_await timer.async_wait(use_awaitable);
    co_await on(workers, [&] {
        const auto note = weak.lock();
        const auto state = note ? note->m_state.lock() : nullptr;
        if (!state)
            return true;
        // Closing it would tell them as well, but may be far away.
        const auto others = note->take_copies(*state, Copies::Ready) ? Others::Hear : Others::HearLater;
        if (state->notes.is_open(*note) && note->save(*state, others))
            state->wake_outbox();
        return true;
    });
}

bool LiveNote::take_copies(MessengerState& state, Copies which) {
    std::lock_guard merging(m_merging);
    for (bool they_lack_words = false;;) {
        std::unique_lock lock(m_lock);
        if (m_copies.empty())
            return they_lack_words;
        auto& copy = m_copies.front();
        if (which == Copies::Ready && m_session.is_here(copy.writer)) {
            m_copies.pop_front(); // They bring it themselves.
            continue;
        }
        const auto versions = m_session.versions();
        const bool arriving = !copy.sure && Session::begins(versions.mine, copy.text);
        if (which == Copies::Ready && arriving &&
            std::exchange(copy.here, versions.mine.size()) != versions.mine.size()) {
            state.spawn(take_copies_later(weak_from_this(), state.workers));
            return they_lack_words;
        }
        const auto taken = std::move(copy);
        lock.unlock();
        const auto merged = merge(versions, taken);
        lock.lock();
        m_copies.pop_front();
        they_lack_words |= merged.text != taken.text;
        follow(state, m_session.load(versions, taken, merged), std::move(lock));
    }
}

void LiveNote::leave() {
    const auto state = m_state.lock();
    if (!state || !state->notes.close(*this))
        return;
    {
        std::lock_guard lock(m_lock);
        // The server counts us as present even before we get its answer.
        const bool is_asking = m_session.joining();
        const auto session = session_of(*state);
        if (is_asking && m_awaits_answer && session && session == m_joined_in)
            state->notes.expect_late_answer(pad, *session);
        if (m_session.leave() || is_asking)
            state->net.send({{"t", "pad-leave"}, {"pad", pad}});
    }
    in_turn(*state, [note = shared_from_this()](MessengerState& state) -> Result<> {
        const auto store = [&]() -> Result<> {
            do
                note->take_copies(state, Copies::All);
            while (!TRY(note->save(state, Others::Hear)));
            return {};
        };
        TRY(store());
        state.notes.remove(*note);
        TRY(store()); // A copy may have come until then.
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

void LiveNote::select(Selection selection) {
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
    send(state, outcome.frames);
    if (outcome.join == Session::Outcome::Join::Now)
        join(state);
    lock.unlock();
    if (outcome.join == Session::Outcome::Join::Later && !m_joining.exchange(true))
        state.spawn(join_later(weak_from_this(), state.executor));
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

/// Saves the text once nobody has typed for a moment, not with every key press.
void LiveNote::save_soon(MessengerState& state) {
    ++m_changes;
    if (!m_saving.exchange(true))
        state.spawn(save_after_pause(weak_from_this(), state.executor));
}

awaitable<void> LiveNote::save_after_pause(std::weak_ptr<LiveNote> weak, asio::any_io_executor executor) {
    asio::steady_timer timer(executor);
    for (std::uint64_t seen = 0;;) {
        timer.expires_after(pause_before_saving);
        co_await timer.async_wait(use_awaitable);
        const auto note = weak.lock();
        const auto state = note ? note->m_state.lock() : nullptr;
        if (!state)
            co_return;
        if (seen != note->m_changes) {
            seen = note->m_changes;
            continue;
        }
        {
            std::lock_guard lock(note->m_lock);
            note->send(*state, note->m_session.repeat_selection());
        }
        note->m_saving = false;
        if (state->notes.find(note->pad) != note)
            co_return;
        const auto saved = note->save(*state, Others::HearLater);
        if (!saved)
            log::warn("velmo_messenger::notes", "can't keep a note: {}", saved.error().message());
        if (saved.value_or(true) || note->m_saving.exchange(true))
            co_return;
    }
}

awaitable<void> LiveNote::join_later(std::weak_ptr<LiveNote> weak, asio::any_io_executor executor) {
    asio::steady_timer timer(executor, pause_before_joining);
    co_await timer.async_wait(use_awaitable);
    const auto note = weak.lock();
    if (!note)
        co_return;
    note->m_joining = false;
    const auto state = note->m_state.lock();
    if (state && state->notes.find(note->pad) == note)
        note->join();
}

Result<bool> LiveNote::save(MessengerState& state, Others others) {
    const auto saved = state.store->write([&](sqlite::Connection& db) -> Result<bool> {
        std::unique_lock lock(m_lock);
        if (!m_copies.empty())
            return false;
        StoredNote now{.text = textop::utf16_to_string(m_session.text()),
                       .common = textop::utf16_to_string(m_session.common()),
                       .unsent = m_session.unsent()};
        const bool publishes = others == Others::Hear && now.unsent;
        if (publishes)
            m_session.set_unsent(false);
        lock.unlock();
        if (!TRY(ConversationRow::get(db, conversation)))
            return true; // the chat was deleted while its note was open
        const auto before = TRY(load(db, conversation));
        now.updated_at = before.updated_at;
        if (publishes)
            TRY(publish(state, db, conversation, now));
        else if (before.text != now.text || before.common != now.common || before.unsent != now.unsent)
            TRY(notes::save(db, conversation, now));
        return true;
    });
    if (!saved && others == Others::Hear) {
        std::lock_guard lock(m_lock);
        m_session.set_unsent(true); // They still haven't heard.
    }
    return saved;
}

} // namespace velmo::notes
