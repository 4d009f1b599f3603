#include "app/ui/action_handler.h"

#include <QCoreApplication>
#include <QKeyEvent>
#include <QQuickItem>
#include <QQuickWindow>

#include <algorithm>
#include <optional>
#include <ranges>
#include <vector>

namespace velmo {

namespace {

using Action = ActionHandler::Action;

constexpr std::pair<QKeyCombination, Action> keys[] = {
    {Qt::CTRL | Qt::Key_Q, Action::Quit},
    {Qt::CTRL | Qt::Key_Comma, Action::OpenSettings},
    {Qt::CTRL | Qt::Key_K, Action::QuickSwitch},
    {Qt::CTRL | Qt::Key_F, Action::FindInChat},
    {Qt::CTRL | Qt::Key_G, Action::FindOlder},
    {Qt::CTRL | Qt::SHIFT | Qt::Key_G, Action::FindNewer},
    {Qt::CTRL | Qt::Key_C, Action::Copy},
    {Qt::CTRL | Qt::Key_Insert, Action::Copy},
    {Qt::CTRL | Qt::ALT | Qt::Key_N, Action::ToggleNotes},
    {Qt::CTRL | Qt::SHIFT | Qt::Key_N, Action::AllTodos},
    {Qt::CTRL | Qt::SHIFT | Qt::Key_A, Action::AnswerCall},
};

std::optional<Action> action_of(const QKeyEvent& event) {
    const QKeyCombination pressed(event.modifiers() & ~Qt::KeypadModifier, Qt::Key(event.key()));
    const auto* found = std::ranges::find(keys, pressed, &std::pair<QKeyCombination, Action>::first);
    return found == std::end(keys) ? std::nullopt : std::optional(found->second);
}

/// All existing handlers, in the order in which they were created.
std::vector<ActionHandler*>& handlers() {
    static std::vector<ActionHandler*> all;
    return all;
}

/// The item that has the keyboard focus, or will have it when the window becomes active.
const QQuickItem* focus_of(const QQuickWindow& window) {
    const auto* item = window.contentItem();
    while (const auto* inner = item->scopedFocusItem())
        item = inner;
    return item;
}

/// Gets the keys before the focused item does, because a text field would take some of them.
class KeyListener : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject* receiver, QEvent* event) override {
        if (event->type() != QEvent::KeyPress)
            return false;
        const auto* window = qobject_cast<QQuickWindow*>(receiver);
        const auto action = action_of(static_cast<const QKeyEvent&>(*event));
        if (!window || !action)
            return false;
        if (ActionHandler::run(*action, *window))
            return true;
        if (action == Action::Quit)
            QCoreApplication::quit();
        return action == Action::Quit;
    }
};

} // namespace

bool is_in_popup(const QQuickItem* item) {
    while (item && !item->inherits("QQuickOverlay"))
        item = item->parentItem();
    return item != nullptr;
}

ActionHandler::ActionHandler(QObject* parent) : QObject(parent) { handlers().push_back(this); }

ActionHandler::~ActionHandler() { std::erase(handlers(), this); }

bool ActionHandler::run(Action action, const QQuickWindow& window) {
    auto latest_first = handlers() | std::views::reverse;
    const auto taker = std::ranges::find_if(
        latest_first, [&](const auto* handler) { return handler->can_run(action, window); });
    if (taker == latest_first.end())
        return false;
    Q_EMIT(*taker)->triggered();
    return true;
}

bool ActionHandler::can_run(Action action, const QQuickWindow& window) const {
    const auto* item = qobject_cast<QQuickItem*>(parent());
    return m_action == action && m_enabled && item && item->window() == &window && item->isVisible() &&
           (m_when_covered || is_in_popup(item) || !is_in_popup(focus_of(window)));
}

void listen_for_action_keys() { qApp->installEventFilter(new KeyListener(qApp)); }

} // namespace velmo
