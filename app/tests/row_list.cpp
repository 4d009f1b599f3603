#include "app/model/row_list.h"

#include <gtest/gtest.h>

#include <random>

namespace velmo {
namespace {

struct Row {
    int id = 0;
    int value = 0;

    int key() const { return id; }
    bool operator==(const Row&) const = default;
};

/// A view that follows the list by its signals alone.
struct View {
    explicit View(RowList<Row>& list) : rows(list.rows()) {
        QObject::connect(&list, &QAbstractItemModel::rowsInserted, [&](const auto&, int first, int last) {
            rows.insert(rows.begin() + first, list.rows().begin() + first, list.rows().begin() + last + 1);
            ++changes;
        });
        QObject::connect(&list, &QAbstractItemModel::rowsRemoved, [&](const auto&, int first, int last) {
            rows.erase(rows.begin() + first, rows.begin() + last + 1);
            ++changes;
        });
        QObject::connect(&list, &QAbstractItemModel::rowsMoved,
                         [&](const auto&, int from, int, const auto&, int before) {
                             const Row moved = rows[from];
                             rows.insert(rows.begin() + before, moved);
                             rows.erase(rows.begin() + (from < before ? from : from + 1));
                             ++changes;
                         });
        QObject::connect(&list, &QAbstractItemModel::dataChanged, [&](const QModelIndex& changed) {
            rows[changed.row()] = list.rows()[changed.row()];
            ++changes;
        });
        QObject::connect(&list, &QAbstractItemModel::modelReset,
                         [] { FAIL() << "rows are never made anew"; });
    }
    std::vector<Row> rows;
    int changes = 0;
};

std::vector<Row> rows_of(const std::vector<int>& ids) {
    std::vector<Row> rows(ids.size());
    std::ranges::transform(ids, rows.begin(), [](int id) { return Row{id}; });
    return rows;
}

} // namespace

TEST(RowList, FindsTheFewestChanges) {
    const struct {
        std::vector<int> before;
        std::vector<int> after;
        int changes;
    } cases[] = {
        {{}, {1, 2, 3}, 1},
        {{1, 2, 3}, {}, 1},
        {{1, 2, 3, 4}, {4, 1, 2, 3}, 1}, // the chat with the latest message moves to the top
        {{1, 2, 3, 4}, {2, 3, 4, 1}, 1},
        {{1, 2, 3, 4}, {1, 3, 2, 4}, 1},
        {{1, 2, 3, 4}, {1, 4}, 1},
        {{1, 2}, {1, 8, 9, 2}, 1},
        {{1, 2}, {1, 2}, 0},
    };
    for (const auto& [before, after, changes] : cases) {
        RowList<Row> list;
        list.show(rows_of(before));
        View view(list);
        list.show(rows_of(after));
        EXPECT_EQ(view.changes, changes) << testing::PrintToString(after);
    }
}

TEST(RowList, KeepsAViewInStepThroughAnyChange) {
    std::mt19937 random(7);
    RowList<Row> list;
    View view(list);
    for (int round = 0; round < 2000; ++round) {
        std::vector<int> ids(random() % 12);
        std::ranges::generate(ids, [&] { return static_cast<int>(random() % 16); });
        std::ranges::sort(ids);
        ids.erase(std::unique(ids.begin(), ids.end()), ids.end());
        std::ranges::shuffle(ids, random);
        auto rows = rows_of(ids);
        for (Row& row : rows)
            row.value = static_cast<int>(random() % 2);
        list.show(rows);
        ASSERT_EQ(list.rows(), rows);
        ASSERT_EQ(view.rows, rows);
    }
    EXPECT_GT(view.changes, 2000);
}

} // namespace velmo
