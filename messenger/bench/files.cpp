/*
 * Sends a file of 1 GB from one messenger to another twice and prints how fast each step is. The
 * two accounts are first made and introduced in this process and then closed; measure_files opens
 * the sender again, and receive_files is the recipient's side. The sides keep step through lines
 * of text: the recipient prints one for each saved file, which the sender waits for. During the
 * second transfer short texts go to the same chat, to show how long they are held up.
 */
#include "messenger/files.h"

#include "messenger/bench/helper.h"
#include "messenger/bench/measure.h"
#include "messenger/bench/messenger_sections.h"
#include "messenger/bench/peak_memory.h"
#include "messenger/chats.h"
#include "messenger/contacts.h"
#include "messenger/engine/state.h"
#include "platform/tests/temporary_folder.h"
#include "store/rows.h"

#include <fstream>
#include <thread>

namespace velmo::bench {
namespace {

using namespace std::chrono_literals;

constexpr double megabytes = 1000;

std::unique_ptr<Messenger> open(const std::filesystem::path& folder, const std::string& server) {
    std::filesystem::create_directories(folder);
    auto messenger = Messenger::open(Store::open(folder / "velmo.db", Secret<32>()).value(), server).value();
    operations::use_downloads_folder(*messenger, folder / "Downloads");
    return messenger;
}

// Writes the contact straight into the store, in one direction only, so two messengers need two
// calls. receive_files finds its sender by the state Active that is set here.
void know(const Messenger& messenger, const Messenger& contact) {
    const auto& key = contact.state().identity.x25519_public();
    const ContactRow row{.account = contact.account(),
                         .ik = {key.begin(), key.end()},
                         .name = {},
                         .state = ContactState::Active};
    messenger.state().store->write([&](sqlite::Connection& db) { return row.insert(db); }).value();
}

void write_file(const std::filesystem::path& path) {
    std::ofstream file(path, std::ios::binary);
    for (int i = 0; i < static_cast<int>(megabytes); ++i) {
        const auto start = Secret<32>::random(); // makes every block different
        // The filler repeats after 256 blocks, as 256 becomes the char 0 again; only the random
        // beginning tells block 256 from block 0.
        std::string megabyte(1'000'000, static_cast<char>(i));
        std::ranges::copy(start.view(), megabyte.begin());
        file << megabyte;
    }
}

void print_speed(std::string_view what, Clock::time_point start) {
    print(what, megabytes / milliseconds_since(start) * 1000, "MB/s");
}

/// Sends texts to somebody who is online and remembers the longest time that one took.
class Texts {
public:
    Texts(Messenger& messenger, std::string chat) : m_messenger(&messenger), m_chat(std::move(chat)) {}

    void write_one() {
        const auto start = Clock::now();
        const auto text = operations::send_text(*m_messenger, m_chat, {.text = "Hello"}).wait().value();
        // Has no time limit, so the recipient must be running. The status is polled every 5 ms,
        // which limits how exact the measured time is.
        wait_until([&] { return views::message(*m_messenger, text)->status == MessageStatus::Delivered; });
        m_longest = std::max(m_longest, milliseconds_since(start));
    }
    double longest() const { return m_longest; }

private:
    Messenger* m_messenger;
    std::string m_chat;
    double m_longest = 0;
};

/// Waits until a file is in the given state, sending texts in the meantime.
void wait_for(const Messenger& messenger, const std::string& file, auto condition) {
    wait_until([&] { return condition(*views::file(messenger, file)); });
}

} // namespace

void measure_files(const std::string& server) {
    const TemporaryFolder folder;
    std::string recipient;
    {
        // Both messengers are closed at the end of this block, before their folders are opened
        // again.
        const auto one = open(folder.path() / "one", server);
        const auto other = open(folder.path() / "other", server);
        know(*one, *other);
        know(*other, *one);
        recipient = other->account();
    }
    write_file(folder.path() / "film.bin");
    const auto messenger = open(folder.path() / "one", server);
    const auto chat = operations::direct_chat(*messenger, recipient).wait().value();
    const auto send = [&] {
        const auto message =
            operations::send_file(*messenger, chat, {.content = folder.path() / "film.bin"}).wait().value();
        return views::message(*messenger, message)->file->id;
    };
    messenger->start();
    wait_until([&] { return messenger->limits().has_value(); });

    const PeakMemory memory;
    auto start = Clock::now();
    auto file = send();
    wait_for(*messenger, file, [](const FileDetails& details) { return !details.file.sha256.empty(); });
    print_speed("reading in a file of 1 GB", start);
    start = Clock::now();
    wait_for(*messenger, file,
             [](const FileDetails& details) { return details.file.state == FileState::Complete; });
    print_speed("uploading it", start);

    // The clock starts before the helper does, so the time includes starting the process and
    // opening its store.
    start = Clock::now();
    Helper other({"recipient", folder.path() / "other", server});
    other.line();
    print_speed("downloading it, until it is checked and saved", start);

    file = send();
    wait_for(*messenger, file,
             [](const FileDetails& details) { return details.file.state == FileState::Complete; });
    start = Clock::now();
    Texts texts(*messenger, chat);
    std::string memory_of_other;
    std::atomic<bool> arrived = false;
    // line() blocks until the recipient prints, so it needs a thread of its own while this one
    // writes texts. The string is read only after join().
    std::thread waiting([&] {
        memory_of_other = other.line();
        arrived = true;
    });
    // The flag is checked between texts, so the time printed below can contain one more text and a
    // pause of 200 ms.
    while (!arrived) {
        texts.write_one();
        std::this_thread::sleep_for(200ms);
    }
    waiting.join();
    print_speed("the same straight from one to the other", start);
    print("the slowest text meanwhile", texts.longest(), "ms");
    print("memory that all of this took: the sender", memory.growth(), "MB");
    print("memory that all of this took: the recipient", std::stod(memory_of_other), "MB");
}

void receive_files(const std::filesystem::path& folder, const std::string& server) {
    const auto messenger = open(folder, server);
    const auto sender = views::contacts_in_state(*messenger, ContactState::Active).value().front().account;
    const auto chat = operations::direct_chat(*messenger, sender).wait().value();
    const PeakMemory memory;
    messenger->start();
    for (std::size_t files = 1; files <= 2; ++files) {
        // The number of messages must match exactly, so the second file may be sent only after the
        // line for the first one: with two messages found in the first round, 2 == 1 would stay
        // false.
        wait_until([&] {
            const auto found = views::messages_with_files(*messenger, chat, 2).value();
            return found.size() == files && found.front().file->state == FileState::Saved;
        });
        fmt::print("{}\n", memory.growth());
        // Output to a pipe is buffered, so without this the line could stay here while the sender
        // waits for it.
        std::fflush(stdout);
    }
    wait_for_end_of_input();
}

} // namespace velmo::bench
