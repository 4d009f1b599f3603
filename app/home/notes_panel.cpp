/*
 * Keeps the panel beside the open chat in step with that chat: opening another chat, or a change
 * to the open one, checks again whether it has a note. The to-dos appear when asked for or when
 * there is no note.
 */
#include "app/home/notes_panel.h"

#include "app/home/home.h"
#include "messenger/notes.h"

namespace velmo {

NotesPanel::NotesPanel(Home& home) : m_home(&home) {
    connect(&home, &Home::chatChanged, this, &NotesPanel::look_for_note);
    home.app()->follow(this, [this](const events::ConversationChanged& event) {
        if (m_home->chat().toStdString() == event.conversation)
            look_for_note();
    });
}

QString NotesPanel::note_chat() const { return on_todos() ? QString() : m_home->chat(); }

void NotesPanel::toggle() { show(!m_shown, false); }
void NotesPanel::showNote() { show(true, false); }
void NotesPanel::showTodos() { show(true, true); }

void NotesPanel::show(bool shown, bool todos) {
    m_shown = shown && !m_home->chat().isEmpty();
    m_todos = todos;
    // Nothing is checked while the panel is hidden, so the answer may be outdated when it opens.
    look_for_note();
    Q_EMIT changed();
}

void NotesPanel::look_for_note() {
    if (!m_shown)
        return;
    m_has_note = views::has_note(m_home->app()->messenger(), m_home->chat().toStdString());
    Q_EMIT changed();
}

} // namespace velmo
