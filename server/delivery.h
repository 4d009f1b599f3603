#pragma once
#include "server/client_connection.h"
#include "server/message_store.h"

#include <memory>

namespace velmo::server {

/// Delivers an account's stored messages in order.
///
/// As long as the client keeps up, new messages are passed on as they arrive. If it falls behind, they stay
/// on disk and are read from there once it is ready again, so nothing accumulates in memory.
class Delivery : public std::enable_shared_from_this<Delivery> {
public:
    Delivery(MessageStore& stored_messages, Connection& connection, AccountId account)
        : m_store(stored_messages), m_connection(connection), m_account(std::move(account)) {}

    /// Sends everything that is stored, starting with the oldest message.
    void start();
    /// A message has been stored for the account.
    void deliver(const StoredMessage& message);
    /// The client has received everything that was queued for it.
    void caught_up() { read_on(); }

private:
    void read_on();
    void deliver_page(std::int64_t after, sqlite::Result<Page> page);
    void send(const StoredMessage& message);

    MessageStore& m_store;
    Connection& m_connection;
    AccountId m_account;
    std::int64_t m_delivered = 0; ///< the last message that was sent
    bool m_keeps_up = false;
    bool m_reading = false;
};

} // namespace velmo::server
