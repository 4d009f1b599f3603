#include "core/base64url.h"
#include "core/contact_link.h"
#include "core/envelope.h"
#include "core/room.h"
#include "messenger/calls.h"
#include "messenger/calls/table.h"
#include "messenger/chats.h"
#include "messenger/contacts.h"
#include "messenger/engine/sending.h"
#include "messenger/groups.h"
#include "messenger/groups/history_apply.h"
#include "messenger/groups/history_page.h"
#include "messenger/intake/access.h"
#include "messenger/messages.h"
#include "messenger/notes/stored_note.h"
#include "messenger/records/names.h"
#include "messenger/records/photo_data.h"
#include "messenger/running/expiry.h"
#include "messenger/tests/intake.h"

namespace velmo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

/// Ada is in a group that Ben owns. Records about it list these people with their keys.
struct GroupIntakeTest : IntakeTest {
    const std::string group = "g:club";

    GroupIntakeTest() {
        know(ben, ContactState::Active);
        receive(ben, record({&ben}));
    }

    Member member(const Person& person, std::optional<std::string> role = {}) const {
        return {.account = person.account,
                .ik = b64url(person.identity.x25519_public()),
                .name = "Name",
                .role = std::move(role),
                .added_at = 1};
    }
    /// A record in which the first person owns the group.
    Envelope record(const std::vector<const Person*>& people) const {
        auto record = Envelope::make(EnvelopeType::Conv);
        record.ts = now_ms() + m_records++;
        record.conv = group;
        record.members = {{.account = ada.account(), .ik = {}, .name = {}, .role = {}, .added_at = {}}};
        for (const auto* person : people)
            record.members->push_back(
                member(*person, person == people.front() ? std::optional("owner") : std::nullopt));
        return record;
    }
    std::vector<std::string> texts() {
        return ada.find<std::string>("SELECT text FROM message WHERE type = 'text' ORDER BY text");
    }

private:
    mutable int m_records = 0;
};

TEST_F(GroupIntakeTest, WhatIsNewIsNewsEvenIfTheHistoryBroughtItFirst) {
    form_group("g:1", {&ben, &eve});
    const auto read_by_history = [&] {
        write([](sqlite::Connection& db) { return db.run("UPDATE message SET status = 'history'"); });
        write([](sqlite::Connection& db) { return db.run("UPDATE conversation SET unread = 0"); });
    };
    auto words = text("g:1", "Tea?");
    words.ts -= 60'000;
    receive(ben, words);
    read_by_history();
    receive(ben, words); // she may have read it long ago
    EXPECT_EQ(conversation("g:1")->unread, 0);
    auto waiting = sealed(ben, words.to_json());
    waiting.ts -= 60'000;
    receive({waiting, waiting});
    EXPECT_EQ(conversation("g:1")->unread, 1);

    const auto just_written = text("g:1", "Now?");
    receive(ben, just_written);
    read_by_history();
    receive(ben, just_written);
    EXPECT_EQ(conversation("g:1")->unread, 1);
}

TEST_F(GroupIntakeTest, StrangersWhoAreListedGetNoEndlessCopiesOfThePhoto) {
    write([](sqlite::Connection& db) { return Store::set_meta(db, "photoId", bytes_of("photo")); });
    for (int number = 0; number < 20; ++number) {
        auto another = record({&ben});
        another.conv = fmt::format("g:{}", number);
        for (int i = 0; i < 90; ++i) {
            auto made_up = member(eve);
            made_up.account = fmt::format("{}-{}", number, i);
            another.members->push_back(made_up);
        }
        receive(ben, another);
    }
    EXPECT_EQ(count("conversation WHERE id LIKE 'g:%'"), 21);
    EXPECT_LT(count("outbox"), 600);
}

