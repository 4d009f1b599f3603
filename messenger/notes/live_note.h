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

/// An open note: its session, the lock for that, its connection to the server, and its place in the account's
/// data. The lock is never held while the data is read or written.
class LiveNote : public std::enable_shared_from_this<LiveNote> {
public:
    LiveNote(const std::shared_ptr<MessengerState>& state, std::string conversation, std::string pad,
             const StoredNote& stored);

    const std::string conversation;
    const std::string pad;

    /// Asks the server for the note, once in each of its sessions.
    void join();
    /// Call this when a session with the server has ended.
    void disconnect();
    void take(const json::Object& frame);
    /// Records that the server has answered the last join. The answer itself is processed soon after.
    void note_answer();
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

    const std::weak_ptr<MessengerState> m_state; ///< weak, since a window may keep the note for longer
    std::mutex m_merging; ///< locked before `m_lock`; keeps text that arrives from two sources at once from
                          ///< being inserted twice
    mutable std::mutex m_lock;
    Session m_session;
    struct WaitingCopy : Copy {
        std::int64_t sent_at;
        std::size_t here = 0; ///< how much of it was here when it was last looked at
    };
    std::deque<WaitingCopy> m_copies;       ///< to be taken in
    std::optional<std::string> m_joined_in; ///< the server session in which the note was last joined
    /// Whether the answer to that is still to arrive; one that has may not be processed yet.
    bool m_awaits_answer = false;
    int m_users = 0; ///< guarded by the lock of LiveNotes
    std::atomic<std::uint64_t> m_changes = 0;
    std::atomic<bool> m_saving = false;
    std::atomic<bool> m_joining = false;
};

} // namespace velmo::notes
