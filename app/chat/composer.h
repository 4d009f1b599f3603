#pragma once
#include "app/chat/chat_item.h"
#include "app/chat/mentions.h"

#include <QElapsedTimer>
#include <QObject>
#include <QTimer>
#include <QtQml/qqmlregistration.h>

namespace velmo {

class ChatView;

/// What the user is writing in the open chat: a new message, a reply, or a new text for one of their
/// messages. The account stores a draft for each chat. ComposerBar.qml shows it.
class Composer : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the chat view has one")
    Q_PROPERTY(QString text READ text WRITE set_text NOTIFY textChanged)
    /// There is nothing to send; white space alone doesn't count. When editing a file's caption, an empty
    /// text is allowed.
    Q_PROPERTY(bool blank READ is_blank NOTIFY textChanged)
    Q_PROPERTY(Task task READ task NOTIFY taskChanged)
    /// The message being replied to or edited, on one line.
    Q_PROPERTY(QString subject READ subject NOTIFY taskChanged)
    Q_PROPERTY(Mentions* mentions READ mentions CONSTANT)

public:
    enum Task { Writing, Answering, Editing };
    Q_ENUM(Task)

    explicit Composer(ChatView& view);

    const QString& text() const { return m_text; }
    /// Sets what the user has written, which tells the other person that they are typing.
    void set_text(const QString& text);
    bool is_blank() const;
    Task task() const { return m_task; }
    QString subject() const;
    Mentions* mentions() { return &m_mentions; }

    /// Saves the text as the draft of the previous chat and loads that of this one. Empty: no chat is open
    /// any more.
    void open(const QString& chat);
    /// Saves the text as the draft of this chat and continues with it.
    void put_aside();
    /// Does the same without text that an input method is still composing. This also happens whenever typing
    /// pauses, because velmo may end without warning.
    void keep_draft();

    /// Empties the field, so that the text can be changed elsewhere before it is sent. An edit stays active,
    /// and the draft stays until it is saved again.
    QString move_text();

    /// What the user wrote for a message that is being sent. It comes back if that fails.
    struct Written {
        QString chat;
        QString text{};
        ChatItem answered{}; ///< the message being replied to; without one if there is none
        Mentions::Picks picks{};

        /// The id of the message being replied to.
        std::optional<std::string> reply() const;
    };
    /// Makes a draft reply to the message that the user chose, and mention the people named in its text.
    /// Resets both.
    Written hand_over(Draft& draft, const QString& text);
    /// Does the same for a message without a text.
    Written hand_over();
    /// Puts the text in front of what is written in that chat by now, or into its draft. Replies again to the
    /// same message, unless the user is doing something else.
    void give_back(const Written& written);

    /// Sends the text, or saves the edit.
    Q_INVOKABLE void send();
    /// Makes the next message a reply to this one.
    Q_INVOKABLE void reply(const velmo::ChatItem& message);
    /// Starts editing one of the user's messages.
    Q_INVOKABLE void edit(const velmo::ChatItem& message);
    /// Starts editing the newest one. Returns false if there already is some text, or no such message.
    Q_INVOKABLE bool editNewest();
    /// Inserts the name of a suggested person: the selected one, or the one at this position. Returns false
    /// if there is none.
    Q_INVOKABLE bool pickMention(int place = -1);
    /// Closes the suggestions, or cancels the edit or reply. Returns false if there is none of these.
    bool escape();
    /// Cancels only the edit or reply.
    Q_INVOKABLE bool cancel();
    /// Drops a message that no longer exists, so that nothing remains of messages that disappear.
    void refresh();

Q_SIGNALS:
    void textChanged();
    void taskChanged();

private:
    void send_message(const QString& text);
    void save_edit(const QString& text);
    void start_edit(const ChatItem& message, const QString& text);
    void end_edit();

    void replace_text(const QString& text);
    void set_task(Task task, const ChatItem& subject = {});
    void tell_typing();

    ChatView* m_view;
    Mentions m_mentions;
    QString m_chat;
    QString m_text;
    Task m_task = Writing;
    ChatItem m_subject;  ///< set while replying or editing
    QString m_put_aside; ///< what was written before the edit started
    Mentions::Picks m_put_aside_picks;
    QMap<QString, Mentions::Picks> m_draft_picks; ///< the people mentioned in the drafts of other chats
    QElapsedTimer m_told_typing;
    QTimer m_pause; ///< detects a pause in typing
};

} // namespace velmo
