#pragma once
#include <chrono>
#include <memory>
#include <optional>

struct xcb_connection_t;

namespace velmo {

/// How long keyboard and pointer haven't been used, according to the X server.
class X11Idle {
public:
    /// Null if no X server provides this.
    static std::unique_ptr<X11Idle> connect();

    /// Nothing once the server has gone.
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
