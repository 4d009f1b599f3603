#pragma once
#include "app/tests/account.h"
#include "app/tests/stage.h"
#include "messenger/contacts.h"
#include "messenger/files.h"
#include "messenger/own_account.h"
#include "messenger/tests/user.h"
#include "server/server.h"

#include <gtest/gtest.h>

namespace velmo {

/// Ada in front of her window and Ben elsewhere, with a real server between them.
struct Meeting : testing::Test {
    TemporaryFolder folder;
    std::unique_ptr<Server> server = Server::start({.data = folder.path()}).value();
    Account ada{"Ada", server->url()};
    User ben{server->url()};

    void SetUp() override {
        ada.open();
        operations::use_downloads_folder(ben, ben.folder() / "Downloads");
        ASSERT_TRUE(operations::set_name(ben, "Ben").wait());
        ben->start();
    }
    Stage show() { return ada.show(); }

    /// By which others find somebody.
    static std::string link_of(const Messenger& messenger) {
        return views::own_contact_link(messenger).value();
    }
    std::string link_of_ada() { return link_of(ada.app().messenger()); }
    void ben_asks() { ASSERT_TRUE(operations::add_contact(ben, link_of_ada()).wait()); }
    /// Once he has heard of it.
    bool ben_is_accepted() const {
        const auto person = views::person(ben.messenger(), ada_account());
        return person && person->state == ContactState::Active;
    }
    AccountId ada_account() const { return ada.app().messenger().account(); }
};

} // namespace velmo
