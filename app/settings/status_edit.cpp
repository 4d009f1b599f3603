/*
 * Works out when a status ends and sends emoji, text and end to the account as one change. `save`
 * tidies the input and asks `end_of` for the time; `save` and `clear` both go through `set`, which
 * starts from the current status so that its other fields survive.
 */
#include "app/settings/status_edit.h"

#include "core/clusters.h"
#include "core/text.h"
#include "messenger/own_account.h"

#include <QTimeZone>

namespace velmo {
namespace {

std::optional<std::int64_t> midnight(const QDateTime& now, int days) {
    QDateTime start = now.date().addDays(days).startOfDay(now.timeZone());
    // If clocks go back at midnight, it happens twice, and the day begins with the first one.
    if (const QDateTime earlier = start.addSecs(-3600); earlier.date() == start.date())
        start = earlier;
    // Where clocks skip midnight, `startOfDay` gives the first moment that exists, such as 01:00.
    // That isn't midnight, so there is no end.
    if (!start.isValid() || start.time() != QTime(0, 0))
        return std::nullopt;
    return start.toMSecsSinceEpoch();
}

} // namespace

std::optional<std::int64_t> StatusEdit::end_of(ClearAfter choice, const QDateTime& now) {
    constexpr std::int64_t minute = 60'000;
    switch (choice) {
    case DontClear:
        return std::nullopt;
    case ThirtyMinutes:
        return now.toMSecsSinceEpoch() + 30 * minute;
    case OneHour:
        return now.toMSecsSinceEpoch() + 60 * minute;
    case FourHours:
        return now.toMSecsSinceEpoch() + 240 * minute;
    case Today:
        return midnight(now, 1);
    case ThisWeek:
        // Weeks end when Monday begins. Qt counts Monday as 1 and Sunday as 7, so Wednesday adds 8
        // - 3 = 5 days, Sunday 1 and Monday 7.
        return midnight(now, 8 - now.date().dayOfWeek());
    }
    // Only a number outside the enum gets here; it means no end.
    return std::nullopt;
}

QString StatusEdit::emoji() const { return QString::fromStdString(m_app->my_status().emoji.value_or("")); }

QString StatusEdit::text() const { return QString::fromStdString(m_app->my_status().text.value_or("")); }

bool StatusEdit::ends() const { return m_app->my_status().text_until.has_value(); }

QString StatusEdit::lastEmoji(const QString& written) {
    // Trimmed first, or a space typed after the emoji would count as the last cluster.
    const auto text = written.trimmed().toStdString();
    return QString::fromStdString(text.substr(text::start_of_last_clusters(text, 1)));
}

void StatusEdit::save(const QString& emoji, const QString& text, ClearAfter choice) {
    // The text comes first here, but `set` takes the emoji first.
    auto [kept_text, kept_emoji] = text::trim_clip(text.toStdString(), emoji.toStdString());
    if (kept_text || kept_emoji)
        set(std::move(kept_emoji), std::move(kept_text), end_of(choice, QDateTime::currentDateTime()));
}

void StatusEdit::clear() { set({}, {}, {}); }

void StatusEdit::set(std::optional<std::string> emoji, std::optional<std::string> text,
                     std::optional<std::int64_t> until) {
    MyStatus status = m_app->my_status();
    status.emoji = std::move(emoji);
    status.text = std::move(text);
    status.text_until = until;
    run(operations::set_status(m_app->messenger(), std::move(status)), "Couldn't save your status.");
}

} // namespace velmo
