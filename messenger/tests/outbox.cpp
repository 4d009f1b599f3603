#include "core/envelope.h"
#include "core/ids.h"
#include "messenger/chats.h"
#include "messenger/contacts.h"
#include "messenger/engine/departures.h"
#include "messenger/engine/held_back.h"
#include "messenger/groups.h"
#include "messenger/limits.h"
#include "messenger/messages.h"
#include "messenger/own_account.h"
#include "messenger/photos.h"
#include "messenger/tests/chat_test.h"
#include "messenger/tests/photo.h"
#include "store/schema.h"

#include <fmt/format.h>

#include <gmock/gmock.h>

namespace velmo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

/// Ada writes to Ben, who is offline until he starts. The outbox is described by the types of its envelopes.
struct OutboxTest : ChatTest {
    std::string write(std::string text) { return send(ada, std::move(text)); }
    std::string status(const std::string& message) const { return status_of(ada, message); }
    bool becomes(const std::string& message, const std::string& expected) const {
        return eventually([&] { return status(message) == expected; });
    }
    std::vector<std::string> waiting() const { return waiting_of(ada); }
    bool empties() const {
        return eventually([&] { return waiting().empty(); });
    }
    /// People who are never online, with the longest names.
    std::vector<AccountId> add_contacts(int count) const {
        std::vector<AccountId> accounts;
        for (int i = 0; i < count; ++i) {
            const auto identity = Identity::from_keys(Secret<32>::random(), Secret<32>::random());
            const auto& key = identity.x25519_public();
            const ContactRow contact{.account = identity.account(),
                                     .ik = {key.begin(), key.end()},
                                     .name = std::string(60, 'x'),
                                     .state = ContactState::Active};
            EXPECT_TRUE(
                ada->state().store->write([&](sqlite::Connection& db) { return contact.insert(db); }));
            accounts.push_back(identity.account());
        }
        return accounts;
    }
};

TEST_F(OutboxTest, SendsWhatWasWrittenOffline) {
    const auto first = write("one");
    const auto second = write("two");
    EXPECT_EQ(status(first), "queued");
    start(ada);
    EXPECT_TRUE(becomes(second, "sent"));
    EXPECT_EQ(status(first), "sent");
    EXPECT_THAT(waiting(), IsEmpty());
    EXPECT_THAT(server->hooks().stored(), SizeIs(2));
}

TEST_F(OutboxTest, SendsEveryTextToSomebodyOffline) {
    start(ada);
    for (const auto* text : {"\"", "\n.", "\x01", "ä"}) {
        std::string words;
        while (words.size() + 2 < longest_message)
            words += text;
        EXPECT_TRUE(becomes(write(words), "sent")) << text;
    }
    EXPECT_TRUE(empties());
}

TEST_F(OutboxTest, KeepsARefusedMessageForTheUserToSendAgain) {
    start(ada);
    server->hooks().refuse("send", 1, "limit");
    const auto message = write("hello");
    const auto dropped = ada.expect<events::Dropped>();
    EXPECT_EQ(dropped.message, message);
    EXPECT_EQ(dropped.recipient, ben.account());
    EXPECT_EQ(dropped.reason, "limit");
    EXPECT_EQ(status(message), "failed");
    EXPECT_THAT(ada.find<std::string>("SELECT error FROM message"), ElementsAre("limit"));

    // Later messages aren't held up, and rejected ones are only sent again if the user says so.
    EXPECT_TRUE(becomes(write("are you there?"), "sent"));
    EXPECT_THAT(waiting(), ElementsAre("text"));

    EXPECT_TRUE(operations::retry_message(ada, message).wait());
    EXPECT_TRUE(becomes(message, "sent"));
    EXPECT_THAT(server->hooks().stored(), SizeIs(2));
    // Sending it again would deliver it twice.
    EXPECT_TRUE(operations::retry_message(ada, message).wait());
    EXPECT_THAT(waiting(), IsEmpty());
    EXPECT_EQ(operations::retry_message(ada, "unknown").wait().error(), MessengerError::UnknownMessage);
}

