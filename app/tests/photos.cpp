#include "messenger/photos.h"

#include "app/photos/photo_cache.h"
#include "app/photos/photo_cropper.h"
#include "app/tests/stage.h"
#include "app/tests/test_account.h"
#include "app/ui/theme.h"
#include "platform/desktop/pictures.h"
#include "platform/tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <random>

namespace velmo {
namespace {

/// A picture whose left half is red and whose right half is blue.
QImage two_colours(QSize size) {
    QImage picture(size, QImage::Format_RGB32);
    picture.fill(Qt::red);
    for (int y = 0; y < size.height(); ++y)
        for (int x = size.width() / 2; x < size.width(); ++x)
            picture.setPixelColor(x, y, Qt::blue);
    return picture;
}

} // namespace

TEST(Photo, IsSmallWhateverThePictureShows) {
    QImage noise(1024, 1024, QImage::Format_RGB32);
    std::minstd_rand random(1);
    for (int y = 0; y < noise.height(); ++y)
        for (int x = 0; x < noise.width(); ++x)
            noise.setPixel(x, y, qRgb(int(random() % 256), int(random() % 256), int(random() % 256)));
    const Bytes photo = photo_of(noise, QRect(0, 0, 200, 200));
    EXPECT_FALSE(photo.empty());
    EXPECT_LE(photo.size(), 24'000);
    const QImage whole = pictures::read(photo_of(two_colours({40, 40}), QRect(0, 0, 40, 40)), {1024, 1024});
    EXPECT_EQ(whole.size(), QSize(256, 256));
}

TEST(PhotoCropper, MakesAPhotoOfWhatIsInTheFrame) {
    const TemporaryFolder folder;
    const QString path = QString::fromStdString((folder.path() / "a.png").string());
    ASSERT_TRUE(two_colours({400, 200}).save(path));
    Account account;
    account.open();
    Stage stage = account.show();
    PhotoCropper& cropper = *account.home().cropper();
    const auto own_photo = [&] {
        return views::photo(account.app().messenger(), account.app().account().toStdString());
    };

    cropper.openFile(QUrl::fromLocalFile("/dev/null"));
    stage.wait_until([&] { return account.home().notice() == "That isn't a picture velmo can open."; });
    account.home().openPage(Home::Settings);
    cropper.openFile(QUrl::fromLocalFile(path));
    stage.wait_until([&] { return stage.shows("crop-viewport"); });
    stage.expect_accessible();
    stage.picture("cropper");
    account.refuse("INSERT ON meta WHEN new.key = 'photo'");
    stage.click("crop-choose");
    stage.wait_until([&] { return stage.shows("crop-problem"); });
    account.write([](sqlite::Connection& db) -> sqlite::Result<void> {
        TRY(db.run("DROP TRIGGER refuse"));
        return {};
    });
    stage.click("crop-cancel");
    cropper.openFile(QUrl::fromLocalFile(path));
    stage.wait_until([&] { return stage.shows("crop-viewport"); });
    EXPECT_FALSE(stage.shows("crop-problem")) << "that was another picture";
    // The frame shows the middle of the picture, which is 300 pixels wider than the frame: 150 on each side.
    EXPECT_EQ(cropper.place(), QRectF(-150, 0, 600, 300));
    stage.hand().press_key(Qt::Key_K, Qt::ControlModifier);
    stage.hand().press_key(Qt::Key_Comma, Qt::ControlModifier);
    EXPECT_EQ(account.home().page(), Home::Settings) << "which lies behind the cropper";
    stage.hand().press_key(Qt::Key_Plus);
    EXPECT_NEAR(cropper.zoom(), 1.2, 0.001);
    stage.hand().press_key(Qt::Key_K, Qt::ControlModifier);
    EXPECT_EQ(account.home().switcher(), nullptr) << "the search would lie under the picture";
    cropper.set_zoom(0.5);
    cropper.moveBy(1000, 1000);
    EXPECT_EQ(cropper.place(), QRectF(0, 0, 600, 300));
    stage.click("crop-choose");
    stage.wait_until([&] { return !cropper.is_shown() && own_photo(); });
    const QImage photo = pictures::read(own_photo()->data, {256, 256});
    EXPECT_GT(photo.pixelColor(250, 128).red(), 200) << "the left half";

    const QString own = account.app().account();
    stage.wait_until([&] { return stage.shows("remove-photo-" + own); });
    stage.picture("own-photo");
    theme().set_dark(true);
    stage.picture("own-photo-dark");
    theme().set_dark(false);
    stage.click("remove-photo-" + own);
    stage.wait_until([&] { return !own_photo() && !stage.shows("remove-photo-" + own); });
}

} // namespace velmo
