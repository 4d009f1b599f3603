#pragma once
#include "core/bytes.h"
#include "core/secret.h"

#include <functional>
#include <memory>
#include <string>

struct ssl_st;
struct ssl_ctx_st;

namespace velmo::forwarding {

/// The certificate of this server, made anew at each start. Members know it by its fingerprint, which they
/// get in descriptions.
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

/// The server's side of one encrypted connection over packets (RFC 6347, with the keys of RFC 5764).
class Dtls {
public:
    using Send = std::function<void(ByteView datagram)>;
    Dtls(const Certificate& certificate, Send send);

    /// Takes a datagram, and hands on what was sent within.
    void receive(ByteView datagram, const std::function<void(ByteView message)>& hand_on);
    void send(ByteView message);
    /// Says again what may have been lost. To be called every few milliseconds during the handshake.
    void repeat();

    bool is_established() const;
    /// Of the other side's certificate, whatever it is: the caller compares it.
    std::string peer_fingerprint() const;

    struct Keys {
        Secret<30> member; ///< for what the member sends: key and salt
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
