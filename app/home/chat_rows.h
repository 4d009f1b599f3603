#pragma once
#include "app/model/app_model.h"
#include "app/model/row_list.h"

#include <QTimer>

namespace velmo {

/// A row of the sidebar's list: a chat, or the way to the contact requests.
struct ChatRow {
    Q_GADGET
    Q_PROPERTY(QString chat MEMBER chat)
    Q_PROPERTY(QString heading MEMBER heading)
    Q_PROPERTY(QString title MEMBER title)
    Q_PROPERTY(QString line MEMBER line)
    Q_PROPERTY(QString time MEMBER time)
    Q_PROPERTY(QString emoji MEMBER emoji)
    Q_PROPERTY(QString identity MEMBER identity)
    Q_PROPERTY(QString contact MEMBER contact)
    Q_PROPERTY(int presence MEMBER presence)
    Q_PROPERTY(int unread MEMBER unread)
    Q_PROPERTY(int mentions MEMBER mentions)
    Q_PROPERTY(int talking MEMBER talking)
    Q_PROPERTY(bool muted MEMBER muted)
    Q_PROPERTY(bool secret MEMBER secret)

public:
    QString chat;    ///< the conversation's id; empty: the requests
    QString heading; ///< stands over the row, if anything does
    QString title;
    QString line; ///< who is typing, or how the latest message begins
    QString time;
    QString emoji;    ///< of the other person's status
    QString identity; ///< of the avatar
    QString contact;  ///< the other person, in a chat that goes when they are deleted
    int presence = PresenceDot::None;
    int unread = 0;
    int mentions = 0;
    int talking = 0; ///< how many are in the group's voice channel
    bool muted = false;
    bool secret = false;

    const QString& key() const { return chat; }
    bool operator==(const ChatRow&) const = default;
};

/// What the sidebar lists: the requests when there are any, the chats, and then the secret ones.
class ChatRows : public RowList<ChatRow> {
public:
    explicit ChatRows(AppModel& app);

private:
    void read_all();
    void read_chats();
    void read_if(const std::function<bool(const ChatEntry&)>& changed);
    ChatRow requests_row() const;
    ChatRow row_of(const ChatEntry& chat) const;

    AppModel* m_app;
    QTimer m_pause;
    bool m_outdated = false;
};

} // namespace velmo
