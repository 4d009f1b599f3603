#pragma once
#include "messenger/chats.h"
#include "messenger/groups.h"
#include "messenger/messages.h"
#include "messenger/own_account.h"
#include "messenger/photos.h"
#include "messenger/tests/user.h"
#include "server/server.h"

#include <gmock/gmock.h>

namespace velmo {

/// Ada, Ben, Cleo and Dan on one server. Ada knows the others, who don't know each other. Nobody is connected
/// yet.
struct GroupTest : testing::Test {
    TemporaryFolder folder;
    std::unique_ptr<Server> server = Server::start({.data = folder.path()}).value();
    User ada{server->url()}, ben{server->url()}, cleo{server->url()}, dan{server->url()};
    const std::vector<std::pair<User*, std::string>> people{
        {&ada, "Ada"}, {&ben, "Ben"}, {&cleo, "Cleo"}, {&dan, "Dan"}};

    GroupTest() {
        for (const auto& [user, name] : people)
            EXPECT_TRUE(operations::set_name(*user, name).wait());
        for (auto* friend_of_ada : {&ben, &cleo, &dan})
            introduce(ada, *friend_of_ada);
        for (const auto& [user, own_name] : people)
            for (const auto& [other, name] : people)
                run(*user, "UPDATE contact SET name = ? WHERE account = ?", name, other->account());
    }

    template <class... Values>
    static void run(const User& user, std::string_view sql, const Values&... values) {
        EXPECT_TRUE(
            user->state().store->write([&](sqlite::Connection& db) { return db.run(sql, values...); }));
    }

    static void start(User& user) {
        user->start();
        user.expect<events::LinkState>([](auto& event) { return event.state == LinkState::Online; });
    }
    void start_all() {
        for (const auto& [user, name] : people)
            start(*user);
    }

    /// Ada creates a group that all of them join.
    std::string form_group(const std::vector<User*>& members) {
        std::vector<AccountId> accounts;
        accounts.reserve(members.size());
        for (const auto* member : members)
            accounts.push_back(member->account());
        const auto group = operations::create_group(ada, "Club", accounts).wait().value();
        for (auto* member : members)
            EXPECT_TRUE(eventually([&] { return is_in(*member, group); }));
        return group;
    }

    static bool is_in(const User& user, const std::string& group) {
        const auto summary = views::group_summary(user.messenger(), group);
        return summary && !summary->left && !summary->invite;
    }

    /// The complete state of a group as one person sees it: title, settings, photo, and everybody with their
    /// role.
    static std::string group_of(const User& user, const std::string& group) {
        const auto summary = views::group_summary(user.messenger(), group);
        if (!summary || summary->left || summary->invite)
            return "outside";
        std::set<std::string> members;
        for (const auto& member : views::group_members(user.messenger(), group).value())
            members.insert(fmt::format("{}:{}", member.account, static_cast<int>(member.role)));
        const auto photo = views::photo(user.messenger(), group);
        return fmt::format("{} {} {} {} {}", summary->title, summary->timer, summary->history,
                           photo ? photo->id : "no photo", fmt::join(members, " "));
    }
    /// Whether all members see the same state, and only people who are listed in it are members.
    static bool is_one(const std::vector<const User*>& users, const std::string& group) {
        std::set<std::string> seen;
        std::size_t inside = 0;
        for (const auto* user : users)
            if (is_in(*user, group)) {
                seen.insert(group_of(*user, group));
                ++inside;
            }
        return seen.size() == 1 && std::ranges::count(*seen.begin(), ':') == std::ptrdiff_t(inside);
    }
    /// Whether these people see the same state of the group.
    static bool agree(const std::vector<const User*>& users, const std::string& group) {
        return std::ranges::all_of(users, [&](const auto* user) {
            return group_of(*user, group) != "outside" &&
                   group_of(*user, group) == group_of(*users.front(), group);
        });
    }

    static std::string write(User& user, const std::string& group, std::string text) {
        return operations::send_text(user, group, {.text = std::move(text)}).wait().value();
    }
    static std::vector<std::string> texts_of(const User& user, const std::string& group) {
        return user.find<std::string>(
            "SELECT text FROM message WHERE conv = ? AND type = 'text' ORDER BY ts, id", group);
    }
    static std::vector<std::string> waiting_of(const User& user) {
        return user.find<std::string>("SELECT CAST(envelope AS TEXT) ->> 'type' FROM outbox");
    }
    /// The lines in the chat that describe changes to the group.
    static std::vector<std::string> lines_of(const User& user, const std::string& group) {
        return user.find<std::string>(
            "SELECT text FROM message WHERE conv = ? AND type = 'system' ORDER BY ts, id", group);
    }
};

} // namespace velmo
