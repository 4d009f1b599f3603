/*
 * Signs in as several sample contacts at once and lets them send sealed texts to one account. Each
 * contact is a coroutine on a shared pool of threads: it connects, waits until it is online, then
 * sends its messages one by one. The calling thread blocks until the last coroutine has finished.
 */
#include "app/bench/writing_contacts.h"

#include "core/envelope.h"
#include "core/ids.h"
#include "core/sealing.h"
#include "core/verify.h"
#include "messenger/samples/sample_account.h"
#include "messenger/samples/writer.h"
#include "net/net_client.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/thread_pool.hpp>
#include <boost/asio/use_future.hpp>

#include <future>

namespace velmo::bench {
namespace {

namespace asio = boost::asio;

struct Task {
    AccountId owner;
    PublicKey key;
    std::string server;
    int messages;
};

Bytes sealed_text(const Task& task, const Identity& author, std::string text) {
    auto envelope = Envelope::make(EnvelopeType::Text);
    envelope.conv = direct_conversation_id(author.account(), task.owner);
    envelope.conv_kind = "direct";
    envelope.text = std::move(text);
    return seal_message(bytes_of(envelope.to_json()), author, task.key, task.owner).value();
}

// The coroutine takes its task by value, because the temporary that write_to() passes is gone
// before the coroutine ends.
asio::awaitable<void> write(Task task, int number) {
    const auto author = samples::contact(number);
    samples::Writer writer(static_cast<std::uint32_t>(number));
    NetClient client(co_await asio::this_coro::executor, task.server, author);
    client.start();
    // Nothing is sent before the link is online. Events that come until then are dropped.
    while (client.link_state() != LinkState::Online)
        VERIFY(co_await client.next_event());
    for (int written = 0; written < task.messages; ++written) {
        // Waiting for each reply keeps at most one message of a contact under way.
        const auto reply =
            co_await client.send_envelope(task.owner, "msg", sealed_text(task, author, writer.message()));
        VERIFY(reply);
    }
}

} // namespace

void write_to(const AccountId& owner, const PublicKey& key, const std::string& server, int people,
              int messages_each) {
    asio::thread_pool threads(4);
    std::vector<std::future<void>> all;
    all.reserve(people);
    for (int number = 0; number < people; ++number)
        all.push_back(
            asio::co_spawn(threads, write({owner, key, server, messages_each}, number), asio::use_future));
    // get() also rethrows what a coroutine threw, so a failed contact ends the call with an
    // exception.
    for (auto& one : all)
        one.get();
}

} // namespace velmo::bench
