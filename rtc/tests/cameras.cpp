#include "rtc/tests/made_up_camera.h"

#include <gmock/gmock.h>

namespace velmo::rtc {
namespace {

using testing::ElementsAre;

constexpr std::uint32_t nv12 = V4L2_PIX_FMT_NV12, yuyv = V4L2_PIX_FMT_YUYV, mjpg = V4L2_PIX_FMT_MJPEG;

TEST(Cameras, AreListedOnceEachWhateverDevicesTheyHave) {
    MadeUpCameras made_up({
        {.node = {"/dev/video0", "Webcam", "usb1/1-1:1.0", 0}},
        {.node = {"/dev/video1", "Webcam", "usb1/1-1:1.0", 1}, .gives_pictures = false},
        {.node = {"/dev/video2", "", "usb1/1-2:1.0", 0}, .refusal = EACCES},
        {.node = {"/dev/video3", "", "usb1/1-2:1.0", 1}, .refusal = EACCES},
        {.node = {"/dev/video9", "Loopback", "", 0}},
        {.node = {"/dev/video10", "Decoder", "platform", 0}, .gives_pictures = false},
    });
    EXPECT_THAT(cameras(), ElementsAre(Camera("usb1/1-1:1.0", "Webcam"), Camera("usb1/1-2:1.0", "Camera"),
                                       Camera("/dev/video9", "Loopback")));
    EXPECT_TRUE(open_camera("usb1/1-1:1.0"));
    EXPECT_THAT(open_camera("usb1/1-2:1.0").error(), testing::StartsWith("Camera access is off"));
    made_up.devices()[0].refusal = EBUSY;
    EXPECT_EQ(open_camera("usb1/1-1:1.0").error(), "Another app is using the camera.");
    made_up.devices().clear();
    EXPECT_EQ(open_camera("usb1/1-1:1.0").error(), "The camera was unplugged.");
    EXPECT_THAT(cameras(), ElementsAre());
}

TEST(Cameras, TellTheirFormatsWithoutAPicture) {
    const std::vector<CameraFormat> formats{
        {mjpg, 1280, 720, 30}, {mjpg, 1280, 720, 15}, {mjpg, 0, 480, 30}, {yuyv, 640, 480, 0}};
    const MadeUpCameras made_up({{.node = {"/dev/video0", "", "", 0}, .formats = formats}});
    const auto camera = open_camera("/dev/video0").value();
    EXPECT_THAT(formats_of(*camera), ElementsAre(formats[0], formats[1], formats[3]));
    EXPECT_EQ(formats[0].pixels_name(), "MJPG");
    EXPECT_EQ(CameraFormat{.pixels = V4L2_PIX_FMT_Y16}.pixels_name(), "Y16");
    EXPECT_EQ(CameraFormat{.pixels = 1}.pixels_name(), "00000001");
}

TEST(Cameras, TheBestFormatIsLargeAndFastEnoughAndNoMore) {
    const CameraFormat wanted{0, 640, 480, 30};
    const std::pair<std::vector<CameraFormat>, std::vector<int>> cases[] = {
        {{{mjpg, 1280, 720, 30}, {mjpg, 640, 480, 30}, {yuyv, 640, 480, 30}, {nv12, 640, 480, 30}},
         {3, 2, 1, 0}},
        {{{yuyv, 320, 240, 30}, {yuyv, 160, 120, 30}, {yuyv, 1920, 1080, 30}}, {2, 0, 1}},
        {{{yuyv, 640, 480, 10}, {yuyv, 640, 480, 15}, {yuyv, 640, 480, 60}, {yuyv, 640, 480, 29.97}},
         {3, 2, 1, 0}},
        {{{yuyv, 640, 480, 30}, {yuyv, 640, 480, 30}}, {0, 1}},
    };
    for (const auto& [formats, order] : cases) {
        auto sorted = formats;
        sort_by_fitness(sorted, wanted);
        for (std::size_t i = 0; i < order.size(); ++i)
            EXPECT_EQ(sorted[i], formats[order[i]]) << i;
    }
}

} // namespace
} // namespace velmo::rtc
