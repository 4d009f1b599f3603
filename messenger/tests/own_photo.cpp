/*
 * Follows a profile photo from the user who sets it to contacts and group members, then checks
 * what is accepted on arrival. The group tests run several users and wait for photos to spread,
 * whereas the intake tests hand single envelopes to one user and look at the store or the outbox.
 * The last test covers the limits on asking for photos and answering.
 */
#include "core/base64url.h"
#include "core/envelope.h"
#include "messenger/records/photo_data.h"
#include "messenger/tests/group_test.h"
#include "messenger/tests/intake.h"
#include "messenger/tests/photo.h"

namespace velmo {
namespace {

// An absent photo becomes nullopt, so a result can be compared with png() directly or tested as a
// condition.
std::optional<Bytes> photo_at(const User& user, std::string_view account) {
    auto photo = views::photo(user.messenger(), account);
    return photo ? std::optional(std::move(photo->data)) : std::nullopt;
}

TEST_F(GroupTest, WhoeverSeesTheUserSeesTheirPhoto) {
    start_all();
    ASSERT_TRUE(operations::set_photo(ben, png()).wait());
    EXPECT_EQ(photo_at(ben, ben.account()), png());
    EXPECT_TRUE(eventually([&] { return photo_at(ada, ben.account()) == png(); }));

    // Cleo and Ben meet in a group; they aren't contacts.
    const auto group = form_group({&ben, &cleo});
    // png(2) differs from png() in its width and height bytes, so the waits below can't be
    // satisfied by the first photo.
    ASSERT_TRUE(operations::set_photo(ben, png(2)).wait());
    EXPECT_TRUE(eventually([&] { return photo_at(cleo, ben.account()) == png(2); }));
    EXPECT_TRUE(eventually([&] { return photo_at(ada, ben.account()) == png(2); }));
    // Dan shares no group with Ben yet. This looks once, without waiting, and gives the later
    // check after add_members its contrast.
    EXPECT_FALSE(photo_at(dan, ben.account()));

    // Ada adds Dan, who doesn't know anybody else there.
    ASSERT_TRUE(operations::add_members(ada, group, {dan.account()}).wait());
    EXPECT_TRUE(eventually([&] { return photo_at(dan, ben.account()) == png(2); }));

    // Anybody who missed the photo asks for it as soon as a status names it.
    run(ada, "DELETE FROM profilePhoto");
    for (auto* user : {&ada, &ben}) // they may have asked and answered before, which is limited
        user->close();
    for (auto* user : {&ada, &ben}) {
        user->open();
        start(*user);
    }
    EXPECT_TRUE(eventually([&] { return photo_at(ada, ben.account()) == png(2); }));

    ASSERT_TRUE(operations::set_photo(ben, std::nullopt).wait());
    EXPECT_FALSE(photo_at(ben, ben.account()));
    EXPECT_TRUE(eventually([&] { return !photo_at(ada, ben.account()) && !photo_at(cleo, ben.account()); }));
}

TEST_F(GroupTest, OnlyAStillPictureIsAPhotoAndTheSameOneIsNoNews) {
    EXPECT_EQ(operations::set_photo(ada, Bytes(100)).wait().error(), MessengerError::NotAPhoto);
    Bytes large = png();
    // Resizing only adds bytes at the end, so the PNG header stays intact and size alone decides:
    // 24 * 1024 = 24,576 bytes are accepted, one more is not.
    large.resize(24'577);
    EXPECT_EQ(operations::set_photo(ada, large).wait().error(), MessengerError::NotAPhoto);
    large.resize(24'576);
    const auto before = waiting_of(ada).size();
    // Removing a photo that was never set succeeds but queues nothing.
    ASSERT_TRUE(operations::set_photo(ada, std::nullopt).wait());
    EXPECT_EQ(waiting_of(ada).size(), before);
    ASSERT_TRUE(operations::set_photo(ada, large).wait());
    ASSERT_TRUE(operations::set_photo(ada, large).wait());
    // The count was taken before the removal and both settings. The first setting queues three
    // entries and the repeated one none; if it counted as news, there would be six.
    EXPECT_EQ(waiting_of(ada).size(), before + 3);
}

TEST_F(IntakeTest, TakesOnlyPhotosThatAreWhatTheySay) {
    know(ben, ContactState::Active);
    // Delivers a profile and returns the id of the photo stored afterwards. When a profile is
    // turned down, the result is therefore the id from an earlier call, or "none" if there was no
    // photo.
    const auto tell = [&](const Person& person, const std::string& id, const std::optional<Bytes>& photo) {
        auto profile = Envelope::make(EnvelopeType::Profile);
        profile.photo_id = id;
        if (photo)
            profile.photo = b64url(*photo);
        receive(person, profile);
        const auto stored = views::photo(ada.messenger(), person.account);
        return stored ? stored->id : "none";
    };
    const auto first = photos::id_of(png());
    EXPECT_EQ(tell(ben, first, png()), first);
    // Three profiles that must leave the first photo in place: an id that belongs to other data, a
    // matching id for nine bytes that aren't a picture, and an id without data.
    EXPECT_EQ(tell(ben, photos::id_of(png(2)), png(3)), first);
    EXPECT_EQ(tell(ben, photos::id_of(Bytes(9)), Bytes(9)), first);
    EXPECT_EQ(tell(ben, photos::id_of(png(2)), std::nullopt), first);
    // Eve was never made known here, so even a valid photo from her isn't stored.
    EXPECT_EQ(tell(eve, first, png()), "none");
    know(ben, ContactState::Blocked);
    // An empty id removes the photo, but not while the sender is blocked. The same profile takes
    // effect once Ben is active again.
    EXPECT_EQ(tell(ben, "", std::nullopt), first);
    know(ben, ContactState::Active);
    EXPECT_EQ(tell(ben, "", std::nullopt), "none");
}

TEST_F(IntakeTest, NewMembersGetThePhotoOnceAndNobodyElseDoes) {
    know(ben, ContactState::Active);
    know(eve, ContactState::Blocked);
    // The list names Ben twice and also holds a blocked contact and the user's own account, so a
    // single entry per call is the most that may be queued.
    const auto introduce_all = [&] {
        write([&](sqlite::Connection& db) {
            return profile::introduce(state, db, {ben.account, eve.account, ada.account(), ben.account});
        });
        return count("outbox");
    };
    EXPECT_EQ(introduce_all(), 0);
    ASSERT_TRUE(operations::set_photo(ada, png()).wait());
    EXPECT_EQ(count("outbox"), 1);
    // Setting the photo queued one entry for Ben, and introducing adds one more: 1 + 1 = 2.
    EXPECT_EQ(introduce_all(), 2);
}

TEST(PhotoQuestions, AreLimitedForEachPersonAndPhoto) {
    // Questions are counted by person and photo together, answers by person alone.
    profile::Questions questions;
    EXPECT_TRUE(questions.may_ask("ben", "1"));
    EXPECT_FALSE(questions.may_ask("ben", "1"));
    EXPECT_TRUE(questions.may_ask("ben", "2"));
    EXPECT_TRUE(questions.may_ask("eve", "2"));
    EXPECT_TRUE(questions.may_answer("ben"));
    EXPECT_FALSE(questions.may_answer("ben"));
}

} // namespace
} // namespace velmo
