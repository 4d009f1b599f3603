#include "messenger/notes/live_note.h"

#include "core/log.h"
#include "messenger/engine/operate.h"
#include "messenger/engine/sending.h"
#include "messenger/notes/copies.h"
#include "messenger/notes/live_notes.h"
#include "messenger/notes/stored_note.h"
#include "messenger/records/names.h"

#include <boost/asio/this_coro.hpp>

#include <algorithm>
#include <array>

namespace velmo::notes {
namespace {

constexpr auto pause_before_saving = std::chrono::milliseconds(800);
/// After this many checks, the text is stored even if the user is still typing.
constexpr int most_pauses = 5;
constexpr std::chrono::seconds pause_before_joining(3);
/// Others get a copy of what the user writes after this pause if they can't see it live.
constexpr std::chrono::seconds pause_before_telling(3);

std::uint32_t colour_of(std::string_view account) {
    constexpr std::array<std::uint32_t, 10> colours{0x1f6feb, 0x8250df, 0xbf3989, 0xcf222e, 0xbc4c00,
                                                    0x1a7f37, 0x0e7c86, 0x9a6700, 0x0550ae, 0x8c3b6b};
    std::uint64_t hash = 14695981039346656037U; // FNV-1a
    for (const char byte : account)
        hash = (hash ^ static_cast<unsigned char>(byte)) * 1099511628211U;
    return colours[hash % colours.size()];
}

bool is_online(const MessengerState& state) { return state.net.link_state() == LinkState::Online; }

Envelope empty_copy(MessengerState& state, std::string_view conversation) {
    auto copy = state.envelope(EnvelopeType::Note);
    copy.conv = conversation;
    return copy;
}

} // namespace

LiveNote::LiveNote(const std::shared_ptr<MessengerState>& state, std::string conversation, std::string pad)
    : conversation(std::move(conversation)), pad(std::move(pad)), m_state(state), m_session(this->pad, {}) {}

Result<> LiveNote::load() {
    const auto state = m_state.lock();
    if (m_is_loaded || !state)
        return {};
    std::lock_guard storing(m_storing);
    if (m_is_loaded)
        return {};
    auto note =
        TRY(state->store->read([&](sqlite::Connection& db) { return notes::load(db, conversation); }));
    std::lock_guard lock(m_lock);
    m_session = Session(pad, std::move(note));
    m_is_loaded = true;
    return {};
}

void LiveNote::show() {
    ++m_windows;
    join();
}

void LiveNote::join() {
    const auto state = m_state.lock();
    std::lock_guard lock(m_lock);
    if (state && m_windows > 0 && is_online(*state) && !m_session.joining() && !m_session.connected())
        state->net.send(m_session.join());
}

void LiveNote::disconnect() {
    const auto state = m_state.lock();
    if (!state)
        return;
    {
        std::lock_guard lock(m_lock);
        m_session.disconnect();
    }
    save_soon(*state);
    state->emit(events::NoteChanged{conversation});
}

void LiveNote::on_frame(const json::Object& frame) {
    const auto state = m_state.lock();
    if (!state)
        return;
    std::unique_lock lock(m_lock);
    if (m_windows > 0) // Otherwise it was on its way when the note was closed.
        follow(*state, m_session.on_frame(frame, state->account()), std::move(lock));
}

bool LiveNote::take_copies() {
    const auto state = m_state.lock();
    if (!state)
        return false;
    auto taken = merge_copies(*state);
    if (taken)
        taken = save(*state, Others::HearLater);
    if (!taken)
        log::warn("velmo_messenger::notes", "can't take in copies of a note: {}", taken.error().message());
    std::lock_guard lock(m_lock);
    return m_session.note().unsent;
}

Result<> LiveNote::merge_copies(MessengerState& state) {
    std::lock_guard storing(m_storing);
    for (const auto& [row, copy] :
         TRY(state.store->read([&](sqlite::Connection& db) { return waiting_copies(db, conversation); }))) {
        if (std::ranges::find(m_taken, row) != m_taken.end())
            continue;
        m_taken.push_back(row);
        std::unique_lock lock(m_lock);
        follow(state, m_session.take_copy(copy), std::move(lock));
    }
    return {};
}

void LiveNote::hide() {
    const auto state = m_state.lock();
    if (--m_windows == 0 && state) {
        std::lock_guard lock(m_lock);
        state->net.send(m_session.leave());
    }
    leave();
}

void LiveNote::leave() {
    const auto state = m_state.lock();
    if (!state)
        return;
    const auto others = m_windows == 0 || by_copies() ? Others::Hear : Others::HearLater;
    at_once(*state, [note = shared_from_this(), others](MessengerState& state) -> Result<> {
        TRY(note->save(state, others));
        // If the link came up meanwhile, whoever sends what was written offline looked too early.
        TRY(note->save(state, others));
        state.notes.close(*note);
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
        if (m_session.too_long() && m_session.text().size() <= OpenNote::longest && is_online(*state))
            state->net.send(m_session.join());
        m_is_stored = false;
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

bool LiveNote::by_copies() const {
    std::lock_guard lock(m_lock);
    return m_session.is_apart();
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
    m_is_stored = m_is_stored && !outcome.text;
    lock.unlock();
    if (outcome.joins_later && !m_joining.exchange(true))
        state.spawn(join_later(weak_from_this()));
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
    if (const auto saved = note->save(*state, Others::HearLater); !saved)
        log::warn("velmo_messenger::notes", "can't keep a note: {}", saved.error().message());
    if (note->by_copies())
        state->spawn(tell_after_pause(weak, note->m_changes));
}

awaitable<void> LiveNote::tell_after_pause(std::weak_ptr<LiveNote> weak, std::uint64_t changes) {
    asio::steady_timer timer(co_await asio::this_coro::executor, pause_before_telling);
    co_await timer.async_wait(use_awaitable);
    const auto note = weak.lock();
    const auto state = note ? note->m_state.lock() : nullptr;
    if (!state || changes != note->m_changes || state->notes.find(note->pad) != note)
        co_return;
    if (const auto told = note->save(*state, Others::Hear); !told)
        log::warn("velmo_messenger::notes", "can't tell others of a note: {}", told.error().message());
    state->wake_outbox();
}

awaitable<void> LiveNote::join_later(std::weak_ptr<LiveNote> weak) {
    asio::steady_timer timer(co_await asio::this_coro::executor, pause_before_joining);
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
    std::lock_guard storing(m_storing);
    std::unique_lock lock(m_lock);
    const bool publishes = others == Others::Hear && m_session.note().unsent && is_online(state);
    if (m_is_stored && !publishes && m_taken.empty())
        return {};
    const auto copy =
        publishes ? std::optional(m_session.publish(empty_copy(state, conversation))) : std::nullopt;
    const auto note = m_session.note();
    m_is_stored = true;
    lock.unlock();

    const auto saved = state.store->write([&](sqlite::Connection& db) -> Result<> {
        const auto chat = TRY(ConversationRow::get(db, conversation));
        if (!chat)
            return {}; // deleted while its note was open
        TRY(forget_copies(db, m_taken));
        if (copy)
            TRY(queue_copy(db, TRY(recipients(db, *chat)), *copy));
        return notes::save(db, conversation, note);
    });
    if (saved) {
        m_taken.clear();
    } else {
        lock.lock();
        m_is_stored = false;
        if (publishes)
            m_session.set_unsent();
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
