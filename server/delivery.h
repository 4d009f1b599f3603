#pragma once
#include "server/connection.h"
#include "server/message_store.h"

#include <memory>

namespace velmo::server {

/// Brings an account its stored messages, in their order.
///
/// While the client keeps up, new messages are handed on as they come. When it falls behind they stay on the
/// disk, and are read from there once it has room again: nothing piles up in memory.
class Delivery : public std::enable_shared_from_this<Delivery> {
public:
    Delivery(MessageStore& stored_messages, Connection& connection, AccountId account)
        : m_store(stored_messages), m_connection(connection), m_account(std::move(account)) {}

    /// Sends what is stored, from the oldest message on.
    void start();
    /// A message has been stored for the account.
    void deliver(const StoredMessage& message);
    /// The client has taken everything that was queued for it.
    void caught_up() { read_on(); }

private:
    void read_on();
    void deliver_page(std::int64_t after, sqlite::Result<Page> page);
    void send(const StoredMessage& message);

    MessageStore& m_store;
    Connection& m_connection;
    AccountId m_account;
    std::int64_t m_delivered = 0; ///< the last message sent
    bool m_keeps_up = false;
    bool m_reading = false;
};

} // namespace velmo::server
