#pragma once
#include <QAbstractListModel>

#include <algorithm>
#include <unordered_set>
#include <vector>

namespace velmo {

/// A list model whose rows are identified by their keys. When its content changes, remaining rows are moved
/// and updated, never recreated, so scroll position, selection and keyboard focus are preserved.
///
/// A Row is a Q_GADGET with `key() const` and `operator==`. QML receives the whole row as `item`:
///
///     ListView { model: home.people; delegate: ListRow { required property var item; text: item.name } }
template <class Row> class RowList : public QAbstractListModel {
public:
    using QAbstractListModel::QAbstractListModel;

    const std::vector<Row>& rows() const { return m_rows; }

    /// Shows these rows in this order. Their keys must be unique.
    void show(std::vector<Row> rows) {
        remove_missing(rows);
        const auto known = keys_of(m_rows);
        for (std::size_t place = 0; place < rows.size();) {
            if (!known.contains(rows[place].key())) {
                place = insert_new(rows, place, known);
                continue;
            }
            if (m_rows[place].key() != rows[place].key())
                bring(rows, place);
            set(place, rows[place]);
            ++place;
        }
    }

    /// Changes the content of one row.
    void set(std::size_t place, Row row) {
        if (m_rows[place] == row)
            return;
        m_rows[place] = std::move(row);
        const auto changed = index(static_cast<int>(place));
        Q_EMIT dataChanged(changed, changed);
    }

    int rowCount(const QModelIndex& parent = {}) const override {
        return parent.isValid() ? 0 : static_cast<int>(m_rows.size());
    }
    QVariant data(const QModelIndex& index, int role) const override {
        if (role != Qt::UserRole || !checkIndex(index, CheckIndexOption::IndexIsValid))
            return {};
        return QVariant::fromValue(m_rows[index.row()]);
    }
    QHash<int, QByteArray> roleNames() const override { return {{Qt::UserRole, "item"}}; }

private:
    using Key = std::decay_t<decltype(std::declval<const Row&>().key())>;

    static std::unordered_set<Key> keys_of(const std::vector<Row>& rows) {
        std::unordered_set<Key> keys;
        keys.reserve(rows.size());
        for (const Row& row : rows)
            keys.insert(row.key());
        return keys;
    }

    void remove_missing(const std::vector<Row>& rows) {
        const auto wanted = keys_of(rows);
        for (std::size_t end = m_rows.size(); end > 0;) {
            if (wanted.contains(m_rows[end - 1].key())) {
                --end;
                continue;
            }
            std::size_t begin = end - 1;
            while (begin > 0 && !wanted.contains(m_rows[begin - 1].key()))
                --begin;
            beginRemoveRows({}, static_cast<int>(begin), static_cast<int>(end) - 1);
            m_rows.erase(m_rows.begin() + begin, m_rows.begin() + end);
            endRemoveRows();
            end = begin;
        }
    }

    /// Inserts consecutive new rows from this position on, and returns the position after them.
    std::size_t insert_new(const std::vector<Row>& rows, std::size_t begin,
                           const std::unordered_set<Key>& known) {
        std::size_t end = begin + 1;
        while (end < rows.size() && !known.contains(rows[end].key()))
            ++end;
        beginInsertRows({}, static_cast<int>(begin), static_cast<int>(end) - 1);
        m_rows.insert(m_rows.begin() + begin, rows.begin() + begin, rows.begin() + end);
        endInsertRows();
        return end;
    }

    /// Moves a row to its position. If it is next anyway, the row before it is moved instead.
    void bring(const std::vector<Row>& rows, std::size_t place) {
        const auto has_key = [](const Row& wanted) {
            return [&wanted](const Row& row) { return row.key() == wanted.key(); };
        };
        const auto from = std::find_if(m_rows.begin() + place, m_rows.end(), has_key(rows[place]));
        if (from == m_rows.begin() + place + 1) {
            const auto target = std::find_if(rows.begin() + place, rows.end(), has_key(m_rows[place]));
            const auto last = std::min<std::size_t>(target - rows.begin(), m_rows.size() - 1);
            move(place, last);
        } else {
            move(from - m_rows.begin(), place);
        }
    }

    void move(std::size_t from, std::size_t to) {
        // Qt expects the row before which it is inserted, counted while the row is still at its old position.
        beginMoveRows({}, static_cast<int>(from), static_cast<int>(from), {},
                      static_cast<int>(to > from ? to + 1 : to));
        const auto begin = m_rows.begin();
        if (from < to)
            std::rotate(begin + from, begin + from + 1, begin + to + 1);
        else
            std::rotate(begin + to, begin + from, begin + from + 1);
        endMoveRows();
    }

    std::vector<Row> m_rows;
};

} // namespace velmo
