#include "app/calls/call_videos.h"
#include "app/tests/stage.h"

#include <gtest/gtest.h>

#include <atomic>

namespace velmo {
namespace {

/// A picture with a red upper half, a blue lower half and a white left edge.
struct TestVideo : CallVideo {
    std::atomic<std::uint64_t> number = 1;
    std::atomic<int> asked = 0;

    std::optional<Frame> newer_than(std::uint64_t known, Room room) override {
        ++asked;
        if (known == number)
            return {};
        auto picture = std::make_shared<VideoPicture>(
            VideoPicture{.width = 200, .height = 100, .pixels = Bytes(std::size_t{200} * 100 * 4, 255)});
        for (int y = 0; y < 100; ++y) {
            for (int x = 20; x < 200; ++x) {
                auto* pixel = &picture->pixels[(std::size_t(y) * 200 + x) * 4];
                pixel[0] = y < 50 ? 0 : 255;
                pixel[1] = 0;
                pixel[2] = y < 50 ? 255 : 0;
            }
        }
        room_asked = room.width;
        return Frame{.picture = std::move(picture), .width = 1280, .height = 640, .number = number};
    }
    std::atomic<int> room_asked = 0;
};

struct Videos : testing::Test {
    std::shared_ptr<TestVideo> video = std::make_shared<TestVideo>();
    CallVideos videos{[this](const std::string& peer, VideoKind) { return peer == "ann" ? video : nullptr; }};
    Stage stage{"Item { objectName: \"place\"; width: 400; height: 400 }"};
    std::unique_ptr<VideoView> view = std::make_unique<VideoView>(&stage.element("place"));

    void SetUp() override {
        view->setSize({400, 400});
        view->set_peer("ann");
        view->set_videos(&videos);
        stage.wait_until([&] { return !view->video_size().isEmpty(); });
    }
    QColor colour(int x, int y) { return stage.picture().pixelColor(x, y); }
};

} // namespace

TEST_F(Videos, FitIntoTheirPlaceOrCoverIt) {
    EXPECT_EQ(view->video_size(), QSizeF(1280, 640)) << "that of the video, not of the smaller picture";
    EXPECT_EQ(video->room_asked, 400);
    EXPECT_EQ(colour(200, 150), QColor(Qt::red));
    EXPECT_EQ(colour(200, 250), QColor(Qt::blue));
    EXPECT_EQ(colour(10, 150), QColor(Qt::white));
    EXPECT_NE(colour(200, 50), QColor(Qt::red)) << "free above the picture";
    view->setProperty("mirrored", true);
    EXPECT_EQ(colour(390, 150), QColor(Qt::white));
    view->setProperty("cover", true);
    EXPECT_EQ(colour(200, 50), QColor(Qt::red));
    EXPECT_EQ(colour(390, 50), QColor(Qt::red)) << "both ends are cut off";
}

TEST_F(Videos, AreAskedOnlyWhileSomebodyShowsThem) {
    video->number = 2;
    stage.wait_until([&] { return view->frame().number == 2; });
    view->set_peer("bob");
    EXPECT_TRUE(view->video_size().isEmpty()) << "nobody sees one person in the place of another";
    view->set_peer("ann");
    stage.wait_until([&] { return !view->video_size().isEmpty(); });
    view.reset();
    EXPECT_TRUE(videos.views().empty());
}

} // namespace velmo
