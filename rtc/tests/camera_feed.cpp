#include "rtc/camera_feed.h"

#include "rtc/tests/grey_camera.h"

#include <cstdio>
#include <jpeglib.h>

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

/// Encoded the way cameras do it.
std::string jpeg(std::array<std::uint8_t, 3> colour) {
    jpeg_compress_struct writer{};
    jpeg_error_mgr errors{};
    writer.err = jpeg_std_error(&errors);
    jpeg_create_compress(&writer);
    unsigned char* bytes = nullptr;
    unsigned long size = 0; // NOLINT: as the library has it
    jpeg_mem_dest(&writer, &bytes, &size);
    writer.image_width = GreyCamera::width;
    writer.image_height = GreyCamera::height;
    writer.input_components = 3;
    writer.in_color_space = JCS_RGB;
    jpeg_set_defaults(&writer);
    writer.comp_info[0].v_samp_factor = 1; // two neighbouring pixels share their colour
    jpeg_start_compress(&writer, TRUE);
    std::vector<std::uint8_t> row;
    for (std::uint32_t x = 0; x < GreyCamera::width; ++x)
        row.insert(row.end(), colour.begin(), colour.end());
    while (writer.next_scanline < writer.image_height) {
        auto* start = row.data();
        jpeg_write_scanlines(&writer, &start, 1);
    }
    jpeg_finish_compress(&writer);
    jpeg_destroy_compress(&writer);
    std::string picture(reinterpret_cast<const char*>(bytes), size);
    std::free(bytes); // NOLINT: the library's
    return picture;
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
    camera.refusal = 0;
    video.start(start_camera(video, {}, {}).value());
    camera.refusal = EIO;
    EXPECT_TRUE(soon([&] { return video.failure().has_value(); })) << "it gives no more pictures";
    camera.refusal = EBUSY;
    EXPECT_EQ(start_camera(video, {}, {}).error(), "camera: Another app is using the camera.");
}

TEST(CameraFeed, ReadsPicturesWhateverTheyAreMadeOf) {
    LocalVideo video(VideoKind::Camera);
    for (const auto& [pixels, stride] : std::initializer_list<std::pair<std::uint32_t, std::uint32_t>>{
             {V4L2_PIX_FMT_UYVY, 1280},
             {V4L2_PIX_FMT_NV12, 704}, // some cameras leave a gap after each row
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
    for (const auto& colour : std::initializer_list<std::array<std::uint8_t, 3>>{
             {40, 40, 40}, {220, 220, 220}, {200, 60, 60}, {60, 60, 200}}) {
        const GreyCamera camera(V4L2_PIX_FMT_MJPEG, 0, jpeg(colour));
        video.start(start_camera(video, {}, {}).value());
        std::optional<Video::Frame> frame;
        ASSERT_TRUE(soon([&] { return (frame = video.preview()->newer_than(0, {})).has_value(); }));
        for (std::size_t i = 0; i < 3; ++i)
            EXPECT_NEAR(frame->picture->pixels[2 - i], colour[i], 3) << i;
        video.stop();
    }
    const GreyCamera modern(V4L2_PIX_FMT_H264, 0);
    EXPECT_EQ(start_camera(video, {}, {}).error(), "camera: the camera lists no video formats");
}

} // namespace
} // namespace velmo::rtc
