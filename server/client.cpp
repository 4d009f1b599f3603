#include "server/client.h"

#include "core/base64url.h"
#include "core/statements.h"
#include "server/account_session.h"
#include "server/proofs.h"

namespace velmo::server {

namespace {

constexpr std::size_t deepest_frame = 16;

} // namespace

Client::Client(Services& services, Connection& connection)
    : m_services(services), m_connection(connection), m_nonce(b64url(random_bytes<32>())) {
    m_connection.send({{"t", "hello"}, {"nonce", m_nonce}});
}

void Client::receive(std::string_view text) {
    auto frame = json::parse_object(text, deepest_frame);
    if (!frame)
        return;
    if (frame->text("t") == "ping")
        m_connection.send({{"t", "pong"}});
    else if (m_role)
        m_role->receive(*frame);
    else
        sign_in(*frame);
}

void Client::caught_up() {
    if (m_role)
        m_role->caught_up();
}

void Client::sign_in(const json::Object& frame) {
    if (frame.text("t") == "join") {
        m_role = m_services.rooms.join(m_connection, frame, m_nonce);
        return;
    }
    auto account = frame.text("t") == "auth" ? signer_of(&frame, auth_statement(m_nonce)) : std::nullopt;
    if (!account) {
        m_connection.send({{"t", "error"}, {"code", "auth"}});
        return m_connection.close();
    }
    auto session = std::make_shared<AccountSession>(m_services, m_connection, std::move(*account), m_nonce);
    m_role = session;
    session->start();
}

} // namespace velmo::server
