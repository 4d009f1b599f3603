#pragma once
#include <QAbstractItemModel>
#include <QPointer>
#include <QQmlComponent>
#include <QQuickItem>
#include <QVariantAnimation>

#include <optional>
#include <vector>

namespace velmo {

/// A list that never moves under the reader's eyes, whatever is loaded above them, arrives, or changes its
/// height. Being at the end is the reader's wish: only scrolling and jumps end it, and until then the list
/// follows what is added there.
///
/// It makes only the rows in view, and knows no height of the whole: what is fixed is one row, the anchor,
/// and where its top stands in the view. All others follow from it. The delegate is given the model's `item`.
class MessageList : public QQuickItem {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QAbstractItemModel* model READ model WRITE set_model NOTIFY modelChanged)
    Q_PROPERTY(QQmlComponent* delegate READ delegate WRITE set_delegate NOTIFY delegateChanged)
    /// Whether the last row is the newest there is. Otherwise rows that are added at the end aren't followed,
    /// and who wants to see the end gives `newestWanted`.
    Q_PROPERTY(bool complete MEMBER m_complete NOTIFY completeChanged)
    /// For a ScrollBar, as shares of the whole. They are estimates: most rows were never measured.
    Q_PROPERTY(qreal position READ position NOTIFY moved)
    Q_PROPERTY(qreal pageSize READ page_size NOTIFY moved)
    /// The item of the row where the keyboard is, or was; null when it isn't in view.
    Q_PROPERTY(QQuickItem* current MEMBER m_current_item NOTIFY currentChanged)
    /// Whether somebody goes through the rows and what is in them by keyboard, and needs to see where they
    /// are.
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

    /// Towards older rows when positive.
    Q_INVOKABLE void scrollBy(qreal distance);
    Q_INVOKABLE void scrollToEnd();
    /// To the newest message, also when it isn't loaded.
    Q_INVOKABLE void scrollToNewest();
    /// Where: 0 at the top, 0.5 in the middle, 1 at the bottom.
    Q_INVOKABLE void scrollToRow(int row, qreal where);
    /// From a ScrollBar.
    Q_INVOKABLE void scrollToPosition(qreal position);

    /// The top edge went down by that, as when a line came in over the list. What somebody reads stays where
    /// they look, unless it stands on the bottom edge.
    Q_INVOKABLE void stayUnder(qreal moved);

    /// Takes the keyboard to a row, and brings it into view.
    Q_INVOKABLE void goTo(int row);
    /// Scrolls by a page: -1 towards older rows, 1 towards newer ones.
    Q_INVOKABLE void turnPage(int direction);

    /// The row's item, or null when it isn't in view.
    QQuickItem* item_of(int row) const;
    /// The item at that height of the view, or null.
    Q_INVOKABLE QQuickItem* itemAt(qreal y) const;

Q_SIGNALS:
    void modelChanged();
    void delegateChanged();
    void completeChanged();
    /// The newest rows are to be loaded, at once.
    void newestWanted();
    /// The left mouse button went down somewhere in the list.
    void pressed();
    /// Other rows are in view, or the same ones elsewhere.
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
    /// How high the measured rows are, and the others on average.
    struct Estimate {
        qreal average;
        qreal total;
    };

    int count() const { return static_cast<int>(m_heights.size()); }
    void reset();
    void take_inserted(int first, int last);
    void take_removed(int first, int last);
    void take_changed(int first, int last);

    /// Gives the row an item, and measures it.
    qreal show(int row);
    qreal height_of(int row) { return m_heights[row] >= 0 ? m_heights[row] : show(row); }
    /// A row has grown or shrunk by itself.
    void measure_again(const QQuickItem* item);
    QQuickItem* new_item(const QVariant& value);
    /// These rows give their items back.
    void hide(int first, int last);

    void stand_at_anchor();
    int find_first(int row, qreal& top);
    void place(int first, qreal top);
    Estimate estimate() const;
    void report(qreal top);
    void find_current();
    void follow_focus();
    void point_at(std::optional<qreal> y);

    void load_newest();
    void step(int direction);

    QPointer<QAbstractItemModel> m_model;
    QPointer<QQmlComponent> m_delegate;
    std::vector<float> m_heights; ///< of each row at this width; -1: never measured
    std::vector<Shown> m_shown;
    std::vector<QQuickItem*> m_spare;

    int m_anchor = 0;
    qreal m_anchor_top = 0;
    qreal m_wanted_place = -1; ///< of the anchor, as for scrollToRow; -1: it stands where it stood
    bool m_at_end = true;
    bool m_complete = true;

    int m_first_visible = 0;
    int m_last_visible = -1;
    qreal m_position = 0;
    qreal m_page_size = 1;

    int m_current = -1;
    QQuickItem* m_current_item = nullptr;
    bool m_by_keyboard = false; ///< how the focus came here last
    bool m_visual_focus = false;
    std::optional<qreal> m_pointer; ///< its height in the view
    QQuickItem* m_hovered_item = nullptr;

    QVariantAnimation m_glide; ///< a notch of the wheel, spread over some frames
    qreal m_glided = 0;
};

} // namespace velmo
