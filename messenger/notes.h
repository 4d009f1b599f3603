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

/// The shared note of a chat: one text that everybody in it writes together. What happens to it comes as
/// NoteEdit and NoteChanged (see messenger/event.h).
namespace velmo {

class Messenger;

namespace notes {
class LiveNote;
}

/// Somebody else who has the note open.
struct NotePerson {
    std::string key; ///< tells apart the PCs of one account
    AccountId account;
    std::string name;         ///< as known here; may be empty
    std::uint32_t colour = 0; ///< 0xRRGGBB, always the same for one account
    /// Positions in the text, the smaller one first; equal ones are a caret.
    std::optional<std::pair<std::int64_t, std::int64_t>> selection;
    bool operator==(const NotePerson&) const = default;
};

/// A note for as long as a window shows it. Destroying this leaves it: the text is kept, and what the user
/// changed goes to everybody in the chat. That happens in the background, so it comes before the messenger
/// goes.
///
/// The window edits a text of its own, which begins as text(). It reports each change with edit(), and takes
/// in those of others with take_edit() when a NoteEdit comes. Positions count UTF-16 code units. All of this
/// returns at once.
class OpenNote {
public:
    static constexpr std::size_t longest = 100'000;

    /// None for chats without a note: see views::has_note.
    static Result<std::unique_ptr<OpenNote>> open(Messenger& messenger, std::string conversation);
    ~OpenNote();
    OpenNote(const OpenNote&) = delete;
    OpenNote& operator=(const OpenNote&) = delete;

    /// The text as it is now. What others did until now needn't be taken in any more.
    std::u16string text();
    /// What the user did to the window's text. TooMany when it makes the note longer than `longest`: then the
    /// window takes it back.
    Result<> edit(const TextOp& typed);
    /// What others did to it since.
    std::optional<TextOp> take_edit();
    void select(std::int64_t first, std::int64_t last);
    void deselect();

    /// Whether others can see what is written now.
    bool connected() const;
    /// Others see nothing more until it is shorter. Two versions that were merged may be as long as that.
    bool too_long() const;
    /// By name.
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
