#pragma once
#include "messenger/engine/state.h"
#include "messenger/tests/user.h"
#include "store/rows.h"

namespace velmo {

/// Ada's account, filled row by row. Her friend is Ben; their chat is "d:ada:ben".
struct ViewTest : testing::Test {
    static constexpr std::string_view chat = "d:ada:ben";
    User ada;

    void SetUp() override {
        store(ContactRow{.account = "ben", .ik = Bytes(32), .name = "Ben", .state = ContactState::Active});
        store(ConversationRow::make(std::string(chat), ChatKind::Direct, "ben", 0));
    }

    /// Stores the rows, replacing those with the same keys.
    template <class... Row> void store(const Row&... rows) {
        change([&](sqlite::Connection& db) -> Result<> {
            Result<> result;
            std::ignore = ((result = rows.upsert(db)).has_value() && ...);
            return result;
        });
    }
    template <class Body> void change(Body body) { ada->state().store->write(std::move(body)).value(); }
    void run(std::string_view sql) {
        change([&](sqlite::Connection& db) -> Result<> {
            TRY(db.run(sql));
            return {};
        });
    }

    /// A text written by Ben.
    static MessageRow text(std::string id, std::int64_t ts, std::string text = "Hello") {
        return {.id = std::move(id),
                .conv = std::string(chat),
                .author = "ben",
                .ts = ts,
                .type = MessageKind::Text,
                .text = std::move(text),
                .status = MessageStatus::Received};
    }
    template <class Row> static Row with(Row row, auto change) {
        change(row);
        return row;
    }
};

} // namespace velmo
