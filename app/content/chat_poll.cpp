#include "app/content/chat_poll.h"

#include <algorithm>
#include <cmath>

namespace velmo {

QVariantList ChatPoll::options() const {
    const PollView& poll = view();
    std::size_t most = 0;
    for (const auto& option : poll.options)
        most = std::max(most, option.voters.size());
    QVariantList options;
    for (const auto& option : poll.options) {
        ChatPollOption shown;
        shown.text = QString::fromStdString(option.text);
        shown.chosen = option.mine;
        shown.stands_out = option.mine || (closed() && most > 0 && option.voters.size() == most);
        if (poll.voters > 0)
            shown.share = static_cast<double>(option.voters.size()) / static_cast<double>(poll.voters);
        shown.percent = static_cast<int>(std::round(100 * shown.share));
        for (const AccountId& voter : option.voters)
            shown.voters += QString::fromStdString(voter);
        options.append(QVariant::fromValue(shown));
    }
    return options;
}

QString ChatPoll::as_text() const {
    QStringList lines{question()};
    for (const auto& option : view().options)
        lines += "• " + QString::fromStdString(option.text);
    return lines.join('\n');
}

std::vector<std::int64_t> choices_after_click(const PollView& poll, std::int64_t clicked) {
    std::vector<std::int64_t> choices;
    bool was_chosen = false;
    for (std::int64_t place = 0; place < std::ssize(poll.options); ++place) {
        const bool mine = poll.options[place].mine;
        was_chosen |= mine && place == clicked;
        if (poll.multi ? mine != (place == clicked) : place == clicked)
            choices.push_back(place);
    }
    const bool takes_back = !poll.multi && was_chosen;
    return takes_back ? std::vector<std::int64_t>() : choices;
}

} // namespace velmo
