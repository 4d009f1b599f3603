#pragma once
#include <QAbstractItemModel>
#include <QPointer>
#include <QQmlComponent>
#include <QQuickItem>
#include <QVariantAnimation>

#include <optional>
#include <vector>

namespace velmo {

/// A list that never moves while somebody is reading, even if rows above them are loaded, added or resized.
/// If the reader is at the end, the list follows new rows there until they scroll or jump away.
///
/// Only visible rows have items, and the total height is unknown: the list is positioned by one row, the
/// anchor, and the position of its top edge in the view. All other positions follow from that. The delegate
/// receives the model's `item`.
class MessageList : public QQuickItem {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QAbstractItemModel* model READ model WRITE set_model NOTIFY modelChanged)
    Q_PROPERTY(QQmlComponent* delegate READ delegate WRITE set_delegate NOTIFY delegateChanged)
    /// Whether the last row is the newest message. Otherwise rows added at the end aren't followed, and
    /// scrolling to the end emits `newestWanted`.
    Q_PROPERTY(bool complete MEMBER m_complete NOTIFY completeChanged)
    /// For a ScrollBar, as fractions of the total. These are estimates, because most rows were never
    /// measured.
    Q_PROPERTY(qreal position READ position NOTIFY moved)
    Q_PROPERTY(qreal pageSize READ page_size NOTIFY moved)
    /// The item of the row that has, or last had, the keyboard focus; null if it isn't visible.
    Q_PROPERTY(QQuickItem* current MEMBER m_current_item NOTIFY currentChanged)
    /// Whether somebody is moving through the rows by keyboard and needs a visible focus.
    Q_PROPERTY(bool visualFocus MEMBER m_visual_focus NOTIFY visualFocusChanged)
    /// The item of the row under the pointer, or null.
    Q_PROPERTY(QQuickItem* hovered MEMBER m_hovered_item NOTIFY hoveredChanged)

public:
    explicit MessageList(QQuickItem* parent = nullptr);

    QAbstractItemModel* model() const { return m_model; }
    void set_model(QAbstractItemModel* model);
    QQmlComponent* delegate() const { return m_delegate; }
    void set_delegate(QQmlComponent* delegate);

    bool at_end() const { return m_at_end; }
    int first_visible() const { return m_first_visible; }
    int last_visible() const { return m_last_visible; }
    qreal position() const { return m_position; }
    qreal page_size() const { return m_page_size; }

    /// Positive distances scroll towards older rows.
    Q_INVOKABLE void scrollBy(qreal distance);
    Q_INVOKABLE void scrollToEnd();
    /// Scrolls to the newest message, even if it isn't loaded.
    Q_INVOKABLE void scrollToNewest();
    /// `where` is 0 for the top of the view, 0.5 for the middle and 1 for the bottom.
    Q_INVOKABLE void scrollToRow(int row, qreal where);
    /// Called by a ScrollBar.
    Q_INVOKABLE void scrollToPosition(qreal position);

    /// The top edge moved down by this much, for example because a line appeared above the list. The rows
    /// stay where they are on the screen, unless the last one is at the bottom edge.
    Q_INVOKABLE void stayUnder(qreal moved);

    /// Moves the keyboard focus to a row and scrolls it into view.
    Q_INVOKABLE void goTo(int row);
    /// Scrolls by a page: -1 towards older rows, 1 towards newer ones.
    Q_INVOKABLE void turnPage(int direction);

    /// The row's item, or null if it isn't visible.
    QQuickItem* item_of(int row) const;
    /// The item at this vertical position in the view, or null.
    Q_INVOKABLE QQuickItem* itemAt(qreal y) const;

Q_SIGNALS:
    void modelChanged();
    void delegateChanged();
    void completeChanged();
    /// The newest rows must be loaded immediately.
    void newestWanted();
    /// The left mouse button was pressed somewhere in the list.
    void pressed();
    /// Different rows are visible, or the same ones at another position.
    void moved();
    void currentChanged();
    void visualFocusChanged();
    void hoveredChanged();

protected:
    void updatePolish() override;
    void geometryChange(const QRectF& now, const QRectF& before) override;
    void wheelEvent(QWheelEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    bool childMouseEventFilter(QQuickItem* item, QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void itemChange(ItemChange change, const ItemChangeData& data) override;
    void hoverEnterEvent(QHoverEvent* event) override;
    void hoverMoveEvent(QHoverEvent* event) override;
    void hoverLeaveEvent(QHoverEvent* event) override;

private:
    struct Shown {
        int row;
        QQuickItem* item;
    };
    /// The height of the measured rows, and the average for the others.
    struct Estimate {
        qreal average;
        qreal total;
    };

    int count() const { return static_cast<int>(m_heights.size()); }
    void reset();
    void take_inserted(int first, int last);
    void take_removed(int first, int last);
    void take_changed(int first, int last);

    /// Creates the row's item and measures it.
    qreal show(int row);
    qreal height_of(int row) { return m_heights[row] >= 0 ? m_heights[row] : show(row); }
    /// The height of a row has changed by itself.
    void measure_again(const QQuickItem* item);
    QQuickItem* new_item(const QVariant& value);
    /// Releases the items of these rows.
    void hide(int first, int last);

    void stand_at_anchor();
    int find_first(int row, qreal& top);
    void place(int first, qreal top);
    Estimate estimate() const;
    void report(qreal top);
    void find_current();
    void follow_focus();
    void read_current();
    void point_at(std::optional<qreal> y);

    void load_newest();
    void step(int direction);

    QPointer<QAbstractItemModel> m_model;
    QPointer<QQmlComponent> m_delegate;
    std::vector<float> m_heights; ///< for each row at the current width; -1: never measured
    std::vector<Shown> m_shown;
    std::vector<QQuickItem*> m_spare;

    int m_anchor = 0;
    qreal m_anchor_top = 0;
    qreal m_wanted_place = -1; ///< the anchor's position as in scrollToRow(); -1: it stays where it is
    bool m_at_end = true;
    bool m_complete = true;

    int m_first_visible = 0;
    int m_last_visible = -1;
    qreal m_position = 0;
    qreal m_page_size = 1;

    int m_current = -1;
    QQuickItem* m_current_item = nullptr;
    bool m_by_keyboard = false; ///< whether the focus last arrived by keyboard
    bool m_visual_focus = false;
    std::optional<qreal> m_pointer; ///< its vertical position in the view
    QQuickItem* m_hovered_item = nullptr;

    QVariantAnimation m_glide; ///< animates a step of the mouse wheel
    qreal m_glided = 0;
};

} // namespace velmo
