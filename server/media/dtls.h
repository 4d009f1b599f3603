#pragma once
#include "core/bytes.h"
#include "core/secret.h"

#include <functional>
#include <memory>
#include <string>

struct ssl_st;
struct ssl_ctx_st;

namespace velmo::forwarding {

/// This server's certificate, created at each start. Participants recognise it by the fingerprint in
/// descriptions.
class Certificate {
public:
    Certificate();
    const std::string& fingerprint() const { return m_fingerprint; } ///< "sha-256 AB:CD…"

private:
    friend class Dtls;
    struct Free {
        void operator()(ssl_ctx_st* context) const;
    };
    std::unique_ptr<ssl_ctx_st, Free> m_context;
    std::string m_fingerprint;
};

/// The server's side of an encrypted connection over packets (RFC 6347, with the keys of RFC 5764).
class Dtls {
public:
    using Send = std::function<void(ByteView datagram)>;
    Dtls(const Certificate& certificate, Send send);

    /// Processes a datagram and passes on the messages it contains.
    void receive(ByteView datagram, const std::function<void(ByteView message)>& hand_on);
    void send(ByteView message);
    /// Repeats messages that may have been lost. Call this every few milliseconds during the handshake.
    void repeat();

    bool is_established() const;
    /// The fingerprint of the other side's certificate. The caller must compare it.
    std::string peer_fingerprint() const;

    struct Keys {
        Secret<30> member; ///< for what the participant sends: key and salt
        Secret<30> server;
    };
    Keys media_keys() const;

private:
    void flush();

    struct Free {
        void operator()(ssl_st* session) const;
    };
    std::unique_ptr<ssl_st, Free> m_session;
    Send m_send;
};

} // namespace velmo::forwarding
