// Feeds frames to the whole protocol: two accounts, somebody in a room, and a stranger. Only the network is
// missing.
#include "core/room.h"
#include "core/verify.h"
#include "server/client.h"

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>

#include <array>

using namespace velmo;
using namespace velmo::server;

namespace {

class FakeConnection final : public Connection {
public:
    void send_text(std::string frame) override {
        auto parsed = json::parse_object(frame);
        VERIFY(parsed && frame.size() <= largest_frame);
        if (parsed->text("t") == "hello")
            nonce = *parsed->text("nonce");
    }
    std::string own_address() const override { return "127.0.0.1"; }
    std::size_t backlog() const override { return 0; }
    void close() override { is_open = false; }
    void cut() override { is_open = false; }
    void abandon() override { is_open = false; }

    std::string nonce;
    bool is_open = true;
};

struct Visitor {
    explicit Visitor(Services& services) : client(std::in_place, services, connection) {}

    void receive(std::string_view text) {
        if (connection.is_open && client)
            client->receive(text);
        if (!connection.is_open)
            client.reset();
    }
    void receive(const json::Object& frame) { receive(json::write(frame)); }

    FakeConnection connection;
    std::optional<Client> client;
};

/// Databases in memory. Everything else is new for each input.
struct Ground {
    boost::asio::io_context loop{1};
    boost::asio::executor_work_guard<boost::asio::io_context::executor_type> work{loop.get_executor()};
    std::unique_ptr<Ledger> messages = *Ledger::open(":memory:", Mailroom::schema, loop.get_executor());
    std::unique_ptr<Ledger> blobs = *Ledger::open(":memory:", Blobs::schema, loop.get_executor());
    std::array<Identity, 2> accounts = {identity(), identity()};
    Room room = Room::generate(true);

    static Identity identity() { return Identity::from_keys(Secret<32>::random(), Secret<32>::random()); }

    /// Waits until all messages are stored that were given so far.
    void settle() {
        bool done = false;
        messages->run([](sqlite::Connection&) -> sqlite::Result<bool> { return true; },
                      [&](auto&&) { done = true; });
        while (!done)
            loop.run_one();
    }
};

/// Frames with a gap for the input. It finds its way into them much sooner than by spelling them itself.
std::string fill(std::uint8_t choice, std::string_view gap, const Ground& ground) {
    const std::string pad(43, 'A');
    const std::string rid = R"(,"rid":"r"})";
    const std::string proof = R"(,"room":")" + ground.room.id + R"(","peer":"p")";
    const std::array<std::array<std::string, 2>, 12> frames = {{
        {"", ""},
        {R"({"t":"pad-join","pad":")" + pad + R"(","seed":)", "}"},
        {R"({"t":"pad-op","pad":")" + pad + R"(","base":0,"op":)", "}"},
        {R"({"t":"pad-sel","pad":")" + pad + R"(","sel":)", "}"},
        {R"({"t":"send","to":")" + ground.accounts[0].account() + R"(","kind":"msg","body":)", rid},
        {R"({"t":"watch","accounts":)", "}"},
        {R"({"t":"ack","mids":)", "}"},
        {R"({"t":"blob-new","size":)", rid},
        {R"({"t":"tg-set","name":)", rid},
        {R"({"t":"join")" + proof + R"(,"pub":)", "}"},
        {R"({"t":"signal","to":"p","data":)", "}"},
        {R"({"t":"call-kick","peer":)", rid},
    }};
    const auto& [before, after] = frames[choice % frames.size()];
    return before + std::string(gap) + after;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static auto& ground = *new Ground; // NOLINT: lives as long as the process
    ServerOptions options{.data = "/nowhere"};
    boost::asio::io_context network; // never runs
    Services services(ground.loop.get_executor(), options, *ground.messages, *ground.blobs,
                      CallMedia(MediaServer{"ws://media", "key", "secret"}, network.get_executor()));
    services.mailroom.drop_before(std::numeric_limits<std::int64_t>::max());

    std::array<Visitor, 4> visitors = {Visitor(services), Visitor(services), Visitor(services),
                                       Visitor(services)};
    for (std::size_t i = 0; i < ground.accounts.size(); ++i) {
        auto proof = auth_proof(ground.accounts[i], visitors[i].connection.nonce);
        visitors[i].receive({{"t", "auth"}, {"pub", proof.pub}, {"sig", proof.sig}});
    }
    ground.settle();
    auto opened = sign_join(ground.room, visitors[0].connection.nonce);
    visitors[0].receive(
        {{"t", "call-new"}, {"room", ground.room.id}, {"pub", opened.pub}, {"sig", opened.sig}});
    auto joined = sign_join(ground.room, visitors[2].connection.nonce);
    visitors[2].receive(
        {{"t", "join"}, {"room", ground.room.id}, {"peer", "p"}, {"pub", joined.pub}, {"sig", joined.sig}});

    // Each line is one frame: its first byte says whose, and into which form it goes.
    std::string_view input(reinterpret_cast<const char*>(data), size);
    while (!input.empty()) {
        auto line = input.substr(0, input.find('\n'));
        input.remove_prefix(std::min(line.size() + 1, input.size()));
        if (line.empty())
            continue;
        auto choice = static_cast<std::uint8_t>(line[0]);
        visitors[choice % visitors.size()].receive(fill(choice / 4, line.substr(1), ground));
    }
    ground.settle();
    return 0;
}
