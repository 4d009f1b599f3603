#include "app/tests/conversation.h"

#include "messenger/chats.h"
#include "messenger/contacts.h"
#include "messenger/files.h"
#include "messenger/messages.h"
#include "messenger/own_account.h"

namespace velmo {

namespace {

Stage open_window(Account& account) {
    account.open();
    return account.show();
}

} // namespace

Conversation::Conversation() : m_stage(open_window(m_ada)) {
    operations::set_name(m_ben, "Ben").wait().value();
    operations::use_downloads_folder(m_ben, m_folder.path() / "bens");
    m_ben->start();
    m_ben.expect<events::LinkState>([](auto& event) { return event.state == LinkState::Online; });
    operations::add_contact(m_ben, views::own_contact_link(ada()).value()).wait().value();
    EXPECT_TRUE(eventually([&] { return views::person(ada(), m_ben.account()).has_value(); }));
    operations::accept_request(ada(), m_ben.account()).wait().value();
    m_chat = operations::direct_chat(ada(), m_ben.account()).wait().value();
    EXPECT_TRUE(
        eventually([&] { return operations::direct_chat(m_ben, ada().account()).wait().has_value(); }));
    m_stage.wait_until([&] { return m_ada.app().chat(m_chat) != nullptr; });
    m_ada.home().openChat(QString::fromStdString(m_chat));
}

ChatView& Conversation::view() { return *m_stage.value("chat", "view").value<ChatView*>(); }

std::string Conversation::hear(const std::string& text) {
    return shown(operations::send_text(m_ben, m_chat, {.text = text}).wait().value());
}

std::string Conversation::say(const std::string& text) {
    return shown(operations::send_text(ada(), m_chat, {.text = text}).wait().value());
}

std::string Conversation::shown(std::string message) {
    m_stage.wait_until([&] { return view().messages()->row_of(message).has_value(); });
    return message;
}

QQuickItem& Conversation::row(const std::string& message) {
    const QString name = "msg-" + QString::fromStdString(message);
    m_stage.wait_until([&] { return m_stage.shows(name); });
    m_stage.picture(); // by now it has its place
    return m_stage.element(name);
}

} // namespace velmo
