#pragma once
#include "server/client_connection.h"
#include "server/services.h"

#include <memory>

namespace velmo::server {

/// A connection from its greeting to its end. Its first frame determines what it is.
class Client {
public:
    /// Greets the client.
    Client(Services& services, Connection& connection);

    /// Processes one message as received, whatever it contains.
    void receive(std::string_view text);
    void caught_up();
    bool has_signed_in() const { return m_role != nullptr; }

private:
    void sign_in(const json::Object& frame);

    Services& m_services;
    Connection& m_connection;
    std::string m_nonce;
    std::shared_ptr<Role> m_role;
};

} // namespace velmo::server
