#pragma once
#include "core/pad_state.h"
#include "messenger/notes/versions.h"

#include <functional>

namespace velmo::notes {

/// This PC's side of an open shared note. The window edits a text of its own, which may lag slightly behind
/// what others write; the server puts everybody's edits in one order. This class does no input or output, but
/// returns what is to be sent. It isn't thread-safe: its owner holds a lock around each call.
///
/// Two rules keep words from getting lost when versions are merged. What the user wrote and others don't have
/// yet is never discarded, but merged into whatever arrives. And a text that nobody has changed never
/// replaces another one.
class Session {
public:
    /// Common is the last text that others had as well. Unsent: see below. Readers: see Versions.
    Session(std::string pad, std::string_view text, std::string_view common, bool unsent = false,
            std::vector<std::string> readers = {});

    using Frames = std::vector<json::Object>;

    /// What has to be done after a frame from the server, and what the window has to be told.
    struct Outcome {
        Frames frames{};
        bool text = false;   ///< whether take_edit() has something new
        bool people = false; ///< whether there is news of who is there, what they selected, or the connection
        enum class Join : std::uint8_t { No, Now, Later } join = Join::No;
    };

    /// Returns the frame that asks the server for the note. Until the answer arrives, nothing else is sent,
    /// and what the server says about earlier edits is ignored. Ask only once at a time, since answers can't
    /// be told apart.
    json::Object join();
    bool joining() const { return m_joining; }
    void disconnect();
    /// Closes the note. Returns whether the server has to be told.
    bool leave();
    bool connected() const { return m_connected; }

    /// Takes in the server's text in three steps, since merging may take long: versions() returns what to
    /// merge, merge() runs without the owner's lock, and load() applies the result.
    Versions versions() const;
    Outcome load(const Versions& versions, const Arrival& arrival, const Merged& merged,
                 std::string_view own_account);

    /// Handles any other frame about this note.
    Outcome take(const json::Object& frame, std::string_view own_account);

    /// is_made_of: whether the copy says that others had this text when it was written.
    Copy copy(std::string_view writer, std::u16string text,
              const std::function<bool(std::u16string_view)>& is_made_of);
    /// It is merged without the owner's lock as well, and goes on like something that the user wrote.
    Outcome load(const Versions& versions, const Copy& copy, const MergedCopy& merged);

    /// Takes in an edit that the window made to its text. Returns false if it doesn't fit.
    bool edit(const TextOp& typed, Frames& frames);
    /// Returns what others have written since the last call. Apply it to the window's text before its next
    /// edit.
    std::optional<TextOp> take_edit();
    void select(Selection selection, Frames& frames);
    /// Call this when others pause. Sends the selection again if an edit of theirs may have crossed it on the
    /// way, since it would then be shown at the wrong place.
    Frames repeat_selection();

    /// Whether somebody else has the note open.
    bool is_here(std::string_view account) const;

    /// Whether `part` is only the beginning of a long note. Whoever opened the note sends the rest.
    static bool begins(std::u16string_view part, std::u16string_view whole);

    const std::u16string& text() const { return m_pad.text(); }
    const std::u16string& common() const { return m_common; }
    /// Whether the text was changed here, by the user or a merge, and others haven't been sent a copy since.
    bool unsent() const { return m_unsent; }
    void set_unsent(bool unsent) { m_unsent = unsent; }
    /// Whether the text is too long for the server.
    bool too_long() const { return m_too_long; }

    struct Person {
        std::string account;
        std::optional<Selection> selection;
        std::u16string had{}; ///< the server's text when they last gave a sign of life
    };
    /// The other people who have the note open, by the server's name for each of their PCs.
    const std::map<std::string, Person>& people() const { return m_people; }

private:
    Outcome refused(std::string_view code);
    Outcome take_op(const json::Object& frame);
    Outcome acknowledged(std::uint64_t revision);
    /// Records a change that the window doesn't know of yet.
    void take_in(const TextOp& op);
    void move_selections(const TextOp& op);
    /// Takes in somebody else's edit, and returns it as it was applied here. Returns nothing if we are out of
    /// sync with the server.
    std::optional<TextOp> server_edit(const TextOp& op, std::uint64_t revision);
    void send(const std::optional<PadState::Outgoing>& edit, Frames& frames);
    void send_selection(Frames& frames);
    void read_people(const std::vector<Visitor>& visitors, std::string_view own_account);
    void note_gone(const std::string& key, Person person);
    std::optional<Selection> here(const std::optional<Selection>& selection) const;
    /// Others have by now what the server has.
    void note_common();
    std::vector<std::u16string> told() const;
    void note_told(const std::u16string& text);

    std::string m_pad_id;
    std::vector<std::string> m_readers;
    PadState m_pad;
    std::u16string m_common;
    std::vector<std::u16string> m_told; ///< see Versions; nothing while the server has everything
    std::u16string m_seed;
    std::map<std::string, LastSeen, std::less<>> m_last_seen;
    /// What others had at some time, the newest last.
    struct Known {
        std::u16string text;
        std::string copy_of{}; ///< who wrote it
    };
    std::vector<Known> m_known;
    void note_known(Known known);
    std::optional<TextOp> m_unseen; ///< changes that the window hasn't taken in yet
    std::map<std::string, Person> m_people;
    std::optional<Selection> m_selection;
    std::optional<Selection> m_sent_selection;
    /// Revision of an incomplete text whose rest somebody seems to be sending.
    std::optional<std::uint64_t> m_unfinished;
    /// Whether words from a merge are being sent. Somebody else may be sending the same words: from a copy
    /// that both received, or because their writer has come back. Whoever is second then merges again.
    bool m_merging = false;
    /// Where the user's last edit ends, once the server has confirmed it.
    std::optional<std::int64_t> m_written_to;
    bool m_met_others = false;
    bool m_joining = false;
    bool m_connected = false;
    bool m_unsent;
    bool m_too_long = false;
    bool m_selection_met_edit = false;
};

} // namespace velmo::notes
