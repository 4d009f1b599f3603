/*
 * Feeds sealed messages to a messenger as if its server had delivered them, then checks which rows
 * and events come of it. Tests bring the database into the state they need with plain SQL through
 * `run`, hand messages over with `receive`, and read the tables `message` and `deferred` back. A
 * message can end in three ways here: stored in `message`, put aside in `deferred` until
 * `take_kept` tries it again, or dropped. Notifications are checked through the `MessageArrived`
 * events that follow.
 */
#include "core/envelope.h"
#include "messenger/tests/intake.h"

#include <future>

/// What happens to a message before and after its handler: forged seals, failures, messages for a later
/// version, and notifications.
namespace velmo {
namespace {

using testing::ElementsAre;

// Ben is an active contact before each test starts, so a message in his name is not turned away
// for lack of a relation. Eve is not introduced here and stands for a stranger.
struct IntakeRoadTest : IntakeTest {
    IntakeRoadTest() { know(ben, ContactState::Active); }

    void run(const std::string& statements) {
        write([&](sqlite::Connection& db) { return db.execute(statements); });
    }
    std::vector<std::string> kept() {
        return read([](sqlite::Connection& db) {
            return db.all<std::string>("SELECT type FROM deferred ORDER BY seq");
        });
    }
    // Sorted by the time in the message and then by ID, which need not be the order of arrival.
    // Messages with the same time can come out in either order.
    std::vector<std::string> texts() {
        return read([](sqlite::Connection& db) {
            return db.all<std::string>("SELECT text FROM message ORDER BY ts, id");
        });
    }
};

TEST_F(IntakeRoadTest, RefusesForgedMessages) {
    const auto content = text(chat, "Hello").to_json();
    const struct {
        std::string what;
        std::function<link_event::Message()> make;
    } cases[] = {
        {"Eve as Ben",
         [&] {
             // The seal is truly Eve's; only the sender's account, which stands outside the seal,
             // is changed to Ben's.
             auto message = sealed(eve, content);
             message.from = ben.account;
             return message;
         }},
        {"Ben's key on Eve's message",
         [&] {
             auto message = sealed(eve, content);
             // Goes one step further than the case before: the public key within the body, which
             // starts at its second byte, is Ben's as well. What remains of Eve is what she sealed
             // with her own private key.
             std::ranges::copy(ben.identity.x25519_public(), message.body.begin() + 1);
             message.from = ben.account;
             return message;
         }},
        {"for somebody else",
         [&] {
             auto message = sealed(ben, content);
             // Sender and recipient's key are right, but the seal names Eve's account as the
             // recipient. A message made for one account must not be accepted by another.
             message.body =
                 seal_message(bytes_of(content), ben.identity, state.identity.x25519_public(), eve.account)
                     .value();
             return message;
         }},
        {"an altered byte",
         [&] {
             auto message = sealed(ben, content);
             message.body.back() ^= 1;
             return message;
         }},
        {"nothing inside",
         [&] {
             auto message = sealed(ben, content);
             // Leaves exactly as many bytes as a seal adds, so there is no room for any content.
             message.body.resize(seal_overhead);
             return message;
         }},
        {"no body",
         [&] { return link_event::Message{.from = ben.account, .kind = "msg", .body = {}, .mid = {}}; }},
    };
    for (const auto& test : cases) {
        receive({test.make()});
        EXPECT_EQ(count("message"), 0) << test.what;
    }
    // The same content, properly sealed, gets through. This shows that the cases above failed
    // because of their seals, and that they left nothing behind that makes the real message look
    // like a duplicate.
    receive({sealed(ben, content)});
    EXPECT_EQ(count("message"), 1);
}

TEST_F(IntakeRoadTest, KeepsWhatALaterVersionCanRead) {
    auto twice = sealed(ben, R"({"type":"hologram","conv":"x","ts":5})");
    // Seven arrivals leave four rows. The repeated hologram is kept once, what has no readable
    // type is filed under "?", and a known sender's unknown type keeps its name. The "eph" message
    // and the one from the stranger are not kept.
    receive({twice, twice, sealed(ben, R"({"v":2})"), sealed(ben, "no envelope"),
             sealed(ben, R"({"type":"whisper"})"), sealed(ben, "passing by", "eph"),
             sealed(eve, "from a stranger")});
    EXPECT_THAT(kept(), ElementsAre("hologram", "?", "?", "whisper"));

    // Whatever can be read now is processed, regardless of what it looked like when it arrived.
    const auto hello = text(chat, "Hello").to_json();
    run("UPDATE deferred SET type = 'text', envelope = CAST('" + hello +
        "' AS BLOB) WHERE type = 'hologram'");
    // Only the rewritten row can be read now, so it moves to `message`. The other three are as
    // unreadable as before and stay, in their old order.
    take_kept();
    EXPECT_THAT(texts(), ElementsAre("Hello"));
    EXPECT_THAT(kept(), ElementsAre("?", "?", "whisper"));

    // Nothing is kept from people whom the user has blocked since.
    know(ben, ContactState::Blocked);
    take_kept();
    EXPECT_EQ(count("deferred"), 0);
}

TEST_F(IntakeRoadTest, KeepsNoMoreThan2000OfOnePerson) {
    // Fills the table with 1999 rows of Ben's, one short of the limit. The first of the two
    // messages makes it 2000, and the second must not raise the number further.
    run("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1999) "
        "INSERT INTO deferred(\"from\", kind, senderIk, type, envelope, ts, receivedAt) "
        "SELECT '" +
        ben.account + "', 'msg', x'', '', x'', 0, 0 FROM n");
    receive({sealed(ben, "one"), sealed(ben, "more")});
    EXPECT_EQ(count("deferred"), 2000);
}

TEST_F(IntakeRoadTest, KeepsNoMoreThan4MegabytesOfOnePerson) {
    // The existing row takes up 3,999,000 bytes. Another 2000 would make 4,001,000 and exceed the
    // limit, while the five bytes of "short" still fit. So the count is 2, and a message that is
    // too large doesn't keep out a smaller one after it.
    run("INSERT INTO deferred(\"from\", kind, senderIk, type, envelope, ts, receivedAt) VALUES ('" +
        ben.account + "', 'msg', x'', '', zeroblob(3999000), 0, 0)");
    receive({sealed(ben, std::string(2000, 'x')), sealed(ben, "short")});
    EXPECT_EQ(count("deferred"), 2);
}

TEST_F(IntakeRoadTest, ARefusedMessageTakesNoneOfItsNeighboursWithIt) {
    // Makes the database itself refuse one particular text, which stands for any failure while a
    // message is being stored. All three messages are handed over in one call, so a failure that
    // undid the whole batch would also lose "one" and "two".
    run("CREATE TRIGGER refuse BEFORE INSERT ON message WHEN new.text = 'bad' "
        "BEGIN SELECT raise(ABORT, 'refused'); END");
    std::vector<link_event::Message> messages;
    for (const auto* words : {"one", "bad", "two"})
        messages.push_back(sealed(ben, text(chat, words).to_json()));
    receive(messages);
    EXPECT_THAT(texts(), testing::UnorderedElementsAre("one", "two"));
    // The refused message must not be counted as unread either.
    EXPECT_EQ(conversation(chat)->unread, 2);
}

TEST_F(IntakeRoadTest, WaitsWhileTheDiskIsFull) {
    // With the limit set to the present number of pages, the file can't grow, and 8000 characters
    // need more room than is left.
    const auto pages = write([](sqlite::Connection& db) { return db.one<int>("PRAGMA page_count"); });
    run("PRAGMA max_page_count = " + std::to_string(pages));
    // `receive` doesn't return while there is no room, so it runs beside the test. Reaching the
    // timeout shows that it is still waiting and has neither failed nor dropped the message.
    auto taken = std::async([&] { receive(ben, text(chat, std::string(8000, 'x'))); });
    EXPECT_EQ(taken.wait_for(std::chrono::milliseconds(300)), std::future_status::timeout);
    EXPECT_EQ(count("message"), 0);
    // The limit has to be raised before `get`, which would otherwise wait forever. For the same
    // reason the checks above are EXPECT and not ASSERT: leaving early would block in the
    // destructor of the future.
    run("PRAGMA max_page_count = 1000000");
    taken.get();
    EXPECT_EQ(count("message"), 1);
}

TEST_F(IntakeRoadTest, NotifiesOfWhatConcernsTheUser) {
    form_group("g:club", {&ben});
    // A message of the user's own in the group, for the replies below to refer to.
    MessageRow mine;
    mine.id = "mine";
    mine.conv = "g:club";
    write([&](sqlite::Connection& db) { return mine.insert(db); });
    // Each case alters a plain "Hello" from Ben and lists the title, the body with a full preview,
    // and the body with names only. A long text is cut to 120 characters. Where a message both
    // replies to the user and mentions everyone, the mention decides the wording.
    const struct {
        std::string conversation;
        std::function<void(Envelope&)> change;
        std::string title;
        std::string full;
        std::string name_only;
    } cases[] = {
        {chat, [](Envelope&) {}, "Ben", "Hello", "New message"},
        {chat, [](Envelope& text) { text.text = std::string(9000, 'x'); }, "Ben", std::string(120, 'x'),
         "New message"},
        {"g:club", [](Envelope&) {}, "Club", "Ben: Hello", "New message from Ben"},
        {"g:club", [&](Envelope& text) { text.mentions = {ada.account()}; }, "Club",
         "Ben mentioned you: Hello", "Ben mentioned you"},
        {"g:club", [](Envelope& text) { text.reply = "mine"; }, "Club", "Ben replied to you: Hello",
         "Ben replied to you"},
        {"g:club",
         [](Envelope& text) {
             text.reply = "mine";
             text.everyone = true;
         },
         "Club", "Ben mentioned everyone: Hello", "Ben mentioned everyone"},
        {"g:club", [](Envelope& text) { text.poll = PollSpec{"Tea?", {"yes", "no"}, {}}; }, "Club",
         "Ben: 📊 Tea?", "New message from Ben"},
    };
    // Builds a new envelope on each call, because a message that is already known raises no event
    // and `expect` would have nothing to return.
    auto told = [&](const auto& test, std::string_view setting) {
        write(
            [&](sqlite::Connection& db) { return Store::set_meta(db, "notify_preview", bytes_of(setting)); });
        auto envelope = text(test.conversation, "Hello");
        test.change(envelope);
        receive(ben, envelope);
        auto event = ada.expect<events::MessageArrived>();
        EXPECT_EQ(event.open, test.conversation);
        return std::pair(event.title, event.body);
    };
    for (const auto& test : cases) {
        EXPECT_EQ(told(test, "full"), std::pair(test.title, test.full));
        EXPECT_EQ(told(test, "name"), std::pair(test.title, test.name_only));
        // Without a preview, not even the title tells who wrote or in which group.
        EXPECT_EQ(told(test, "none"), std::pair(std::string("velmo"), std::string("New message")));
    }
}

TEST_F(IntakeRoadTest, ReportsOnlyNewMessages) {
    const auto hello = text(chat, "Hello");
    receive(ben, hello);
    receive(ben, hello);
    receive(ben, text("d:not:ours", "refused"));
    receive(ben, text("s:secret", "secret"));
    receive(ben, text(chat, "live"), "sync");
    const auto last = text(chat, "last");
    receive(ben, last);
    // Events come in order, so getting `last` right after `hello` proves that the four messages
    // between them raised none: the repetition, the foreign conversation, the secret one and the
    // one of kind "sync".
    EXPECT_EQ(ada.expect<events::MessageArrived>().message, hello.id);
    EXPECT_EQ(ada.expect<events::MessageArrived>().message, last.id);
}

} // namespace
} // namespace velmo
