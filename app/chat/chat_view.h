#pragma once
#include "app/chat/chat_item.h"
#include "app/groups/group.h"
#include "app/home/home.h"

#include <QDate>
#include <QQmlParserStatus>
#include <QTimer>

Q_MOC_INCLUDE("app/chat/attachments.h")
Q_MOC_INCLUDE("app/chat/chat_find.h")
Q_MOC_INCLUDE("app/chat/chat_heading.h")
Q_MOC_INCLUDE("app/chat/chat_history.h")
Q_MOC_INCLUDE("app/chat/chat_stickers.h")
Q_MOC_INCLUDE("app/chat/composer.h")
Q_MOC_INCLUDE("app/chat/message_actions.h")
Q_MOC_INCLUDE("app/chat/message_list.h")
Q_MOC_INCLUDE("app/chat/poll_form.h")
Q_MOC_INCLUDE("app/chat/selection.h")
Q_MOC_INCLUDE("app/chat/voice_input.h")
Q_MOC_INCLUDE("app/content/file_actions.h")
Q_MOC_INCLUDE("app/content/voice_player.h")

namespace velmo {

class Attachments;
class ChatFind;
class ChatHeading;
class ChatHistory;
class ChatStickers;
class Composer;
class FileActions;
class MessageActions;
class MessageList;
class PollForm;
class Selection;
class VoiceInput;
class VoicePlayer;

/// The open chat. This object lives as long as the home; its parts have objects of their own, which it
/// coordinates: it opens a chat in all of them, follows changes, and marks the chat as read.
class ChatView : public QObject, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(Home* home MEMBER m_home NOTIFY homeChanged REQUIRED)
    Q_PROPERTY(MessageList* list MEMBER m_list REQUIRED)
    /// Empty if no chat is open.
    Q_PROPERTY(QString chat READ chat NOTIFY chatChanged)
    /// How long messages are kept, as text; empty if they don't disappear.
    Q_PROPERTY(QString lifetime READ lifetime NOTIFY entryChanged)
    /// Empty while a chat of another kind is open.
    Q_PROPERTY(Group* group READ group CONSTANT)
    /// Nothing from this chat can be forwarded or saved outside of velmo.
    Q_PROPERTY(bool secret READ is_secret NOTIFY entryChanged)
    Q_PROPERTY(ChatHeading* heading READ heading CONSTANT)
    Q_PROPERTY(ChatHistory* messages READ messages CONSTANT)
    Q_PROPERTY(Composer* composer READ composer CONSTANT)
    Q_PROPERTY(ChatFind* find READ find CONSTANT)
    Q_PROPERTY(Selection* selection READ selection CONSTANT)
    Q_PROPERTY(MessageActions* actions READ actions CONSTANT)
    /// The poll that the user is writing; null if there is none.
    Q_PROPERTY(PollForm* pollForm READ poll_form NOTIFY pollFormChanged)
    /// The names of the buttons that unfolded something under a message, such as the voters of a poll.
    Q_PROPERTY(QStringList unfolded MEMBER m_unfolded NOTIFY unfoldedChanged)
    Q_PROPERTY(Attachments* attachments READ attachments CONSTANT)
    /// Actions on the files of messages.
    Q_PROPERTY(FileActions* files READ files CONSTANT)
    Q_PROPERTY(ChatStickers* stickers READ stickers CONSTANT)
    Q_PROPERTY(VoiceInput* voiceInput READ voice_input CONSTANT)
    /// Plays the voice notes of the chat.
    Q_PROPERTY(VoicePlayer* voice READ voice CONSTANT)
    /// The message that the user has just jumped to; empty a moment later.
    Q_PROPERTY(QString sought READ sought NOTIFY soughtChanged)
    /// A short line above the composer that disappears by itself; empty if there is none.
    Q_PROPERTY(QString notice READ notice NOTIFY noticeChanged)
    Q_PROPERTY(bool noticeIsError READ notice_is_error NOTIFY noticeChanged)

public:
    ChatView();
    ~ChatView() override;

    Home& home() const { return *m_home; }
    AppModel& app() const { return *m_home->app(); }
    Messenger& messenger() const { return app().messenger(); }

