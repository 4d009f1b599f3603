#include "platform/desktop/new_pictures.h"

#include "platform/desktop/gif_writer.h"
#include "platform/desktop/pictures.h"

#include <gtest/gtest.h>

namespace velmo::pictures {
namespace {

TEST(NewPictures, AnAnimationStaysOneWhenItIsMadeSmaller) {
    GifWriter writer({600, 400}, 1 << 20);
    for (const auto colour : {Qt::red, Qt::green, Qt::blue}) {
        QImage frame(600, 400, QImage::Format_ARGB32);
        frame.fill(colour);
        ASSERT_TRUE(writer.add(frame, std::chrono::milliseconds(50)));
    }
    const auto picture = writer.finish();
    ASSERT_TRUE(moves(picture));

    const auto smaller = as_gif(picture, 300);
    EXPECT_EQ(size_of(smaller), QSize(300, 200));
    int frames = 0;
    EXPECT_TRUE(each_frame(smaller, {300, 200}, [&](const QImage& frame, std::chrono::milliseconds time) {
        EXPECT_EQ(time.count(), 50);
        EXPECT_EQ(frame.pixelColor(10, 10).hue(), 120 * frames);
        return ++frames > 0;
    }));
    EXPECT_EQ(frames, 3);
    EXPECT_TRUE(as_gif(picture, 300, 2 * 600 * 400).empty());

    const auto still = as_png(picture, 150);
    EXPECT_EQ(size_of(still), QSize(150, 100));
    EXPECT_TRUE(as_gif(still, 100).empty());
    EXPECT_TRUE(as_png(Bytes{1, 2, 3}, 100).empty());
}

} // namespace
} // namespace velmo::pictures
