#pragma once
#include "app/model/app_model.h"

#include <QPointer>
#include <QTimer>

Q_MOC_INCLUDE("app/calls/calls.h")
Q_MOC_INCLUDE("app/files/file_pictures.h")
Q_MOC_INCLUDE("app/home/chat_rows.h")
Q_MOC_INCLUDE("app/home/notes_panel.h")
Q_MOC_INCLUDE("app/home/onboarding.h")
Q_MOC_INCLUDE("app/home/quick_switcher.h")
Q_MOC_INCLUDE("app/lock/lock.h")
Q_MOC_INCLUDE("app/photos/photo_cropper.h")
Q_MOC_INCLUDE("app/settings/this_pc.h")
Q_MOC_INCLUDE("app/settings/updates.h")
Q_MOC_INCLUDE("app/stickers/sticker_collection.h")

namespace velmo {

class Calls;
class ChatRows;
class FilePictures;
class FolderPacker;
class Lock;
class NotesPanel;
class PhotoCropper;
class Photos;
class Onboarding;
class QuickSwitcher;
class Settings;
class StickerCollection;
class ThisPc;
class Updates;
struct SwitcherRow;

/// What both accounts of a window share.
struct Surroundings {
    Lock& lock;
    ThisPc& pc;
    Updates& updates;
};

/// What the window shows of an account: which chat is open, which page lies over it, and the short notice at
/// the bottom. Views ask it to go somewhere; it decides.
class Home : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the shell makes it when the account is open")
    Q_PROPERTY(AppModel* app READ app CONSTANT)
    Q_PROPERTY(Lock* lock READ lock CONSTANT)
    Q_PROPERTY(ThisPc* pc READ pc CONSTANT)
    Q_PROPERTY(Updates* updates READ updates CONSTANT)
    /// Null unless the account is new: then nothing else is shown.
    Q_PROPERTY(Onboarding* onboarding READ onboarding NOTIFY onboardingChanged)
    Q_PROPERTY(Page page READ page NOTIFY pageChanged)
    /// The file that shows it; empty without a page.
    Q_PROPERTY(QString pageFile READ page_file NOTIFY pageChanged)
    /// What the page was opened with, such as a contact link for AddContact, or a call's for CallLink.
    Q_PROPERTY(QString pageText READ page_text NOTIFY pageChanged)
    /// The open chat, also while a page covers it. Empty without one.
    Q_PROPERTY(QString chat READ chat NOTIFY chatChanged)
    /// The chat that can be seen.
    Q_PROPERTY(QString visibleChat READ visible_chat NOTIFY visibleChatChanged)
    /// Whether somebody looks at the window: it is in front, or a script works it.
    Q_PROPERTY(bool watched READ watched WRITE set_watched NOTIFY watchedChanged)
    /// A script works the window: it can use what lies inside alone.
    Q_PROPERTY(bool scripted READ scripted CONSTANT)
    Q_PROPERTY(FilePictures* pictures READ pictures CONSTANT)
    Q_PROPERTY(StickerCollection* stickers READ stickers CONSTANT)
    /// The message whose picture fills the whole window; undefined without one.
    Q_PROPERTY(QVariant picture READ picture NOTIFY pictureChanged)
    /// The sidebar's list, of ChatRow.
    Q_PROPERTY(QAbstractItemModel* chatRows READ chat_rows CONSTANT)
    /// In pixels, as the user has drawn it.
    Q_PROPERTY(qreal sidebarWidth READ sidebar_width NOTIFY sidebarWidthChanged)
    Q_PROPERTY(NotesPanel* notes READ notes CONSTANT)
    Q_PROPERTY(PhotoCropper* cropper READ cropper CONSTANT)
    Q_PROPERTY(Calls* calls READ calls CONSTANT)
    /// That of the other account in this window, whose calls go on while this one is shown. Null without one.
    Q_PROPERTY(Home* other READ other NOTIFY otherChanged)
    /// Null while it is closed.
    Q_PROPERTY(QuickSwitcher* switcher READ switcher NOTIFY switcherChanged)
    /// The window's title, with the number of unread messages.
    Q_PROPERTY(QString title READ title NOTIFY titleChanged)
    Q_PROPERTY(QString notice READ notice NOTIFY noticeChanged)

public:
    /// Each page is the file of its name, with "Page" after it: Requests is RequestsPage.qml. Info about a
    /// group is GroupInfoPage.qml.
    enum Page {
        NoPage,
        AddContact,
        Requests,
        NewChat,
        NewSecretChat,
        NewGroup,
        Contacts,
        Settings,
        Licenses,
        CustomStatus,
        Info,
        Todos,
        Forward,
        Stickers,
        CallLink,
    };
    Q_ENUM(Page)

    Home(AppModel& app, velmo::Settings& settings, const Surroundings& surroundings);
    ~Home() override;

