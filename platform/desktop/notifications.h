#pragma once
#include <QHash>
#include <QObject>

#include <deque>
#include <optional>
#include <utility>
#include <vector>

namespace velmo {

/// What the desktop shows beside its windows. All texts are plain.
struct Notification {
    QString
        tag; ///< its name: clicks come back under it, and a new notification takes the place of an old one
    QString title;
    QString body{};
    std::vector<std::pair<QString, QString>> buttons{}; ///< an action's name and the words on its button
    bool urgent = false; ///< it stays in view, with its buttons, until somebody answers or it is removed
};

/// The desktop's notifications. Nothing here waits: the desktop answers later.
class Notifications : public QObject {
    Q_OBJECT

public:
    Notifications();
    /// Takes back what is shown: nobody would hear clicks on it.
    ~Notifications() override;
    Notifications(const Notifications&) = delete;
    Notifications& operator=(const Notifications&) = delete;

    void show(const Notification& notification);
    void remove(const QString& tag);

Q_SIGNALS:
    /// A click on a notification, or on the button with that action. The token lets a window come forward
    /// where the desktop asks for one.
    void activated(const QString& tag, const QString& action, const QString& activation_token);
    /// This desktop shows no notifications: say it in the window.
    void not_shown(const QString& tag);

private Q_SLOTS:
    void take_token(uint id, const QString& token);
    void take_action(uint id, const QString& action);
    void take_end(uint id, uint reason);

private:
    struct Abilities {
        bool markup = false;
        bool buttons = false;
    };
    void go_on();
    void ask_for_abilities();
    void send(const Notification& notification);
    void forget_service();
    std::optional<QString> tag_of(uint id) const;

    std::optional<Abilities> m_abilities;
    QHash<QString, uint> m_shown; ///< the desktop's numbers, by tag
    // One at a time: the next one may replace what the desktop hasn't numbered yet.
    std::deque<Notification> m_waiting;
    bool m_busy = false;
    std::optional<QString>
        m_sending;   ///< the tag of the one that the desktop is numbering, while it is wanted
    QString m_token; ///< for the next action
};

} // namespace velmo
