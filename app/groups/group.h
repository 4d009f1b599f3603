#pragma once
#include "app/model/app_model.h"

#include <optional>
#include <vector>

namespace velmo {

/// A group, always up to date: its settings and its members. Empty for a chat of another kind.
class Group : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(AppModel* app READ app WRITE set_app NOTIFY appChanged REQUIRED)
    Q_PROPERTY(QString chat READ chat WRITE set_chat NOTIFY chatChanged REQUIRED)
    Q_PROPERTY(QString title READ title NOTIFY changed)
    /// The user left or was removed.
    Q_PROPERTY(bool left READ left NOTIFY changed)
    /// The user is allowed to change it.
    Q_PROPERTY(bool canManage READ can_manage NOTIFY changed)
    /// Whether new members see earlier messages.
    Q_PROPERTY(bool history READ history NOTIFY changed)
    /// Seconds until messages disappear; 0: never.
    Q_PROPERTY(int timer READ timer NOTIFY changed)
    /// The user's own role, as text; empty if they have none.
    Q_PROPERTY(QString myRole READ my_role NOTIFY changed)
    Q_PROPERTY(bool isMine READ is_mine NOTIFY changed)
    /// The members' accounts, including the user's.
    Q_PROPERTY(QStringList accounts READ accounts NOTIFY changed)
    Q_PROPERTY(int count READ count NOTIFY changed)
    /// How many more people can be added.
    Q_PROPERTY(int room READ room NOTIFY changed)
    /// Including the user.
    Q_PROPERTY(int onlineCount READ online_count NOTIFY changed)

public:
    using QObject::QObject;

    AppModel* app() const { return m_app; }
    void set_app(AppModel* app);
    const QString& chat() const { return m_chat; }
    void set_chat(const QString& chat);

    /// Whether the chat is a group.
    bool exists() const { return m_summary.has_value(); }
    const std::optional<GroupSummary>& summary() const { return m_summary; }
    const std::vector<GroupMember>& members() const { return m_members; }
    const GroupMember* member(std::string_view account) const;

    QString title() const;
    bool left() const { return m_summary && m_summary->left; }
    bool can_manage() const { return m_summary && m_summary->can_manage; }
    bool history() const { return m_summary && m_summary->history; }
    int timer() const { return m_summary ? static_cast<int>(m_summary->timer) : 0; }
    QString my_role() const;
    bool is_mine() const { return m_summary && m_summary->my_role == GroupRole::Owner; }
    QStringList accounts() const;
    int count() const { return static_cast<int>(m_members.size()); }
    int room() const;
    int online_count() const;

Q_SIGNALS:
    void appChanged();
    void chatChanged();
    void changed();

private:
    void read_soon();
    void read();

    AppModel* m_app = nullptr;
    QString m_chat;
    std::optional<GroupSummary> m_summary;
    std::vector<GroupMember> m_members;
    bool m_reading = false;
};

} // namespace velmo
