#include "rtc/camera_feed.h"

#include "rtc/tests/grey_camera.h"

namespace velmo::rtc {
namespace {

using namespace std::chrono_literals;

bool soon(auto condition) {
    for (const auto end = std::chrono::steady_clock::now() + 40s; std::chrono::steady_clock::now() < end;) {
        if (condition())
            return true;
        std::this_thread::sleep_for(5ms);
    }
    return false;
}

TEST(CameraFeed, ShowsWhatTheCameraSeesUntilItIsUnplugged) {
    GreyCamera camera;
    LocalVideo video(VideoKind::Camera);
    auto feed = start_camera(video, "another one", {});
    ASSERT_TRUE(feed) << feed.error();
    video.start(std::move(*feed));
    std::optional<Video::Frame> frame;
    ASSERT_TRUE(soon([&] { return (frame = video.preview()->newer_than(0, {})).has_value(); }));
    EXPECT_EQ(frame->width, 640);
    EXPECT_NEAR(frame->picture->pixels[0], 130, 3);
    EXPECT_FALSE(video.failure());
    camera.refusal = ENODEV;
    ASSERT_TRUE(soon([&] { return video.failure().has_value(); }));
    EXPECT_EQ(video.failure(), "The camera was unplugged.");
    camera.refusal = EBUSY;
    EXPECT_EQ(start_camera(video, {}, {}).error(), "camera: Another app is using the camera.");
}

TEST(CameraFeed, ReadsPicturesWhateverTheyAreMadeOf) {
    LocalVideo video(VideoKind::Camera);
    for (const auto& [pixels, stride] : std::initializer_list<std::pair<std::uint32_t, std::uint32_t>>{
             {V4L2_PIX_FMT_UYVY, 1280},
             {V4L2_PIX_FMT_NV12, 704}, // some leave a gap behind each row
             {V4L2_PIX_FMT_NV21, 640},
             {V4L2_PIX_FMT_YUV420, 640},
         }) {
        const GreyCamera camera(pixels, stride);
        video.start(start_camera(video, {}, {}).value());
        std::optional<Video::Frame> frame;
        ASSERT_TRUE(soon([&] { return (frame = video.preview()->newer_than(0, {})).has_value(); })) << pixels;
        for (const auto place : {std::size_t{0}, frame->picture->pixels.size() - 4})
            EXPECT_NEAR(frame->picture->pixels[place], 130, 3) << pixels;
        video.stop();
    }
    const GreyCamera modern(V4L2_PIX_FMT_H264, 0);
    EXPECT_EQ(start_camera(video, {}, {}).error(), "camera: the camera lists no video formats");
}

} // namespace
} // namespace velmo::rtc
