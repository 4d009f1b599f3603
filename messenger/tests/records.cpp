#include "core/base64url.h"
#include "core/ids.h"
#include "messenger/engine/state.h"
#include "messenger/records/contact_requests.h"
#include "messenger/records/message_rows.h"
#include "messenger/tests/user.h"

#include <gmock/gmock.h>

namespace velmo {
namespace {

using testing::IsEmpty;

/// Runs in one transaction that is never committed.
struct RecordsTest : testing::Test {
    User ada;

    template <class Body> void in_transaction(Body body) {
        auto undone = ada->state().store->write([&](sqlite::Connection& db) -> Result<> {
            body(db);
            return std::unexpected(MessengerError::Stopped);
        });
        EXPECT_EQ(undone.error(), MessengerError::Stopped);
    }
};

TEST_F(RecordsTest, CleansMentions) {
    EXPECT_EQ(mentions::clean({"ben", "", "cleo", "ben", std::string(65, 'x')}),
              (std::vector<AccountId>{"ben", "cleo"}));
    std::vector<AccountId> crowd(60);
    for (std::size_t i = 0; i < crowd.size(); ++i)
        crowd[i] = std::to_string(i);
    EXPECT_EQ(mentions::clean(crowd).size(), 50);
    EXPECT_EQ(mentions::to_column({"ben", "cleo"}), "ben cleo");
    EXPECT_EQ(mentions::to_column({}), std::nullopt);
}

TEST_F(RecordsTest, OneTimeLinksExpire) {
    in_transaction([](sqlite::Connection& db) {
        using Passes = std::vector<contacts::Pass>;
        constexpr std::int64_t ten_minutes = 600'000;
        constexpr std::int64_t thirty_days = 2'592'000'000;
        EXPECT_EQ(contacts::load_passes(db), Passes());
        ASSERT_TRUE(contacts::add_pass(db, "old", 1000));
        EXPECT_EQ(contacts::load_passes(db), Passes({{"old", 1000 + ten_minutes, false}}));
        ASSERT_TRUE(contacts::add_pass(db, "new", 1000 + ten_minutes + thirty_days));
        EXPECT_EQ(contacts::load_passes(db)->front().intro, "new");
        for (int i = 0; i < 60; ++i)
            ASSERT_TRUE(contacts::add_pass(db, std::to_string(i), 1000 + ten_minutes + thirty_days));
        EXPECT_EQ(contacts::load_passes(db)->size(), 50);
        EXPECT_EQ(contacts::load_passes(db)->back().intro, "59");

        ASSERT_TRUE(Store::set_meta(db, "passes", bytes_of("[{}]")));
        EXPECT_EQ(contacts::load_passes(db), Passes());
    });
}

TEST_F(RecordsTest, AdmitsPeopleAccordingToTheirLink) {
    using enum contacts::RequestOutcome::Kind;
    const PublicKey key{7};
    const Bytes link(16, 1);
    const Bytes pass(16, 2);
    const Bytes used(16, 3);
    const Bytes late(16, 4);
    const Bytes ended(16, 5);
    const Bytes unknown(16, 6);
    const struct {
        std::optional<ContactState> before; ///< nothing: not a contact
        Bytes intro;
        contacts::RequestOutcome::Kind outcome;
        std::optional<ContactState> after;
    } cases[] = {
        {{}, link, Requested, ContactState::Request},
        {{}, pass, Accepted, ContactState::Active},
        {{}, used, Requested, ContactState::Request},
        {{}, late, Requested, ContactState::Request},
        {{}, ended, Ignored, {}},
        {{}, unknown, Ignored, {}},
        {ContactState::Request, link, Repeated, ContactState::Request},
        {ContactState::Request, pass, Accepted, ContactState::Active},
        {ContactState::Pending, link, Accepted, ContactState::Active},
        {ContactState::Pending, unknown, Ignored, ContactState::Pending},
        {ContactState::Active, link, Accepted, ContactState::Active},
        {ContactState::Blocked, link, Ignored, ContactState::Blocked},
        {ContactState::Blocked, pass, Ignored, ContactState::Blocked},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(fmt::format("{} with {}", word_of(test.before.value_or(ContactState::Other)),
                                 test.intro.front()));
        in_transaction([&](sqlite::Connection& db) {
            const auto now = now_ms();
            constexpr std::int64_t day = 86'400'000;
            ASSERT_TRUE(Store::set_meta(db, "intro", link));
            ASSERT_TRUE(contacts::save_passes(db, {{b64url(pass), now + 60'000, false},
                                                   {b64url(used), now + 60'000, true},
                                                   {b64url(late), now - 29 * day, false},
                                                   {b64url(ended), now - 30 * day, false}}));
            if (test.before)
                ASSERT_TRUE((ContactRow{
                    .account = "ben", .ik = {key.begin(), key.end()}, .name = "Ben", .state = *test.before}
                                 .insert(db)));

            auto outcome = contacts::take_request(db, ada.account(), {"ben", key, "", 1, test.intro});
            EXPECT_EQ(outcome->kind, test.outcome);
            EXPECT_EQ(outcome->chat_created, test.outcome == Accepted);
            EXPECT_EQ(outcome->pass_used, test.outcome == Accepted && test.intro == pass);
            EXPECT_EQ(contacts::load_passes(db)->front().used, test.intro == pass);
            const auto ben = ContactRow::get(db, "ben").value();
            EXPECT_EQ(ben ? std::optional<ContactState>(ben->state) : std::nullopt, test.after);
            if (ben && test.before)
                EXPECT_EQ(ben->name, "Ben") << "no name is no news";
        });
    }
}

TEST_F(RecordsTest, NobodyTakesThePlaceOfARequestThatWaits) {
    in_transaction([&](sqlite::Connection& db) {
        const Bytes pass(16, 2);
        const std::vector<contacts::Pass> open{{b64url(pass), now_ms() + 60'000, false}};
        ASSERT_TRUE(Store::set_meta(db, "intro", Bytes(16, 1)));
        ASSERT_TRUE(contacts::save_passes(db, open));
        const auto ask = [&](std::uint8_t key, const Bytes& intro) {
            return contacts::take_request(db, ada.account(), {"ben", PublicKey{key}, "", 1, intro})->kind;
        };
        EXPECT_EQ(ask(7, Bytes(16, 1)), contacts::RequestOutcome::Kind::Requested);
        EXPECT_EQ(ask(8, pass), contacts::RequestOutcome::Kind::Ignored);
        EXPECT_EQ(ContactRow::get(db, "ben").value()->ik.front(), 7);
        EXPECT_EQ(contacts::load_passes(db).value(), open);
    });
}

TEST_F(RecordsTest, TakesNoMoreThan200OpenRequests) {
    in_transaction([&](sqlite::Connection& db) {
        const Bytes link(16, 1);
        ASSERT_TRUE(Store::set_meta(db, "intro", link));
        auto ask = [&](int number) {
            return contacts::take_request(db, ada.account(), {std::to_string(number), {}, "", 1, link})->kind;
        };
        for (int i = 0; i < 200; ++i)
            ASSERT_EQ(ask(i), contacts::RequestOutcome::Kind::Requested);
        EXPECT_EQ(ask(200), contacts::RequestOutcome::Kind::Ignored);
    });
}

struct EditTest : RecordsTest {
    static void store(sqlite::Connection& db, std::string id, std::string conversation,
                      MessageKind type = MessageKind::Text) {
        MessageRow message;
        message.id = std::move(id);
        message.conv = std::move(conversation);
        message.author = "ben";
        message.type = type;
        message.text = "first";
        message.mentions = "ada";
        ASSERT_TRUE(message.insert(db));
    }
    static Edit edit(std::string conversation, std::int64_t ts, std::string id, std::string text) {
        return {.id = std::move(id),
                .ts = ts,
                .message = "message",
                .conversation = std::move(conversation),
                .author = "ben",
                .sender = "ben",
                .text = std::move(text),
                .mentions = {},
                .record = {}};
    }
    static std::string text(sqlite::Connection& db) {
        return MessageRow::get(db, "message").value()->text.value();
    }
};

TEST_F(EditTest, TheNewestWins) {
    in_transaction([](sqlite::Connection& db) {
        store(db, "message", "d:ada:ben");
        EXPECT_TRUE(edits::apply(db, edit("d:ada:ben", 10, "b", "second")).value());
        EXPECT_FALSE(edits::apply(db, edit("d:ada:ben", 9, "z", "older")).value());
        EXPECT_FALSE(edits::apply(db, edit("d:ada:ben", 10, "a", "lesser id")).value());
        EXPECT_FALSE(edits::apply(db, edit("d:ada:ben", 10, "b", "again")).value());
        EXPECT_EQ(text(db), "second");
        EXPECT_TRUE(edits::apply(db, edit("d:ada:ben", 10, "c", "third")).value());
        EXPECT_EQ(text(db), "third");
        EXPECT_EQ(MessageRow::get(db, "message").value()->mentions, "ada") << "only groups mention people";
    });
}

TEST_F(EditTest, ChangesOnlyWhatItMay) {
    const struct {
        std::string what;
        std::function<void(Edit&)> change;
    } cases[] = {
        {"another's message", [](Edit& edit) { edit.author = edit.sender = "eve"; }},
        {"another chat", [](Edit& edit) { edit.conversation = "d:ada:eve"; }},
        {"a poll", [](Edit& edit) { edit.message = "poll"; }},
        {"a message that isn't here", [](Edit& edit) { edit.message = "unknown"; }},
        {"a deleted message", [](Edit& edit) { edit.message = "deleted"; }},
        {"an endless id", [](Edit& edit) { edit.id = std::string(65, 'x'); }},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        in_transaction([&](sqlite::Connection& db) {
            store(db, "message", "g:club");
            store(db, "poll", "g:club", MessageKind::Poll);
            ASSERT_TRUE((TombstoneRow{.id = "deleted", .conv = "g:club", .author = "ben"}.insert(db)));
            auto forbidden = edit("g:club", 10, "edit", "changed");
            test.change(forbidden);
            EXPECT_FALSE(edits::apply(db, forbidden).value());
            EXPECT_EQ(text(db), "first");
            EXPECT_THAT(db.all<MessageEditRow>(MessageEditRow::select_sql()).value(), IsEmpty());
        });
    }
}

TEST_F(EditTest, WaitsForItsMessageWhenSigned) {
    in_transaction([](sqlite::Connection& db) {
        auto early = edit("g:club", 10, "edit", "second");
        early.record.emplace();
        early.mentions = {"cleo"};
        EXPECT_TRUE(edits::apply(db, early).value());

        MessageRow message;
        message.id = "message";
        message.conv = "g:club";
        message.author = "ben";
        message.type = MessageKind::Text;
        auto of_another = message;
        of_another.author = "eve";
        ASSERT_TRUE(edits::apply_waiting(db, message));
        ASSERT_TRUE(edits::apply_waiting(db, of_another));
        EXPECT_EQ(message.text, "second");
        EXPECT_EQ(message.mentions, "cleo");
        EXPECT_EQ(message.edited_at, 10);
        EXPECT_EQ(of_another.text, std::nullopt);
    });
}

TEST_F(RecordsTest, APollClosedBeforeItCameStaysClosedByItsAuthorOnly) {
    in_transaction([](sqlite::Connection& db) {
        const Bytes key(32, 9);
        ASSERT_TRUE(
            (PollRow{.msg = "poll", .conv = "g:club", .options = "[]", .closed_at = 5, .close_spk = key}
                 .insert(db)));
        MessageRow message;
        message.id = "poll";
        message.conv = "g:club";
        const PollSpec poll{.q = "Tea?", .opts = {"yes", "\"no\""}, .multi = true};
        ASSERT_TRUE(messages::store_poll(db, message, poll, account_id_of_bytes(key)));
        auto stored = PollRow::get(db, "poll").value();
        EXPECT_EQ(stored->options, R"(["yes","\"no\""])");
        EXPECT_EQ(stored->closed_at, 5);
        ASSERT_TRUE(messages::store_poll(db, message, poll, "eve"));
        EXPECT_EQ(PollRow::get(db, "poll").value()->closed_at, std::nullopt);
    });
}

TEST_F(RecordsTest, RemovesAMessageWithAllThatHangsOnIt) {
    in_transaction([](sqlite::Connection& db) {
        MessageRow message;
        message.id = "message";
        message.type = MessageKind::Poll;
        message.file_id = "file";
        ASSERT_TRUE(message.insert(db));
        ASSERT_TRUE(db.execute(R"(
            INSERT INTO reaction VALUES ('message', 'ben', '👍'), ('other', 'ben', '👍');
            INSERT INTO receipt VALUES ('message', 'ben', 'read', 1);
            INSERT INTO file(id, name, mime, size, kind, sha256, state)
                VALUES ('file', '', '', 0, '', '', ''), ('other', '', '', 0, '', '', '');
            INSERT INTO meta VALUES ('got.file', x''), ('got.other', x'');
            INSERT INTO outbox("to", kind, envelope, msgId, createdAt, parked)
                VALUES ('ben', 'msg', x'', 'message', 1, 1), ('cleo', 'msg', x'', 'message', 1, 0);
            INSERT INTO pollVote(msg, voter, conv, choices, ts, id) VALUES ('message', 'ben', '', '0', 1, '');
        )"));
        ASSERT_TRUE(messages::remove(db, message));
        auto count = [&](const std::string& table) {
            return db.one<int>("SELECT count(*) FROM " + table).value();
        };
        EXPECT_EQ(count("message"), 0);
        EXPECT_EQ(count("reaction"), 1);
        EXPECT_EQ(count("receipt"), 0);
        EXPECT_EQ(count("file"), 1);
        EXPECT_EQ(count("meta WHERE key LIKE 'got.%'"), 1);
        EXPECT_EQ(count("pollVote"), 0);
        EXPECT_EQ(count("outbox"), 1) << "what is on its way still goes out";
    });
}

} // namespace
} // namespace velmo
