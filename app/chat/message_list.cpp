#include "app/chat/message_list.h"

#include "app/ui/action_handler.h"

#include <QAccessible>
#include <QQmlContext>
#include <QQmlEngine>
#include <QQuickWindow>
#include <QWheelEvent>

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <numeric>

namespace velmo {
namespace {

/// The share of the view's height that one step scrolls at most, so that some lines stay visible for
/// orientation.
constexpr qreal most_at_once = 0.85;
/// The space between the newest row and the bottom edge.
constexpr qreal room_below = 8;

/// Positioners and layouts only update when they are polished. This does it now, children first, so that the
/// height is correct.
void settle(QQuickItem* item) {
    for (QQuickItem* child : item->childItems())
        settle(child);
    item->ensurePolished();
}

} // namespace

MessageList::MessageList(QQuickItem* parent) : QQuickItem(parent) {
    setClip(true);
    setActiveFocusOnTab(true);
    setAcceptHoverEvents(true);
    setAcceptedMouseButtons(Qt::LeftButton);
    setFiltersChildMouseEvents(true);
    // When the newest messages are loaded, a view that is scrolled to the last row may now be at the end.
    connect(this, &MessageList::completeChanged, this, &QQuickItem::polish);
    m_glide.setDuration(150);
    m_glide.setEasingCurve(QEasingCurve::OutQuad);
    connect(&m_glide, &QVariantAnimation::valueChanged, this, [this](const QVariant& value) {
        const qreal distance = value.toReal() - std::exchange(m_glided, value.toReal());
        scrollBy(distance);
    });
}

void MessageList::set_model(QAbstractItemModel* model) {
    if (model == m_model)
        return;
    if (m_model)
        m_model->disconnect(this);
    m_model = model;
    if (model) {
        connect(model, &QAbstractItemModel::rowsInserted, this,
                [this](const QModelIndex&, int first, int last) { take_inserted(first, last); });
        connect(model, &QAbstractItemModel::rowsRemoved, this,
                [this](const QModelIndex&, int first, int last) { take_removed(first, last); });
        connect(model, &QAbstractItemModel::dataChanged, this,
                [this](const QModelIndex& first, const QModelIndex& last) {
                    take_changed(first.row(), last.row());
                });
        connect(model, &QAbstractItemModel::modelReset, this, &MessageList::reset);
    }
    reset();
    Q_EMIT modelChanged();
}

void MessageList::set_delegate(QQmlComponent* delegate) {
    m_delegate = delegate;
    polish();
    Q_EMIT delegateChanged();
}

void MessageList::reset() {
    m_current = -1;
    hide(0, count() - 1);
    m_heights.assign(m_model ? m_model->rowCount() : 0, -1);
    scrollToEnd();
}

void MessageList::take_inserted(int first, int last) {
    const int number = last - first + 1;
    m_heights.insert(m_heights.begin() + first, number, -1);
    for (Shown& shown : m_shown) {
        if (shown.row >= first)
            shown.row += number;
    }
    for (int* row : {&m_anchor, &m_current}) {
        // In an empty list, an index of 0 refers to no row, so the sum could exceed the last row.
        if (*row >= first)
            *row = std::min(*row + number, count() - 1);
    }
    polish();
}

void MessageList::take_removed(int first, int last) {
    const int number = last - first + 1;
    hide(first, last);
    m_heights.erase(m_heights.begin() + first, m_heights.begin() + last + 1);
    for (Shown& shown : m_shown) {
        if (shown.row > last)
            shown.row -= number;
    }
    for (int* row : {&m_anchor, &m_current}) {
        if (*row > last)
            *row -= number;
        else if (*row >= first)
            *row = std::min(first, std::max(0, count() - 1));
    }
    polish();
}

void MessageList::take_changed(int first, int last) {
    for (int row = first; row <= last; ++row) {
        m_heights[row] = -1;
        if (QQuickItem* item = item_of(row))
            item->setProperty("item", m_model->data(m_model->index(row, 0), Qt::UserRole));
    }
    polish();
}

QQuickItem* MessageList::item_of(int row) const {
    const auto found = std::ranges::find(m_shown, row, &Shown::row);
    return found == m_shown.end() ? nullptr : found->item;
}

QQuickItem* MessageList::itemAt(qreal y) const {
    const auto found = std::ranges::find_if(m_shown, [y](const Shown& shown) {
        return shown.item->y() <= y && y < shown.item->y() + shown.item->height();
    });
    return found == m_shown.end() ? nullptr : found->item;
}

QQuickItem* MessageList::new_item(const QVariant& value) {
    auto* item = qobject_cast<QQuickItem*>(m_delegate->createWithInitialProperties(
        {{"item", value}, {"width", width()}}, m_delegate->creationContext()));
    if (!item)
        qFatal("No row: %s", qUtf8Printable(m_delegate->errorString()));
    item->setParent(this);
    item->setParentItem(this);
    connect(item, &QQuickItem::implicitHeightChanged, this, [this, item] { measure_again(item); });
    return item;
}

void MessageList::measure_again(const QQuickItem* item) {
    const auto found = std::ranges::find(m_shown, item, &Shown::item);
    if (found != m_shown.end())
        m_heights[found->row] = -1;
    polish();
}

qreal MessageList::show(int row) {
    QQuickItem* item = item_of(row);
    if (!item) {
        const QVariant value = m_model->data(m_model->index(row, 0), Qt::UserRole);
        if (m_spare.empty()) {
            item = new_item(value);
        } else {
            item = m_spare.back();
            m_spare.pop_back();
            item->setWidth(width());
            item->setProperty("item", value);
            item->setVisible(true);
        }
        m_shown.push_back({row, item});
    }
    settle(item);
    // Rounded up to whole pixels, because fractions would blur the text of some rows.
    const qreal height = std::ceil(item->implicitHeight());
    item->setHeight(height);
    m_heights[row] = static_cast<float>(height);
    return height;
}

void MessageList::hide(int first, int last) {
    const QQuickItem* focused = window() ? window()->activeFocusItem() : nullptr;
    std::erase_if(m_shown, [&](const Shown& shown) {
        if (shown.row < first || shown.row > last)
            return false;
        if (focused && shown.item->isAncestorOf(focused))
            forceActiveFocus();
        shown.item->setVisible(false);
        m_spare.push_back(shown.item);
        return true;
    });
}

void MessageList::updatePolish() {
    if (!m_delegate || width() <= 0 || height() <= 0)
        return;
    if (count() == 0) {
        m_at_end = true;
        return report(0);
    }
    stand_at_anchor();
    qreal top = m_anchor_top;
    int first = find_first(m_anchor, top);
    // The list can't scroll past the oldest row at the top or the newest at the bottom. If all rows fit, they
    // stand at the bottom.
    if (first == 0)
        top = std::min(top, 0.0);
    qreal bottom = top;
    for (int row = first; row < count() && bottom < height(); ++row)
        bottom += show(row);
    if (bottom < height() - room_below) {
        top += height() - room_below - bottom;
        first = find_first(first, top);
    }
    place(first, top);
}

/// Turns the requested place of the anchor into the position of its top.
void MessageList::stand_at_anchor() {
    if (m_at_end && m_complete) {
        m_anchor = count() - 1;
        m_wanted_place = 1;
    }
    if (m_wanted_place < 0)
        return;
    const qreal room = height() - room_below - show(m_anchor);
    // A row that is taller than the view shows its beginning first, except at the end of the chat.
    m_anchor_top = m_wanted_place == 1 ? room : std::round(std::max(0.0, room) * m_wanted_place);
    m_wanted_place = -1;
}

/// Finds the row that the view's top edge cuts, starting from a row whose top is `top`. Sets `top` to the top
/// of the row it finds.
int MessageList::find_first(int row, qreal& top) {
    // Measures rows that come into view again, because they may have changed.
    while (row > 0 && top > 0)
        top -= show(--row);
    while (row < count() - 1 && top + height_of(row) <= 0)
        top += height_of(row++);
    return row;
}

void MessageList::place(int first, qreal top) {
    m_first_visible = m_anchor = first;
    m_anchor_top = top;
    int row = first;
    qreal bottom = top;
    for (; row < count() && bottom < height(); ++row) {
        // A row cut by the top edge grows upwards, so that the text being read below it doesn't move.
        if (m_anchor_top < 0 && bottom >= 0) {
            m_anchor = row;
            m_anchor_top = bottom;
        }
        const qreal height = show(row);
        item_of(row)->setY(std::round(bottom));
        bottom += height;
    }
    m_last_visible = row - 1;
    const bool shows_end = row == count() && bottom <= height() - room_below + 0.5;
    m_at_end = m_complete && (m_at_end || shows_end);
    hide(0, first - 1);
    hide(row, count() - 1);
    report(top);
}

MessageList::Estimate MessageList::estimate() const {
    const auto is_known = [](float height) { return height >= 0; };
    const auto known = std::ranges::count_if(m_heights, is_known);
    const qreal sum = std::accumulate(m_heights.begin(), m_heights.end(), 0.0,
                                      [](qreal all, float height) { return all + std::max(height, 0.0F); });
    const qreal average = known > 0 ? sum / static_cast<qreal>(known) : 1;
    return {.average = average, .total = sum + average * static_cast<qreal>(count() - known)};
}

void MessageList::report(qreal top) {
    const Estimate all = estimate();
    const qreal above =
        std::accumulate(m_heights.begin(), m_heights.begin() + std::min(m_first_visible, count()), -top,
                        [&](qreal sum, float height) { return sum + (height >= 0 ? height : all.average); });
    m_page_size = all.total > height() ? height() / all.total : 1;
    m_position = std::clamp(above / std::max(all.total, 1.0), 0.0, 1 - m_page_size);
    find_current();
    point_at(m_pointer);
    Q_EMIT moved();
}

void MessageList::find_current() {
    QQuickItem* item = item_of(m_current);
    if (std::exchange(m_current_item, item) == item)
        return;
    Q_EMIT currentChanged();
    read_current();
}

/// Screen readers read aloud what has the focus. While the user moves through the rows, that is the list.
void MessageList::read_current() {
    if (!m_visual_focus || !m_current_item || !hasActiveFocus())
        return;
    QAccessibleEvent focus(m_current_item, QAccessible::Focus);
    QAccessible::updateAccessibility(&focus);
}

/// Stores the position, because the rows may move while the pointer rests.
void MessageList::point_at(std::optional<qreal> y) {
    m_pointer = y;
    QQuickItem* item = y ? itemAt(*y) : nullptr;
    if (std::exchange(m_hovered_item, item) != item)
        Q_EMIT hoveredChanged();
}

void MessageList::scrollBy(qreal distance) {
    // Whoever scrolls further down at the end still follows what arrives.
    if (distance > 0)
        m_at_end = false;
    m_anchor_top += distance;
    polish();
}

void MessageList::scrollToEnd() {
    scrollToRow(std::max(0, count() - 1), 1);
    m_at_end = true;
}

void MessageList::scrollToNewest() {
    load_newest();
    scrollToEnd();
}

void MessageList::scrollToRow(int row, qreal where) {
    m_glide.stop();
    m_at_end = false;
    m_anchor = row;
    m_wanted_place = where;
    polish();
}

void MessageList::stayUnder(qreal moved) {
    if (!m_at_end || !m_complete)
        m_anchor_top -= moved;
}

void MessageList::goTo(int row) {
    m_current = std::clamp(row, 0, std::max(0, count() - 1));
    const QQuickItem* item = item_of(m_current);
    const bool above = item ? item->y() < 0 : m_current < m_first_visible;
    const bool below = item ? item->y() + item->height() > height() : m_current > m_last_visible;
    if (above || below)
        scrollToRow(m_current, above ? 0 : 1);
    find_current();
}

/// Goes to the next row, or scrolls if the current one isn't fully read yet.
void MessageList::step(int direction) {
    const QQuickItem* item = item_of(m_current);
    const qreal unread = !item ? 0 : direction < 0 ? -item->y() : item->y() + item->height() - height();
    if (unread > 0)
        scrollBy(-direction * std::min(unread, most_at_once * height()));
    else
        goTo(m_current + direction);
}

void MessageList::turnPage(int direction) {
    scrollBy(-direction * most_at_once * height());
    ensurePolished();
    m_current = direction < 0 ? m_first_visible : m_last_visible;
    find_current();
}

void MessageList::itemChange(ItemChange change, const ItemChangeData& data) {
    QQuickItem::itemChange(change, data);
    if (change == ItemSceneChange && data.window)
        connect(data.window, &QQuickWindow::activeFocusItemChanged, this, &MessageList::follow_focus);
}

void MessageList::follow_focus() {
    const QQuickItem* focused = window() ? window()->activeFocusItem() : nullptr;
    // A closing menu returns the focus to the button that opened it, which must still exist then. In between,
    // no particular item has the focus.
    if (!focused || is_in_popup(focused) || focused->isAncestorOf(this))
        return;
    const bool visual_focus = m_by_keyboard && (focused == this || isAncestorOf(focused));
    if (std::exchange(m_visual_focus, visual_focus) != visual_focus)
        Q_EMIT visualFocusChanged();
}

void MessageList::keyPressEvent(QKeyEvent* event) {
    constexpr std::array keys{Qt::Key_Up,       Qt::Key_Down, Qt::Key_PageUp,
                              Qt::Key_PageDown, Qt::Key_Home, Qt::Key_End};
    if (std::ranges::find(keys, event->key()) == keys.end())
        return event->ignore();
    // The focus may be inside the row that is being left.
    forceActiveFocus(Qt::TabFocusReason);
    m_by_keyboard = true;
    follow_focus();
    switch (event->key()) {
    case Qt::Key_Up:
        return step(-1);
    case Qt::Key_Down:
        return step(1);
    case Qt::Key_PageUp:
        return turnPage(-1);
    case Qt::Key_PageDown:
        return turnPage(1);
    case Qt::Key_Home:
        return goTo(0);
    default:
        load_newest();
        goTo(count() - 1);
        return scrollToEnd();
    }
}

void MessageList::load_newest() {
    if (!m_complete)
        Q_EMIT newestWanted();
}

/// Only the Tab key may scroll to the current row. With any other reason, the user is already looking at the
/// rows.
void MessageList::focusInEvent(QFocusEvent* event) {
    QQuickItem::focusInEvent(event);
    const auto reason = event->reason();
    // When a menu closes or the window becomes active again, the focus returns as it was.
    if (reason != Qt::PopupFocusReason && reason != Qt::ActiveWindowFocusReason)
        m_by_keyboard = reason == Qt::TabFocusReason || reason == Qt::BacktabFocusReason;
    if (!m_current_item) {
        m_current = m_last_visible;
        if (m_by_keyboard)
            goTo(m_current);
        find_current();
    }
    follow_focus();
    read_current();
}

void MessageList::hoverEnterEvent(QHoverEvent* event) { point_at(event->position().y()); }

void MessageList::hoverMoveEvent(QHoverEvent* event) { point_at(event->position().y()); }

void MessageList::hoverLeaveEvent(QHoverEvent*) { point_at({}); }

void MessageList::scrollToPosition(qreal position) {
    if (position + m_page_size > 0.9999)
        return scrollToNewest();
    m_glide.stop();
    const Estimate all = estimate();
    qreal above = position * all.total;
    int row = 0;
    for (; row < count() - 1; ++row) {
        const qreal height = m_heights[row] >= 0 ? m_heights[row] : all.average;
        if (above < height)
            break;
        above -= height;
    }
    m_at_end = false;
    m_anchor = row;
    m_anchor_top = -above;
    m_wanted_place = -1;
    polish();
}

void MessageList::geometryChange(const QRectF& now, const QRectF& before) {
    QQuickItem::geometryChange(now, before);
    if (now.width() != before.width()) {
        std::ranges::fill(m_heights, -1);
        for (const Shown& shown : m_shown)
            shown.item->setWidth(now.width());
    }
    polish();
}

void MessageList::mousePressEvent(QMouseEvent* event) {
    Q_EMIT pressed();
    event->ignore();
}

bool MessageList::childMouseEventFilter(QQuickItem*, QEvent* event) {
    if (event->type() == QEvent::MouseButtonPress &&
        static_cast<const QMouseEvent*>(event)->button() == Qt::LeftButton)
        Q_EMIT pressed();
    return false;
}

void MessageList::wheelEvent(QWheelEvent* event) {
    event->accept();
    if (const int pixels = event->pixelDelta().y())
        return scrollBy(pixels);
    const bool gliding = m_glide.state() == QVariantAnimation::Running;
    const qreal rest = gliding ? m_glide.endValue().toReal() - m_glided : 0;
    m_glide.stop();
    m_glided = 0;
    m_glide.setStartValue(0.0);
    m_glide.setEndValue(rest + 0.6 * event->angleDelta().y());
    m_glide.start();
}

} // namespace velmo
