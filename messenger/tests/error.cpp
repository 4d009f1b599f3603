#include "messenger/error.h"

#include "store/store_error.h"

#include <gtest/gtest.h>

namespace velmo {
namespace {

TEST(MessengerErrorTest, SaysWhatHappened) {
    struct {
        MessengerError error;
        std::string_view message;
    } cases[] = {
        {MessengerError::UnknownConversation, "no such conversation"},
        {{MessengerError::Server, "rate"}, "server: rate"},
        {TelegramError::Unavailable, "Telegram: Telegram can't be reached"},
        {sqlite::Error{.code = 5, .message = "database is locked"}, "storage: database is locked"},
        {StoreError(StoreError::Locked{}), "locked with a PIN"},
    };
    for (const auto& [error, message] : cases)
        EXPECT_EQ(error.message(), message);
    EXPECT_EQ(MessengerError(StoreError(StoreError::WrongKey{})).kind(), MessengerError::Store);
}

} // namespace
} // namespace velmo
