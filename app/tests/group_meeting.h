#pragma once
#include "app/chat/chat_view.h"
#include "app/tests/meeting.h"
#include "messenger/groups.h"

namespace velmo {

/// Ada at her window, with Ben and Cleo as contacts. Both are remote users, and contacts of each other.
struct GroupMeeting : Meeting {
    User cleo{server->url()};

    void SetUp() override {
        Meeting::SetUp();
        ASSERT_TRUE(operations::set_name(cleo, "Cleo").wait());
        cleo->start();
        operations::use_downloads_folder(cleo, cleo.folder() / "Downloads");
        introduce(ben, cleo);
        for (User* friend_of_ada : {&ben, &cleo})
            ASSERT_TRUE(operations::add_contact(*friend_of_ada, link_of_ada()).wait());
        ASSERT_TRUE(eventually_here([&] { return ada.app().requests().size() == 2; }));
        for (const User* friend_of_ada : {&ben, &cleo})
            ASSERT_TRUE(operations::accept_request(here(), friend_of_ada->account()).wait());
        for (const User* friend_of_ada : {&ben, &cleo})
            ASSERT_TRUE(eventually_here([&] {
                const auto person = views::person(friend_of_ada->messenger(), ada_account());
                return person && person->state == ContactState::Active;
            }));
    }
    /// Waits for the condition while Ada's window keeps running.
    static bool eventually_here(const std::function<bool()>& condition) {
        return eventually([&] {
            QCoreApplication::processEvents();
            return condition();
        });
    }
    Messenger& here() const { return ada.app().messenger(); }

    /// Creates a group of Ada, Ben and Cleo, owned by Ada, and opens its chat. Returns the group's id.
    std::string form_group(const std::string& title = "Club") {
        auto group = operations::create_group(here(), title, {ben.account(), cleo.account()}).wait().value();
        for (const User* member : {&ben, &cleo})
            EXPECT_TRUE(eventually_here([&] { return is_in(*member, group); }));
        EXPECT_TRUE(eventually_here([&] { return ada.app().chat(group) != nullptr; }));
        ada.home().openChat(QString::fromStdString(group));
        return group;
    }
    static bool is_in(const User& user, const std::string& group) {
        const auto summary = views::group_summary(user.messenger(), group);
        return summary && !summary->left && !summary->invite;
    }
    static ChatView& chat_of(Stage& stage) { return *stage.value("chat", "view").value<ChatView*>(); }
};

} // namespace velmo
