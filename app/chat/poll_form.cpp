#include "app/chat/poll_form.h"

#include "app/chat/chat_view.h"
#include "app/locale/texts.h"
#include "core/records.h"
#include "core/text.h"

#include <set>

namespace velmo {
namespace {

constexpr std::size_t fewest = PollSpec::fewest_options;
constexpr std::size_t most = PollSpec::most_options;

/// Clips a text to a number of characters, without splitting one. Empty if there is nothing to see.
std::string beginning_of(const QString& text, std::size_t length) {
    return is_blank(text) ? std::string() : text::clip(text.trimmed().toStdString(), length);
}

} // namespace

PollForm::PollForm(ChatView& view) : m_view(&view) {
    connect(this, &Errand::changed, this, &PollForm::edited);
    show({});
}

/// Adds an empty row for one more option, and sets the placeholders.
void PollForm::show(std::vector<PollFormRow> rows) {
    while (rows.size() < fewest || (rows.size() < most && !rows.back().text.isEmpty()))
        rows.push_back({.number = ++m_last_number, .text = {}, .placeholder = {}});
    for (std::size_t place = 0; place < rows.size(); ++place) {
        const bool is_last = place + 1 == rows.size();
        rows[place].placeholder =
            is_last && rows.size() > fewest ? "Add an option" : QString("Option %1").arg(place + 1);
        rows[place].can_remove = rows.size() > fewest && !(is_last && rows[place].text.isEmpty());
    }
    m_options.show(std::move(rows));
    Q_EMIT edited();
}

void PollForm::setOption(int place, const QString& text) {
    auto rows = m_options.rows();
    rows.at(place).text = text;
    show(std::move(rows));
}

void PollForm::removeOption(int place) {
    auto rows = m_options.rows();
    rows.erase(rows.begin() + place);
    show(std::move(rows));
}

PollDraft PollForm::draft() const {
    PollDraft draft{
        .question = beginning_of(m_question, PollSpec::longest_question), .options = {}, .multi = m_several};
    for (const PollFormRow& row : m_options.rows()) {
        if (auto text = beginning_of(row.text, PollSpec::longest_option); !text.empty())
            draft.options.push_back(std::move(text));
    }
    return draft;
}

bool PollForm::can_send() const { return !busy() && missing().isEmpty(); }

QString PollForm::advice() const {
    if (const QString missing = this->missing(); !missing.isEmpty())
        return missing;
    return draft().options.size() < most ? QString("Up to %1 options.").arg(most)
                                         : "That's as many options as fit.";
}

QString PollForm::missing() const {
    const PollDraft poll = draft();
    std::set<std::string> different;
    for (const std::string& option : poll.options)
        different.insert(text::lower(option));
    if (different.size() < poll.options.size())
        return "Each option only once.";
    if (poll.question.empty())
        return "Ask a question.";
    return poll.options.size() < fewest ? "Add at least two options." : QString();
}

void PollForm::send() {
    if (can_send())
        run(operations::create_poll(m_view->messenger(), m_view->chat().toStdString(), draft()),
            "Couldn't send the poll.");
}

} // namespace velmo
