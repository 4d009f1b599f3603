/*
 * Measures groups in two ways. The first fills a store with samples and times reads from it,
 * without starting the messenger. The second runs a server in a helper process, adds a newcomer to
 * a group with many earlier messages and waits until they have caught up. Meanwhile it keeps
 * reading the newest messages on the newcomer's side, to find the longest time that a reader has
 * to wait.
 */
#include "messenger/groups.h"

#include "core/ids.h"
#include "messenger/bench/helper.h"
#include "messenger/bench/measure.h"
#include "messenger/bench/messenger_sections.h"
#include "messenger/chats.h"
#include "messenger/contacts.h"
#include "messenger/engine/state.h"
#include "messenger/groups/history_page.h"
#include "messenger/messages.h"
#include "messenger/samples/sample_group.h"
#include "store/rows.h"
#include "store/store.h"

#include <thread>

namespace velmo::bench {
namespace {

using namespace std::chrono_literals;

constexpr int earlier_texts = 10'000;

std::unique_ptr<Messenger> open(const std::filesystem::path& folder, const std::string& server) {
    std::filesystem::create_directories(folder);
    return Messenger::open(Store::open(folder / "velmo.db", Secret<32>()).value(), server).value();
}

void fill(Messenger& messenger, int contacts) {
    samples::fill_account(*messenger.state().store, {.chats = contacts, .messages = 1000}).value();
}

/// Requests one page after the other, like a member who is catching up.
void measure_pages(Messenger& messenger, const std::string& group) {
    // Lives outside the work and is moved on by it, so the 21 rounds of measure() read one page
    // after the other instead of the same one.
    auto place = groups::HistoryPlace::newest();
    const auto member = samples::contact(0).account();
    measure("a page of its history", [&] {
        const auto page =
            messenger.state()
                .store
                ->read([&](sqlite::Connection& db) { return groups::history_page(db, group, member, place); })
                .value();
        place = groups::HistoryPlace::from(page->next);
    });
}

void measure_reading(const std::filesystem::path& folder) {
    const auto messenger = open(folder, "ws://127.0.0.1:9/ws");
    fill(*messenger, 50);
    const auto start = Clock::now();
    // The size comes from the defaults of add_group, while the label below states it as text: they
    // must change together.
    const auto group = samples::add_group(*messenger->state().store).value();
    print("making a group of 50 with 100,000 messages", milliseconds_since(start) / 1000, "s");
    measure_pages(*messenger, group);
    measure("its newest 100 messages", [&] { views::message_page(*messenger, group, 100).value(); });
    measure("its members", [&] { views::group_members(*messenger, group).value(); });
}

/// Makes two accounts contacts of each other.
void introduce(Messenger& one, Messenger& other) {
    // Only `one` learns of `other` here, hence the two calls for a pair.
    const auto& key = other.state().identity.x25519_public();
    const ContactRow contact{.account = other.account(),
                             .ik = {key.begin(), key.end()},
                             .name = "Newcomer",
                             .state = ContactState::Active};
    one.state().store->write([&](sqlite::Connection& db) { return contact.upsert(db); }).value();
}

/// The longest time that somebody reading the newest messages has to wait before the work is done.
double longest_look(Messenger& messenger, const std::string& group, auto is_done) {
    // Stays 0 if the work is done before the first look.
    double longest = 0;
    while (!is_done()) {
        const auto start = Clock::now();
        // The group may not have reached this messenger yet, so a failed read is ignored; its time
        // still counts.
        std::ignore = views::message_page(messenger, group, 60);
        longest = std::max(longest, milliseconds_since(start));
        std::this_thread::sleep_for(5ms);
    }
    return longest;
}

void measure_catching_up(const std::filesystem::path& folder) {
    // Declared before the messengers and so destroyed after them: the server runs until both are
    // closed.
    Helper server_process({"server", folder / "server"});
    const auto server = server_process.line();
    const auto owner = open(folder / "owner", server);
    const auto newcomer = open(folder / "newcomer", server);
    fill(*owner, 5);
    const auto group =
        samples::add_group(*owner->state().store, {.people = 5, .messages = earlier_texts, .changes = 1000})
            .value();
    introduce(*owner, *newcomer);
    introduce(*newcomer, *owner);
    owner->start();
    newcomer->start();
    // Subscribed before the newcomer is added, so that the end of the catching up can't be missed.
    const auto events = newcomer->subscribe();
    const auto start = Clock::now();
    operations::add_members(*owner, group, {newcomer->account()}).wait().value();
    const auto longest = longest_look(*newcomer, group, [&] {
        // Takes all the events that are waiting, not one for each look; the first with the stage
        // Done ends the measurement.
        while (const auto event = events->next())
            if (const auto* progress = std::get_if<events::SyncProgressChanged>(&*event);
                progress && progress->stage == events::SyncProgressChanged::Stage::Done)
                return true;
        return false;
    });
    // 10,000 messages in 5000 ms make 10,000 / 5000 * 1000 = 2000 a second. The time includes
    // adding the member.
    print(fmt::format("catching up on {} messages", earlier_texts),
          earlier_texts / milliseconds_since(start) * 1000, "a second");
    print("the longest wait for the newest of them meanwhile", longest, "ms");
}

} // namespace

void measure_groups(const std::filesystem::path& folder) {
    measure_reading(folder / "large");
    measure_catching_up(folder);
}

} // namespace velmo::bench
