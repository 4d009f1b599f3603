#pragma once
#include "messenger/engine/async.h"
#include "messenger/notes.h"
#include "messenger/notes/session.h"
#include "messenger/notes/stored_note.h"

#include <atomic>
#include <memory>
#include <mutex>

namespace velmo {
class MessengerState;
} // namespace velmo

namespace velmo::notes {

/// An open note: its session and the lock for that, its connection to the server, and its place in the
/// account's data. The lock is never held while the data is read or written.
class LiveNote : public std::enable_shared_from_this<LiveNote> {
public:
    LiveNote(const std::shared_ptr<MessengerState>& state, std::string conversation, std::string pad);

    const std::string conversation;
    const std::string pad;

    /// Reads the stored text, unless that has already happened.
    Result<> load();
    /// Call these when a window starts and stops showing the note. Afterwards, others receive what the user
    /// has changed.
    void show();
    void hide();
    /// Asks the server for the note if a window shows it, unless that has already happened.
    void join();
    /// Call this when a session with the server has ended.
    void disconnect();
    void on_frame(const json::Object& frame);
    /// Merges the copies that others have sent. Returns whether others still have to be told something.
    bool take_copies();
    /// Call this when the note is closed. Stores the text and sends it to the others, unless a window still
    /// shows the note. Until that is done, the note can be opened again.
    void leave();

    std::u16string text();
    Result<> edit(const TextOp& typed);
    std::optional<TextOp> take_edit();
    void select(std::optional<Selection> selection);
    bool connected() const;
    bool by_copies() const;
    bool too_long() const;
    std::vector<NotePerson> people() const;

private:
    friend class LiveNotes;

    void follow(MessengerState& state, const Session::Outcome& outcome, std::unique_lock<std::mutex> lock);
    void send(MessengerState& state, const Session::Frames& frames) const;
    void save_soon(MessengerState& state);
    static awaitable<void> save_after_pause(std::weak_ptr<LiveNote> note);
    static awaitable<void> tell_after_pause(std::weak_ptr<LiveNote> note, std::uint64_t changes);
    static awaitable<void> join_later(std::weak_ptr<LiveNote> note);

    enum class Others : std::uint8_t { Hear, HearLater };
    Result<> save(MessengerState& state, Others others);
    Result<> merge_copies(MessengerState& state);

    const std::weak_ptr<MessengerState> m_state; ///< a window may keep the note for longer
    std::mutex m_storing;                        ///< locked before m_lock while the data is read or written
    std::vector<std::int64_t> m_taken; ///< copies that are in the text, but not in the stored one yet
    std::atomic<bool> m_is_loaded = false;
    std::atomic<int> m_windows = 0;
    mutable std::mutex m_lock;
    Session m_session;
    bool m_is_stored = true;
    int m_users = 0; ///< guarded by the lock of LiveNotes
    std::atomic<std::uint64_t> m_changes = 0;
    std::atomic<bool> m_saving = false;
    std::atomic<bool> m_joining = false;
};

/// Opens the note of a chat; the caller must call leave() later. Fails for chats without a note.
Result<std::shared_ptr<LiveNote>> open(MessengerState& state, std::string_view conversation);

} // namespace velmo::notes
