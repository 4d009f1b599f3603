#pragma once
#include "core/identity.h"
#include "core/text_op.h"
#include "messenger/error.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

/// The shared note of a chat: a text that all its members write together. Changes are reported as NoteEdit
/// and NoteChanged (see messenger/event.h).
namespace velmo {

class Messenger;

namespace notes {
class LiveNote;
}

/// Somebody else who has the note open.
struct NotePerson {
    std::string key; ///< distinguishes several PCs of the same account
    AccountId account;
    std::string name;         ///< the name by which the user knows them; may be empty
    std::uint32_t colour = 0; ///< 0xRRGGBB, always the same for one account
    /// Positions in the text, the smaller one first; equal positions are a caret.
    std::optional<std::pair<std::int64_t, std::int64_t>> selection;
    bool operator==(const NotePerson&) const = default;
};

/// A note while a window shows it. Destroying this object closes the note: the text is stored, and the user's
/// changes are sent to everybody in the chat. That happens in the background, so destroy this object before
/// the messenger.
///
/// The window edits its own copy of the text, which starts as text(). It reports each change with edit(), and
/// applies the changes of others with take_edit() after each NoteEdit. Positions are in UTF-16 units. All of
/// these functions return immediately.
class OpenNote {
public:
    static constexpr std::size_t longest = 100'000;

    /// Fails for chats without a note: see views::has_note().
    static Result<std::unique_ptr<OpenNote>> open(Messenger& messenger, const std::string& conversation);
    ~OpenNote();
    OpenNote(const OpenNote&) = delete;
    OpenNote& operator=(const OpenNote&) = delete;

    /// The current text. It includes everything that others did so far, which take_edit() then doesn't return
    /// any more.
    std::u16string text();
    /// Reports a change of the window's text. Fails with TooMany if it makes the note longer than `longest`;
    /// the window must then undo it.
    Result<> edit(const TextOp& typed);
    /// The changes that others made since the last call.
    std::optional<TextOp> take_edit();
    void select(std::int64_t first, std::int64_t last);
    void deselect();

    /// Whether others can currently see what is written.
    bool connected() const;
    /// The server doesn't let people write together. Others get a copy whenever the user pauses.
    bool by_copies() const;
    /// Others don't receive any more changes until the text is shorter. This can happen when two versions
    /// were merged.
    bool too_long() const;
    /// Sorted by name.
    std::vector<NotePerson> people() const;

private:
    OpenNote(std::shared_ptr<notes::LiveNote> note) : m_note(std::move(note)) {}
    std::shared_ptr<notes::LiveNote> m_note;
};

namespace views {

/// Secret chats, invitations and groups that the user has left have no shared note.
bool has_note(const Messenger& messenger, std::string_view conversation);

} // namespace views
} // namespace velmo
