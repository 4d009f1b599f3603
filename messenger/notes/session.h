#pragma once
#include "core/json.h"
#include "messenger/notes/stored_note.h"

#include <map>

namespace velmo::notes {

/// Two positions in the text, the smaller one first.
using Selection = std::pair<std::int64_t, std::int64_t>;

/// More people than a group can have. The server could name any number.
inline constexpr std::size_t most_people = 100;

/// This PC's side of a shared note. It has the user's text and, while the note is open, the server's.
/// Whatever arrives is merged into the user's text, and what the server's text lacks then is sent there.
///
/// The window edits a text of its own, which may lag slightly behind. This class does no input or output, but
/// returns what is to be sent. It isn't thread-safe: its owner holds a lock around each call.
class Session {
public:
    Session(std::string pad, StoredNote note);

    using Frames = std::vector<json::Object>;

    /// What has to be done afterwards, and what the window has to be told.
    struct Outcome {
        Frames frames{};
        bool text = false;        ///< take_edit() has something
        bool people = false;      ///< who is there, what they selected, or whether the server answered
        bool joins_later = false; ///< ask the server again after a pause
    };

    /// Returns the frame that asks the server for the note. Until the answer arrives, nothing else is sent.
    json::Object join();
    bool joining() const { return m_joining; }
    /// Returns the frame with which the user leaves the note on the server.
    json::Object leave();
    void disconnect();
    bool connected() const { return m_connected; }
    /// Whether the server doesn't pass on the names of letters. Then this PC has left the note there, and
    /// others only hear of the text by copies.
    bool is_apart() const { return m_is_apart; }
    /// Handles any frame about this note.
    Outcome on_frame(const json::Object& frame, std::string_view own_account);
    /// Whether the text is too long for the server.
    bool too_long() const { return m_too_long; }

    /// Merges a copy that somebody sent.
    Outcome take_copy(const Envelope& copy);
    /// Fills in a copy for everybody else.
    Envelope publish(Envelope copy) { return notes::publish(std::move(copy), m_note); }

    /// Takes in an edit that the window made to its text. Returns false if it doesn't fit.
    bool edit(const TextOp& typed, Frames& frames);
    /// Returns what others have written since the last call. Apply it to the window's text before its next
    /// edit.
    std::optional<TextOp> take_edit();
    void select(std::optional<Selection> selection, Frames& frames);
    /// Call this when others pause. If one of their edits crossed the selection on its way, they may see it
    /// in the wrong place.
    Frames repeat_selection();

    const std::u16string& text() const { return m_note.text.units(); }
    const StoredNote& note() const { return m_note; }
    void set_unsent() { m_note.unsent = true; }

    struct Person {
        std::string account;
        std::optional<Selection> selection;
    };
    /// The other people who have the note open, by the server's name for each of their PCs.
    const std::map<std::string, Person>& people() const { return m_people; }

private:
    Outcome on_text(const json::Object& frame, std::string_view own_account);
    Outcome on_edit(const json::Object& frame);
    Outcome on_refusal(std::string_view code);
    Outcome merge_there();
    void remember_there();
    Outcome take_in(const SharedText& before);
    void stay_apart(Frames& frames);
    void send_news(Frames& frames);
    void send_selection(Frames& frames);
    void read_people(const json::Array* people, std::string_view own_account);
    std::optional<Selection> here(const json::Value* selection) const;
    void move_selections(const TextOp& op);

    std::string m_pad;
    StoredNote m_note;
    LetterName m_next;                 ///< names the user's next letter, unless its writer is 0
    std::optional<SharedText> m_shown; ///< the window's text, if it lacks what others have written

    SharedText m_there; ///< the server's text
    std::uint64_t m_revision = 0;
    std::optional<SharedText> m_sent; ///< the server's text once it has accepted the edit that is on its way

    std::map<std::string, Person> m_people;
    std::optional<Selection> m_selection;
    std::optional<Selection> m_sent_selection;
    bool m_selection_met_edit = false;
    bool m_joining = false;
    bool m_connected = false;
    bool m_is_apart = false;
    bool m_too_long = false;
    bool m_was_refused = false;
};

} // namespace velmo::notes
