#include "app/chat/message_list.h"

#include "app/tests/stage.h"

#include <algorithm>
#include <gmock/gmock.h>
#include <random>

namespace velmo {
namespace {

/// Rows that are identified by a number and need more lines in a narrow list.
class Rows : public QAbstractListModel {
public:
    struct Row {
        int id;
        int letters;
    };

    int rowCount(const QModelIndex& = {}) const override { return static_cast<int>(rows.size()); }
    QVariant data(const QModelIndex& index, int) const override {
        const Row& row = rows[index.row()];
        return QVariantMap{{"id", row.id}, {"letters", row.letters}};
    }

    void insert(int place, const std::vector<Row>& added) {
        beginInsertRows({}, place, place + static_cast<int>(added.size()) - 1);
        rows.insert(rows.begin() + place, added.begin(), added.end());
        endInsertRows();
    }
    void remove(int place, int count) {
        beginRemoveRows({}, place, place + count - 1);
        rows.erase(rows.begin() + place, rows.begin() + place + count);
        endRemoveRows();
    }
    void change(int place, int letters) {
        rows[place].letters = letters;
        Q_EMIT dataChanged(index(place), index(place));
    }

    std::vector<Row> rows;
};

/// A list in a window, with checks of what its reader sees.
class Reader {
public:
    explicit Reader(unsigned seed) : m_random(seed) {
        list().setProperty("model", QVariant::fromValue<QAbstractItemModel*>(&rows));
    }

    MessageList& list() { return static_cast<MessageList&>(m_stage.element("list")); }
    Stage& stage() { return m_stage; }

    int any(int from, int to) { return std::uniform_int_distribution(from, to)(m_random); }
    /// Occasionally makes a row higher than the view.
    std::vector<Rows::Row> new_rows(int count) {
        std::vector<Rows::Row> added;
        added.reserve(count);
        for (int i = 0; i < count; ++i)
            added.push_back({m_next++, any(0, 30) == 0 ? any(2000, 8000) : any(1, 300)});
        return added;
    }

    struct Seen {
        int id;
        qreal top;
        bool operator==(const Seen&) const = default;
    };
    /// The visible rows, from top to bottom. Checks that they are in order and leave no gaps.
    std::vector<Seen> look() {
        list().ensurePolished();
        std::vector<Seen> seen;
        const int last = list().last_visible();
        for (int row = list().first_visible(); row <= last; ++row) {
            const QQuickItem* item = list().item_of(row);
            EXPECT_EQ(item->property("item").toMap()["id"], rows.rows[row].id);
            EXPECT_EQ(item->height(), item->implicitHeight());
            if (!seen.empty())
                EXPECT_EQ(item->y(), m_bottom);
            seen.push_back({rows.rows[row].id, item->y()});
            m_bottom = item->y() + item->height();
        }
        EXPECT_LE(seen.front().top, list().first_visible() == 0 && list().at_end() ? list().height() : 0);
        EXPECT_GE(m_bottom, list().height() - 8);
        return seen;
    }
    /// The row being read: the first one whose top is in view, or the one that fills the view.
    static Seen place_of(const std::vector<Seen>& rows) {
        const auto found = std::ranges::find_if(rows, [](const Seen& row) { return row.top >= 0; });
        return found == rows.end() ? rows.front() : *found;
    }

    Rows rows;

private:
    Stage m_stage{R"(
        MessageList {
            objectName: "list"
            width: 500
            height: 400
            id: list
            property real indent: 0
            delegate: Item {
                required property var item
                implicitHeight: 10 + 17 * Math.ceil(item.letters * 7 / (width - list.indent))
            }
        })"};
    std::mt19937 m_random;
    int m_next = 0;
    qreal m_bottom = 0;
};

} // namespace

TEST(MessageList, NeverMovesUnderTheReadersEyes) {
    for (unsigned seed = 1; seed <= 10; ++seed) {
        SCOPED_TRACE(seed);
        Reader reader(seed);
        Rows& rows = reader.rows;
        MessageList& list = reader.list();
        rows.insert(0, reader.new_rows(80));
        for (int step = 0; step < 200; ++step) {
            list.scrollBy(reader.any(-300, 400));
            const auto before = reader.look();
            const auto read = Reader::place_of(before);
            const bool stood_at_end = list.at_end();
            const int count = rows.rowCount();
            const int near = reader.any(std::max(0, list.first_visible() - 3),
                                        std::min(count, list.last_visible() + 4) - 1);
            switch (reader.any(0, 6)) {
            case 0:
                rows.insert(0, reader.new_rows(100));
                break;
            case 1:
                rows.insert(count, reader.new_rows(reader.any(0, 3) == 0 ? 300 : 1));
                break;
            case 2:
                rows.insert(near, reader.new_rows(1));
                break;
            case 3:
                if (rows.rows[near].id != read.id)
                    rows.remove(near, 1);
                break;
            case 4:
                // Changes the height of all rows, as selecting messages does.
                list.setProperty("indent", reader.any(0, 1) * 40);
                break;
            default:
                // Leaves out the row being read: when that changes, the reader has to start again anyway.
                if (rows.rows[near].id != read.id)
                    rows.change(near, reader.any(1, 500));
            }
            const auto after = reader.look();
            if (stood_at_end)
                EXPECT_TRUE(list.at_end()) << "step " << step;
            else if (list.first_visible() > 0 && !list.at_end())
                EXPECT_THAT(after, testing::Contains(read)) << "step " << step;
        }
    }
}

TEST(MessageList, OnlyTheWayUpLeadsAwayFromTheEnd) {
    Reader reader(1);
    reader.rows.insert(0, reader.new_rows(40));
    reader.rows.change(39, 8000); // higher than the view
    reader.look();
    reader.list().forceActiveFocus();
    reader.stage().hand().press_key(Qt::Key_End);
    reader.look();
    EXPECT_TRUE(reader.list().at_end());

    reader.list().scrollBy(-20);
    reader.rows.insert(40, reader.new_rows(1)); // arrives before the list has moved
    reader.look();
    EXPECT_TRUE(reader.list().at_end());
}

} // namespace velmo
