#pragma once
#include <cstddef>
#include <list>
#include <memory>
#include <sys/socket.h>
#include <utility>

namespace velmo::forwarding {

/// Connections that haven't shown yet who they are. Who means it does so at once: when there are too many,
/// the one goes that has been silent longest, and not whoever comes next.
class Strangers {
    using Sockets = std::list<int>; // the one that was silent longest first

public:
    explicit Strangers(std::size_t most) : m_most(most) {}

    /// Held as long as a connection is one of them, and let go together with its socket at the latest.
    class Place {
    public:
        Place(std::shared_ptr<Sockets> all, int socket)
            : m_all(std::move(all)), m_at(m_all->insert(m_all->end(), socket)) {}
        Place(Place&& other) noexcept : m_all(std::exchange(other.m_all, nullptr)), m_at(other.m_at) {}
        Place& operator=(Place&&) = delete;
        ~Place() { leave(); }

        /// Something has come from them.
        void stay() {
            if (m_all)
                m_all->splice(m_all->end(), *m_all, m_at);
        }
        void leave() {
            if (m_all)
                std::exchange(m_all, nullptr)->erase(m_at);
        }

    private:
        std::shared_ptr<Sockets> m_all;
        Sockets::iterator m_at;
    };

    Place admit(int socket) {
        if (m_all->size() >= m_most) {
            ::shutdown(m_all->front(), SHUT_RDWR);
            m_all->splice(m_all->end(), *m_all, m_all->begin()); // until its end is noticed
        }
        return {m_all, socket};
    }

private:
    std::size_t m_most;
    std::shared_ptr<Sockets> m_all = std::make_shared<Sockets>();
};

} // namespace velmo::forwarding
