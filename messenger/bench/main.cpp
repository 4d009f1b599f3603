#include "core/ids.h"
#include "messenger/bench/measure.h"
#include "messenger/chats.h"
#include "messenger/messages.h"
#include "messenger/messenger.h"
#include "messenger/samples/account.h"
#include "messenger/search.h"
#include "platform/tests/temporary_folder.h"
#include "store/store.h"

/// What a messenger with 200 chats and 100,000 messages takes.
namespace velmo::bench {
namespace {

class Account {
public:
    Account() {
        const auto start = Clock::now();
        samples::fill_account(*open_store()).value();
        print("making the account", milliseconds_since(start) / 1000, "s");
    }

    std::unique_ptr<Messenger> open(const std::string& server = "ws://127.0.0.1:9/ws") {
        return Messenger::open(open_store(), server).value();
    }

private:
    std::unique_ptr<Store> open_store() { return Store::open(m_folder.path() / "velmo.db", m_key).value(); }

    TemporaryFolder m_folder;
    Secret<32> m_key = Secret<32>::random();
};

void measure_reading(Account& account) {
    measure("opening the account", [&] { account.open(); });
    auto messenger = account.open();
    measure("the chat list", [&] { views::chat_list(*messenger).value(); });
    const auto chats = views::chat_list(*messenger).value();
    std::size_t next = 0;
    measure("the newest 100 messages of a chat, each another one",
            [&] { views::message_page(*messenger, chats[next++].id, 100).value(); });

    auto largest = direct_conversation_id(messenger->account(), samples::contact(0).account());
    std::optional<MessageCursor> top;
    measure("100 older messages", [&] {
        const auto page = views::message_page(*messenger, largest, 100, top).value();
        top = {page.front().ts, page.front().id};
    });
    measure("active contacts", [&] { views::contacts_in_state(*messenger, ContactState::Active).value(); });
    for (const auto* text : {"lindenberg", "tomorrow morning", "the", "a"})
        measure(fmt::format("searching all chats for \"{}\"", text),
                [&] { views::search(*messenger, text, std::nullopt, 20).wait().value(); });
    measure("finding \"the\" in the largest chat",
            [&] { views::find_in_chat(*messenger, "the", largest).wait().value(); });
}

void run() {
    Account account;
    measure_reading(account);
}

} // namespace
} // namespace velmo::bench

int main() { velmo::bench::run(); }
