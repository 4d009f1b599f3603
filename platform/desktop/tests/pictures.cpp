#include "platform/desktop/pictures.h"

#include <QBuffer>
#include <QImageWriter>

#include <gmock/gmock.h>
#include <string>

namespace velmo {
namespace {

using namespace std::string_literals;

/// Red on the left, blue on the right.
QImage sample(QSize size) {
    QImage picture(size, QImage::Format_RGB32);
    picture.fill(Qt::red);
    for (int y = 0; y < size.height(); ++y)
        for (int x = size.width() / 2; x < size.width(); ++x)
            picture.setPixelColor(x, y, Qt::blue);
    return picture;
}

std::string written(const char* format, QSize size, bool progressive = false) {
    QBuffer out;
    out.open(QIODevice::WriteOnly);
    QImageWriter writer(&out, format);
    writer.setProgressiveScanWrite(progressive);
    writer.setText("Comment", "taken at home");
    EXPECT_TRUE(writer.write(sample(size)));
    return out.data().toStdString();
}

/// As written by a camera that was held upright.
std::string turned(std::string jpeg) {
    const auto orientation = "\xff\xe1\0\x22"s
                             "Exif\0\0MM\0\x2a\0\0\0\x08\0\1\x01\x12\0\3\0\0\0\1\0\6\0\0\0\0\0\0"s;
    return jpeg.insert(2, orientation);
}

/// Makes the picture claim to have 20,000 by 20,000 pixels.
std::string enlarged(std::string jpeg) {
    const auto size = jpeg.find("\xff\xc2"s) + 5;
    return jpeg.replace(size, 4, "\x4e\x20\x4e\x20");
}

/// Two by two pixels, red for 50 ms and then blue.
std::shared_ptr<const Bytes> moving() {
    const auto gif = "GIF89a\2\0\2\0\0\0\0"
                     "!\xf9\4\0\5\0\0\0,\0\0\0\0\2\0\2\0\x80\xff\0\0\0\0\0\2\2\x84Q\0"
                     "!\xf9\4\0\0\0\0\0,\0\0\0\0\2\0\2\0\x80\0\0\xff\0\0\0\2\2\x84Q\0;"s;
    return std::make_shared<const Bytes>(gif.begin(), gif.end());
}

} // namespace

TEST(Pictures, ReadsOnlyKnownFormats) {
    struct Case {
        std::string what;
        std::string bytes;
        QSize size;
        QSize read;
    };
    const QSize wide(40, 20), small(20, 10);
    const Case cases[] = {
        {"a PNG", written("png", wide), wide, small},
        {"a JPEG", written("jpeg", wide), wide, small},
        {"a progressive JPEG", written("jpeg", wide, true), wide, small},
        {"a WebP", written("webp", wide), wide, small},
        {"a TIFF", written("tiff", wide), wide, small},
        {"a BMP", written("bmp", wide), wide, small},
        {"a photo taken upright", turned(written("jpeg", wide)), wide.transposed(), {10, 20}},
        {"one that is smaller", written("png", {3, 2}), {3, 2}, {3, 2}},
        {"a hair", written("png", {4000, 1}), {4000, 1}, {20, 1}},
        {"an SVG", R"(<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>)", {}, {}},
        {"a text", "Hello", {}, {}},
        {"nothing", "", {}, {}},
        {"half a PNG", written("png", wide).substr(0, 20), {}, {}},
        {"a progressive JPEG that fills the memory", enlarged(written("jpeg", wide, true)), {}, {}},
        {"a PNG of 30,000 by 30,000",
         "\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\x75\x30\0\0\x75\x30\x08\2\0\0\0\xe9\x45\x6f\xed"s,
         {},
         {}},
        {"a GIF of 60,000 by 60,000", "GIF89a\x60\xea\x60\xea\0\0\0,\0\0\0\0\x60\xea\x60\xea\0"s, {}, {}},
    };
    for (const Case& test : cases) {
        const auto bytes = bytes_of(test.bytes);
        EXPECT_EQ(pictures::size_of(bytes).value_or(QSize()), test.size.isEmpty() ? QSize() : test.size)
            << test.what;
        EXPECT_EQ(pictures::read(bytes, {20, 20}).size(), test.read.isEmpty() ? QSize(0, 0) : test.read)
            << test.what;
    }
}

/// Files state their size in several places, and Qt trusts the first.
TEST(Pictures, NeverExceedTheSizeThatTheyClaim) {
    auto gif = *moving();
    gif[6] = gif[8] = 0x2c; // 300 by 300 pixels, although the first picture says four
    gif[7] = gif[9] = 1;
    const auto png = written("png", {300, 300});
    auto icon = "\0\0\1\0\1\0\x10\x10\0\0\1\0\x20\0????\x16\0\0\0"s + png; // 16 by 16 pixels
    for (std::size_t i = 0; i < 4; ++i)
        icon[14 + i] = static_cast<char>(png.size() >> 8 * i);
    for (const auto& picture : {gif, Bytes(icon.begin(), icon.end())}) {
        EXPECT_EQ(pictures::size_of(picture), QSize(300, 300));
        EXPECT_TRUE(pictures::read_small(picture).isNull());
        EXPECT_EQ(pictures::read(picture, {64, 64}).size(), QSize(64, 64));
    }
}

/// A small file can contain gigabytes of compressed text.
TEST(Pictures, ComeWithoutTheTextsInThem) {
    const auto png = written("png", {3, 2});
    ASSERT_NE(png.find("taken at home"), png.npos);
    const auto picture = pictures::read(bytes_of(png), {64, 64});
    EXPECT_EQ(picture.size(), QSize(3, 2));
    EXPECT_THAT(picture.textKeys(), testing::IsEmpty());
}

/// Each scan covers the whole picture again.
TEST(Pictures, AreRefusedIfTheyHaveVeryManyScans) {
    auto jpeg = written("jpeg", {300, 200}, true);
    ASSERT_TRUE(pictures::size_of(bytes_of(jpeg)));
    const auto last = jpeg.substr(jpeg.rfind("\xff\xda"), jpeg.rfind("\xff\xd9") - jpeg.rfind("\xff\xda"));
    for (int i = 0; i < 100; ++i)
        jpeg.insert(jpeg.rfind("\xff\xd9"), last);
    EXPECT_FALSE(pictures::size_of(bytes_of(jpeg)));
    EXPECT_TRUE(pictures::read(bytes_of(jpeg), {64, 64}).isNull());
}

TEST(Pictures, TurnsAPhotoUpright) {
    const QImage photo = pictures::read(bytes_of(turned(written("jpeg", {64, 32}))), {64, 64});
    ASSERT_EQ(photo.size(), QSize(32, 64));
    EXPECT_GT(photo.pixelColor(16, 8).red(), 200);
    EXPECT_GT(photo.pixelColor(16, 56).blue(), 200);
}

TEST(Pictures, SmallOnesContainNoCommentsOfTheOriginal) {
    for (const char* format : {"png", "jpeg"}) {
        const auto large = written(format, {400, 200});
        ASSERT_NE(large.find("taken at home"), std::string::npos);
        const auto small = pictures::small_jpeg(bytes_of(large), 96, 50);
        EXPECT_EQ(pictures::format_of(small), pictures::Format::Jpeg);
        EXPECT_EQ(pictures::size_of(small), QSize(96, 48));
        EXPECT_EQ(text_of(small).find("taken at home"), std::string_view::npos);
    }
    EXPECT_TRUE(pictures::small_jpeg(bytes_of("Hello"), 96, 50).empty());
}

TEST(Pictures, AnimationsArePlayedFrameByFrame) {
    using namespace std::chrono_literals;
    const auto picture = moving();
    EXPECT_TRUE(pictures::moves(*picture));
    EXPECT_FALSE(pictures::moves(ByteView(*picture).first(42))) << "one frame";
    EXPECT_FALSE(pictures::moves(bytes_of(written("png", {2, 2}))));

    pictures::Animation animation(picture, {20, 20});
    for (int round = 0; round < 2; ++round) {
        const auto first = animation.next();
        EXPECT_EQ(first.picture.pixelColor(1, 1), QColor(Qt::red));
        EXPECT_EQ(first.time, 50ms);
        const auto second = animation.next();
        EXPECT_EQ(second.picture.pixelColor(1, 1), QColor(Qt::blue));
        EXPECT_EQ(second.time, 100ms) << "it names none";
    }
}

} // namespace velmo
