#include "net/link.h"

#include <boost/asio/io_context.hpp>

/// Each line is one message of a session; the request "rid" is waiting for its reply.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace velmo;
    static const auto identity = Identity::from_keys(Secret<32>(), Secret<32>());
    boost::asio::io_context context;
    net::Link link(context.get_executor(), identity);
    link.watch({"a"});
    auto run = std::make_shared<net::Link::Run>(context.get_executor());
    link.begin(run);
    link.connecting(*run);
    link.open_session(*run);

    auto rest = text_of({data, size});
    while (!rest.empty()) {
        link.ask("rid", {});
        auto line = rest.substr(0, rest.find('\n'));
        link.receive(*run, line);
        rest.remove_prefix(std::min(rest.size(), line.size() + 1));
    }
    link.end();
    return 0;
}
