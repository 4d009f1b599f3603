#include "app/script/actor.h"

#include <cmath>

namespace velmo {
namespace {

using namespace std::chrono_literals;

/// The time between two checks while waiting for something.
constexpr auto glance = 20ms;
constexpr int patience = 100; ///< the number of checks before giving up

QRectF place_of(const QQuickItem& item) { return item.mapRectToScene(item.boundingRect()); }

/// How far a view around an item must scroll to show the item's middle.
struct Distance {
    const QQuickItem* view;
    qreal pixels;
};
std::optional<Distance> distance_to(const QQuickItem& item) {
    const qreal middle = middle_of(item).y();
    for (const QQuickItem* view = item.parentItem(); view; view = view->parentItem()) {
        if (!view->inherits("QQuickFlickable"))
            continue;
        const QRectF sight = place_of(*view);
        if (middle < sight.top() || middle > sight.bottom())
            return Distance(view, middle - sight.center().y());
    }
    return {};
}

/// Tooltips don't count: the Escape key would reach what is below them, and cancel a recording, for example.
bool has_popup(const QQuickWindow& window) {
    const auto* tip = find_element(window, "tooltip-text");
    const auto is_open = [tip](const QQuickItem* popup) {
        return popup->isVisible() && !(tip && popup->isAncestorOf(tip));
    };
    for (const QQuickItem* layer : window.contentItem()->childItems()) {
        if (layer->inherits("QQuickOverlay") && std::ranges::any_of(layer->childItems(), is_open))
            return true;
    }
    return false;
}

/// The buttons that lead to a page from anywhere.
QStringList way_to(Home::Page page) {
    switch (page) {
    case Home::AddContact:
        return {"new", "add-contact"};
    case Home::NewChat:
        return {"new", "new-chat"};
    case Home::NewSecretChat:
        return {"new", "new-secret-chat"};
    case Home::NewGroup:
        return {"new", "new-group"};
    case Home::Contacts:
        return {"settings", "manage-contacts"};
    case Home::Stickers:
        return {"settings", "stickers-row"};
    case Home::Requests:
        return {"requests-row"};
    case Home::Licenses:
        return {"settings", "open-licenses"};
    case Home::CustomStatus:
        return {"my-status", "custom-status"};
    case Home::Info:
        return {"chat-title"};
    case Home::Todos:
        return {"todos-screen"};
    case Home::CallLink:
        return {"call-screen"};
    default:
        return {"settings"};
    }
}

} // namespace

ChatView* Actor::chat() const {
    const QQuickItem* pane = find_element(*m_window, "chat");
    return pane ? pane->property("view").value<ChatView*>() : nullptr;
}

Routine<bool> Actor::reveal(QString element) {
    std::optional<QPointF> before;
    for (int glances = 0; glances < patience; ++glances) {
        const QQuickItem* item = find_element(*m_window, element);
        const auto distance = item ? distance_to(*item) : std::nullopt;
        if (distance)
            m_hand.scroll(middle_of(*distance->view), -distance->pixels);
        // A new item may still be moving to its place.
        const auto now = item && !distance ? std::optional(middle_of(*item)) : std::nullopt;
        if (now && now == before)
            co_return true;
        before = now;
        co_await pause(glance);
    }
    co_return false;
}

Routine<bool> Actor::reveal_row(QString list, QString row) {
    if (!find_element(*m_window, row) && find_element(*m_window, list)) {
        const auto scroll = [&](qreal pixels) {
            m_hand.scroll(middle_of(*find_element(*m_window, list)), pixels);
        };
        constexpr qreal to_the_top = 1e7;
        scroll(to_the_top);
        co_await pause(glance);
        while (find_element(*m_window, list) && !find_element(*m_window, row)) {
            const auto* view = find_element(*m_window, list);
            if (view->property("atYEnd").toBool())
                co_return false;
            scroll(-view->height());
            co_await pause(0ms);
        }
    }
    co_return co_await reveal(row);
}

Routine<bool> Actor::click(QString element, Qt::MouseButton button) {
    if (!co_await reveal(element))
        co_return false;
    m_hand.click(middle_of(*find_element(*m_window, element)), button);
    co_return true;
}

Routine<bool> Actor::click_through(QStringList elements) {
    for (const QString& element : elements) {
        if (!co_await click(element))
            co_return false;
    }
    co_return true;
}

Routine<bool> Actor::write(QString field, QString text) {
    if (!co_await click(field))
        co_return false;
    m_hand.press_key(Qt::Key_A, Qt::ControlModifier);
    m_hand.press_key(Qt::Key_Delete);
    m_hand.commit(text);
    co_return true;
}

Routine<> Actor::clear_the_way() {
    const auto is_covered = [this] {
        return home().switcher() || home().picture().isValid() || has_popup(*m_window) ||
               find_element(*m_window, "poll-composer");
    };
    for (int tries = 0; tries < 5 && is_covered(); ++tries) {
        m_hand.press_key(Qt::Key_Escape);
        co_await pause(glance);
    }
}

Routine<bool> Actor::open_page(Home::Page page) {
    co_await clear_the_way();
    // Some buttons close their page if it is already open.
    co_await close_page();
    const bool nobody_waits = app().requests().empty() && app().invites().empty() && app().pending().empty();
    if (page == Home::Requests && nobody_waits)
        home().openPage(page); // like a click on a notification
    else if (page != Home::Requests || co_await reveal_row("chats", "requests-row"))
        co_await click_through(way_to(page));
    co_return home().page() == page;
}

Routine<> Actor::close_page() {
    for (int tries = 0; tries < 3 && home().page() != Home::NoPage; ++tries) {
        m_hand.press_key(Qt::Key_Escape);
        co_await pause(0ms);
    }
}

} // namespace velmo
