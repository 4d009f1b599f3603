#include "server/delivery.h"

namespace velmo::server {

namespace {

constexpr std::size_t most_in_flight = 500'000;

} // namespace

void Delivery::start() {
    m_delivered = 0;
    m_keeps_up = false;
    read_on();
}

void Delivery::deliver(const StoredMessage& message) {
    if (m_connection.backlog() > most_in_flight)
        m_keeps_up = false;
    if (m_keeps_up)
        send(message);
}

void Delivery::read_on() {
    if (m_reading || m_keeps_up)
        return;
    m_reading = true;
    m_store.next_page(m_account, m_delivered,
                      [weak = weak_from_this(), after = m_delivered](sqlite::Result<Page> page) {
                          if (auto self = weak.lock())
                              self->deliver_page(after, std::move(page));
                      });
}

void Delivery::deliver_page(std::int64_t after, sqlite::Result<Page> page) {
    m_reading = false;
    if (after != m_delivered)
        return read_on(); // It was restarted in the meantime.
    if (!page)
        return m_connection.cut(); // The client will reconnect, and the disk may have recovered by then.
    for (const auto& message : page->messages)
        send(message);
    // What is stored from now on is reported after this page: the stored_messages keeps the order of its
    // results.
    m_keeps_up = page->last;
    if (m_connection.backlog() == 0)
        read_on();
}

void Delivery::send(const StoredMessage& message) {
    m_connection.send({{"t", "msg"},
                       {"from", message.from},
                       {"kind", "msg"},
                       {"body", message.body},
                       {"ts", message.ts},
                       {"mid", std::to_string(message.number)}});
    m_delivered = message.number;
}

} // namespace velmo::server
