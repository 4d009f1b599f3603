#include "core/status.h"

#include "core/envelope.h"

#include <gmock/gmock.h>

namespace velmo {

TEST(MyStatus, EndsItsPartsAtTheirTimes) {
    MyStatus status{StatusState::Dnd, 100, "busy", "🎧", 200};
    EXPECT_EQ(status.at(99), status);
    EXPECT_EQ(status.at(100), (MyStatus{StatusState::Online, {}, "busy", "🎧", 200}));
    EXPECT_EQ(status.at(200), MyStatus());
    status.state_until.reset();
    EXPECT_EQ(status.at(200), (MyStatus{StatusState::Dnd, {}, {}, {}, {}}));
}

TEST(MyStatus, ShowsPeersTheAutomaticStateOnlyWhileOnline) {
    const std::tuple<StatusState, StatusState, std::optional<StatusState>> cases[] = {
        {StatusState::Online, StatusState::Online, StatusState::Online},
        {StatusState::Online, StatusState::Idle, StatusState::Idle},
        {StatusState::Dnd, StatusState::Idle, StatusState::Dnd},
        {StatusState::Idle, StatusState::Online, StatusState::Idle},
        {StatusState::Invisible, StatusState::Online, std::nullopt},
    };
    for (auto [own, automatic, shown] : cases) {
        auto peers = MyStatus{own, 100, "text", {}, 200}.for_peers(automatic, 50);
        EXPECT_EQ(peers, shown ? std::optional(PeerStatus{*shown, "text", {}, 200}) : std::nullopt);
    }
}

TEST(MyStatus, TellsContactsWithoutTheEndOfItsState) {
    auto envelope = status_envelope({StatusState::Dnd, "text", "🎧", 200});
    EXPECT_THAT(envelope.to_json(),
                testing::EndsWith(R"(,"text":"text","emoji":"🎧","state":"dnd","until":200})"));
}

TEST(MyStatus, IsReadBackFromItsStoredForm) {
    const std::pair<MyStatus, std::string_view> cases[] = {
        {{}, R"({"state":"online"})"},
        {{StatusState::Invisible, 1, "t", "e", 2},
         R"({"state":"invisible","stateUntil":1,"text":"t","emoji":"e","textUntil":2})"},
    };
    for (const auto& [status, json] : cases) {
        EXPECT_EQ(status.to_json(), json);
        EXPECT_EQ(MyStatus::from_json(json), status);
    }
    EXPECT_EQ(MyStatus::from_json(R"({"text":"t"})").text, "t");
    for (auto json : {"", "{}", R"({"text":"t","state":"away"})", R"({"text":"t","state":null})"})
        EXPECT_EQ(MyStatus::from_json(json), MyStatus()) << json;
}

} // namespace velmo