    const QString& chat() const { return m_chat; }
    /// The chat's entry in the chat list; null if no chat is open.
    const ChatEntry* entry() const;
    QString lifetime() const;
    Group* group() const { return m_group.get(); }
    bool is_secret() const;
    ChatHeading* heading() const { return m_heading.get(); }
    ChatHistory* messages() const { return m_messages.get(); }
    Composer* composer() const { return m_composer.get(); }
    ChatFind* find() const { return m_find.get(); }
    Selection* selection() const { return m_selection.get(); }
    MessageActions* actions() const { return m_actions.get(); }
    Attachments* attachments() const { return m_attachments.get(); }
    FileActions* files() const { return m_files.get(); }
    ChatStickers* stickers() const { return m_stickers.get(); }
    VoiceInput* voice_input() const { return m_voice_input.get(); }
    VoicePlayer* voice() const { return m_voice.get(); }
    const QString& sought() const { return m_sought; }
    PollForm* poll_form() const { return m_poll_form.get(); }

    /// The name of somebody in the open chat; empty for people who have left.
    Q_INVOKABLE QString nameOf(const QString& account) const;
    /// The names to highlight in a message after an "@".
    Q_INVOKABLE QStringList mentionedNames(const velmo::ChatItem& item) const;
    /// Unfolds something, or folds it again.
    Q_INVOKABLE void unfold(const QString& button);
    /// Starts a new poll.
    Q_INVOKABLE void openPollForm();
    /// Returns false if none is open.
    Q_INVOKABLE bool closePollForm();

    const QString& notice() const { return m_notice; }
    bool notice_is_error() const { return m_notice_is_error; }
    void show_notice(const QString& text);
    /// In red, and shown a little longer.
    void show_error(const QString& text);
    /// Explains why a message wasn't sent, given the reason from the server or the messenger.
    Q_INVOKABLE QString failureText(const QString& reason) const;

    /// Scrolls a message of the open chat to the middle of the list. Returns false if it no longer exists.
    bool scroll_to(const QString& message);
    /// Does the same on the user's request: highlights the message for a moment, or says that it is gone.
    Q_INVOKABLE void goTo(const QString& message);
    /// Scrolls to the place where the next message will appear.
    void scroll_to_end();

    /// A point on the newest message by the user, or by somebody else, where a pointer can click it. Nothing
    /// if it isn't visible.
    std::optional<QPointF> place_of_newest(bool mine) const;

    /// Closes whatever was opened last above the chat or in the composer. Returns false if there is nothing
    /// to close.
    Q_INVOKABLE bool escape();

Q_SIGNALS:
    void homeChanged();
    void chatChanged();
    /// Another chat was opened, or the chat's entry in the chat list changed.
    void entryChanged();
    void noticeChanged();
    void soughtChanged();
    void pollFormChanged();
    void unfoldedChanged();
    /// The composer should get the keyboard focus.
    void composerWanted();

private:
    void classBegin() override {}
    void componentComplete() override;

    void follow_files();
    void open(const QString& chat);
    void reload_soon();
    void reload();
    void load_more();
    bool has_new_own_message();
    void mark_read();
    void read_aloud(const events::MessageArrived& arrived);
    void set_notice(const QString& text, bool is_error);
    void set_sought(const QString& message);

    Home* m_home = nullptr;
    MessageList* m_list = nullptr;
    QString m_chat;
    std::unique_ptr<Group> m_group;
    std::unique_ptr<ChatHeading> m_heading;
    std::unique_ptr<ChatHistory> m_messages;
    std::unique_ptr<Composer> m_composer;
    std::unique_ptr<ChatFind> m_find;
    std::unique_ptr<Selection> m_selection;
    std::unique_ptr<MessageActions> m_actions;
    std::unique_ptr<PollForm> m_poll_form;
    QStringList m_unfolded;
    std::unique_ptr<Attachments> m_attachments;
    std::unique_ptr<FileActions> m_files;
    std::unique_ptr<ChatStickers> m_stickers;
    std::unique_ptr<VoiceInput> m_voice_input;
    std::unique_ptr<VoicePlayer> m_voice;

    QString m_notice;
    bool m_notice_is_error = false;
    QTimer m_notice_time;
    QString m_sought;
    QTimer m_sought_time;

    std::shared_ptr<const MessageEntry> m_newest; ///< in this chat, as far as is known
    bool m_reloading = false;
    QDate m_today = QDate::currentDate();
    bool m_marking_read = false;
    bool m_read_again = false; ///< something arrived in the meantime
};

} // namespace velmo
