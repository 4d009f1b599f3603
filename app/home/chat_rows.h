#pragma once
#include "app/model/app_model.h"
#include "app/model/row_list.h"

#include <QTimer>

namespace velmo {

/// A row in the sidebar: a chat, or the link to the contact requests.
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
    /// What stands beside the title, in words for screen readers.
    Q_PROPERTY(QString spoken READ spoken)

public:
    QString chat;    ///< the conversation's id; empty for the requests
    QString heading; ///< shown above the row, if there is one
    QString title;
    QString line; ///< who is typing, or the beginning of the latest message
    QString time;
    QString emoji;    ///< from the other person's status
    QString identity; ///< determines the avatar's colours
    QString contact;  ///< the other person, if deleting them also deletes this chat
    int presence = PresenceDot::None;
    int unread = 0;
    int mentions = 0;
    int talking = 0; ///< the number of people in the group's voice channel
    bool muted = false;
    bool secret = false;

    const QString& key() const { return chat; }
    QString spoken() const;
    bool operator==(const ChatRow&) const = default;
};

/// The rows of the sidebar: the requests, if any, followed by the chats and the secret chats.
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
