#include "app/home/chat_rows.h"

#include "app/tests/test_account.h"
#include "core/try.h"
#include "messenger/engine/state.h"

#include <QCoreApplication>

#include <gmock/gmock.h>

namespace velmo {

using testing::ElementsAre;

namespace {

std::vector<std::string> rows(Account& account) {
    std::vector<std::string> texts;
    for (const ChatRow& row : account.home().chat_rows()->rows())
        texts.push_back((row.heading + '|' + row.title + '|' + row.line + '|' + QString::number(row.unread))
                            .toStdString());
    return texts;
}

} // namespace

TEST(ChatRows, BeginWithTheRequests) {
    const struct {
        int requests;
        int pending;
        const char* row;
    } cases[] = {
        {0, 1, "|Requests|1 sent, waiting for them to accept|0"},
        {0, 3, "|Requests|3 sent, waiting for people to accept|0"},
        {4, 1, "|Requests|Someone, Ann, Ann|4"},
    };
    for (const auto& [requests, pending, row] : cases) {
        Account account;
        for (int i = 0; i < requests; ++i)
            account.add_person(i > 0 ? "Ann" : "\n", ContactState::Request);
        for (int i = 0; i < pending; ++i)
            account.add_person("Bob", ContactState::Pending);
        account.open();
        EXPECT_THAT(rows(account), ElementsAre(row));
    }
}

TEST(ChatRows, StayLeftToRightWithAnArabicName) {
    Account account;
    account.add_person("سارة", ContactState::Request);
    account.open();
    EXPECT_FALSE(account.home().chat_rows()->rows().front().line.isRightToLeft());
}

TEST(ChatRows, KeepSecretChatsApart) {
    Account account;
    account.add_chat({.name = "Eve", .preview = "psst", .kind = ChatKind::Secret});
    account.open();
    EXPECT_THAT(rows(account), ElementsAre("Secret chats|Eve|psst|0"));
    account.close();
    account.add_chat({.name = "Bob"});
    account.add_chat({.name = "Ann"});
    account.open();
    EXPECT_THAT(rows(account), ElementsAre("Chats|Bob||0", "|Ann||0", "Secret chats|Eve|psst|0"));
}

TEST(ChatRows, ShowABurstOfChangesTogether) {
    using namespace std::chrono;
    Account account;
    const auto chat = account.add_chat({.name = "Bob"});
    account.open();
    const auto* list = account.home().chat_rows();
    int changes = 0;
    QObject::connect(list, &QAbstractItemModel::dataChanged, [&] { ++changes; });
    const auto begin = steady_clock::now();
    for (int unread = 1; unread <= 50; ++unread) {
        account.write([&](sqlite::Connection& db) -> sqlite::Result<void> {
            TRY(db.run("UPDATE conversation SET unread = ?", unread));
            return {};
        });
        account.app().messenger().state().emit(events::ConversationChanged{chat});
        QCoreApplication::processEvents();
    }
    while (list->rows().front().unread < 50 && steady_clock::now() < begin + 20s)
        QCoreApplication::processEvents(QEventLoop::AllEvents, 10);
    EXPECT_EQ(list->rows().front().unread, 50);
    EXPECT_LE(changes, (steady_clock::now() - begin) / 200ms + 2);
}

} // namespace velmo
