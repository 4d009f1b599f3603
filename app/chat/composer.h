#pragma once
#include "app/chat/chat_item.h"
#include "app/chat/mentions.h"

#include <QElapsedTimer>
#include <QObject>
#include <QTimer>
#include <QtQml/qqmlregistration.h>

namespace velmo {

class ChatView;

/// What the user is writing in the open chat: a new message, an answer to one, or another text for one of
/// their own. Each chat has a draft in the account. ComposerBar.qml draws it.
class Composer : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the chat view has one")
    Q_PROPERTY(QString text READ text WRITE set_text NOTIFY textChanged)
    /// There is nothing to send: white space alone doesn't count. A file goes on without the words that it
    /// had.
    Q_PROPERTY(bool blank READ is_blank NOTIFY textChanged)
    Q_PROPERTY(Task task READ task NOTIFY taskChanged)
    /// The message that is answered or edited, on one line.
    Q_PROPERTY(QString subject READ subject NOTIFY taskChanged)
    Q_PROPERTY(Mentions* mentions READ mentions CONSTANT)

public:
    enum Task { Writing, Answering, Editing };
    Q_ENUM(Task)

    explicit Composer(ChatView& view);

    const QString& text() const { return m_text; }
    /// What the user has written. The other person sees that they are typing.
    void set_text(const QString& text);
    bool is_blank() const;
    Task task() const { return m_task; }
    QString subject() const;
    Mentions* mentions() { return &m_mentions; }

    /// Puts the text aside as the draft of the chat that was open, and takes up the draft of this one. Empty:
    /// none is open any more.
    void open(const QString& chat);
    /// Keeps the text of this chat as its draft, and goes on with it.
    void put_aside();
    /// The same without what an input method still holds. It also happens whenever typing pauses: velmo may
    /// end without a word.
    void keep_draft();

    /// Hands over what is written, to go on with it elsewhere. An edit stays, and so does the draft until it
    /// is kept again.
    QString take_text();
    /// Puts a text in front of what is written in that chat, or into its draft.
    void give_back(const QString& chat, const QString& text, const Mentions::Picks& picks = {});
    /// What goes with a new text.
    struct Addition {
        ChatItem answered{};
        Mentions::Picks picks{};
    };
    /// Lets a draft answer what the user chose, and mention whom its text names. The next one does neither.
    Addition complete(Draft& draft);
    /// The message that is to be answered; without a message when there is none. It is answered then.
    ChatItem take_answered();
    /// Takes that back, unless the user does something else by now.
    void answer_again(const QString& chat, const ChatItem& answered);

    /// Sends the text, or saves the edit.
    Q_INVOKABLE void send();
    /// The next message answers this one.
    Q_INVOKABLE void reply(const velmo::ChatItem& message);
    /// Writes another text for an own message.
    Q_INVOKABLE void edit(const velmo::ChatItem& message);
    /// Does so for the newest one. False when something is written already, or there is none.
    Q_INVOKABLE bool editNewest();
    /// Writes the name of somebody who is suggested: the current one, or the one at that place. False when
    /// nobody is.
    Q_INVOKABLE bool pickMention(int place = -1);
    /// Gives up the suggestions, the edit or the answer. False when there is none.
    bool escape();
    /// The same without the suggestions.
    Q_INVOKABLE bool cancel();
    /// Lets go of a message that is gone: nothing stays here of what disappears.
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
    ChatItem m_subject;  ///< while answering or editing
    QString m_put_aside; ///< what was written before the edit began
    Mentions::Picks m_put_aside_picks;
    QElapsedTimer m_told_typing;
    QTimer m_pause; ///< in typing
};

} // namespace velmo