    AppModel* app() const { return m_app; }
    Lock* lock() const { return &m_surroundings.lock; }
    ThisPc* pc() const { return &m_surroundings.pc; }
    Updates* updates() const { return &m_surroundings.updates; }
    Onboarding* onboarding() const { return m_onboarding; }
    Page page() const { return m_page; }
    QString page_file() const;
    const QString& page_text() const { return m_page_text; }
    const QString& chat() const { return m_chat; }
    QString visible_chat() const { return m_page == NoPage ? m_chat : QString(); }
    bool watched() const;
    void set_watched(bool watched);
    /// Whether the window shows this account, and not the other one.
    void set_shown(bool shown);
    Home* other() const { return m_other; }
    void set_other(Home* other);
    /// Puts this account on show, if it is the other one.
    Q_INVOKABLE void show() { Q_EMIT wanted(); }
    bool scripted() const;
    FilePictures* pictures() const { return m_pictures.get(); }
    StickerCollection* stickers() const { return m_stickers.get(); }
    FolderPacker& packer() const { return *m_packer; }
    const QVariant& picture() const { return m_picture; }
    ChatRows* chat_rows() const { return m_chat_rows.get(); }
    qreal sidebar_width() const { return m_sidebar_width; }
    NotesPanel* notes() const { return m_notes.get(); }
    PhotoCropper* cropper() const { return m_cropper.get(); }
    Calls* calls() const { return m_calls.get(); }
    QuickSwitcher* switcher() const { return m_switcher; }
    QString title() const;
    const QString& notice() const { return m_notice; }

    /// Opens a page over the chat, and a fresh one when it is open already.
    Q_INVOKABLE void openPage(Page page, const QString& text = {});
    /// Closes the page when it is the open one, else opens it.
    Q_INVOKABLE void togglePage(Page page);
    /// Goes back to the chat that was open before.
    Q_INVOKABLE void closePage();
    /// Opens a chat, and closes the page over it. With a message, the chat is shown there.
    Q_INVOKABLE void openChat(const QString& chat, const QString& message = {});
    /// Where a chat stands in the sidebar's list; -1 when it doesn't.
    Q_INVOKABLE int rowOfChat(const QString& chat) const;
    /// Opens the chat with a contact, which is made when there is none yet.
    Q_INVOKABLE void openChatWith(const QString& account);
    /// Opens a new secret chat with a contact, beside all others with them.
    Q_INVOKABLE void startSecretChat(const QString& account);
    /// Opens the quick switcher, or closes it.
    Q_INVOKABLE void toggleSwitcher();
    /// Shows the picture of a message of the open chat.
    Q_INVOKABLE void openPicture(const QVariant& message);
    /// False when there is none.
    Q_INVOKABLE bool closePicture();
    /// Makes the sidebar as wide as that, within what a window of that width allows.
    Q_INVOKABLE void resizeSidebar(qreal width, qreal window_width);
    /// Keeps the width for the next start.
    Q_INVOKABLE void keepSidebarWidth();
    /// Shows one short line for three seconds.
    Q_INVOKABLE void showNotice(const QString& text);

Q_SIGNALS:
    void otherChanged();
    /// The window should show this account.
    void wanted();
    void onboardingChanged();
    /// Also when the open page makes way for a fresh one of its kind.
    void pageChanged();
    void chatChanged();
    void visibleChatChanged();
    /// The user goes to the open chat, whether or not it was open before.
    void chatOpened();
    /// The chat pane goes to this message of the open chat.
    void messageWanted(const QString& message);
    /// The user wants to open the file of a message, or to see it in its folder.
    void fileWanted(const QString& file, bool in_folder);
    /// The messages that the user wanted to forward are on their way.
    void forwarding();
    /// One short line for the open chat.
    void toldInChat(const QString& text, bool is_error);
    void watchedChanged();
    void pictureChanged();
    void sidebarWidthChanged();
    void switcherChanged();
    void titleChanged();
    void noticeChanged();

private:
    void set_page(Page page, const QString& text);
    void set_chat(const QString& chat);
    void leave_chat();
    void open_when_made(Operation<std::string> chat);
    void ask_for_a_name();
    void open_last_chat();
    void close_switcher();
    void go_to(const SwitcherRow& place);

    AppModel* m_app;
    velmo::Settings* m_settings;
    Surroundings m_surroundings;
    std::unique_ptr<FilePictures> m_pictures;
    std::unique_ptr<StickerCollection> m_stickers;
    std::unique_ptr<FolderPacker> m_packer;
    std::unique_ptr<ChatRows> m_chat_rows;
    std::unique_ptr<NotesPanel> m_notes;
    std::unique_ptr<Photos> m_photos;
    std::unique_ptr<PhotoCropper> m_cropper;
    std::unique_ptr<Calls> m_calls;
    qreal m_sidebar_width;
    QuickSwitcher* m_switcher = nullptr;
    Onboarding* m_onboarding = nullptr;
    Page m_page = NoPage;
    QString m_page_text;
    QString m_chat;
    bool m_shown = false;
    QPointer<Home> m_other;
    QVariant m_picture;
    bool m_watched = false;
    QString m_notice;
    QTimer m_notice_time;
};

} // namespace velmo