TEST_F(OutboxTest, SendsAgainWhatTheServerDidntAccept) {
    start(ada);
    // Nothing overtakes an envelope that the server postponed.
    server->hooks().refuse("send", 1, "rate");
    const auto first = write("one");
    const auto second = write("two");
    EXPECT_TRUE(becomes(second, "sent"));
    EXPECT_EQ(status(first), "sent");

    // The session ends before the answer arrives.
    server->hooks().freeze();
    const auto third = write("three");
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(status(third), "queued");
    server->hooks().thaw();
    server->hooks().drop(ada.account(), ServerHooks::Ending::Cut);
    EXPECT_TRUE(becomes(third, "sent"));
}

TEST_F(OutboxTest, SendsNothingTwiceWhileItCannotNoteThatItWasSent) {
    const auto run = [&](const char* statement) {
        ASSERT_TRUE(ada->state().store->write([&](sqlite::Connection& db) { return db.execute(statement); }));
    };
    run("CREATE TRIGGER refuse BEFORE DELETE ON outbox BEGIN SELECT raise(ABORT, 'full'); END");
    start(ada);
    const auto message = write("hello");
    const auto stored = [&] { return server->hooks().stored().size(); };
    ASSERT_TRUE(eventually([&] { return stored() == 1; }));
    for (int i = 0; i < 20; ++i) {
        ada->state().wake_outbox();
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    EXPECT_EQ(status(message), "queued");
    run("DROP TRIGGER refuse");
    EXPECT_TRUE(becomes(message, "sent"));
    EXPECT_EQ(stored(), 1);
}

TEST_F(OutboxTest, HoldsBackWhatOnlySomebodyOnlineCanGet) {
    start(ada);
    const auto message = write("hello");
    ASSERT_TRUE(becomes(message, "sent"));
    for (const std::string reason : {"limit", "offline"}) {
        server->hooks().refuse("send", 1, reason);
        ASSERT_TRUE(operations::react(ada, message, "👍", true).wait());
        ASSERT_TRUE(operations::react(ada, message, "🎉", true).wait());
        // Messages are sent nevertheless.
        EXPECT_TRUE(becomes(write("still there?"), "sent")) << reason;
        EXPECT_THAT(waiting(), ElementsAre("reaction", "reaction")) << reason;
        start(ben);
        EXPECT_TRUE(empties()) << reason;
        ben.expect<events::ContactStatus>();
        ben->stop();
        ada.expect<events::Presence>([](auto& event) { return !event.online; });
    }
}

TEST_F(OutboxTest, LetsEverythingElsePassWhatIsTooLargeForSomebodyOffline) {
    start(ada);
    const auto first = write("hello");
    ASSERT_TRUE(becomes(first, "sent"));
    auto photo = png();
    photo.resize(20'000);
    ASSERT_TRUE(operations::set_photo(ada, photo).wait());
    ASSERT_TRUE(
        operations::set_name(ada, "Ada").wait()); // this also applies when it is sent together with the photo
    ASSERT_TRUE(operations::edit_message(ada, first, {.text = "Hello!"}).wait());
    ASSERT_TRUE(operations::react(ada, first, "👍", true).wait());
    const auto last = write("still there?");
    EXPECT_TRUE(becomes(last, "sent"));
    EXPECT_THAT(waiting(), ElementsAre("profile"));

    start(ben);
    EXPECT_TRUE(empties());
    EXPECT_TRUE(eventually([&] {
        return ben.find<std::string>("SELECT name FROM contact") == std::vector<std::string>{"Ada"} &&
               views::photo(ben.messenger(), ada.account()).has_value();
    }));
    EXPECT_THAT(texts_of(ben), ElementsAre("Hello!", "still there?"));
    EXPECT_THAT(ben.find<std::string>("SELECT emoji FROM reaction"), ElementsAre("👍"));
}

TEST(HeldBack, LetsOnlyThatWaitWhichBuildsOnIt) {
    using enum EnvelopeType;
    struct Waiting {
        EnvelopeType type;
        const char* conversation = nullptr;
        const char* target = nullptr;
        const char* message = nullptr;
        const char* to = "ben";
    };
    const struct {
        Waiting earlier;
        Waiting later;
        bool waits;
    } cases[] = {
        {{Profile}, {Profile}, true},
        {{Profile}, {Profile, nullptr, nullptr, nullptr, "cleo"}, false},
        {{Profile}, {Text, "d:", nullptr, "1"}, false},
        {{ContactAccept}, {Text, "d:", nullptr, "1"}, true},
        {{Text, "d:", nullptr, "1"}, {Text, "d:", nullptr, "2"}, false},
        {{Text, "d:", nullptr, "1"}, {Reaction, "d:", "1"}, true},
        {{Text, "d:", nullptr, "1"}, {Reaction, "d:", "2"}, false},
        {{Edit, "d:", "1"}, {Edit, "d:", "1"}, true},
        {{Edit, "d:", "1"}, {Edit, "d:", "2"}, false},
        {{Note, "d:"}, {Reaction, "d:", "1"}, false},
        {{Conv, "g:"}, {Vote, "g:", "1"}, true},
        {{Conv, "g:"}, {Vote, "g:2", "1"}, false},
        {{Conv, "g:"}, {Text, "g:", nullptr, "1"}, false},
    };
    const auto entry = [](std::int64_t seq, const Waiting& what) {
        const auto some = [](const char* text) {
            return text ? std::optional<std::string>(text) : std::nullopt;
        };
        auto envelope = Envelope::make(what.type);
        envelope.conv = some(what.conversation);
        envelope.target = some(what.target);
        const auto json = envelope.to_json();
        return OutboxEntry{.seq = seq,
                           .to = what.to,
                           .kind = "msg",
                           .envelope = {json.begin(), json.end()},
                           .msg_id = some(what.message)};
    };
    auto db = sqlite::Connection::open(":memory:").value();
    ASSERT_TRUE(schema::migrate(db));
    const auto put = [&](OutboxEntry entry) {
        EXPECT_TRUE(entry.insert(db));
        return entry;
    };
    for (const auto& [earlier, later, waits] : cases) {
        const Presence nobody;
        HeldBack held_back(nobody);
        held_back.hold(put(entry(2, earlier)), false);
        const auto what = fmt::format("{} behind {}", tag_of(later.type), tag_of(earlier.type));
        EXPECT_FALSE(held_back.hold_if_early(entry(1, later))) << what;
        EXPECT_EQ(held_back.hold_if_early(put(entry(3, later))), waits) << what;
        EXPECT_EQ(held_back.entries(db)->size(), waits ? 2 : 1) << what;
        ASSERT_TRUE(db.run("DELETE FROM outbox WHERE seq = 2")); // sent or withdrawn
        EXPECT_THAT(held_back.entries(db).value(), IsEmpty()) << what;
        ASSERT_TRUE(db.run("DELETE FROM outbox"));
    }
}

TEST_F(OutboxTest, HoldsMessagesBackBehindTheAnswerThatOpensTheChat) {
    User cleo(server->url());
    const auto& key = cleo->state().identity.x25519_public();
    const ContactRow request{.account = cleo.account(),
                             .ik = {key.begin(), key.end()},
                             .name = {},
                             .state = ContactState::Request};
    ASSERT_TRUE(ada->state().store->write([&](sqlite::Connection& db) { return request.insert(db); }));
    const ContactRow asked{
        .account = ada.account(), .ik = Bytes(32), .name = {}, .state = ContactState::Pending};
    ASSERT_TRUE(cleo->state().store->write([&](sqlite::Connection& db) { return asked.insert(db); }));
    start(ada);

    server->hooks().refuse("send", 1, "limit");
    ASSERT_TRUE(operations::accept_request(ada, cleo.account()).wait());
    const auto hers = operations::send_text(ada, operations::direct_chat(ada, cleo.account()).wait().value(),
                                            {.text = "hi"})
                          .wait();
    const auto his = write("hello");
    EXPECT_TRUE(becomes(his, "sent"));
    EXPECT_EQ(status(*hers), "queued");
    EXPECT_THAT(waiting(), ElementsAre("contact-accept", "text"));
    start(cleo);
    EXPECT_TRUE(becomes(*hers, "sent"));
}

TEST_F(OutboxTest, PassesLargeThingsOnToThoseWhoAreOnline) {
    start(ben);
    start(ada);
    ada.expect<events::Presence>([](auto& event) { return event.online; });
    server->hooks().set_limit("max_body_always", 1);
    server->hooks().set_limit("max_body", 2000);
    const auto message = write("hello");
    ASSERT_TRUE(becomes(message, "sent"));
    ASSERT_TRUE(operations::edit_message(ada, message, {.text = std::string(5000, 'a')}).wait());
    EXPECT_TRUE(eventually([&] { return texts_of(ben) == std::vector{std::string(5000, 'a')}; }));
    // The message itself isn't forwarded, because it would be lost if its recipient left at that moment.
    EXPECT_TRUE(becomes(write(std::string(4000, 'a')), "failed"));
}

TEST_F(OutboxTest, NobodyWaitsForSomebodyWhoHasJustLeft) {
    start(ada);
    // Their leaving isn't known here yet, so a large envelope is forwarded to them.
    ASSERT_TRUE(eventually([&] { return ada->state().presence.come(ben.account()); }));
    auto photo = png();
    photo.resize(20'000);
    ASSERT_TRUE(operations::set_photo(ada, photo).wait());
    EXPECT_TRUE(becomes(write("hello"), "sent"));
    EXPECT_THAT(waiting(), ElementsAre("profile"));
}

TEST_F(OutboxTest, AGroupMessageIsSentOnceAnybodyCanHaveIt) {
    User cleo(server->url());
    introduce(ada, cleo);
    const auto group = ConversationRow::make("g:club", ChatKind::Group, std::nullopt, 1);
    ASSERT_TRUE(ada->state().store->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
        TRY(group.insert(db));
        for (const auto* user : {&ben, &cleo})
            TRY((MemberRow{.conv = group.id, .account = user->account(), .ik = Bytes(32, 1)}.insert(db)));
        return {};
    }));
    auto write_to_group = [&] {
        return operations::send_text(ada, group.id, {.text = "hello"}).wait().value();
    };

    start(ada);
    server->hooks().refuse("send", 1, "limit");
    EXPECT_TRUE(becomes(write_to_group(), "sent"));
    EXPECT_TRUE(empties()); // it is sent again

    // The last copy can't be sent because its recipient is blocked, but the others have the message.
    const auto last = cleo.account(); // she joined last
    ASSERT_TRUE(operations::block(ada, last).wait());
    EXPECT_TRUE(becomes(write_to_group(), "sent"));
    EXPECT_TRUE(empties());

    // The user is only told about a failure if nobody receives the message.
    server->hooks().refuse("send", 1, "limit");
    const auto lost = write_to_group();
    const auto dropped = ada.expect<events::Dropped>();
    EXPECT_EQ(dropped.message, lost);
    EXPECT_EQ(dropped.recipient, last);
    EXPECT_EQ(dropped.reason, "no_key");
    EXPECT_EQ(status(lost), "failed");
    EXPECT_THAT(waiting(), ElementsAre("text", "text"));
}

TEST_F(OutboxTest, NobodyInAGroupWaitsForTheAnswersToAllBefore) {
    start(ada);
    const auto group = operations::create_group(ada, "Crowd", add_contacts(8)).wait().value();
    ASSERT_TRUE(empties());
    server->hooks().delay_frames(std::chrono::milliseconds(500));
    const auto sent_at = std::chrono::steady_clock::now();
    ASSERT_TRUE(operations::send_text(ada, group, {.text = "hello"}).wait());
    EXPECT_TRUE(empties());
    EXPECT_LT(std::chrono::steady_clock::now() - sent_at, std::chrono::seconds(3));
}

TEST_F(OutboxTest, WhoWasRefusedAMessageGetsItBeforeTheNext) {
    start(ada);
    start(ben);
    auto accounts = add_contacts(8);
    accounts.insert(accounts.begin(), ben.account());
    const auto group = operations::create_group(ada, "Crowd", accounts).wait().value();
    // The questions about earlier messages that he would ask when coming online would bring him these as
    // well.
    ASSERT_TRUE(eventually([&] {
        return ben.find<int>("SELECT histDone FROM conversation WHERE id = ?", group) == std::vector{1};
    }));
    ASSERT_TRUE(empties());
    auto choosing = ada->state().departures.hold();
    for (const auto* text : {"one", "two"})
        ASSERT_TRUE(operations::send_text(ada, group, {.text = text}).wait());
    server->hooks().refuse("send", 8, "limit");
    choosing.unlock();
    const auto in_order_of_arrival = [&] {
        return ben.find<std::string>("SELECT text FROM message WHERE type = 'text' ORDER BY rowid");
    };
    EXPECT_TRUE(eventually([&] { return in_order_of_arrival().size() == 2; }));
    EXPECT_THAT(in_order_of_arrival(), ElementsAre("one", "two"));
}

TEST_F(OutboxTest, AGroupMessageWaitsForThoseWhoAreOffline) {
    User cleo(server->url());
    introduce(ada, cleo);
    start(ada);
    start(ben);
    server->hooks().set_limit("offline_per_day", 1);
    const auto group = operations::create_group(ada, "Club", {ben.account(), cleo.account()}).wait().value();
    std::vector<std::string> texts;
    for (int i = 0; i < 3; ++i) {
        texts.push_back(std::to_string(i));
        const auto message = operations::send_text(ada, group, {.text = texts.back()}).wait().value();
        EXPECT_TRUE(becomes(message, "sent"));
    }
    EXPECT_THAT(waiting(), ElementsAre("text", "text", "text"));
    start(cleo);
    EXPECT_TRUE(eventually([&] {
        return cleo.find<std::string>("SELECT text FROM message WHERE type = 'text' ORDER BY ts, id") ==
               texts;
    }));
    EXPECT_TRUE(eventually([&] { return waiting().empty(); }));
}

TEST_F(OutboxTest, OfflineMembersGetTheShortFormOfALargeGroup) {
    start(ada);
    auto accounts = add_contacts(48);
    accounts.insert(accounts.begin(), ben.account());
    const auto group = operations::create_group(ada, "Crowd", accounts).wait().value();
    ASSERT_TRUE(eventually([&] { return waiting().empty(); }));
    start(ben);
    // The server stored the short form. The names follow without another line in the chat.
    EXPECT_TRUE(eventually([&] {
        const auto members = views::group_members(ben.messenger(), group);
        return members && members->size() == 50 && members->back().name == std::string(60, 'x');
    }));
    EXPECT_THAT(ben.find<std::string>("SELECT text FROM message"), ElementsAre("Someone added you"));
}

TEST_F(OutboxTest, EndsAStatusWhoseTimeIsOver) {
    MyStatus status;
    status.text = "Back soon";
    status.text_until = now_ms() + 3'600'000;
    ASSERT_TRUE(operations::set_status(ada, status).wait());
    ada.expect<events::MyStatusChanged>([](auto& event) { return event.status.text == "Back soon"; });
    status.text_until = now_ms();
    ASSERT_TRUE(ada->state().store->write(
        [&](sqlite::Connection& db) { return Store::set_meta(db, "status", bytes_of(status.to_json())); }));
    ada->start();
    ada.expect<events::MyStatusChanged>([](auto& event) { return !event.status.text; });
    EXPECT_TRUE(eventually([&] {
        return ada.find<std::string>("SELECT CAST(value AS TEXT) FROM meta WHERE key = 'status'") ==
               std::vector<std::string>{R"({"state":"online"})"};
    }));
}

} // namespace
} // namespace velmo
