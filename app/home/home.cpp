/*
 * Holds the state of the main window: the open chat, the page over it, the picture, the switcher,
 * the sidebar's width and the passing notice. It also owns the helpers that the window's parts
 * share, such as the calls, the photos and the sidebar's rows. Navigation runs through openChat
 * and openPage, which first close whatever lies on top, and then through set_chat and set_page,
 * which change the state and emit the signals. Model signals lead to leave_chat when the open chat
 * has disappeared or turned into an invitation. Until the user has a name, onboarding blocks pages
 * and the switcher.
 */
#include "app/home/home.h"

#include "app/calls/calls.h"
#include "app/files/file_pictures.h"
#include "app/files/folder_packer.h"
#include "app/home/chat_rows.h"
#include "app/home/notes_panel.h"
#include "app/home/onboarding.h"
#include "app/home/quick_switcher.h"
#include "app/lock/lock.h"
#include "app/model/window_thread.h"
#include "app/photos/photo_cache.h"
#include "app/photos/photo_cropper.h"
#include "app/settings/settings.h"
#include "app/stickers/sticker_collection.h"
#include "messenger/chats.h"
#include "messenger/last_chat.h"
#include "messenger/own_account.h"

#include <QMetaEnum>

namespace velmo {
namespace {

constexpr double narrowest_sidebar = 230;
constexpr double widest_sidebar = 520;
/// The chat's minimum width when the sidebar is widened.
constexpr double narrowest_chat = 420;

} // namespace

// A stored sidebar width may lie outside the present limits, so it is clamped to between 230 and
// 520. Without one the sidebar starts at 300.
Home::Home(AppModel& app, velmo::Settings& settings, const Surroundings& surroundings)
    : m_app(&app), m_settings(&settings), m_surroundings(surroundings),
      m_pictures(std::make_unique<FilePictures>(app.messenger())),
      m_stickers(std::make_unique<StickerCollection>(app.messenger())),
      m_packer(std::make_unique<FolderPacker>(app.folder())), m_chat_rows(std::make_unique<ChatRows>(app)),
      m_notes(std::make_unique<NotesPanel>(*this)), m_photos(std::make_unique<PhotoCache>(app)),
      m_cropper(std::make_unique<PhotoCropper>(app)),
      m_calls(std::make_unique<Calls>(app, surroundings.lock.scripted())),
      m_sidebar_width(std::clamp(settings.prefs().sidebar.value_or(300), narrowest_sidebar, widest_sidebar)) {
    connect(&app, &AppModel::chatsChanged, this, &Home::titleChanged);
    connect(m_cropper.get(), &PhotoCropper::refused, this, &Home::showNotice);
    connect(m_calls.get(), &Calls::failed, this, [this](const QString& chat, const QString& text) {
        // A failed call is explained in its own chat if that is visible. Otherwise the text
        // appears as a general notice, where the user can still see it.
        if (chat == visible_chat())
            Q_EMIT toldInChat(text, true);
        else
            showNotice(text);
    });
    m_photos->make_current();
    if (app.my_name().isEmpty())
        ask_for_a_name();
    else
        open_last_chat();
    connect(&app, &AppModel::chatRemoved, this, [this](const QString& chat) {
        if (chat == m_chat)
            leave_chat();
    });
    // After a refresh the open chat may be missing without a chatRemoved signal for it, so it is
    // looked up again.
    connect(&app, &AppModel::refreshed, this, [this] {
        if (!m_app->chat(m_chat.toStdString()))
            leave_chat();
    });
    // The user may be invited again to a group that they have left.
    connect(&app, &AppModel::chatsChanged, this, [this] {
        if (m_app->is_invitation(m_chat.toStdString()))
            leave_chat();
    });
    m_notice_time.setSingleShot(true);
    m_notice_time.setInterval(std::chrono::seconds(3));
    connect(&m_notice_time, &QTimer::timeout, this, [this] {
        m_notice.clear();
        Q_EMIT noticeChanged();
    });
}

// Defined here, where the types behind the unique_ptr members are complete, as deleting them
// requires.
Home::~Home() = default;

QString Home::page_file() const {
    if (m_page == NoPage)
        return {};
    const ChatEntry* chat = m_app->chat(m_chat.toStdString());
    if (m_page == Info && chat && chat->kind == ChatKind::Group)
        return "GroupInfoPage.qml";
    // The file name comes from the enum's key: Info gives "InfoPage.qml". Renaming a value of Page
    // therefore means renaming its QML file.
    return QMetaEnum::fromType<Page>().valueToKey(m_page) + QString("Page.qml");
}

QString Home::title() const {
    const int unread = m_app->unread();
    return unread > 0 ? QString("velmo (%1)").arg(unread) : "velmo";
}

// A scripted run counts as watched whenever the window is shown, so it doesn't depend on which
// window the desktop has in front.
bool Home::watched() const { return m_shown && (m_watched || lock()->scripted()); }

bool Home::scripted() const { return lock()->scripted(); }

void Home::set_watched(bool watched) {
    // The new value is stored before the signal goes out, so listeners that call watched() see the
    // current state.
    if (std::exchange(m_watched, watched) != watched)
        Q_EMIT watchedChanged();
}

void Home::set_shown(bool shown) {
    if (shown)
        m_photos->make_current();
    // Being shown is one half of watched(), hence the shared signal.
    if (std::exchange(m_shown, shown) != shown)
        Q_EMIT watchedChanged();
}

void Home::set_other(Home* other) {
    if (m_other == other)
        return;
    m_other = other;
    Q_EMIT otherChanged();
}

void Home::openPage(Page page, const QString& text) {
    if (m_onboarding)
        return;
    close_switcher();
    closePicture();
    set_page(page, text);
}

void Home::togglePage(Page page) {
    if (m_page == page)
        closePage();
    else
        openPage(page);
}

void Home::closePage() {
    if (m_page != NoPage)
        set_page(NoPage, {});
}

// The chat is set before the page closes, so closing the page doesn't reveal the previous chat.
// messageWanted comes last, when the chat it refers to is already open.
void Home::openChat(const QString& chat, const QString& message) {
    close_switcher();
    closePicture();
    set_chat(chat);
    closePage();
    Q_EMIT chatOpened();
    if (!message.isEmpty())
        Q_EMIT messageWanted(message);
}

int Home::rowOfChat(const QString& chat) const {
    const auto& rows = m_chat_rows->rows();
    const auto found = std::ranges::find(rows, chat, &ChatRow::chat);
    // The result is an index into all rows, including the requests row if there is one. It is -1
    // if the chat has no row.
    return found == rows.end() ? -1 : static_cast<int>(found - rows.begin());
}

void Home::openChatWith(const QString& account) {
    open_when_made(operations::direct_chat(m_app->messenger(), account.toStdString()));
}

void Home::startSecretChat(const QString& account) {
    open_when_made(operations::start_secret_chat(m_app->messenger(), account.toStdString(), 0));
}

// The chat opens when the operation finishes, not when it is requested. Until then the user stays
// where they are.
void Home::open_when_made(Operation<std::string> chat) {
    when_done(std::move(chat), this, [this](const Result<std::string>& made) {
        if (made)
            openChat(QString::fromStdString(*made));
        else
            showNotice("Couldn't start that chat.");
    });
}

void Home::toggleSwitcher() {
    if (m_switcher)
        return close_switcher();
    if (m_onboarding)
        return;
    closePicture();
    m_switcher = new QuickSwitcher(*m_app, this);
    connect(m_switcher, &QuickSwitcher::chosen, this, &Home::go_to);
    Q_EMIT switcherChanged();
}

void Home::close_switcher() {
    if (!m_switcher)
        return;
    // This can run inside the switcher's own chosen signal, by way of go_to, so the object must
    // outlive the call. The pointer is cleared first, so that listeners to switcherChanged no
    // longer find it.
    std::exchange(m_switcher, nullptr)->deleteLater();
    Q_EMIT switcherChanged();
}

void Home::go_to(const SwitcherRow& place) {
    close_switcher();
    // A place without a chat id stands for a person, whose direct chat is requested first.
    if (place.chat.isEmpty())
        openChatWith(place.account);
    else
        openChat(place.chat, place.message);
}

void Home::openPicture(const QVariant& message) {
    m_picture = message;
    Q_EMIT pictureChanged();
}

bool Home::closePicture() {
    if (!m_picture.isValid())
        return false;
    // An invalid QVariant means that no picture is open. The return value tells the caller whether
    // there was one to close.
    openPicture({});
    return true;
}

void Home::resizeSidebar(qreal width, qreal window_width) {
    // In a window 800 wide the sidebar may grow to 380, leaving 420 for the chat. At 600 the
    // difference is 180, which is raised to 230, so the chat gets less than its minimum. This also
    // keeps the upper limit of the next clamp from falling below the lower one, which std::clamp
    // requires.
    const double widest = std::clamp(window_width - narrowest_chat, narrowest_sidebar, widest_sidebar);
    const qreal allowed = std::clamp(width, narrowest_sidebar, widest);
    if (std::exchange(m_sidebar_width, allowed) != allowed)
        Q_EMIT sidebarWidthChanged();
}

void Home::keepSidebarWidth() {
    // Saving is separate from resizing, so that dragging the edge needn't write the settings at
    // each step.
    m_settings->change([this](Prefs& prefs) { prefs.sidebar = m_sidebar_width; });
}

void Home::showNotice(const QString& text) {
    m_notice = text;
    // Starting a running timer again restarts it, so a new notice gets its full three seconds even
    // if it replaces another.
    m_notice_time.start();
    Q_EMIT noticeChanged();
}

void Home::set_page(Page page, const QString& text) {
    m_page = page;
    m_page_text = text;
    Q_EMIT pageChanged();
    Q_EMIT visibleChatChanged();
}

void Home::set_chat(const QString& chat) {
    if (m_chat == chat)
        return;
    m_chat = chat;
    // Closing a chat doesn't overwrite the remembered one, and reopening the remembered chat at
    // the start writes nothing.
    if (!chat.isEmpty() && views::last_chat(m_app->messenger()) != chat.toStdString())
        operations::remember_chat(m_app->messenger(), chat.toStdString());
    Q_EMIT chatChanged();
    Q_EMIT visibleChatChanged();
}

/// Closes a chat that no longer exists, along with its info page.
void Home::leave_chat() {
    if (m_page == Info)
        closePage();
    set_chat({});
}

void Home::open_last_chat() {
    const auto last = views::last_chat(m_app->messenger());
    // The remembered chat may have been deleted in the meantime. The window then starts without an
    // open chat.
    if (m_app->chat(last))
        openChat(QString::fromStdString(last));
}

void Home::ask_for_a_name() {
    m_onboarding = new Onboarding(*m_app, this);
    connect(m_onboarding, &Onboarding::done, this, [this] {
        // This runs inside the object's own signal, so it is deleted later. Clearing the pointer
        // lifts the block on pages and the switcher.
        std::exchange(m_onboarding, nullptr)->deleteLater();
        Q_EMIT onboardingChanged();
    });
}

} // namespace velmo
