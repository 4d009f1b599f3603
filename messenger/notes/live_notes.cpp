#include "messenger/notes/live_notes.h"

#include "messenger/engine/state.h"
#include "messenger/notes/live_note.h"

namespace velmo::notes {

std::shared_ptr<LiveNote> LiveNotes::find(std::string_view pad) const {
    std::lock_guard lock(m_lock);
    const auto note = m_notes.find(pad);
    return note == m_notes.end() ? nullptr : note->second;
}

std::shared_ptr<LiveNote> LiveNotes::of(std::string_view conversation) const {
    for (auto& note : all())
        if (note->conversation == conversation)
            return std::move(note);
    return nullptr;
}

std::vector<std::shared_ptr<LiveNote>> LiveNotes::all() const {
    std::lock_guard lock(m_lock);
    std::vector<std::shared_ptr<LiveNote>> notes;
    notes.reserve(m_notes.size());
    for (const auto& [pad, note] : m_notes)
        notes.push_back(note);
    return notes;
}

std::shared_ptr<LiveNote> LiveNotes::open(std::shared_ptr<LiveNote> note) {
    std::lock_guard lock(m_lock);
    const auto& opened = m_notes.try_emplace(note->pad, note).first->second;
    ++opened->m_users;
    return opened;
}

void LiveNotes::close(LiveNote& note) {
    std::lock_guard lock(m_lock);
    if (--note.m_users == 0)
        m_notes.erase(note.pad);
}

bool is_about_note(const json::Object& frame) {
    const auto type = frame.text("t").value_or("");
    return frame.text("pad") && (type.starts_with("pad") || type == "error");
}

void take_frame(MessengerState& state, const json::Object& frame) {
    if (const auto note = state.notes.find(*frame.text("pad")))
        note->on_frame(frame);
}

} // namespace velmo::notes