/// The line for each change names the person who made it.
TEST_F(GroupIntakeTest, NamesAreShortWhateverARecordSays) {
    write([](sqlite::Connection& db) {
        return db.execute("DELETE FROM contact; DELETE FROM knownPeer; UPDATE member SET name = NULL");
    });
    auto longer = record({&ben, &eve});
    for (auto& member : *longer.members)
        member.name = std::string(10'000, 'x');
    receive(ben, longer);
    EXPECT_THAT(ada.find<int>("SELECT max(length(text)) < 200 FROM message WHERE text LIKE '%added%'"),
                ElementsAre(1));
}

/// Eve is asked for the group's history, and answers with records by people whom she has invented.
struct InventionTest : GroupIntakeTest {
    Person bob; ///< she says

    void tell(Envelope said, const Person& author) {
        sign(said, author);
        auto bytes = *signed_record(said, author.account);
        auto record = *GroupRecord::verify(bytes.rec, bytes.sig, bytes.spk);
        write([&](sqlite::Connection& db) {
            return groups::apply_page(db, ada.account(), group,
                                      {{.record = std::move(record), .bytes = std::move(bytes)}},
                                      std::nullopt);
        });
    }
    Envelope written(std::string words, std::int64_t ts) const {
        auto envelope = text(group, std::move(words));
        envelope.name = "Bob";
        envelope.ts = ts;
        return envelope;
    }
};

TEST_F(InventionTest, MessagesOfUnknownMembersWaitForTheirAuthor) {
    const auto before = written("long ago", 1000), since = written("just now", now_ms() + 1);
    tell(before, bob);
    tell(since, bob);
    EXPECT_THAT(texts(), ElementsAre("long ago"));
    EXPECT_EQ(views::message(ada.messenger(), before.id)->author_name, "Not in this group: Bob");

    // Bob is real, but the list that includes him arrives only now.
    receive(ben, record({&ben, &bob}));
    EXPECT_THAT(texts(), ElementsAre("just now", "long ago"));
    EXPECT_EQ(views::message(ada.messenger(), before.id)->author_name, "Bob");
}

TEST_F(InventionTest, NobodyVotesWhoWasntThere) {
    auto poll = text(group, "");
    poll.poll = PollSpec{.q = "Tea?", .opts = {"yes", "no"}, .multi = {}};
    receive(ben, poll);
    auto vote = Envelope::make(EnvelopeType::Vote);
    vote.ts = 1000;
    vote.conv = group;
    vote.target = poll.id;
    vote.choices = {0};
    tell(vote, bob);
    EXPECT_EQ(count("pollVote"), 0);
    tell(vote, ben);
    EXPECT_EQ(count("pollVote"), 1);
    receive(ben, record({&ben, &bob}));
    EXPECT_EQ(count("pollVote"), 2);
}

/// Ben's next change brings the group back.
TEST_F(InventionTest, ADeletedGroupComesBackEmpty) {
    const auto old = written("old", now_ms());
    receive(ben, old);
    ASSERT_TRUE(operations::delete_chat(ada, group).wait());
    receive(ben, record({&ben}));
    tell(old, ben);
    receive(ben, old); // the server has forgotten that it already delivered this
    tell(written("new", now_ms() + 1000), ben);
    EXPECT_THAT(texts(), ElementsAre("new"));
}

/// When a member passes on a vote, it doesn't say whose poll it belongs to.
TEST_F(InventionTest, NobodyTakesAnothersVotes) {
    receive(ben, record({&ben, &eve}));
    const auto question = [&](std::string words) {
        auto poll = text(group, "");
        poll.poll = PollSpec{.q = std::move(words), .opts = {"yes", "no"}, .multi = {}};
        return poll;
    };
    const auto real = question("Pizza?");
    auto forged = question("Shall Ben go?");
    forged.id = real.id;
    auto vote = Envelope::make(EnvelopeType::Vote);
    vote.conv = group;
    vote.target = real.id;
    vote.choices = {0};
    tell(vote, ben); // records are passed on with the newest first
    tell(forged, eve);
    tell(real, ben);
    tell(vote, ben);
    EXPECT_THAT(ada.find<std::string>("SELECT text FROM message WHERE type = 'poll' ORDER BY text"),
                ElementsAre("Pizza?", "Shall Ben go?"));
    EXPECT_EQ(count("pollVote"), 0);
}

TEST_F(InventionTest, RecordsOfOtherGroupsLeaveRoomForThisOne) {
    write([](sqlite::Connection& db) {
        return db.run("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 600) "
                      "INSERT INTO earlyRecord(conv, author, ts, rec, sig, spk) "
                      "SELECT 'g:another', i / 50, 1, x'', i, x'' FROM n");
    });
    tell(written("just now", now_ms() + 1), bob);
    receive(ben, record({&ben, &bob}));
    EXPECT_THAT(texts(), ElementsAre("just now"));
}

TEST_F(GroupIntakeTest, ContactsBringTheUserIntoAFewNewGroupsADay) {
    for (int i = 0; i < 30; ++i) {
        auto another = record({&ben});
        another.conv = fmt::format("g:{}", i);
        receive(ben, another);
    }
    EXPECT_EQ(count("conversation WHERE kind = 'group' AND NOT invite"), 20);
    EXPECT_EQ(count("conversation WHERE kind = 'group'"), 31);
}

/// Ben's lists give Eve any name he likes. With "Ann", her messages would seem to be Ann's.
TEST_F(GroupIntakeTest, ListsCantRenameAMemberAfterSomebodyElse) {
    const auto list_as = [&](std::string name) {
        auto list = record({&ben, &eve});
        list.members->back().name = std::move(name);
        return list;
    };
    const auto name_of = [&] {
        return read([&](sqlite::Connection& db) { return names::display_name(db, eve.account); });
    };
    const auto say = [&](std::string name, std::int64_t ts) {
        auto words = text(group, "Hello");
        words.name = std::move(name);
        words.ts = ts;
        receive(eve, words);
    };
    receive(ben, list_as("Eve"));
    EXPECT_EQ(name_of(), "Eve") << "until she says it herself, the first list counts";
    receive(ben, list_as("Ann"));
    EXPECT_EQ(name_of(), "Eve");

    const auto now = now_ms();
    say("Evelyn", now - 1000);
    say("Eva", now - 2000); // late
    EXPECT_EQ(name_of(), "Evelyn");
    say("Evelyn", now);
    say("Eva", now - 500);
    EXPECT_EQ(name_of(), "Evelyn");
    EXPECT_EQ(views::group_members(ada.messenger(), group)->back().given_name, "Evelyn");
    ada.expect<events::MessageArrived>([](auto& event) { return event.sender_name == "Evelyn"; });

    // As long as Eve hasn't answered Ada's request.
    write([&](sqlite::Connection& db) {
        return ContactRow{.account = eve.account, .ik = {}, .name = {}, .state = ContactState::Pending}
            .upsert(db);
    });
    receive(ben, list_as("Ann"));
    EXPECT_EQ(name_of(), "Evelyn");
    EXPECT_EQ(views::person(ada.messenger(), eve.account)->display_name, "Evelyn");
    say("Evelyn", now);
    ada.expect<events::MessageArrived>([](auto& event) { return event.sender_name == "Evelyn"; });

    // An invitation from somebody else.
    Person stranger;
    auto invitation = record({&stranger, &eve, &ben});
    invitation.conv = "g:trap";
    for (auto& member : *invitation.members)
        member.name = "Ann";
    receive(stranger, invitation);
    EXPECT_EQ(name_of(), "Evelyn");
    for (const auto& member : views::group_members(ada.messenger(), "g:trap").value())
        EXPECT_EQ(member.name == "Ann", member.account == stranger.account) << member.name;
}

TEST_F(GroupIntakeTest, AMembersArrivalCantBeMovedBack) {
    auto list = record({&ben, &eve});
    const auto arrival = now_ms();
    list.members->back().added_at = arrival;
    receive(ben, list);
    for (const auto& claimed : {std::optional<std::int64_t>(1), std::optional<std::int64_t>()}) {
        auto earlier = record({&ben, &eve});
        earlier.members->back().added_at = claimed;
        receive(ben, earlier);
        EXPECT_EQ(views::group_members(ada.messenger(), group)->back().added_at, arrival);
    }

    // An accomplice of Ben must not gain access to earlier messages either.
    for (const auto& claimed : {std::optional<std::int64_t>(1), std::optional<std::int64_t>()}) {
        Person accomplice;
        auto more = record({&ben, &eve, &accomplice});
        more.members->back().added_at = claimed;
        receive(ben, more);
        EXPECT_GT(views::group_members(ada.messenger(), group)->back().added_at, now_ms() - 3'600'000);
    }
}

/// Somebody who was removed may add people who have left since, to get what was said in between.
TEST_F(GroupIntakeTest, WhoBringsTheUserBackGetsOnlyWhatTheyCouldReadBefore) {
    know(eve, ContactState::Active);
    struct Case {
        std::vector<const Person*> before;
        bool history; ///< new members could see earlier messages
        const Person* adder;
        int records;
    };
    int number = 0;
    for (const auto& [before, history, adder, records] :
         {Case{{&ben}, false, &ben, 1}, Case{{&ben, &eve}, true, &eve, 1}, Case{{&ben, &eve}, false, &eve, 0},
          Case{{&ben}, true, &eve, 0}}) {
        const auto id = fmt::format("g:{}", ++number);
        const auto list = [&](const std::vector<const Person*>& people, bool shows_history) {
            auto list = record(people);
            list.conv = id;
            list.history = shows_history;
            return list;
        };
        auto named = list(before, history);
        named.title = "Without Eve";
        receive(ben, named);
        receive(ben, text(id, "Not for Eve"));
        write([&](sqlite::Connection& db) { return notes::save(db, id, {}); });
        auto without_ada = list(before, history);
        without_ada.members->erase(without_ada.members->begin());
        receive(ben, without_ada);
        ASSERT_TRUE(conversation(id)->left);

        receive(*adder, list({adder}, true));
        ASSERT_FALSE(conversation(id)->left);
        const auto page = read([&](sqlite::Connection& db) {
            return groups::history_page(db, id, adder->account, groups::HistoryPlace::newest());
        });
        EXPECT_THAT(page->records, SizeIs(records)) << number;
        EXPECT_EQ(page->lacks_some, records == 0) << number; // newcomers should ask others, too
        EXPECT_EQ(count(fmt::format("sharedNote WHERE conv = '{}'", id)), records) << number;
        EXPECT_EQ(conversation(id)->title.has_value(), records == 1) << number;
    }
    EXPECT_THAT(texts(), SizeIs(number));
}

/// An owner who isn't a contact can only invite the user, unless they were out because two changes crossed.
TEST_F(GroupIntakeTest, WhoIsBroughtBackAtOnceNeedsNoInvitation) {
    for (const bool at_once : {true, false}) {
        receive(ben, record({&ben}));
        write([](sqlite::Connection& db) { return db.run("DELETE FROM contact"); });
        auto removal = record({&ben});
        removal.members->erase(removal.members->begin());
        receive(ben, removal);
        ASSERT_TRUE(conversation(group)->left);
        if (!at_once)
            write([](sqlite::Connection& db) {
                return db.run("UPDATE conversation SET rosterTs = rosterTs - 90000");
            });
        receive(ben, record({&ben}));
        EXPECT_EQ(conversation(group)->invite, !at_once);
    }
}

/// A deleted chat may be too long to remove all of it at once.
TEST_F(GroupIntakeTest, WhoBringsTheUserBackGetsNothingOfADeletedChat) {
    const auto words = text(group, "Not for Eve");
    receive(ben, words);
    auto edit = text(group, "Nor this");
    edit.type = EnvelopeType::Edit;
    edit.target = words.id;
    receive(ben, edit);
    ASSERT_EQ(count("messageEdit"), 1);
    write([](sqlite::Connection& db) { return db.execute("DELETE FROM conversation; DELETE FROM member"); });
    know(eve, ContactState::Active);
    receive(eve, record({&eve}));
    const auto page = read([&](sqlite::Connection& db) {
        return groups::history_page(db, group, eve.account, groups::HistoryPlace::newest());
    });
    EXPECT_THAT(page->records, IsEmpty());
}

/// The user was offline and didn't know.
TEST_F(GroupIntakeTest, WhatWasSaidAfterARemovalIsKeptFromThem) {
    receive(ben, record({&ben, &eve}));
    const auto write_at = [&](std::int64_t time) {
        const auto message = operations::send_text(ada, group, {.text = "Hello"}).wait().value();
        write([&](sqlite::Connection& db) {
            return db.run(
                "UPDATE outbox SET envelope = CAST(json_set(CAST(envelope AS TEXT), '$.ts', ?) AS BLOB) "
                "WHERE msgId = ?",
                time, message);
        });
        return message;
    };
    auto removal = record({&ben});
    removal.ts += 1000;
    const auto before = write_at(removal.ts - 1);
    const auto after = write_at(removal.ts + 1);
    receive(ben, removal);
    const auto gets = [&](const std::string& message, const Person& person) {
        return count(fmt::format("outbox WHERE msgId = '{}' AND \"to\" = '{}'", message, person.account)) ==
               1;
    };
    EXPECT_TRUE(gets(before, eve));
    EXPECT_FALSE(gets(after, eve));
    EXPECT_TRUE(gets(after, ben));
}

/// Every change is later than all that others claim to have made, so hers seems to be from tomorrow, too.
TEST_F(GroupIntakeTest, NobodySetsTheTimeForwardToReadOnAfterTheirRemoval) {
    receive(ben, record({&ben, &eve}));
    auto ahead = record({&ben, &eve});
    ahead.ts += 20LL * 3600 * 1000;
    receive(eve, ahead); // refused
    ASSERT_TRUE(operations::send_text(ada, group, {.text = "Not for Eve"}).wait());
    auto removal = record({&ben});
    removal.ts = ahead.ts + 1;
    receive(ben, removal);
    EXPECT_EQ(ada.find<std::string>("SELECT DISTINCT \"to\" FROM outbox WHERE msgId IS NOT NULL"),
              std::vector{ben.account});
}

/// Only the user was told that an admin removed them, as if it had happened tomorrow.
TEST_F(GroupIntakeTest, NobodyKeepsTheUserOutByATimeAhead) {
    auto list = record({&ben, &eve});
    list.members->back().role = "admin";
    receive(ben, list);
    auto removal = list;
    removal.ts += 20LL * 3600 * 1000;
    removal.members->erase(removal.members->begin());
    receive(eve, removal);
    ASSERT_TRUE(conversation(group)->left);
    receive(ben, record({&ben}));
    EXPECT_FALSE(conversation(group)->left);
}

/// Anybody can make up a link to somebody, and the user may block them afterwards.
TEST_F(GroupIntakeTest, AWrongLinkToABlockedOwnerKeepsNothingFromChanging) {
    receive(ben, record({&ben, &eve}));
    know(eve, ContactState::Active);
    auto from_eve = record({&eve, &ben});
    from_eve.conv = "g:eve";
    receive(eve, from_eve);
    write([](sqlite::Connection& db) { return db.run("DELETE FROM contact"); });
    ContactLink link{.account = eve.account, .key = ben.identity.x25519_public(), .intro = {}};
    ASSERT_TRUE(operations::add_contact(ada, format_contact_link(link, "host")).wait());
    ASSERT_TRUE(operations::block(ada, eve.account).wait());
    from_eve = record({&eve, &ben});
    from_eve.conv = "g:eve";
    from_eve.title = "Eve's";
    receive(eve, from_eve);
    EXPECT_EQ(conversation("g:eve")->title, "Eve's");
}

/// Somebody who is about to be removed names the latest time that others accept, so that nothing can be
/// later.
TEST_F(GroupIntakeTest, OnlyTheOwnerMayNameTheLatestTime) {
    auto list = record({&ben, &eve});
    list.members->back().role = "admin";
    receive(ben, list);
    const auto latest = now_ms() + 24LL * 3600 * 1000 - 1000;
    list.ts = latest;
    list.title = "Eve's";
    receive(eve, list);
    EXPECT_LT(conversation(group)->heard_ts, latest);
    list.members->pop_back();
    receive(ben, list);
    EXPECT_EQ(conversation(group)->roster_ts, latest);
    EXPECT_EQ(count("member"), 1);
}

/// Anybody can make up a link to somebody.
TEST_F(GroupIntakeTest, AWrongLinkKeepsNoMemberFromBeingHeard) {
    receive(ben, record({&ben, &eve}));
    ContactLink link{.account = eve.account, .key = ben.identity.x25519_public(), .intro = {}};
    ASSERT_TRUE(operations::add_contact(ada, format_contact_link(link, "host")).wait());
    receive(eve, text(group, "Hello"));
    EXPECT_THAT(texts(), ElementsAre("Hello"));

    link.key = eve.identity.x25519_public();
    ASSERT_TRUE(operations::add_contact(ada, format_contact_link(link, "host")).wait());
    EXPECT_TRUE(std::ranges::equal(contact(eve)->ik, link.key));
}

/// Otherwise, the lines about them could be made to say anything.
TEST_F(GroupIntakeTest, NamesAndTitlesStayOnTheirLine) {
    auto list = record({&ben, &eve});
    list.title = "Club\nBen left";
    list.members->back().name = "Eve\u202E\nBen left";
    receive(ben, list);
    EXPECT_EQ(conversation(group)->title, "Club Ben left");
    EXPECT_EQ(views::group_members(ada.messenger(), group)->back().name, "Eve Ben left");
    auto words = text(group, "Hello");
    words.name = "Eva\u2028Ben left";
    receive(eve, words);
    EXPECT_EQ(views::group_members(ada.messenger(), group)->back().name, "Eva Ben left");
}

TEST_F(GroupIntakeTest, WhatWaitsForItsAuthorGoesWithTheChat) {
    receive(Person(), text(group, "Hello"));
    EXPECT_EQ(count("deferred"), 1);
    ASSERT_TRUE(operations::delete_chat(ada, group).wait());
    EXPECT_EQ(count("deferred"), 0);
}

TEST_F(GroupIntakeTest, ATextThatOvertakesItsAuthorWaitsForThem) {
    Person stranger;
    receive(eve, text(group, "Hello"));
    for (int i = 0; i < 30; ++i)
        receive(stranger, text(group, "Spam"));
    EXPECT_THAT(texts(), IsEmpty());
    EXPECT_EQ(count("deferred"), 21);
    take_kept(); // as at the next start
    EXPECT_EQ(count("deferred"), 21);
    receive(ben, record({&ben, &eve}));
    EXPECT_THAT(texts(), ElementsAre("Hello"));
    EXPECT_EQ(count("deferred"), 0);
}

TEST_F(GroupIntakeTest, ACallThatOvertakesTheUsersAdditionWaitsForIt) {
    auto call = Envelope::make(EnvelopeType::Call);
    call.conv = "g:new";
    call.room = Room::generate(false).link();
    call.since = now_ms() - 60'000;
    auto addition = record({&ben});
    addition.conv = call.conv;
    receive(ben, call, "call");
    EXPECT_THAT(views::group_calls(ada), IsEmpty());
    receive(ben, addition);
    EXPECT_THAT(views::group_calls(ada), SizeIs(1));

    // Strangers can't fill the user's disk, and after a restart the call may be over.
    call.conv = "g:newer";
    receive(eve, call, "call");
    EXPECT_EQ(count("deferred"), 0);
    receive(ben, call, "call");
    EXPECT_EQ(count("deferred"), 1);
    take_kept();
    EXPECT_EQ(count("deferred"), 0);
}

TEST_F(GroupIntakeTest, ACallThatBeganAtAnImpossibleTimeIsLongOver) {
    auto call = Envelope::make(EnvelopeType::Call);
    call.conv = group;
    call.room = Room::generate(false).link();
    call.since = std::numeric_limits<std::int64_t>::min();
    receive(ben, call, "call");
    state.calls->with([&](calls::Table& table) {
        ASSERT_TRUE(table.of_groups.contains(group));
        EXPECT_EQ(table.of_groups.find(group)->second.since, 0);
    });
    EXPECT_THAT(views::group_calls(ada), IsEmpty());
}

TEST_F(GroupIntakeTest, AReactionThatOvertakesItsMessageWaitsForIt) {
    auto reaction = Envelope::make(EnvelopeType::Reaction);
    reaction.conv = group;
    reaction.emoji = "👍";
    const auto message = text(group, "Hello");
    reaction.target = message.id;
    receive(ben, reaction);
    receive(ben, message);
    EXPECT_THAT(views::message(ada, message.id)->reactions, SizeIs(1));

    ASSERT_TRUE(operations::delete_message(ada, message.id).wait());
    reaction.id = new_message_id();
    receive(ben, reaction);
    EXPECT_EQ(count("reaction"), 0);
}

TEST_F(GroupIntakeTest, ReactionsToWhatNeverComesAreFewAndGoWithTheChat) {
    for (int i = 0; i < 600; ++i) {
        auto reaction = Envelope::make(EnvelopeType::Reaction);
        reaction.conv = group;
        reaction.emoji = "👍";
        reaction.target = new_message_id();
        receive(ben, reaction);
    }
    EXPECT_EQ(count("reaction"), 500);
    ASSERT_TRUE(operations::delete_chat(ada, group).wait());
    EXPECT_EQ(count("reaction"), 0);
}

TEST_F(GroupIntakeTest, WhoWasOutForAWhileUnawaresCatchesUp) {
    write([](sqlite::Connection& db) { return db.run("UPDATE conversation SET histDone = 1"); });
    auto removal = record({&ben});
    removal.members->erase(removal.members->begin());
    receive(ben, record({&ben}));
    EXPECT_TRUE(conversation(group)->hist_done);
    receive(ben, removal); // late
    EXPECT_FALSE(conversation(group)->left);
    EXPECT_FALSE(conversation(group)->hist_done);

    // It is also possible that nobody ever says that they were out, only that they joined again.
    write([](sqlite::Connection& db) { return db.run("UPDATE conversation SET histDone = 1"); });
    auto addition = record({&ben});
    addition.members->front().added_at = now_ms();
    receive(ben, addition);
    EXPECT_FALSE(conversation(group)->hist_done);
}

TEST_F(GroupIntakeTest, WhoWasRemovedComesBackOnlyByThoseWhoKnowThat) {
    const Person cleo;
    const auto members = [&] { return count("member"); };
    const auto next = [&](const std::vector<const Person*>& people) {
        auto next = record(people);
        next.members->at(2).role = "admin";
        return next;
    };
    receive(ben, next({&ben, &eve, &cleo}));
    auto late = next({&ben, &eve});
    late.ids = {cleo.account};
    receive(ben, next({&ben, &eve}));
    auto unaware = next({&ben, &eve, &cleo});
    unaware.title = "Walkers";
    receive(eve, unaware);
    EXPECT_EQ(conversation(group)->title, "Walkers");
    EXPECT_EQ(members(), 2);

    auto aware = next({&ben, &eve, &cleo});
    aware.members->back().added_at = late.ts - 1;
    receive(eve, aware);
    EXPECT_EQ(members(), 3);
    receive(eve, late);
    EXPECT_EQ(members(), 2);
    EXPECT_EQ(conversation(group)->title, "Walkers");

    aware = next({&ben, &eve, &cleo});
    aware.members->back().added_at = late.ts + 1;
    receive(eve, aware);
    late.id = new_message_id();
    receive(eve, late);
    EXPECT_EQ(members(), 3);
}

TEST_F(GroupIntakeTest, ABlockedOwnerStillChangesTheGroupAndNothingElse) {
    ASSERT_TRUE(operations::block(ada, ben.account).wait());
    auto renamed = record({&ben, &eve});
    renamed.title = "Walkers";
    receive(ben, renamed);
    EXPECT_EQ(conversation(group)->title, "Walkers");
    EXPECT_EQ(count("member"), 2);

    receive(ben, text(group, "Hello"));
    EXPECT_THAT(texts(), IsEmpty());
    auto another = record({&ben});
    another.conv = "g:another";
    receive(ben, another);
    EXPECT_FALSE(conversation("g:another"));
}

TEST_F(GroupIntakeTest, TheKeysInAnInvitationArentTrusted) {
    receive(ben, record({&ben, &eve}));
    const Person impostor; // pretending to be Eve
    Person stranger;
    auto invitation = record({&stranger, &eve});
    invitation.conv = "g:trap";
    invitation.members->back().ik = b64url(impostor.identity.x25519_public());
    invitation.members->back().name = "Mallory";
    receive(stranger, invitation);
    ASSERT_TRUE(conversation("g:trap")->invite);

    const auto key_of_eve = eve.identity.x25519_public();
    const Bytes key(key_of_eve.begin(), key_of_eve.end());
    read([&](sqlite::Connection& db) -> Result<> {
        EXPECT_EQ(identity_key(db, eve.account), key);
        EXPECT_EQ(identity_key(db, eve.account, group), key);
        EXPECT_NE(identity_key(db, eve.account, "g:trap"),
                  key); // this key is only used to answer the invitation
        EXPECT_EQ(names::display_name(db, eve.account), "Name");
        return {};
    });
    receive(eve, text(group, "It's me"));
    EXPECT_THAT(texts(), ElementsAre("It's me"));
}

TEST_F(GroupIntakeTest, AnEditOfWhatHasDisappearedGoesToo) {
    auto timer = record({&ben});
    timer.timer = 60;
    receive(ben, timer);
    auto edit = Envelope::make(EnvelopeType::Edit);
    edit.conv = group;
    edit.target = "gone";
    edit.text = "secret";
    sign(edit, ben);
    receive(ben, edit);
    EXPECT_EQ(count("messageEdit WHERE expiresAt > 0"), 1);
    write([](sqlite::Connection& db) { return db.run("UPDATE messageEdit SET expiresAt = 1"); });
    write(remove_expired);
    EXPECT_EQ(count("messageEdit"), 0);
}

TEST_F(GroupIntakeTest, AGroupPhotoMayArriveAfterItsId) {
    Bytes photo{0x89, 'P', 'N', 'G', '\r', '\n', 0x1a, '\n', 0, 0, 0, 13, 'I', 'H', 'D', 'R'};
    photo.insert(photo.end(), {0, 0, 0, 1, 0, 0, 0, 1});
    auto named = record({&ben});
    named.photo_id = photos::id_of(photo);
    receive(ben, named);
    EXPECT_EQ(count("profilePhoto"), 0);
    receive(ben, record({&ben}));
    named.photo = b64url(Bytes(100)); // another one
    receive(ben, named);
    EXPECT_EQ(count("profilePhoto"), 0);
    named.photo = b64url(photo);
    receive(ben, named);
    EXPECT_EQ(count("profilePhoto"), 1);
}

} // namespace
} // namespace velmo
