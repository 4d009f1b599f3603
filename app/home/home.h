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
class PhotoCache;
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

/// What the window shows of an account: the open chat, the page on top of it, and the short notice at the
/// bottom. Views request navigation; this class decides.
class Home : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the shell makes it when the account is open")
    Q_PROPERTY(AppModel* app READ app CONSTANT)
    Q_PROPERTY(Lock* lock READ lock CONSTANT)
    Q_PROPERTY(ThisPc* pc READ pc CONSTANT)
    Q_PROPERTY(Updates* updates READ updates CONSTANT)
    /// Null unless the account is new; then nothing else is shown.
    Q_PROPERTY(Onboarding* onboarding READ onboarding NOTIFY onboardingChanged)
    Q_PROPERTY(Page page READ page NOTIFY pageChanged)
    /// The QML file of the open page; empty if there is none.
    Q_PROPERTY(QString pageFile READ page_file NOTIFY pageChanged)
    /// The argument of the page, such as a contact link for AddContact or a call's link for CallLink.
    Q_PROPERTY(QString pageText READ page_text NOTIFY pageChanged)
    /// The open chat, even while a page covers it; empty if there is none.
    Q_PROPERTY(QString chat READ chat NOTIFY chatChanged)
    /// The chat that is visible.
    Q_PROPERTY(QString visibleChat READ visible_chat NOTIFY visibleChatChanged)
    /// Whether somebody is looking at the window: it is in front, or a script operates it.
    Q_PROPERTY(bool watched READ watched WRITE set_watched NOTIFY watchedChanged)
    /// A script operates the window, so only what is inside the window can be used.
    Q_PROPERTY(bool scripted READ scripted CONSTANT)
    Q_PROPERTY(FilePictures* pictures READ pictures CONSTANT)
    Q_PROPERTY(StickerCollection* stickers READ stickers CONSTANT)
    /// The message whose picture fills the window; undefined if there is none.
    Q_PROPERTY(QVariant picture READ picture NOTIFY pictureChanged)
    /// Rows of ChatRow for the sidebar.
    Q_PROPERTY(QAbstractItemModel* chatRows READ chat_rows CONSTANT)
    /// In pixels, as set by the user.
    Q_PROPERTY(qreal sidebarWidth READ sidebar_width NOTIFY sidebarWidthChanged)
    Q_PROPERTY(NotesPanel* notes READ notes CONSTANT)
    Q_PROPERTY(PhotoCropper* cropper READ cropper CONSTANT)
    Q_PROPERTY(Calls* calls READ calls CONSTANT)
    /// The home of the other account in this window, whose calls continue while this one is shown. Null if
    /// there is none.
    Q_PROPERTY(Home* other READ other NOTIFY otherChanged)
    /// Null while it is closed.
    Q_PROPERTY(QuickSwitcher* switcher READ switcher NOTIFY switcherChanged)
    /// The window's title with the number of unread messages.
    Q_PROPERTY(QString title READ title NOTIFY titleChanged)
    Q_PROPERTY(QString notice READ notice NOTIFY noticeChanged)

public:
    /// The name of a page is that of its file without "Page.qml": Requests is RequestsPage.qml. For a group,
    /// Info is GroupInfoPage.qml.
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
    /// Sets whether the window shows this account rather than the other one.
    void set_shown(bool shown);
    Home* other() const { return m_other; }
    void set_other(Home* other);
    /// Switches the window to this account.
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

    /// Opens a page over the chat. If it is already open, a new one replaces it.
    Q_INVOKABLE void openPage(Page page, const QString& text = {});
    /// Opens the page, or closes it if it is open.
    Q_INVOKABLE void togglePage(Page page);
    /// Returns to the chat that was open before.
    Q_INVOKABLE void closePage();
    /// Opens a chat and closes the page on top of it. If a message is given, the chat scrolls to it.
    Q_INVOKABLE void openChat(const QString& chat, const QString& message = {});
    /// The chat's position in the sidebar; -1 if it isn't listed.
    Q_INVOKABLE int rowOfChat(const QString& chat) const;
    /// Opens the chat with a contact, creating it if necessary.
    Q_INVOKABLE void openChatWith(const QString& account);
    /// Opens a new secret chat with a contact, in addition to any others with them.
    Q_INVOKABLE void startSecretChat(const QString& account);
    /// Opens or closes the quick switcher.
    Q_INVOKABLE void toggleSwitcher();
    /// Shows the picture of a message in the open chat.
    Q_INVOKABLE void openPicture(const QVariant& message);
    /// Returns false if there is none.
    Q_INVOKABLE bool closePicture();
    /// Sets the width of the sidebar, within the limits for a window of this width.
    Q_INVOKABLE void resizeSidebar(qreal width, qreal window_width);
    /// Saves the width for the next start.
    Q_INVOKABLE void keepSidebarWidth();
    /// Shows a short line for three seconds.
    Q_INVOKABLE void showNotice(const QString& text);

Q_SIGNALS:
    void otherChanged();
    /// The window should show this account.
    void wanted();
    void onboardingChanged();
    /// Also emitted when the open page is replaced by a new one of its kind.
    void pageChanged();
    void chatChanged();
    void visibleChatChanged();
    /// The user opened a chat, even if it was already open.
    void chatOpened();
    /// The chat pane should scroll to this message of the open chat.
    void messageWanted(const QString& message);
    /// The user wants to open the file of a message, or show it in its folder.
    void fileWanted(const QString& file, bool in_folder);
    /// The messages are being forwarded.
    void forwarding();
    /// A short line for the open chat.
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
    std::unique_ptr<PhotoCache> m_photos;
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
