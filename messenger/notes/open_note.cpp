#include "messenger/engine/read.h"
#include "messenger/engine/state.h"
#include "messenger/notes.h"
#include "messenger/notes/live_note.h"
#include "messenger/notes/stored_note.h"

namespace velmo {

Result<std::unique_ptr<OpenNote>> OpenNote::open(Messenger& messenger, const std::string& conversation) {
    auto note = TRY(notes::open(messenger.state(), conversation));
    note->show();
    return std::unique_ptr<OpenNote>(new OpenNote(std::move(note)));
}

OpenNote::~OpenNote() { m_note->hide(); }

std::u16string OpenNote::text() { return m_note->text(); }
Result<> OpenNote::edit(const TextOp& typed) { return m_note->edit(typed); }
std::optional<TextOp> OpenNote::take_edit() { return m_note->take_edit(); }
void OpenNote::select(std::int64_t first, std::int64_t last) { m_note->select(std::minmax(first, last)); }
void OpenNote::deselect() { m_note->select(std::nullopt); }
bool OpenNote::connected() const { return m_note->connected(); }
bool OpenNote::by_copies() const { return m_note->by_copies(); }
bool OpenNote::too_long() const { return m_note->too_long(); }
std::vector<NotePerson> OpenNote::people() const { return m_note->people(); }

bool views::has_note(const Messenger& messenger, std::string_view conversation) {
    return read(messenger, "a shared note",
                [&](MessengerState& state, sqlite::Connection& db) -> Result<bool> {
                    return TRY(notes::pad_id(state, db, conversation)).has_value();
                })
        .value_or(false);
}

} // namespace velmo
