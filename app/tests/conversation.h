#pragma once
#include "app/chat/chat_find.h"
#include "app/chat/chat_heading.h"
#include "app/chat/chat_history.h"
#include "app/chat/chat_view.h"
#include "app/chat/composer.h"
#include "app/chat/message_actions.h"
#include "app/chat/message_list.h"
#include "app/chat/selection.h"
#include "app/tests/stage.h"
#include "app/tests/test_account.h"
#include "messenger/messages.h"
#include "messenger/tests/user.h"
#include "server/server.h"

namespace velmo {

/// Ada at her window, with her chat with Ben open. Ben is a remote user; a real server connects them.
class Conversation {
public:
    Conversation();

    Stage& stage() { return m_stage; }
    Hand& hand() { return m_stage.hand(); }
    ChatView& view();
    MessageList& list() { return static_cast<MessageList&>(m_stage.element("messages")); }
    Shell& shell() { return m_ada.shell(); }
    Settings& settings() { return m_ada.settings(); }
    Messenger& ada() { return m_ada.app().messenger(); }
    User& ben() { return m_ben; }
    Server& server() { return *m_server; }
    /// The server's data folder.
    const std::filesystem::path& server_folder() const { return m_folder.path(); }
    const std::string& chat() const { return m_chat; }

    /// Ben sends a message. Returns its id once Ada's window shows it.
    std::string hear(const std::string& text);
    /// Ada sends a message without using the composer. Returns its id.
    std::string say(const std::string& text);
    /// Returns the row of a message once it is in view.
    QQuickItem& row(const std::string& message);
    /// The message as Ben currently has it.
    std::optional<MessageEntry> bens(const std::string& message) {
        return views::message(m_ben.messenger(), message);
    }

private:
    std::string shown(std::string message);

    TemporaryFolder m_folder;
    std::unique_ptr<Server> m_server = Server::start({.data = m_folder.path()}).value();
    Account m_ada{"Ada", m_server->url()};
    User m_ben{m_server->url()};
    std::string m_chat;
    Stage m_stage;
};

} // namespace velmo
