#include "core/envelope.h"
#include "messenger/messages.h"
#include "messenger/tests/intake.h"

/// Texts, edits, deletions, reactions and receipts by others.
namespace velmo {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

struct IntakeMessagesTest : IntakeTest {
    IntakeMessagesTest() { know(ben, ContactState::Active); }

    std::vector<std::string> texts(std::string_view conversation) {
        return read([&](sqlite::Connection& db) {
            return db.all<std::string>("SELECT text FROM message WHERE conv = ? ORDER BY ts, id",
                                       conversation);
        });
    }
    /// A message that Ada wrote.
    std::string own_message(std::string conversation) {
        MessageRow message;
        message.id = new_message_id();
        message.conv = std::move(conversation);
        message.type = MessageKind::Text;
        message.text = "mine";
        message.status = MessageStatus::Sent;
        write([&](sqlite::Connection& db) { return message.insert(db); });
        return message.id;
    }
};

TEST_F(IntakeMessagesTest, StoresATextOnce) {
    auto envelope = text(chat, "Hello");
    envelope.reply = "another";
    envelope.fwd = std::string(65, 'x');
    envelope.mentions = {ada.account()};
    receive(ben, envelope);
    receive(ben, envelope);

    const auto stored = message(envelope.id).value();
    EXPECT_EQ(stored.author, ben.account);
    EXPECT_EQ(stored.ts, envelope.ts);
    EXPECT_EQ(stored.text, "Hello");
    EXPECT_EQ(stored.reply_to, "another");
    EXPECT_EQ(stored.fwd, std::string(64, 'x'));
    EXPECT_EQ(stored.mentions, std::nullopt) << "only groups mention people";
    EXPECT_EQ(stored.status, MessageStatus::Received);
    const auto row = conversation(chat).value();
    EXPECT_EQ(row.peer, ben.account);
    EXPECT_EQ(row.preview, "Hello");
    EXPECT_EQ(row.unread, 1) << "the second time it is a repeat";
    ada.expect<events::MessagesChanged>();
    ada.expect<events::ConversationChanged>();
    EXPECT_EQ(ada.expect<events::MessageArrived>().message, envelope.id);
}

TEST_F(IntakeMessagesTest, OnlyFromThoseWhoBelongToTheConversation) {
    form_group("g:club", {&eve});
    form_group("g:left", {&eve}, [](auto& group) { group.left = true; });
    form_group("g:invitation", {&eve, &ben}, [](auto& group) { group.invite = true; });
    form_group("g:others", {&ben});
    write([&](sqlite::Connection& db) {
        return ConversationRow::make("s:taken", ChatKind::Secret, "x", 1).insert(db);
    });
    const auto backwards =
        "d:" + std::max(ben.account, ada.account()) + ":" + std::min(ben.account, ada.account());
    const struct {
        const Person& from;
        std::string conversation;
        bool stored;
    } cases[] = {
        {ben, chat, true},
        {ben, backwards, false},
        {ben, state.direct_conversation(eve.account), false},
        {ben, "", false},
        {ben, "d", false},
        {ben, "s:new", true},
        {ben, "s:taken", false},
        {ben, "s:" + std::string(63, 'x'), false},
        {ben, "g:unknown", false},
        {ben, "g:invitation", false},
        {eve, "g:club", true},
        {eve, "g:left", false},
        {eve, "g:others", false},
        {eve, state.direct_conversation(eve.account), false},
        {eve, "s:another", false},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.conversation);
        const auto envelope = text(test.conversation, "Hello");
        receive(test.from, envelope);
        EXPECT_EQ(message(envelope.id).has_value(), test.stored);
    }
    for (const auto contact_state : {ContactState::Pending, ContactState::Request, ContactState::Blocked}) {
        know(ben, contact_state);
        const auto envelope = text(chat, "Hello");
        receive(ben, envelope);
        EXPECT_FALSE(message(envelope.id)) << word_of(contact_state);
    }
}

