#include "app/settings/limit_rows.h"

#include "app/locale/texts.h"

#include <QVariantMap>

namespace velmo {
namespace {

/// Free accounts have limits on messages to people who are offline; other accounts have their traffic
/// counted.
bool counts_messages(const AccountLimits& limits) { return limits.tier == "free"; }

QString traffic(const AccountLimits& limits) {
    const QString used = format_size(limits.traffic_month);
    return limits.traffic_included ? QString("%1 of %2").arg(used, format_size(*limits.traffic_included))
                                   : used;
}

} // namespace

std::vector<std::pair<QString, QString>> LimitRows::rows_of(const AccountLimits& limits) {
    if (!counts_messages(limits))
        return {{"Traffic this month", traffic(limits)}};
    return {
        {"Messages to someone offline",
         limits.offline_per_day
             ? QString("%1 a day (%2 today)").arg(*limits.offline_per_day).arg(limits.offline_today)
             : "No limit"},
        {"Longest message to someone offline", format_size(limits.max_body)},
        {"Undelivered messages wait",
         QString("%1 day%2").arg(limits.wait_days).arg(limits.wait_days == 1 ? "" : "s")},
        {"Files to someone offline",
         limits.blobs ? "Up to " + format_size(limits.blob_max) : "Sent once they're online"},
    };
}

void LimitRows::set_app(AppModel* app) {
    m_app = app;
    connect(app, &AppModel::linkChanged, this, &LimitRows::changed);
    app->follow(this, [this](const events::LinkReport&) { Q_EMIT changed(); });
    Q_EMIT changed();
}

QVariantList LimitRows::rows() const {
    const auto limits = m_app ? m_app->messenger().limits() : std::nullopt;
    QVariantList rows;
    if (limits)
        for (const auto& [title, value] : rows_of(*limits))
            rows << QVariantMap{{"title", title}, {"value", value}};
    return rows;
}

QString LimitRows::footnote() const {
    QString invitation = "Send your account ID to the server owner if you were invited.";
    const auto limits = m_app ? m_app->messenger().limits() : std::nullopt;
    if (!limits)
        return invitation;
    return (counts_messages(*limits) ? "Chats and calls with someone online always work. "
                                     : "Traffic is what goes through the server: files waiting for someone "
                                       "who's offline, server calls, and "
                                       "calls that can only connect through the relay. ") +
           invitation;
}

} // namespace velmo
