#include "core/base64url.h"
#include "core/ids.h"
#include "messenger/bench/helper.h"
#include "messenger/bench/measure.h"
#include "messenger/bench/messenger_sections.h"
#include "messenger/bench/peak_memory.h"
#include "messenger/bench/writing_contacts.h"
#include "messenger/chats.h"
#include "messenger/contacts.h"
#include "messenger/engine/state.h"
#include "messenger/messages.h"
#include "messenger/messenger.h"
#include "messenger/samples/sample_account.h"
#include "messenger/search.h"
#include "platform/memory.h"
#include "platform/tests/temporary_folder.h"
#include "server/server.h"
#include "store/store.h"

#include <charconv>
#include <numeric>
#include <thread>

/// What a messenger with 200 chats and 100,000 messages costs.
namespace velmo::bench {
namespace {

using namespace std::chrono_literals;

constexpr int people = 200;
constexpr int waiting_from_each = 50;
constexpr int own_texts = 1000;

std::unique_ptr<Store> open_store(const std::filesystem::path& folder) {
    return Store::open(folder / "velmo.db", Secret<32>()).value();
}

std::unique_ptr<Messenger> open(const std::filesystem::path& folder,
                                const std::string& server = "ws://127.0.0.1:9/ws") {
    return Messenger::open(open_store(folder), server).value();
}

std::string chat_with(const Messenger& messenger, int contact) {
    return direct_conversation_id(messenger.account(), samples::contact(contact).account());
}

void print_memory(std::string_view when) { print(fmt::format("memory {}", when), memory("Pss:"), "MB"); }

void measure_reading(const std::filesystem::path& folder) {
    std::vector<std::unique_ptr<Messenger>> opened;
    measure("opening the account", [&] { opened.push_back(open(folder)); }, [&] { opened.clear(); });
    const auto messenger = open(folder);
    measure("the chat list", [&] { views::chat_list(*messenger).value(); });
    const auto chats = views::chat_list(*messenger).value();
    std::size_t next = 0;
    measure("the newest 100 messages, each time of another chat",
            [&] { views::message_page(*messenger, chats[next++].id, 100).value(); });
    std::optional<MessageCursor> top;
    measure("the 100 messages before them", [&] {
        const auto page = views::message_page(*messenger, chat_with(*messenger, 0), 100, top).value();
        top = {page.front().ts, page.front().id};
    });
    measure("all contacts", [&] { views::contacts_in_state(*messenger, ContactState::Active).value(); });
    for (const auto* text : {"lindenberg", "tomorrow morning", "the", "a"})
        measure(fmt::format("searching all chats for \"{}\"", text),
                [&] { views::search(*messenger, text, std::nullopt, 20).wait().value(); });
    measure("finding \"the\" in the largest chat",
            [&] { views::find_in_chat(*messenger, "the", chat_with(*messenger, 0)).wait().value(); });
}

std::int64_t unread(const Messenger& messenger) {
    std::int64_t unread = 0;
    for (const auto& chat : views::chat_list(messenger).value())
        unread += chat.unread;
    return unread;
}

bool is_confirmed(const Messenger& messenger, const std::string& message) {
    const auto status = views::message(messenger, message)->status;
    return status != MessageStatus::Queued && status != MessageStatus::Failed;
}

void measure_taking_in(Messenger& messenger, const std::string& server) {
    const auto before = unread(messenger);
    const auto key = b64url(messenger.state().identity.x25519_public());
    Helper({"people", messenger.account(), key, server}).line();

    constexpr auto waiting = people * waiting_from_each;
    const auto start = Clock::now();
    messenger.start();
    wait_until([&] { return unread(messenger) >= before + waiting; });
    print(fmt::format("taking in {} waiting messages", waiting), waiting / milliseconds_since(start) * 1000,
          "a second");

    const auto writing = Clock::now();
    const auto text =
        operations::send_text(messenger, chat_with(messenger, 0), {.text = "Hello"}).wait().value();
    wait_until([&] { return is_confirmed(messenger, text); });
    print("an own text right after that, until confirmed", milliseconds_since(writing), "ms");
}

/// The link sends 60 frames a second in short bursts, so nearly all of the time until the last text is
/// confirmed is spent waiting for that.
void measure_writing(Messenger& messenger) {
    std::vector<Operation<std::string>> texts;
    texts.reserve(own_texts);
    const auto start = Clock::now();
    for (int number = 0; number < own_texts; ++number)
        texts.push_back(operations::send_text(messenger, chat_with(messenger, number % people),
                                              {.text = fmt::format("This is text number {}.", number)}));
    std::string last;
    for (auto& text : texts)
        last = std::move(text).wait().value();
    print(fmt::format("{} own texts, until stored", own_texts), milliseconds_since(start) / 1000, "s");
    wait_until([&] { return is_confirmed(messenger, last); });
    print(fmt::format("{} own texts, until confirmed", own_texts), milliseconds_since(start) / 1000, "s");
}

void run() {
    const TemporaryFolder folder;
    const auto start = Clock::now();
    Helper({"account", folder.path()}).line();
    print("making the account", milliseconds_since(start) / 1000, "s");
    measure_reading(folder.path());

    Helper server_process({"server", folder.path() / "server"});
    const auto server = server_process.line();
    const auto messenger = open(folder.path(), server);
    print_memory("before");
    measure_taking_in(*messenger, server);
    measure_writing(*messenger);
    print_memory("after");
    measure_notes(server);
    measure_groups(folder.path() / "groups");
    measure_files(server);
}

void run_with_files() {
    const TemporaryFolder folder;
    Helper server({"server", folder.path()});
    measure_files(server.line());
}

void serve(const std::filesystem::path& folder) {
    const ServerLimits none{.offline_per_day = ServerLimits::unlimited,
                            .max_body = 1'000'000,
                            .blob_max = 10'000'000'000,
                            .frames_per_second = 1'000'000};
    const auto server = Server::start({.data = folder, .limits = none}).value();
    fmt::print("{}\n", server->url());
    std::fflush(stdout);
    wait_for_end_of_input();
}

} // namespace
} // namespace velmo::bench

int main(int count, char** arguments) {
    using namespace velmo;
    give_back_large_buffers(); // as the program does
    const std::vector<std::string> words(arguments + 1, arguments + count);
    if (words.empty())
        bench::run();
    else if (words[0] == "groups")
        bench::measure_groups(TemporaryFolder().path());
    else if (words[0] == "merging")
        bench::measure_merging();
    else if (words[0] == "account")
        samples::fill_account(*bench::open_store(words[1])).value();
    else if (words[0] == "server")
        bench::serve(words[1]);
    else if (words[0] == "people")
        bench::write_to(words[1], b64url_array<32>(words[2]).value(), words[3], bench::people,
                        bench::waiting_from_each);
    else if (words[0] == "files")
        bench::run_with_files();
    else if (words[0] == "recipient")
        bench::receive_files(words[1], words[2]);
}
