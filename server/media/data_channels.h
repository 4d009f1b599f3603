#pragma once
#include "core/bytes.h"

#include <boost/asio/any_io_executor.hpp>

#include <functional>
#include <memory>
#include <string_view>

namespace velmo::forwarding {

/// The data channels of a connection (RFC 8831 and 8832), inside its encryption.
class DataChannels {
public:
    struct Handlers {
        std::function<void(ByteView packet)> send;
        std::function<void(std::string_view label, std::string_view message)> received;
    };
    DataChannels(const boost::asio::any_io_executor& executor, Handlers handlers);
    ~DataChannels();

    void receive(ByteView packet);
    void open(std::string_view label, bool reliable);
    /// The message is lost if there is no channel of that name, or if the other side has left too much
    /// unread.
    void send(std::string_view label, std::string_view message);

    static constexpr std::size_t largest_message = 65'536;

private:
    class Association;
    std::unique_ptr<Association> m_association;
};

} // namespace velmo::forwarding
