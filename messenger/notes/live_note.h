#pragma once
#include "messenger/engine/async.h"
#include "messenger/notes.h"
#include "messenger/notes/session.h"
#include "messenger/notes/stored_note.h"

#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>

namespace velmo {
class MessengerState;
struct Envelope;
} // namespace velmo

namespace velmo::notes {

/// A session with its lock, its way to the server and its place in the account's data. The lock is never
/// held while these are used.
class LiveNote : public std::enable_shared_from_this<LiveNote> {
public:
    LiveNote(const std::shared_ptr<MessengerState>& state, std::string conversation, std::string pad,
             const StoredNote& stored);

    const std::string conversation;
    const std::string pad;

    /// Asks the server for the note, once in each of its sessions.
    void join();
    /// A session with the server ended.
    void disconnect();
    void take(const json::Object& frame);
    /// A copy that somebody sent. They may be opening the note themselves: what both sides put into it at the
    /// same moment would stand there twice. Before: what they had of this text, if that is known.
    void take_copy_soon(const Envelope& copy, const AccountId& writer,
                        const std::optional<std::u16string>& before);
    /// Stores the text, and sends it to the others if the user has changed it. Until then it can be opened
    /// again.
    void leave();

    std::u16string text();
    Result<> edit(const TextOp& typed);
    std::optional<TextOp> take_edit();
    void select(Selection selection);
    bool connected() const;
    bool too_long() const;
    std::vector<NotePerson> people() const;

private:
    friend class LiveNotes;

    void follow(MessengerState& state, const Session::Outcome& outcome, std::unique_lock<std::mutex> lock);
    void send(MessengerState& state, const Session::Frames& frames) const;
    void save_soon(MessengerState& state);
    static awaitable<void> save_after_pause(std::weak_ptr<LiveNote> note, asio::any_io_executor executor);
    static awaitable<void> join_later(std::weak_ptr<LiveNote> note, asio::any_io_executor executor);
    static awaitable<void> take_copies_later(std::weak_ptr<LiveNote> note, asio::any_io_executor workers);
    enum class Copies : std::uint8_t { Ready, All };
    /// Whether their writers lack something that stands here.
    bool take_copies(MessengerState& state, Copies which);
    enum class Others : std::uint8_t { Hear, HearLater };
    /// False while a copy waits: what is stored has it already.
    Result<bool> save(MessengerState& state, Others others);

    void join(MessengerState& state);

    const std::weak_ptr<MessengerState> m_state; ///< a window may keep the note for longer than that
    std::mutex m_merging; ///< locked first: what comes from two sides at once would stand there twice
    mutable std::mutex m_lock;
    Session m_session;
    struct WaitingCopy : Copy {
        std::int64_t sent_at;
        std::size_t here = 0; ///< how much of it was here when it was last looked at
    };
    std::deque<WaitingCopy> m_copies;       ///< to be taken in
    std::optional<std::string> m_joined_in; ///< the server's session
    int m_users = 0;                        ///< guarded by the lock of LiveNotes
    std::atomic<std::uint64_t> m_changes = 0;
    std::atomic<bool> m_saving = false;
    std::atomic<bool> m_joining = false;
};

} // namespace velmo::notes
