#include "messenger/engine/sending.h"

#include "core/envelope.h"
#include "messenger/engine/state.h"
#include "messenger/tests/user.h"

#include <gtest/gtest.h>

namespace velmo {
namespace {

using People = std::vector<AccountId>;

struct SendingTest : testing::Test {
    User ada;
    MessengerState& state = ada->state();

    template <class Body> auto write(Body body) { return state.store->write(std::move(body)).value(); }

    static void add_member(sqlite::Connection& db, std::string conversation, std::string account) {
        MemberRow member;
        member.conv = std::move(conversation);
        member.account = std::move(account);
        member.ik = Bytes(32, 2);
        ASSERT_TRUE(member.insert(db));
    }
};

TEST_F(SendingTest, KnowsTheRecipientsOfAConversation) {
    write([](sqlite::Connection& db) -> Result<> {
        add_member(db, "g:club", "ben");
        add_member(db, "g:club", "cleo");
        auto direct = ConversationRow::make("d:ada:ben", ChatKind::Direct, "ben", 1);
        EXPECT_EQ(recipients(db, direct), People{"ben"});
        direct.peer.reset();
        EXPECT_EQ(recipients(db, direct), People());

        auto group = ConversationRow::make("g:club", ChatKind::Group, std::nullopt, 1);
        EXPECT_EQ(recipients(db, group), (People{"ben", "cleo"}));
        group.left = true;
        EXPECT_EQ(recipients(db, group), People());
        group.left = false;
        group.invite = true;
        EXPECT_EQ(recipients(db, group), People());
        return {};
    });
}

TEST_F(SendingTest, PrefersTheKeyOfAContactToThatOfAMember) {
    write([](sqlite::Connection& db) -> Result<> {
        EXPECT_EQ(identity_key(db, "ben"), std::nullopt);
        ContactRow ben;
        ben.account = "ben";
        ben.ik = Bytes(32, 1);
        ben.state = ContactState::Pending;
        TRY(ben.insert(db));
        TRY(ConversationRow::make("g:club", ChatKind::Group, std::nullopt, 1).insert(db));
        add_member(db, "g:club", "ben");
        EXPECT_EQ(identity_key(db, "ben"), Bytes(32, 1));
        EXPECT_EQ(identity_key(db, "ben", "g:club"), Bytes(32, 2)); // the link may be made up
        // Once blocked, they can only be reached as a member of the group.
        ben.state = ContactState::Blocked;
        TRY(ben.upsert(db));
        EXPECT_EQ(identity_key(db, "ben"), Bytes(32, 2));
        return {};
    });
}

TEST_F(SendingTest, QueuesACopyForEachRecipientOrNone) {
    const auto envelope = state.envelope(EnvelopeType::Text);
    auto queue = [&](sqlite::Connection& db) {
        return queue_envelope(db, {"ben", "cleo"}, envelope, "message");
    };
    auto read_all = [](sqlite::Connection& db) {
        return db.all<OutboxEntry>(OutboxEntry::select_sql() + " ORDER BY seq");
    };
    auto failed = state.store->write([&](sqlite::Connection& db) -> Result<> {
        TRY(queue(db));
        return std::unexpected(MessengerError::NotAMember);
    });
    EXPECT_EQ(failed.error(), MessengerError::NotAMember);
    EXPECT_TRUE(state.store->read(read_all).value().empty());

    write(queue);
    const auto entries = state.store->read(read_all).value();
    ASSERT_EQ(entries.size(), 2);
    EXPECT_EQ(entries[0].to, "ben");
    EXPECT_EQ(entries[1].to, "cleo");
    EXPECT_EQ(entries[1].msg_id, "message");
    EXPECT_EQ(Envelope::from_json(entries[1].envelope).value(), envelope);
}

} // namespace
} // namespace velmo
