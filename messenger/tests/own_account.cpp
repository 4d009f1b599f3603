/*
 * Checks how settings and drafts are kept in the user's store. Settings are written both directly
 * as words and through the operations, then read back through the views, while drafts are read
 * again after the user is reopened.
 */
#include "messenger/own_account.h"

#include "messenger/tests/user.h"

#include <gtest/gtest.h>

namespace velmo {

TEST(OwnAccount, KeepsChoicesAsWords) {
    const User ada;
    // A failed ASSERT_TRUE leaves only this lambda, not the test, and needs a lambda that returns
    // void.
    const auto write = [&](std::string_view key, std::string_view word) {
        ASSERT_TRUE(ada->state().store->write(
            [&](sqlite::Connection& db) { return Store::set_meta(db, key, bytes_of(word)); }));
    };
    EXPECT_EQ(views::lock_timing(ada), LockTiming::Immediately);
    // Words are matched by exact case: "OnRestart" isn't recognised and gives the default, not the
    // OnRestart stored one round earlier.
    for (const auto& [word, timing] : {std::pair{"oneMinute", LockTiming::OneMinute},
                                       {"onRestart", LockTiming::OnRestart},
                                       {"OnRestart", LockTiming::Immediately}}) {
        write("lock", word);
        EXPECT_EQ(views::lock_timing(ada), timing) << word;
    }
    EXPECT_TRUE(operations::set_lock_timing(ada, LockTiming::OneMinute).wait());
    EXPECT_TRUE(operations::set_notify_preview(ada, NotifyPreview::None).wait());
    EXPECT_EQ(
        ada.find<std::string>(
            "SELECT CAST(value AS TEXT) FROM meta WHERE key IN ('lock', 'notify_preview') ORDER BY key"),
        (std::vector<std::string>{"oneMinute", "none"}));
    EXPECT_EQ(views::notify_preview(ada), NotifyPreview::None);
}

TEST(OwnAccount, KeepsDrafts) {
    User ada;
    const Drafts drafts{{"d:1", "Hello\n\"Bob\" 👋"}, {"g:2", "see you"}};
    EXPECT_EQ(operations::take_drafts(ada).wait(), Drafts());
    EXPECT_TRUE(operations::keep_drafts(ada, drafts).wait());
    ada.open();
    EXPECT_EQ(operations::take_drafts(ada).wait(), drafts);
    // Taking drafts doesn't remove them; only keeping an empty set does.
    EXPECT_EQ(operations::take_drafts(ada).wait(), drafts);
    EXPECT_TRUE(operations::keep_drafts(ada, {}).wait());
    EXPECT_EQ(operations::take_drafts(ada).wait(), Drafts());
}

} // namespace velmo