TEST_F(IntakeMessagesTest, ClipsLongTextsAndRefusesInvalidIds) {
    auto long_text = text(chat, std::string(8001, 'x'));
    auto odd_id = text(chat, "odd");
    odd_id.id = "an odd id";
    auto endless_id = text(chat, "endless");
    endless_id.id = std::string(65, 'x');
    receive(ben, long_text);
    receive(ben, odd_id);
    receive(ben, endless_id);
    EXPECT_THAT(message(long_text.id)->text.value(), SizeIs(8000));
    EXPECT_TRUE(message(odd_id.id));
    EXPECT_FALSE(message(endless_id.id));
}

TEST_F(IntakeMessagesTest, ABurstFromTheFutureKeepsItsOrder) {
    std::vector<link_event::Message> burst;
    std::vector<std::string> words;
    const auto ahead = now_ms() + 3'600'000;
    for (int i = 0; i < 50; ++i) {
        auto envelope = text(chat, words.emplace_back(std::to_string(i)));
        envelope.ts = ahead + i;
        burst.push_back(sealed(ben, envelope.to_json()));
    }
    receive(std::move(burst));
    EXPECT_EQ(texts(chat), words);
    EXPECT_LT(conversation(chat)->last_ts, now_ms() + 100);
}

TEST_F(IntakeMessagesTest, AnswersStandBelowTheirQuestionsWhateverTheClocksSay) {
    const auto answer = [&](const std::string& words) {
        const auto id = operations::send_text(ada, chat, {.text = words}).wait().value();
        return message(id)->ts;
    };
    auto question = text(chat, "Tea?");
    question.ts += 30'000; // by Ben's clock
    receive(ben, question);
    EXPECT_GT(answer("Yes"), question.ts);
    auto next = text(chat, "Green?");
    next.ts += 30'000;
    receive(ben, next);
    EXPECT_GT(answer("Black"), question.ts);
    EXPECT_EQ(texts(chat), (std::vector<std::string>{"Tea?", "Yes", "Green?", "Black"}));

    auto from_next_year = text(chat, "Milk?");
    from_next_year.ts += 365LL * 86'400'000;
    receive(ben, from_next_year);
    EXPECT_LT(answer("No"), now_ms() + 60'000);
}

TEST_F(IntakeMessagesTest, AFileStandsAboveTheTextBehindItWhateverTheClocksSay) {
    form_group("g:club", {&ben});
    for (const auto& conversation : {std::string("g:club"), chat})
        for (const auto ahead : {-30'000, 0, 30'000}) {
            write([](sqlite::Connection& db) { return db.run("DELETE FROM message"); });
            auto file = text(conversation, "file"); // it took a while to send
            file.ts += ahead;
            auto behind = text(conversation, "text");
            behind.ts = file.ts + 100;
            for (auto* envelope : {&behind, &file}) {
                if (conversation != chat)
                    sign(*envelope, ben);
                receive(ben, *envelope);
            }
            EXPECT_EQ(texts(conversation), (std::vector<std::string>{"file", "text"})) << ahead;
        }
}

TEST_F(IntakeMessagesTest, ALateMessageLeavesThePreview) {
    auto late = text(chat, "late");
    late.ts -= 1000;
    const auto newest = text(chat, "newest");
    receive(ben, newest);
    receive(ben, late);
    EXPECT_EQ(conversation(chat)->preview, "newest");
    EXPECT_EQ(conversation(chat)->unread, 2);
}

TEST_F(IntakeMessagesTest, RecognisesWhichMessagesMentionTheUser) {
    form_group("g:club", {&ben});
    const auto mine = own_message("g:club");
    const struct {
        std::string what;
        std::function<void(Envelope&)> change;
        bool concerns_ada;
    } cases[] = {
        {"nobody", [](Envelope&) {}, false},
        {"Ada", [&](Envelope& envelope) { envelope.mentions = {eve.account, ada.account()}; }, true},
        {"Eve", [&](Envelope& envelope) { envelope.mentions = {eve.account}; }, false},
        {"everyone", [](Envelope& envelope) { envelope.everyone = true; }, true},
        {"an answer", [&](Envelope& envelope) { envelope.reply = mine; }, true},
    };
    for (const auto& test : cases) {
        auto envelope = text("g:club", "Hello");
        test.change(envelope);
        receive(ben, envelope);
        EXPECT_EQ(message(envelope.id)->mentions_me, test.concerns_ada) << test.what;
    }
}

TEST_F(IntakeMessagesTest, StoresOnlyValidSignatures) {
    form_group("g:club", {&ben});
    const struct {
        std::string what;
        std::function<void(Envelope&)> change;
        bool signed_well;
    } cases[] = {
        {"as signed", [](Envelope&) {}, true},
        {"another text", [](Envelope& envelope) { envelope.text = "Good bye"; }, false},
        {"no key", [](Envelope& envelope) { envelope.spk.reset(); }, false},
        {"no base64url", [](Envelope& envelope) { envelope.sig->back() = '!'; }, false},
        {"signed by Eve", [&](Envelope& envelope) { sign(envelope, eve); }, false},
    };
    for (const auto& test : cases) {
        auto envelope = text("g:club", "Hello");
        sign(envelope, ben);
        test.change(envelope);
        receive(ben, envelope);
        const auto stored = message(envelope.id).value();
        EXPECT_EQ(stored.rec && stored.sig && stored.spk, test.signed_well) << test.what;
    }
}

/// The keys of members who aren't contacts come from others, who could name one of their own and run the
/// server.
TEST_F(IntakeMessagesTest, NobodySpeaksForAMemberWithAnInventedKey) {
    form_group("g:club", {&eve});
    auto envelope = text("g:club", "Hello");
    receive({sealed(eve, envelope.to_json())});
    EXPECT_FALSE(message(envelope.id));
    sign(envelope, ben);
    receive(eve, envelope);
    EXPECT_FALSE(message(envelope.id));
    sign(envelope, eve);
    receive(eve, envelope);
    EXPECT_TRUE(message(envelope.id));
}

TEST_F(IntakeMessagesTest, StoresPollsAndTextsWithoutOne) {
    form_group("g:club", {&ben});
    auto poll = text("g:club", "");
    poll.poll = PollSpec{.q = " Tea? ", .opts = {"yes", "no", "yes"}, .multi = {}};
    auto no_poll = text("g:club", "just a text");
    no_poll.poll = PollSpec{.q = "", .opts = {}, .multi = {}};
    receive(ben, poll);
    receive(ben, no_poll);
    EXPECT_EQ(message(poll.id)->type, MessageKind::Poll);
    EXPECT_EQ(message(poll.id)->text, "Tea?");
    EXPECT_EQ(read([&](sqlite::Connection& db) { return PollRow::get(db, poll.id); })->options,
              R"(["yes","no"])");
    EXPECT_EQ(message(no_poll.id)->type, MessageKind::Text);
}

TEST_F(IntakeMessagesTest, RefusesFilesWithInvalidIdsAndSizes) {
    const auto file = [&](std::string id, std::int64_t size) {
        auto envelope = text(chat, "");
        envelope.type = EnvelopeType::File;
        envelope.file.emplace();
        envelope.file->id = std::move(id);
        envelope.file->size = size;
        envelope.poll = PollSpec{.q = "Tea?", .opts = {"yes", "no"}, .multi = {}};
        return envelope;
    };
    const auto largest = std::int64_t{1} << 40;
    for (const auto& envelope :
         {file("", 1), file("a.b", 1), file(std::string(65, 'x'), 1), file("large", largest + 1)})
        receive(ben, envelope);
    EXPECT_EQ(count("message"), 0);
    EXPECT_FALSE(conversation(chat)) << "an empty chat";
    const auto usable = file("usable", largest);
    receive(ben, usable);
    EXPECT_EQ(message(usable.id)->type, MessageKind::File);
}

TEST_F(IntakeMessagesTest, TextsOfAChatWithATimerExpire) {
    auto secret = ConversationRow::make("s:timed", ChatKind::Secret, ben.account, 1);
    secret.timer = 400LL * 24 * 60 * 60;
    write([&](sqlite::Connection& db) { return secret.insert(db); });
    const auto envelope = text("s:timed", "Hello");
    const auto year = 365LL * 24 * 60 * 60 * 1000;
    const auto before = now_ms();
    receive(ben, envelope);
    EXPECT_GE(message(envelope.id)->expires_at, before + year);
    EXPECT_LE(message(envelope.id)->expires_at, now_ms() + year);
}

TEST_F(IntakeMessagesTest, PeopleEditOnlyTheirOwnMessages) {
    form_group("g:club", {&ben, &eve});
    const auto original = text("g:club", "first");
    receive(ben, original);
    auto edit = Envelope::make(EnvelopeType::Edit);
    edit.conv = "g:club";
    edit.target = original.id;
    edit.text = "second";
    receive(eve, edit);
    EXPECT_EQ(message(original.id)->text, "first");
    receive(ben, edit);
    EXPECT_EQ(message(original.id)->text, "second");
    EXPECT_EQ(conversation("g:club")->preview, "second");

    // In a group, a signed edit may arrive before its message.
    const auto late = text("g:club", "first");
    edit = Envelope::make(EnvelopeType::Edit);
    edit.conv = "g:club";
    edit.target = late.id;
    edit.text = "second";
    sign(edit, ben);
    receive(ben, edit);
    receive(ben, late);
    EXPECT_EQ(message(late.id)->text, "second");
}

/// Messages that arrive together are reported as they are after all of them were processed.
TEST_F(IntakeMessagesTest, NotificationsShowMessagesAsTheyAreByNow) {
    const auto first = text(chat, "gone"), second = text(chat, "wrong");
    auto edit = Envelope::make(EnvelopeType::Edit);
    edit.conv = chat;
    edit.target = second.id;
    edit.text = "right";
    auto deletion = Envelope::make(EnvelopeType::Delete);
    deletion.conv = chat;
    deletion.ids = {first.id};
    std::vector<link_event::Message> together;
    for (const auto& envelope : {first, second, edit, deletion})
        together.push_back(sealed(ben, envelope.to_json()));
    receive(std::move(together));
    EXPECT_EQ(ada.expect<events::MessageArrived>().body, "right");

    auto reaction = Envelope::make(EnvelopeType::Reaction);
    reaction.conv = chat;
    reaction.target = own_message(chat);
    reaction.emoji = "👍";
    auto undone = reaction;
    undone.id = new_message_id();
    undone.on = false;
    const auto last = text(chat, "last");
    receive({sealed(ben, reaction.to_json()), sealed(ben, undone.to_json()), sealed(ben, last.to_json())});
    EXPECT_EQ(ada.expect<events::MessageArrived>().body, "last");
}

/// Everybody in a group sees the ids of the others' messages. Eve gives her own message the id of Ben's,
/// which hasn't reached Ada yet.
struct StolenIdTest : IntakeMessagesTest {
    const std::string group = "g:club";
    Envelope real = text(group, "I like it"), forged = text(group, "I quit");

    StolenIdTest() {
        form_group(group, {&ben, &eve});
        forged.id = real.id;
    }
    std::vector<std::string> texts() {
        return ada.find<std::string>("SELECT text FROM message ORDER BY text");
    }
    std::string id_of(const std::string& words) {
        return ada.find<std::string>("SELECT id FROM message WHERE text = ?", words).front();
    }
    /// The message that Ada's last envelope to Ben refers to.
    Envelope last_to_ben() {
        return Envelope::from_json(
                   ada.find<Bytes>("SELECT envelope FROM outbox WHERE \"to\" = ? ORDER BY seq DESC LIMIT 1",
                                   ben.account)
                       .front())
            .value();
    }
};

TEST_F(StolenIdTest, TheRealMessageAppearsWithItsAnswersAndReactions) {
    auto answer = text(group, "Me too");
    answer.reply = real.id;
    answer.replies_to = ben.account;
    Person cleo;
    receive(eve, forged);
    receive(eve, answer);
    const auto quoted = [&] { return views::message(ada.messenger(), answer.id)->reply->text; };
    EXPECT_EQ(quoted(), std::nullopt);
    receive(ben, real);
    EXPECT_THAT(texts(), testing::ElementsAre("I like it", "I quit", "Me too"));
    EXPECT_EQ(quoted(), "I like it");

    // Everybody else knows Ben's message by its own id.
    const auto here = id_of("I like it");
    EXPECT_NE(here, real.id);
    ASSERT_TRUE(operations::react(ada, here, "👍", true).wait());
    EXPECT_EQ(last_to_ben().target, real.id);
    ASSERT_TRUE(operations::send_text(ada, group, {.text = "Fine", .reply = here}).wait());
    EXPECT_EQ(last_to_ben().reply, real.id);
    EXPECT_EQ(last_to_ben().replies_to, ben.account);
    EXPECT_EQ(views::message(ada.messenger(), id_of("Fine"))->reply->text, "I like it");

    ASSERT_TRUE(operations::delete_message(ada, real.id).wait());
    receive(ben, real);
    receive(eve, forged);
    EXPECT_THAT(texts(), testing::ElementsAre("Fine", "I like it", "Me too"));
}

TEST_F(StolenIdTest, ReactionsStayWithTheirMessage) {
    auto reaction = Envelope::make(EnvelopeType::Reaction);
    reaction.conv = group;
    reaction.target = real.id;
    reaction.emoji = "👍";
    reaction.account = ben.account;
    receive(eve, forged);
    receive(ben, reaction);
    receive(ben, real);
    reaction.id = new_message_id();
    receive(ben, reaction);
    reaction.id = new_message_id();
    reaction.account.reset(); // without the author, it could refer to either message
    reaction.emoji = "👎";
    receive(ben, reaction);
    EXPECT_EQ(ada.find<std::string>("SELECT text || emoji FROM reaction JOIN message ON id = msg"),
              std::vector<std::string>{"I like it👍"});

    ASSERT_TRUE(operations::react(ada, id_of("I like it"), "👍", true).wait());
    EXPECT_EQ(last_to_ben().account, ben.account);
}

TEST_F(StolenIdTest, VotesStayWithTheirPoll) {
    real.poll = PollSpec{.q = "Pizza?", .opts = {"yes", "no"}, .multi = {}};
    auto vote = Envelope::make(EnvelopeType::Vote);
    vote.conv = group;
    vote.target = real.id;
    vote.choices = {0};
    vote.account = ben.account;
    const auto voted_on = [&] {
        return ada.find<std::string>("SELECT text FROM pollVote JOIN message ON message.id = msg");
    };
    receive(eve, forged);
    receive(ben, real);
    receive(ben, vote);
    EXPECT_THAT(voted_on(), ElementsAre("Pizza?"));

    write([](sqlite::Connection& db) {
        return db.execute("DELETE FROM message; DELETE FROM poll; DELETE FROM pollVote");
    });
    forged.poll = PollSpec{.q = "Shall Ben go?", .opts = {"yes", "no"}, .multi = {}};
    receive(eve, forged);
    receive(ben, real);
    receive(ben, vote);
    EXPECT_THAT(voted_on(), ElementsAre("Pizza?"));
}

TEST_F(StolenIdTest, EditsAndDeletionsReachTheRealMessage) {
    receive(eve, forged);
    auto edit = Envelope::make(EnvelopeType::Edit);
    edit.conv = group;
    edit.target = real.id;
    edit.text = "I love it";
    sign(edit, ben);
    receive(ben, edit);
    receive(ben, real);
    EXPECT_THAT(texts(), testing::ElementsAre("I love it", "I quit"));

    auto deletion = Envelope::make(EnvelopeType::Delete);
    deletion.conv = group;
    deletion.ids = {real.id};
    receive(eve, deletion);
    EXPECT_THAT(texts(), testing::ElementsAre("I love it"));
    receive(ben, deletion);
    receive(ben, real);
    EXPECT_THAT(texts(), testing::IsEmpty());
}

TEST_F(StolenIdTest, AFileOfAnotherAuthorStaysVisible) {
    const auto with_file = [&](std::string name) {
        auto envelope = text(group, name);
        envelope.type = EnvelopeType::File;
        envelope.file.emplace();
        envelope.file->id = "file";
        envelope.file->name = std::move(name);
        envelope.file->size = 5000;
        return envelope;
    };
    receive(eve, with_file("forged"));
    receive(ben, with_file("real"));
    EXPECT_EQ(
        ada.find<std::string>("SELECT f.name FROM message m JOIN file f ON f.id = m.fileId AND f.msg = m.id "
                              "ORDER BY f.name"),
        (std::vector<std::string>{"forged", "real"}));
    EXPECT_EQ(ada.find<std::string>("SELECT coalesce(sentId, id) FROM file"),
              (std::vector<std::string>{"file", "file"}));
}

struct DeletionTest : IntakeMessagesTest {
    static Envelope deletion(std::string conversation, std::vector<std::string> ids) {
        auto envelope = Envelope::make(EnvelopeType::Delete);
        envelope.conv = std::move(conversation);
        envelope.ids = std::move(ids);
        return envelope;
    }
};

TEST_F(DeletionTest, PeopleDeleteOnlyTheirOwnMessages) {
    const auto older = text(chat, "older");
    auto newer = text(chat, "newer");
    newer.ts = older.ts + 1;
    const auto mine = own_message(chat);
    receive(ben, older);
    receive(ben, newer);
    receive(ben, deletion(chat, {newer.id, mine, "unknown"}));
    EXPECT_FALSE(message(newer.id));
    EXPECT_TRUE(message(mine));
    EXPECT_EQ(conversation(chat)->preview, "older");
    EXPECT_EQ(conversation(chat)->unread, 1);
    EXPECT_EQ(count("tombstone"), 1);

    // The server redelivers it, because it has no acknowledgement.
    receive(ben, newer);
    EXPECT_FALSE(message(newer.id));
}

TEST_F(DeletionTest, AppliesToMessagesThatArriveLater) {
    form_group("g:club", {&ben, &eve});
    const auto late = text("g:club", "late");
    receive(ben, deletion("g:club", {late.id}));
    receive(eve, deletion("g:club", {late.id}));
    receive(ben, late);
    EXPECT_FALSE(message(late.id)) << "Eve can't lift Ben's deletion";

    const auto kept = text("g:club", "kept");
    receive(eve, deletion("g:club", {kept.id}));
    receive(ben, kept);
    EXPECT_TRUE(message(kept.id)) << "nor delete what is Ben's";
}

TEST_F(DeletionTest, IsLimitedTo500Messages) {
    form_group("g:club", {&ben});
    std::vector<std::string> ids(600);
    for (std::size_t i = 0; i < ids.size(); ++i)
        ids[i] = std::to_string(i);
    receive(ben, deletion("g:club", ids));
    EXPECT_EQ(count("tombstone"), 500);
}

/// One envelope can delete hundreds of messages.
TEST_F(DeletionTest, IgnoresUnknownGroupsAndStoresALongSignatureOnce) {
    std::vector<std::string> ids(500);
    for (std::size_t i = 0; i < ids.size(); ++i)
        ids[i] = std::to_string(i);
    receive(ben, deletion("g:" + std::string(10'000, 'x'), ids));
    EXPECT_EQ(count("tombstone"), 0) << "of a group that nobody knows";

    form_group("g:club", {&ben});
    auto signed_one = deletion("g:club", ids);
    sign(signed_one, ben);
    receive(ben, signed_one);
    EXPECT_EQ(count("tombstone"), 500);
    EXPECT_EQ(count("tombstone WHERE rec IS NOT NULL"), 3);
}

TEST_F(IntakeMessagesTest, StoresAndRemovesReactions) {
    const auto mine = own_message(chat);
    auto react = [&](std::string emoji, std::optional<bool> on = {}) {
        auto reaction = Envelope::make(EnvelopeType::Reaction);
        reaction.target = mine;
        reaction.emoji = std::move(emoji);
        reaction.on = on;
        return reaction;
    };
    auto shown = [&] {
        return read([](sqlite::Connection& db) {
            return db.all<std::string>("SELECT emoji FROM reaction ORDER BY emoji");
        });
    };
    const auto first = react("👍");
    receive(ben, first);
    receive(ben, react("👍", true));
    receive(ben, react("123456789"));
    receive(eve, react("💀"));
    EXPECT_THAT(shown(), ElementsAre("👍"));
    receive(ben, react("👍", false));
    EXPECT_THAT(shown(), SizeIs(0));
    receive(ben, first);
    EXPECT_THAT(shown(), SizeIs(0)) << "a repeat doesn't bring back what was taken away";

    // Nobody else can make a reaction look like a repetition.
    form_group("g:club", {&eve});
    const auto second = react("🎉");
    auto forgery = Envelope::make(EnvelopeType::Delete);
    forgery.conv = "g:club";
    forgery.ids = {ben.account + "/" + second.id};
    receive(eve, forgery);
    receive(ben, second);
    EXPECT_THAT(shown(), ElementsAre("🎉"));

    for (int i = 0; i < 100; ++i)
        receive(ben, react(std::to_string(i)));
    EXPECT_THAT(shown(), SizeIs(50));
}

TEST_F(IntakeMessagesTest, ReceiptsNeverLowerTheStatusOfAMessage) {
    form_group("g:club", {&ben, &eve});
    const auto mine = own_message("g:club");
    const auto theirs = text("g:club", "theirs");
    receive(eve, theirs);
    auto state_after = [&](const Person& from, std::string word) {
        auto receipt = Envelope::make(EnvelopeType::Receipt);
        receipt.ids = {theirs.id, "unknown", mine};
        receipt.state = std::move(word);
        receive(from, receipt);
        return message(mine)->status;
    };
    auto receipts = [&] {
        return read([](sqlite::Connection& db) {
            return db.all<std::string>("SELECT state FROM receipt ORDER BY state");
        });
    };
    EXPECT_EQ(state_after(ben, "seen"), MessageStatus::Sent);
    EXPECT_EQ(state_after(ben, "delivered"), MessageStatus::Delivered);
    EXPECT_EQ(state_after(ben, "read"), MessageStatus::Read);
    EXPECT_EQ(state_after(ben, "delivered"), MessageStatus::Read);
    EXPECT_EQ(state_after(eve, "delivered"), MessageStatus::Read);
    EXPECT_THAT(receipts(), ElementsAre("delivered", "read"));
    EXPECT_EQ(message(theirs.id)->status, MessageStatus::Received);

    Person stranger;
    know(stranger, ContactState::Active);
    state_after(stranger, "read");
    EXPECT_THAT(receipts(), SizeIs(2)) << "whoever isn't in the group has read nothing";
}

} // namespace
} // namespace velmo
