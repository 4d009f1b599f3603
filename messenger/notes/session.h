#pragma once
#include "core/pad_state.h"
#include "messenger/notes/versions.h"

#include <map>
#include <set>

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
    /// `known` is what others know of the text.
    Session(std::string pad, std::u16string_view text, Version known);

    using Frames = std::vector<json::Object>;

    /// What has to be done after a frame from the server, and what the window has to be told.
    struct Outcome {
        Frames frames{};
        bool text = false;   ///< take_edit() has something
        bool people = false; ///< who is there, what they selected, or whether the server answered
        std::vector<std::string> newcomers{}; ///< accounts
        enum class Join : std::uint8_t { No, Now, Soon, Later } join = Join::No;
        std::optional<Meeting> meeting{}; ///< must be settled before the next frame is handled
    };

    /// Returns the frame that asks the server for the note. Until the answer arrives, nothing else is sent,
    /// and what the server says about earlier edits is ignored. Ask only once at a time, since answers can't
    /// be told apart.
    json::Object join();
    bool joining() const { return m_joining; }
    /// After both of these, there is a new lesson().
    void disconnect();
    /// Closes the note. Returns whether the server has to be told.
    bool leave();
    bool connected() const { return m_connected; }

    /// The server's text is processed in three steps, since merging may take long: what to merge, merge()
    /// without the owner's lock, and load(). Afterwards, there is no lesson() left.
    Versions versions(const Arrival& arrival) const;
    Outcome load(const Versions& versions, const Arrival& arrival, const Merged& merged,
                 std::string_view own_account);

    /// Handles any other frame about this note. If it says that somebody comes or goes, learn the last
    /// lesson() first; afterwards there is a new one.
    Outcome on_frame(const json::Object& frame, std::string_view own_account);
    /// Call this after a meeting of two edits, with the result of merging them. Nothing means that they can
    /// simply be applied.
    Outcome settle(const Meeting& meeting, const std::optional<Merged>& merged);

    /// Applies what copies changed in the text, given as it was before. This is sent to others like something
    /// that the user wrote.
    Outcome take_in(std::u16string_view before, TextOp change);
    /// What others know of the text.
    const Version& known() const { return m_known; }
    void set_known(Version known) { m_known = std::move(known); }
    /// Works out what others know, because everybody who has the note open knows the server's text. Like
    /// load(), this can be done in three steps, or all at once. Returns nothing if there is nothing new.
    std::optional<Lesson> lesson() const;
    void learn(Lesson lesson);
    void mark_known();

    /// Takes in an edit that the window made to its text. Returns false if it doesn't fit.
    bool edit(const TextOp& typed, Frames& frames);
    /// Returns what others have written since the last call. Apply it to the window's text before its next
    /// edit.
    std::optional<TextOp> take_edit();
    void select(std::optional<Selection> selection, Frames& frames);
    /// Call this when others pause. If one of their edits crossed the selection on its way, they may see it
    /// in the wrong place.
    Frames repeat_selection();

    /// Whether this PC should insert text that comes from outside. One of those who have the note open does
    /// that for everybody.
    bool is_first() const { return m_is_first; }

    /// Whether `part` is only the beginning of a long note. Whoever opened the note sends the rest.
    static bool begins(std::u16string_view part, std::u16string_view whole);

    const std::u16string& text() const { return m_pad.text(); }
    /// The text was changed here, by the user or by a merge, and hasn't been sent as a copy since.
    bool unsent() const { return m_unsent; }
    void set_unsent(bool unsent) { m_unsent = unsent; }
    /// Whether the text is too long for the server.
    bool too_long() const { return m_too_long; }

    struct Person {
        std::string account;
        std::optional<Selection> selection;
    };
    /// The other people who have the note open, by the server's name for each of their PCs.
    const std::map<std::string, Person>& people() const { return m_people; }

private:
    Lesson there() const;
    Outcome refused(std::string_view code);
    Outcome take_op(const json::Object& frame);
    Outcome acknowledged(std::uint64_t revision);
    /// Applies a change that the window doesn't know about yet.
    void take_in(const TextOp& op);
    void move_selections(const TextOp& op);
    /// Whether the edit that is on its way begins where the user's last one ends.
    bool goes_on() const;
    /// Applies somebody else's edit, and returns it as it was applied here. Returns nothing if we are out of
    /// sync with the server.
    std::optional<TextOp> server_edit(const TextOp& op, std::uint64_t revision);
    Outcome others_wrote(const std::optional<TextOp>& applied);
    std::optional<Meeting> meeting(const TextOp& theirs, std::uint64_t revision) const;
    void send(const std::optional<PadState::Outgoing>& edit, Frames& frames);
    void send_selection(Frames& frames);
    void read_people(const std::vector<Visitor>& visitors, std::string_view own_account);
    std::optional<Selection> here(const std::optional<Selection>& selection) const;

    std::string m_pad_id;
    PadState m_pad;
    Version m_known;
    std::optional<Visit> m_visit;
    bool m_has_learned = false;   ///< whether what others know has been updated since they joined
    std::optional<Lesson> m_last; ///< the lesson from the time when the note was connected
    Offer m_offer;
    bool m_doubted = false;         ///< whether the server has been asked again because of doubtful words
    std::optional<TextOp> m_unseen; ///< changes that the window hasn't applied yet
    std::map<std::string, Person> m_people;
    std::optional<Selection> m_selection;
    std::optional<Selection> m_sent_selection;
    /// Revision of an incomplete text whose rest somebody seems to be sending.
    std::optional<std::uint64_t> m_unfinished;
    /// Whether words from a merge are being sent. Others may be sending the same words, because they received
    /// the same copy, or because the writer has returned. Whoever is second merges again.
    bool m_merging = false;
    /// Where the user's last edit ends: in the user's text, and in the server's once it has confirmed the
    /// edit.
    std::optional<std::int64_t> m_typed_to, m_written_to;
    bool m_is_first = true;
    bool m_joining = false;
    bool m_connected = false;
    bool m_unsent = false;
    bool m_too_long = false;
    bool m_selection_met_edit = false;
};

} // namespace velmo::notes
