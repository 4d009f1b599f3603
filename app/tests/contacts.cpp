#include "app/tests/account.h"
#include "app/tests/stage.h"
#include "app/ui/theme.h"

#include <gtest/gtest.h>

namespace velmo {
namespace {

Stage show(Account& account) {
    return Stage::of_window("MainWindow", {{"shell", QVariant::fromValue(&account.shell())}});
}

/// People as they really are called.
void add_people(Account& account) {
    account.add_chat({.name = "Bob Marsh", .preview = "See you at eight"});
    account.add_chat({.name = "שרה כהן", .preview = "שלום"});
    account.add_chat({.name = "Ünal 👩‍🚀 with a name that is far too long for any row that a window may "
                              "have, however wide"});
    account.add_person("<b>Eve</b> <img src=x>", "blocked");
    account.add_person("Zoë", "request");
    account.add_person("", "request");
    account.add_person(
        "A request with a name that is far too long for any row that a window may have, however wide",
        "request");
    account.add_person("", "pending");
    account.add_person("Carla", "pending");
}

} // namespace

TEST(ContactPages, LookFinishedAtEverySize) {
    Account account;
    add_people(account);
    account.open();
    Stage stage = show(account);
    account.home().openChat("chat-1");
    const std::pair<Home::Page, const char*> pages[] = {
        {Home::Contacts, "contacts"},      {Home::Requests, "requests"}, {Home::NewChat, "new-chat"},
        {Home::AddContact, "add-contact"}, {Home::Settings, "settings"}, {Home::Info, "info"},
    };
    for (const bool dark : {false, true}) {
        theme().set_dark(dark);
        stage.window().resize(dark ? QSize(720, 460) : QSize(1000, 680));
        for (const auto& [page, name] : pages) {
            account.home().openPage(page);
            stage.picture();
            stage.picture(QString(name) + (dark ? "-small-dark" : "-light"));
            stage.expect_accessible();
        }
    }
    theme().set_dark(false);
}

} // namespace velmo
