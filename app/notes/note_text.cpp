#include "app/notes/note_text.h"

#include <QQuickTextDocument>
#include <QTextCursor>
#include <QTextLayout>

#include <algorithm>

namespace velmo {
namespace {

constexpr int pause_between_steps = 2000; // milliseconds

/// The editor would turn CR LF into a single line break and replace some other characters. Each of them
/// becomes a space here, so that all positions stay the same.
QString for_editor(std::u16string_view text) {
    QString shown(reinterpret_cast<const QChar*>(text.data()), qsizetype(text.size()));
    for (QChar& c : shown)
        if (c == u'\r' || c == u'\u2029' || c == QChar(0xfdd0) || c == QChar(0xfdd1))
            c = u' ';
    return shown;
}

/// Doesn't use toPlainText(), which would turn no-break spaces into normal ones.
std::u16string text_of(QTextDocument& document, int start, int end) {
    QTextCursor piece(&document);
    piece.setPosition(start);
    piece.setPosition(end, QTextCursor::KeepAnchor);
    auto text = piece.selectedText().toStdU16String();
    std::ranges::replace_if(text, [](char16_t c) { return c == u'\u2029' || c == u'\u2028'; }, u'\n');
    return text;
}

/// Returns the edit that undoes `op`.
TextOp inverse(const TextOp& op, std::u16string_view before) {
    TextOp back;
    std::size_t at = 0;
    for (const auto& part : op.parts()) {
        if (const auto* kept = std::get_if<Retain>(&part)) {
            back.retain(kept->count);
            at += kept->count;
        } else if (const auto* insert = std::get_if<Insert>(&part)) {
            back.remove(insert->units.size());
        } else {
            auto count = std::get<Delete>(part).count;
            back.insert(before.substr(at, count));
            at += count;
        }
    }
    return back;
}

/// Returns where a position ends up after an edit. Text inserted exactly there comes after it.
std::size_t end_after(const TextOp& op, std::size_t place) {
    std::size_t before = 0, after = 0;
    for (const auto& part : op.parts()) {
        if (before == place)
            break;
        if (const auto* insert = std::get_if<Insert>(&part)) {
            after += insert->units.size();
        } else if (const auto* kept = std::get_if<Retain>(&part)) {
            const auto count = std::min<std::size_t>(kept->count, place - before);
            before += count;
            after += count;
        } else {
            before += std::min<std::size_t>(std::get<Delete>(part).count, place - before);
        }
    }
    return after;
}

/// The position after the last change of an edit.
std::size_t end_of(const TextOp& op) {
    const auto* rest = op.parts().empty() ? nullptr : std::get_if<Retain>(&op.parts().back());
    return op.target_len() - (rest ? rest->count : 0);
}

/// Text that an input method is composing at the caret isn't part of the document yet, and Qt would leave it
/// behind when the text around it changes. This takes it out first and puts it back at the caret afterwards.
class Composition {
public:
    explicit Composition(QTextCursor& caret) : m_caret(caret) {
        auto& layout = *caret.block().layout();
        m_text = layout.preeditAreaText();
        if (m_text.isEmpty())
            return;
        for (auto format : layout.formats()) {
            format.start -= layout.preeditAreaPosition();
            if (format.start >= 0 && format.start + format.length <= m_text.size())
                m_formats.push_back(format);
        }
        layout.setPreeditArea(-1, {});
        layout.clearFormats();
    }
    Composition(const Composition&) = delete;
    ~Composition() {
        if (m_text.isEmpty())
            return;
        auto& layout = *m_caret.block().layout();
        for (auto& format : m_formats)
            format.start += m_caret.positionInBlock();
        layout.setPreeditArea(m_caret.positionInBlock(), m_text);
        layout.setFormats(m_formats);
    }

private:
    QTextCursor& m_caret;
    QString m_text;
    QList<QTextLayout::FormatRange> m_formats;
};

} // namespace

NoteText::NoteText(LongTextArea& field, Typed typed)
    : m_field(&field), m_document(field.textDocument()->textDocument()), m_caret(field.caret()),
      m_typed(std::move(typed)) {
    m_document->setUndoRedoEnabled(false); // It would also undo what others wrote.
    connect(m_document, &QTextDocument::contentsChange, this,
            [this](int place, int removed, int added) { m_change.add(place, removed, added); });
    connect(m_document, &QTextDocument::contentsChanged, this, &NoteText::changed);
}

void NoteText::load(std::u16string_view text) {
    // Loaded as an edit, so that the caret stays where it was.
    take_in(textop::diff(m_text, text));
}

void NoteText::take_in(const TextOp& theirs) {
    for (auto* steps : {&m_undo, &m_redo}) {
        auto op = theirs;
        for (auto step = steps->rbegin(); step != steps->rend(); ++step)
            if (auto moved = step->transform(op))
                std::tie(*step, op) = std::move(*moved);
    }
    // If two people start writing at the same place, each of them gets a separate word.
    std::optional<std::size_t> caret;
    if (m_typing) {
        const bool at_caret = !m_caret.hasSelection() && m_caret.position() == int(m_typing->place);
        m_typing->place = end_after(theirs, m_typing->place);
        if (at_caret && is_typing())
            caret = m_typing->place;
    }
    if (m_text.empty())
        caret = 0; // start reading at the top
    m_field->keep_view([&] { edit(theirs, caret); });
}

void NoteText::edit(const TextOp& op, std::optional<std::size_t> caret) {
    m_editing = true;
    QTextCursor cursor(m_document);
    cursor.beginEditBlock();
    std::optional<Composition> composition(m_caret);
    int at = 0;
    for (const auto& part : op.parts()) {
        cursor.setPosition(at);
        if (const auto* kept = std::get_if<Retain>(&part)) {
            at += int(kept->count);
        } else if (const auto* insert = std::get_if<Insert>(&part)) {
            cursor.insertText(for_editor(insert->units));
            at += int(insert->units.size());
        } else {
            cursor.setPosition(at + int(std::get<Delete>(part).count), QTextCursor::KeepAnchor);
            cursor.removeSelectedText();
        }
    }
    if (caret)
        m_caret.setPosition(int(*caret));
    composition.reset();
    cursor.endEditBlock();
    m_text = text_of(*m_document, 0, m_document->characterCount() - 1);
    m_change = {};
    m_editing = false;
}

void NoteText::changed() {
    if (m_editing)
        return;
    auto op = read_edit();
    if (op.is_noop())
        return;
    auto back = inverse(op, m_text);
    m_text = op.apply(m_text).value();
    if (!m_typed(op))
        return edit(back, end_of(back));
    if (goes_on(op) && !m_undo.empty())
        m_undo.back() = back.compose(m_undo.back()).value();
    else
        m_undo.push_back(std::move(back));
    m_redo.clear();
}

TextOp NoteText::read_edit() {
    const auto changed = m_change.pop(*m_document);
    if (!changed)
        return {};
    const auto [start, end] = *changed;
    const auto place = std::size_t(start);
    const auto rest = std::size_t(m_document->characterCount() - 1 - end);
    const auto before = std::u16string_view(m_text).substr(place, m_text.size() - rest - place);
    const auto now = text_of(*m_document, start, end);
    const auto [same, same_at_end] = textop::common_ends(before, now);

    TextOp op;
    op.retain(place + same);
    op.remove(before.size() - same - same_at_end);
    op.insert(std::u16string_view(now).substr(same, now.size() - same - same_at_end));
    op.retain(rest + same_at_end);
    return op;
}

bool NoteText::goes_on(const TextOp& op) {
    const auto before = std::exchange(m_typing, std::nullopt);
    Typing now;
    const auto& parts = op.parts();
    auto part = parts.begin();
    if (const auto* kept = std::get_if<Retain>(&*part)) {
        now.place = kept->count;
        ++part;
    }
    auto begin = now.place;
    bool new_word = false;
    if (const auto* insert = std::get_if<Insert>(&*part)) {
        now.place += insert->units.size();
        now.after_word = QChar::isSpace(insert->units.back());
        new_word = before && before->after_word && !now.after_word;
    } else {
        begin += std::get<Delete>(*part).count;
        now.deletes = true;
    }
    ++part;
    if (part != parts.end() && !std::holds_alternative<Retain>(*part))
        return false; // a replacement is a step of its own
    now.since.start();
    m_typing = now;
    return before && before->place == begin && before->deletes == now.deletes && !new_word &&
           !before->since.hasExpired(pause_between_steps);
}

bool NoteText::is_typing() const { return m_typing && !m_typing->since.hasExpired(pause_between_steps); }

bool NoteText::take_back(std::vector<TextOp>& from, std::vector<TextOp>& to) {
    m_typing.reset();
    while (!from.empty()) {
        auto op = std::move(from.back());
        from.pop_back();
        if (op.is_noop()) // Others have deleted the text.
            continue;
        auto back = inverse(op, m_text);
        if (!m_typed(op))
            return false;
        edit(op, end_of(op));
        to.push_back(std::move(back));
        return true;
    }
    return false;
}

} // namespace velmo
