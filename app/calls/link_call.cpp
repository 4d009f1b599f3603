#include "app/calls/link_call.h"

#include "app/calls/call_texts.h"
#include "app/model/window_thread.h"
#include "core/room.h"

namespace velmo {

void LinkCall::componentComplete() {
    if (m_link.isEmpty())
        set_link(QString::fromStdString(views::last_call_link(m_app->messenger())));
}

void LinkCall::set_link(const QString& link) {
    if (m_link == link)
        return;
    m_link = link;
    set(m_busy, {});
}

void LinkCall::startDirect() {
    begin(operations::join_link_call(m_app->messenger(), Room::generate(false).link()),
          call_texts::join_failure);
}

void LinkCall::startGroup() {
    begin(operations::start_link_call(m_app->messenger()), call_texts::start_failure);
}

void LinkCall::join() {
    const std::string link = m_link.trimmed().toStdString();
    if (m_busy || m_calls->call())
        return;
    if (!parse_room_link(link))
        return set(false, call_texts::join_failure(MessengerError::BadLink));
    operations::remember_call_link(m_app->messenger(), link);
    begin(operations::join_link_call(m_app->messenger(), link), call_texts::join_failure);
}

void LinkCall::begin(Operation<std::string> call, QString (*failure)(const MessengerError&)) {
    m_calls->set_shown(true);
    set(true, {});
    when_done(std::move(call), this, [this, failure](const Result<std::string>& begun) {
        set(false, begun ? QString() : failure(begun.error()));
        if (begun)
            Q_EMIT done();
    });
}

void LinkCall::set(bool busy, const QString& error) {
    m_busy = busy;
    m_error = error;
    Q_EMIT changed();
}

} // namespace velmo
