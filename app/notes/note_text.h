#pragma once
#include "app/ui/long_text_area.h"
#include "app/ui/text_change.h"
#include "core/text_op.h"

#include <QElapsedTimer>
#include <QObject>
#include <QTextDocument>

#include <algorithm>
#include <functional>
#include <optional>
#include <vector>

namespace velmo {

/// Keeps a text field and a shared note in sync while the user and others edit it. Others' edits are applied
/// in place, so caret and selection stay with their text, and undo only affects the user's own changes.
class NoteText : public QObject {
public:
    /// Receives each edit by the user. Returns false if the note doesn't accept it; the field then reverts
    /// it.
    using Typed = std::function<bool(const TextOp&)>;

    NoteText(LongTextArea& field, Typed typed);

    void load(std::u16string_view text);
    void take_in(const TextOp& theirs);
    bool can_undo() const { return does_something(m_undo); }
    bool can_redo() const { return does_something(m_redo); }
    bool undo() { return take_back(m_undo, m_redo); }
    bool redo() { return take_back(m_redo, m_undo); }

private:
    void changed();
    /// What the user has changed since `m_text` was read.
    TextOp read_edit();
    /// Whether an edit continues what the user was typing or deleting.
    bool goes_on(const TextOp& op);
    bool is_typing() const;
    /// Whether any step still has an effect. Others may have deleted everything that the steps would change.
    static bool does_something(const std::vector<TextOp>& steps) {
        return !std::ranges::all_of(steps, &TextOp::is_noop);
    }
    /// Puts the caret at this position if one is given; otherwise it stays with its text.
    void edit(const TextOp& op, std::optional<std::size_t> caret);
    bool take_back(std::vector<TextOp>& from, std::vector<TextOp>& to);

    LongTextArea* m_field;
    QTextDocument* m_document;
    QTextCursor& m_caret;
    Typed m_typed;
    std::u16string m_text; ///< as shown in the field, with the same length as the note
    TextChange m_change;   ///< since m_text was read
    /// The last step applies to `m_text`, and each earlier one to the result of the step after it.
    std::vector<TextOp> m_undo;
    std::vector<TextOp> m_redo;
    /// Where the user is typing, until something else happens or they pause.
    struct Typing {
        std::size_t place = 0;
        bool deletes = false;
        bool after_word = false;
        QElapsedTimer since;
    };
    std::optional<Typing> m_typing;
    bool m_editing = false;
};

} // namespace velmo
