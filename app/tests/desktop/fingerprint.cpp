#include "app/lock/pin_form.h"
#include "app/tests/test_account.h"
#include "platform/desktop/tests/fake_system.h"

#include <gtest/gtest.h>

namespace velmo {

TEST(Fingerprint, OpensVelmoOnceTheUserWantsThat) {
    constexpr auto pin = "135790";
    FakeDesktop desktop;
    FakeFingerprints reader(desktop);
    const auto asks = [&] { return reader.log.ends_with("start-any "); };
    const auto is_free = [&] { return reader.log.ends_with("release "); };
    const auto lock = [](Shell& shell) {
        shell.lock();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete); // deletes the views
    };
    Account account;
    account.set_pin(pin);
    account.open();
    account.unlock(pin);
    EXPECT_EQ(reader.log, "");

    PinForm form;
    form.setProperty("lock", QVariant::fromValue(&account.shell().locks()));
    form.setProperty("mode", PinForm::Fingerprint);
    form.current()->type(pin);
    form.save();
    FakeDesktop::wait_until(asks);
    EXPECT_EQ(form.message(), "Touch the fingerprint reader");
    EXPECT_FALSE(account.shell().locks().has_quick_unlock());
    reader.scan("verify-match");
    FakeDesktop::wait_until([&] { return account.shell().locks().has_quick_unlock(); });
    FakeDesktop::wait_until(is_free);

    // The reader is only used once someone is at the window.
    lock(account.shell());
    FakeDesktop::wait_until([&] { return account.shell().lock_screen()->has_fingerprint(); });
    EXPECT_TRUE(is_free());
    account.shell().lock_screen()->set_watched(true);
    FakeDesktop::wait_until(asks);
    account.shell().lock_screen()->set_away(true); // the desktop's own lock screen needs the reader
    FakeDesktop::wait_until(is_free);
    account.shell().lock_screen()->set_away(false);
    FakeDesktop::wait_until(asks);
    reader.scan("verify-match");
    FakeDesktop::wait_until([&] { return account.shell().home() != nullptr; });
    EXPECT_EQ(account.app().my_name(), "Ada");
    FakeDesktop::wait_until(is_free);

    // Unlocking with the PIN releases the reader, too.
    lock(account.shell());
    account.shell().lock_screen()->set_watched(true);
    FakeDesktop::wait_until(asks);
    account.unlock(pin);
    FakeDesktop::wait_until(is_free);
}

} // namespace velmo
