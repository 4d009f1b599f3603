#pragma once
#include "app/tests/stage.h"
#include "app/tests/test_account.h"
#include "messenger/contacts.h"
#include "messenger/files.h"
#include "messenger/own_account.h"
#include "messenger/tests/user.h"
#include "server/server.h"

#include <gtest/gtest.h>

namespace velmo {

/// Ada at her window and Ben as a remote user, connected by a real server.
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

    /// The link with which others can add this user as a contact.
    static std::string link_of(const Messenger& messenger) {
        return views::own_contact_link(messenger).value();
    }
    std::string link_of_ada() { return link_of(ada.app().messenger()); }
    void ben_asks() { ASSERT_TRUE(operations::add_contact(ben, link_of_ada()).wait()); }
    /// Whether Ben has heard that Ada accepted him.
    bool ben_is_accepted() const {
        const auto person = views::person(ben.messenger(), ada_account());
        return person && person->state == ContactState::Active;
    }
    AccountId ada_account() const { return ada.app().messenger().account(); }
};

} // namespace velmo
