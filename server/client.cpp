#include "server/client.h"

#include "core/base64url.h"
#include "core/statements.h"
#include "server/account_session.h"

namespace velmo::server {

namespace {

constexpr std::size_t deepest_frame = 16;

std::optional<AccountId> proven_account(const json::Object& frame, std::string_view nonce) {
    StatementProof proof(std::string(frame.text("pub").value_or("")),
                         std::string(frame.text("sig").value_or("")));
    auto key = verify_statement(proof, auth_statement(nonce));
    return key ? std::optional(account_id(*key)) : std::nullopt;
}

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
    if (frame.text("t") == "auth") {
        if (auto account = proven_account(frame, m_nonce)) {
            auto session = std::make_shared<AccountSession>(m_services, m_connection, std::move(*account));
            m_role = session;
            return session->start();
        }
    }
    m_connection.send({{"t", "error"}, {"code", "auth"}});
    m_connection.close();
}

} // namespace velmo::server
