#include "app/calls/link_call.h"

#include "app/calls/call_texts.h"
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
    forget_failure();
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
    if (busy() || m_calls->call())
        return;
    if (!parse_room_link(link))
        return fail(call_texts::join_failure(MessengerError::BadLink));
    operations::remember_call_link(m_app->messenger(), link);
    begin(operations::join_link_call(m_app->messenger(), link), call_texts::join_failure);
}

void LinkCall::begin(Operation<std::string> call, QString (*failure)(const MessengerError&)) {
    m_calls->set_shown(true);
    run(std::move(call), failure);
}

} // namespace velmo
