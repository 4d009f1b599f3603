#include "core/contact_link.h"
#include "core/ids.h"
#include "messenger/contacts.h"
#include "messenger/records/contact_requests.h"
#include "messenger/records/names.h"
#include "messenger/tests/view_test.h"

#include <ranges>

namespace velmo {
namespace {

using Names = std::vector<std::string>;

struct ContactViewsTest : ViewTest {
    Names names(ContactState state) {
        Names names;
        for (const auto& person : views::contacts_in_state(ada.messenger(), state).value())
            names.push_back(person.display_name);
        return names;
    }
    void add(std::string account, std::string name, ContactState state, std::int64_t added_at,
             std::optional<std::string> alias = {}) {
        store(ContactRow{.account = std::move(account),
                         .ik = Bytes(32),
                         .name = std::move(name),
                         .state = state,
                         .added_at = added_at,
                         .alias = std::move(alias)});
    }
};

TEST_F(ContactViewsTest, HaveAnOrderForEachState) {
    add("a", "émile", ContactState::Active, 1);
    add("b", "anna", ContactState::Active, 3);
    add("c", "ANNA", ContactState::Active, 2);
    add("d", "Zoe", ContactState::Active, 4, " Aaron ");
    EXPECT_EQ(names(ContactState::Active), (Names{"Aaron", "ANNA", "anna", "Ben", "émile"}));

    for (const auto state : {ContactState::Request, ContactState::Pending}) {
        add(std::string(word_of(state)) + "1", "early", state, 1);
        add(std::string(word_of(state)) + "2", "late", state, 2);
    }
    EXPECT_EQ(names(ContactState::Request), (Names{"late", "early"}));
    EXPECT_EQ(names(ContactState::Pending), (Names{"early", "late"}));
    EXPECT_EQ(names(ContactState::Blocked), Names());
}

TEST_F(ContactViewsTest, TellWhatIsKnownOfAPerson) {
    add("ben", "Ben", ContactState::Blocked, 7, "  ");
    run("INSERT INTO profilePhoto VALUES ('ben', 'photo', x'00', 1)");
    ada->state().presence.watch({"ben"});
    ada->state().presence.come("ben");
    ada->state().presence.publish("ben",
                                  {.state = StatusState::Dnd, .text = {}, .emoji = {}, .text_until = {}});

    const auto ben = views::person(ada.messenger(), "ben").value();
    EXPECT_EQ(std::tie(ben.state, ben.display_name, ben.alias, ben.added_at, ben.online, ben.has_photo),
              std::tuple(ContactState::Blocked, "Ben", "  ", 7, true, true));
    EXPECT_EQ(ben.status->state, StatusState::Dnd);

    store(KnownPeerRow{.account = "met", .name = "Met in a call"});
    EXPECT_FALSE(views::person(ada.messenger(), "met"));
}

TEST(SafetyNumberView, ComparesTheKeysThatTwoContactsHaveOfEachOther) {
    const User ada;
    const User ben;
    introduce(ada, ben);
    const auto number = views::safety_number(ada.messenger(), ben.account());
    ASSERT_TRUE(number);
    EXPECT_EQ(number, views::safety_number(ben.messenger(), ada.account()));
    EXPECT_FALSE(views::safety_number(ada.messenger(), "nobody"));
}

TEST_F(ContactViewsTest, AnOwnNameForSomebodyComesFirst) {
    add("c1", "Carl", ContactState::Active, 1);
    add("c2", "Carl", ContactState::Active, 1, " Charly ");
    add("c3", "Carl", ContactState::Active, 1);
    add("c4", "", ContactState::Active, 1);
    store(KnownPeerRow{.account = "c3", .name = "other", .alias = "Met before"},
          KnownPeerRow{.account = "c4", .name = "other"}, KnownPeerRow{.account = "p1", .name = "Petra"},
          KnownPeerRow{.account = "p2", .name = "Petra", .alias = "Pete"});
    store(ConversationRow::make("g:1", ChatKind::Group, std::nullopt, 1),
          ConversationRow::make("g:2", ChatKind::Group, std::nullopt, 1));
    add("q1", "", ContactState::Pending, 1);
    store(KnownPeerRow{.account = "q1", .name = "Quentin"});
    run("INSERT INTO member (conv, account, ik, name) VALUES ('g:1', 'm', x'00', 'other'), "
        "('g:2', 'p1', x'00', 'other')");

    const std::map<AccountId, std::string> expected{
        {"c1", "Carl"},    {"c2", "Charly"}, {"c3", "Met before"},
        {"c4", ""},        {"p1", "Petra"},  {"p2", "Pete"},
        {"m", ""},         {"\"nobody", ""}, {std::string("c1\0", 3), ""},
        {"q1", "Quentin"},
    };
    std::vector<AccountId> accounts;
    std::ranges::copy(expected | std::views::keys, std::back_inserter(accounts));
    change([&](sqlite::Connection& db) -> Result<> {
        EXPECT_EQ(names::display_names(db, accounts), expected);
        EXPECT_EQ(names::display_name(db, "c2"), "Charly");
        EXPECT_EQ(names::announced_name(db, "c2"), "Carl");
        EXPECT_EQ(names::announced_name(db, "c4"), "");
        EXPECT_EQ(names::announced_name(db, "nobody"), "");
        return {};
    });
}

TEST_F(ContactViewsTest, ReturnTheUsersOwnLinks) {
    const auto text = views::own_contact_link(ada.messenger()).value();
    EXPECT_TRUE(text.starts_with("https://127.0.0.1:5273/c#")) << text;
    const auto link = parse_contact_link(text).value();
    EXPECT_EQ(link.account, ada.account());
    EXPECT_NE(link.intro, ByteArray<16>());
    EXPECT_EQ(views::one_time_link(ada.messenger(), text), OneTimeLink::RanOut);

    const auto pass = operations::new_one_time_link(ada).wait().value();
    EXPECT_EQ(views::one_time_link(ada.messenger(), pass), OneTimeLink::Open);
    auto change_pass = [&](auto change_it) {
        change([&](sqlite::Connection& db) -> Result<> {
            auto passes = TRY(contacts::load_passes(db));
            change_it(passes.back());
            TRY(contacts::save_passes(db, passes));
            return {};
        });
    };
    change_pass([](contacts::Pass& pass) { pass.used = true; });
    EXPECT_EQ(views::one_time_link(ada.messenger(), pass), OneTimeLink::Used);
    change_pass([](contacts::Pass& pass) { pass = {.intro = pass.intro, .until = now_ms()}; });
    EXPECT_EQ(views::one_time_link(ada.messenger(), pass), OneTimeLink::RanOut);
}

} // namespace
} // namespace velmo
