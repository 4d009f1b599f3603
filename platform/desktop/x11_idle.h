#pragma once
#include <chrono>
#include <memory>
#include <optional>

struct xcb_connection_t;

namespace velmo {

/// How long nobody has used keyboard or pointer, as the X server knows it.
class X11Idle {
public:
    /// Null without a server that counts.
    static std::unique_ptr<X11Idle> connect();

    /// None once the server has gone.
    std::optional<std::chrono::milliseconds> time() const;

private:
    struct Disconnect {
        void operator()(xcb_connection_t* connection) const;
    };
    using Connection = std::unique_ptr<xcb_connection_t, Disconnect>;
    X11Idle(Connection connection, unsigned root) : m_connection(std::move(connection)), m_root(root) {}

    Connection m_connection;
    unsigned m_root;
};

} // namespace velmo
