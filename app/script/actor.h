#pragma once
#include "app/chat/chat_view.h"
#include "app/model/window_thread.h"
#include "app/script/hand.h"
#include "app/script/routine.h"
#include "app/shell/main_window.h"

namespace velmo {

/// Performs the steps of a script like somebody in front of the main window: finds visible elements and uses
/// them by pointer and keyboard. It only reads the account to know what to look for.
class Actor : public QObject {
public:
    explicit Actor(MainWindow& window)
        : m_main_window(&window), m_window(&window.window()), m_shell(&window.shell()),
          m_hand(window.window()) {}

    MainWindow& main_window() const { return *m_main_window; }
    QQuickWindow& window() const { return *m_window; }
    Shell& shell() const { return *m_shell; }
    Hand& hand() { return m_hand; }
    /// Only available while an account is open.
    Home& home() const { return *m_shell->home(); }
    AppModel& app() const { return *home().app(); }
    /// Null while no chat is visible.
    ChatView* chat() const;

    /// Lets the window continue for a while.
    Pause pause(std::chrono::milliseconds time) { return {time, this}; }
    /// Does so until an operation has finished.
    template <class T> Routine<Result<T>> outcome_of(Operation<T> operation);

    /// Waits a moment for an element and scrolls to it if necessary. Returns false if it doesn't appear.
    Routine<bool> reveal(QString element);
    /// Does the same for a row of a long list, which only has elements for rows near the visible ones.
    Routine<bool> reveal_row(QString list, QString row);

    /// Returns false without doing anything if the element doesn't appear.
    Routine<bool> click(QString element, Qt::MouseButton button = Qt::LeftButton);
    /// Clicks an element, then one that appears because of that: for example a button and an entry in its
    /// menu.
    Routine<bool> click_through(QStringList elements);
    /// Replaces the content of a text field.
    Routine<bool> write(QString field, QString text);
    /// Closes menus, dialogs and the quick switcher, which would otherwise receive the next click.
    Routine<> clear_the_way();
    /// Opens a page, replacing it if it is already open. Returns false if that isn't possible now.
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
