#include "app/notes/shared_note.h"

#include "core/log.h"

#include <algorithm>
#include <tuple>

namespace velmo {

void SharedNote::componentComplete() {
    auto& app = *m_home->app();
    auto note = OpenNote::open(app.messenger(), m_chat.toStdString());
    if (!note)
        return log::warn("velmo::notes", "shared note: {}", note.error().message());
    m_note = std::move(*note);
    m_text = std::make_unique<NoteText>(*m_field, [this](const TextOp& typed) { return edit(typed); });
    m_text->load(m_note->text());
    read_people();

    app.follow(this, [this](const events::NoteEdit& event) {
        if (event.conversation == m_chat.toStdString())
            take_in_edits();
    });
    app.follow(this, [this](const events::NoteChanged& event) {
        if (event.conversation == m_chat.toStdString())
            read_people();
    });
    connect(&app, &AppModel::refreshed, this, [this] {
        take_in_edits();
        read_people();
    });
    // Closes the note before the account is closed.
    connect(&app, &AppModel::leaving, this, &SharedNote::leave);
}

void SharedNote::undo() {
    if (m_note)
        m_text->undo();
}

void SharedNote::redo() {
    if (m_note)
        m_text->redo();
}

void SharedNote::select(int from, int to) {
    if (m_note)
        m_note->select(from, to);
}

void SharedNote::deselect() {
    if (m_note)
        m_note->deselect();
}

void SharedNote::leave() { m_note.reset(); }

QString SharedNote::notice() const {
    if (m_refused)
        return "A note holds 100,000 characters at most.";
    return m_too_long
               ? "This note is longer than 100,000 characters: others see no changes until it is shorter."
               : "";
}

bool SharedNote::edit(const TextOp& typed) {
    if (!m_note)
        return false;
    const auto taken = m_note->edit(typed);
    const bool refused = !taken && taken.error() == MessengerError::TooMany;
    if (std::exchange(m_refused, refused) != refused)
        Q_EMIT peopleChanged();
    if (!taken && !refused)
        log::warn("velmo::notes", "shared note edit: {}", taken.error().message());
    read_people(Carets::Stay); // The others stand where their text stands.
    return taken.has_value();
}

void SharedNote::take_in_edits() {
    if (!m_note)
        return;
    if (const auto theirs = m_note->take_edit())
        m_text->take_in(*theirs);
    read_people();
}

void SharedNote::read_people(Carets carets) {
    if (!m_note)
        return;
    m_connected = m_note->connected();
    m_by_copies = m_note->by_copies();
    std::vector<NoteWriter> rows;
    for (const auto& person : m_connected ? m_note->people() : std::vector<NotePerson>()) {
        NoteWriter row{.id = QString::fromStdString(person.key),
                       .name = person.name.empty() ? "Someone" : QString::fromStdString(person.name),
                       .color = QColor::fromRgb(person.colour)};
        if (person.selection) {
            row.present = true;
            row.from = static_cast<int>(person.selection->first);
            row.to = static_cast<int>(person.selection->second);
        }
        const auto& before = m_writers.rows();
        if (const auto known = std::ranges::find(before, row.id, &NoteWriter::id); known != before.end()) {
            const bool elsewhere = std::tie(row.from, row.to) != std::tie(known->from, known->to);
            row.moves = known->moves + (elsewhere && carets == Carets::Move);
        }
        rows.push_back(std::move(row));
    }
    m_writers.show(std::move(rows));
    m_too_long = m_note->too_long();
    Q_EMIT peopleChanged();
}

} // namespace velmo
