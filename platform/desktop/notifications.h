#pragma once
#include <QHash>
#include <QObject>

#include <deque>
#include <optional>
#include <utility>
#include <vector>

namespace velmo {

/// A notification as the desktop shows it. All texts are plain.
struct Notification {
    QString tag; ///< its name: clicks are reported with it, and a new notification replaces an old one of the
                 ///< same name
    QString title;
    QString body{};
    /// The names of actions and the labels of their buttons.
    std::vector<std::pair<QString, QString>> buttons{};
    bool urgent = false; ///< it stays in view, with its buttons, until somebody answers or it is removed
};

/// The desktop's notifications. None of these calls waits; the desktop answers later.
class Notifications : public QObject {
    Q_OBJECT

public:
    Notifications();
    /// Takes back what is shown: nobody would hear clicks on it.
    ~Notifications() override;
    Notifications(const Notifications&) = delete;
    Notifications& operator=(const Notifications&) = delete;

    virtual void show(const Notification& notification);
    void remove(const QString& tag);

Q_SIGNALS:
    /// The user clicked a notification, or its button for this action. The token lets a window come to the
    /// front on desktops that require one.
    void activated(const QString& tag, const QString& action, const QString& activation_token);
    /// This desktop can't show notifications, so show it in the window instead.
    void not_shown(const QString& tag);
    /// The desktop has put it away: its time was over, or the user closed it.
    void closed(const QString& tag);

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
    QHash<QString, uint> m_shown; ///< the desktop's ids, by tag
    // Notifications are sent one at a time: the next one may replace one that the desktop hasn't given an id
    // yet.
    std::deque<Notification> m_waiting;
    bool m_busy = false;
    std::optional<QString>
        m_sending;   ///< the tag of the notification that is being sent, as long as it is still wanted
    QString m_token; ///< for the next action
};

} // namespace velmo
