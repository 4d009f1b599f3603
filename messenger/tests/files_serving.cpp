#include "core/envelope.h"
#include "messenger/tests/intake.h"
#include "messenger/transfers/serving.h"
#include "messenger/transfers/transfers.h"

/// Who may fetch files from this PC, and who may offer others.
namespace velmo {
namespace {

struct ServingFilesTest : IntakeTest {
    const std::string group = "g:club";

    /// Stores a complete file in a chat, as if sent at that time.
    void keep_file(const std::string& conversation, std::int64_t ts) {
        MessageRow message;
        message.id = "m";
        message.conv = conversation;
        message.ts = ts;
        message.file_id = "f";
        const FileRow file{.id = "f",
                           .msg = "m",
                           .name = {},
                           .mime = {},
                           .kind = FileKind::File,
                           .sha256 = {},
                           .state = FileState::Complete};
        write([&](sqlite::Connection& db) -> sqlite::Result<void> {
            TRY(message.upsert(db));
            return file.upsert(db);
        });
    }
    bool may_have(const Person& person) {
        return read([&](sqlite::Connection& db) { return serving::find(db, "f", person.account); })
            .has_value();
    }
};

TEST_F(ServingFilesTest, OnlyMembersOfAChatHaveItsFiles) {
    know(ben, ContactState::Active);
    know(eve, ContactState::Active);
    write([&](sqlite::Connection& db) {
        return ConversationRow::make(chat, ChatKind::Direct, ben.account, 1).insert(db);
    });
    keep_file(chat, 10);
    EXPECT_TRUE(may_have(ben));
    EXPECT_FALSE(may_have(eve));

    form_group(group, {&ben});
    keep_file(group, 10);
    EXPECT_TRUE(may_have(ben));
    EXPECT_FALSE(may_have(eve));
    write([&](sqlite::Connection& db) { return db.run("UPDATE conversation SET history = 0"); });
    write([&](sqlite::Connection& db) { return db.run("UPDATE member SET addedAt = 11"); });
    EXPECT_FALSE(may_have(ben)) << "it was sent before they came";
    keep_file(group, 11);
    EXPECT_TRUE(may_have(ben));
    write([&](sqlite::Connection& db) { return db.run("UPDATE file SET state = 'failed'"); });
    EXPECT_FALSE(may_have(ben));
}

TEST_F(ServingFilesTest, OnlyMembersOfAChatOfferItsFiles) {
    know(ben, ContactState::Active);
    know(eve, ContactState::Active);
    form_group(group, {&ben});
    keep_file(group, 10);
    auto& searches = state.transfers.searches;
    searches.mark_asked("f", ben.account);
    auto offer = Envelope::make(EnvelopeType::FileHave);
    offer.target = "f";
    offer.conv = group;
    receive(eve, offer, "eph");
    EXPECT_EQ(searches.take_offer("f"), std::nullopt);
    receive(ben, offer, "eph");
    EXPECT_EQ(searches.take_offer("f"), ben.account);
    receive(ben, offer, "eph");
    EXPECT_EQ(searches.take_offer("f"), std::nullopt) << "nobody asked again";
}

TEST_F(ServingFilesTest, NobodyTakesAllPlaces) {
    const auto room = Room::generate(false);
    std::vector<serving::Guest> guests;
    guests.push_back(serving::admit(state, ben.account, room).value());
    EXPECT_FALSE(serving::admit(state, ben.account, room)) << "an invitation may come twice";
    while (auto guest = serving::admit(state, ben.account, Room::generate(false)))
        guests.push_back(std::move(*guest));
    EXPECT_EQ(guests.size(), 6);
    EXPECT_TRUE(serving::admit(state, eve.account, Room::generate(false)));
    guests.pop_back();
    EXPECT_TRUE(serving::admit(state, ben.account, Room::generate(false)));
}

} // namespace
} // namespace velmo
