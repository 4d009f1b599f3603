#pragma once
#include "app/chat/chat_view.h"
#include "app/model/window_thread.h"
#include "app/script/hand.h"
#include "app/script/routine.h"
#include "app/shell/main_window.h"

namespace velmo {

/// Does what the steps of a script say, as somebody in front of the main window would: finds what can be seen
/// there, and uses it by pointer and keys. It only looks into the account to know what to look for.
class Actor : public QObject {
public:
    explicit Actor(MainWindow& window)
        : m_main_window(&window), m_window(&window.window()), m_shell(&window.shell()),
          m_hand(window.window()) {}

    MainWindow& main_window() const { return *m_main_window; }
    QQuickWindow& window() const { return *m_window; }
    Shell& shell() const { return *m_shell; }
    Hand& hand() { return m_hand; }
    /// Only while an account is open.
    Home& home() const { return *m_shell->home(); }
    AppModel& app() const { return *home().app(); }
    /// Null while no chat can be seen.
    ChatView* chat() const;

    /// Lets the window go on.
    Pause pause(std::chrono::milliseconds time) { return {time, this}; }
    /// The same until an operation has ended.
    template <class T> Routine<Result<T>> outcome_of(Operation<T> operation);

    /// Waits a moment for an element, and scrolls to it where it lies out of sight. False when it doesn't
    /// come.
    Routine<bool> reveal(QString element);
    /// The same for a row of a long list, which has elements only for the rows near those in view.
    Routine<bool> reveal_row(QString list, QString row);

    /// False, and nothing is done, when the element doesn't come.
    Routine<bool> click(QString element, Qt::MouseButton button = Qt::LeftButton);
    /// Clicks an element, and then what that brought: a button, say, and an entry of its menu.
    Routine<bool> click_through(QStringList elements);
    /// Writes in a text field, in the place of what stands there.
    Routine<bool> write(QString field, QString text);
    /// Closes menus, dialogs and the quick switcher, which would take the next click.
    Routine<> clear_the_way();
    /// Goes to a page, and to a fresh one when it is open already. False when there is no way now.
    Routine<bool> open_page(Home::Page page);
    Routine<> close_page();

private:
    MainWindow* m_main_window;
    QQuickWindow* m_window;
    Shell* m_shell;
    Hand m_hand;
};

template <class T> Routine<Result<T>> Actor::outcome_of(Operation<T> operation) {
    std::optional<Result<T>> outcome;
    when_done(std::move(operation), this, [&](Result<T> result) { outcome.emplace(std::move(result)); });
    while (!outcome)
        co_await pause(std::chrono::milliseconds(20));
    co_return std::move(*outcome);
}

} // namespace velmo
