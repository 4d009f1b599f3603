#include "app/chat/message_actions.h"

#include "app/chat/chat_view.h"
#include "app/home/notes_panel.h"
#include "app/model/window_thread.h"
#include "core/room.h"
#include "messenger/messages.h"
#include "messenger/todos.h"
#include "platform/desktop/opening.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QUrl>

#include <algorithm>

namespace velmo {
namespace {

QString retry_failure(const MessengerError& error) {
    return "Couldn't send it: " + QString::fromStdString(error.message());
}

} // namespace

void MessageActions::react(const ChatItem& item, const QString& emoji) {
    const std::string chosen = emoji.toStdString();
    const bool is_there = std::ranges::any_of(item.message->reactions, [&](const ReactionGroup& group) {
        return group.emoji == chosen && group.mine;
    });
    operations::react(m_view->messenger(), item.message->id, chosen, !is_there);
}

void MessageActions::copy(const ChatItem& item) {
    if (item.message->poll)
        return copyText(ChatPoll{item.message}.as_text());
    copyText(QString::fromStdString(item.message->text.value_or("")));
}

void MessageActions::copyText(const QString& text) { QGuiApplication::clipboard()->setText(text); }

void MessageActions::remove(const ChatItem& item) {
    operations::delete_message(m_view->messenger(), item.message->id);
}

void MessageActions::removeForEveryone(const ChatItem& item) {
    when_done(operations::delete_for_everyone(m_view->messenger(), {item.message->id}), m_view,
              [view = m_view](const Result<>& done) {
                  if (!done)
                      view->show_error("Couldn't delete that message.");
              });
}

void MessageActions::addAsTodo(const ChatItem& item) {
    when_done(operations::add_message_as_todo(m_view->messenger(), item.message->id), this,
              [this](const Result<>& added) {
                  if (added)
                      m_view->home().notes()->showTodos();
                  else
                      m_view->show_error("Couldn't add it: " +
                                         QString::fromStdString(added.error().message()));
              });
}

void MessageActions::retry(const ChatItem& item) {
    when_done(operations::retry_message(m_view->messenger(), item.message->id), this,
              [this, item](const Result<>& done) {
                  if (done)
                      return Q_EMIT resent(item.id());
                  if (done.error().kind() == MessengerError::NotHere)
                      send_anew(item);
                  else
                      m_view->show_error(retry_failure(done.error()));
              });
}

/// The original content is gone, but a text can be sent again as a new message.
void MessageActions::send_anew(const ChatItem& item) {
    const MessageEntry& message = *item.message;
    if (message.kind != MessageKind::Text)
        return m_view->show_error("This one can't be sent again. Send it anew.");
    Draft draft{.text = message.text.value_or("")};
    if (message.reply && !message.reply->missing)
        draft.reply = message.reply->id;
    when_done(operations::send_text(m_view->messenger(), message.conversation, std::move(draft)), this,
              [this, item](const Result<std::string>& sent) {
                  if (sent)
                      remove(item);
                  else
                      m_view->show_error(retry_failure(sent.error()));
              });
}

void MessageActions::vote(const ChatItem& item, int option) {
    vote_for(item, choices_after_click(*item.message->poll, option));
}

void MessageActions::retractVote(const ChatItem& item) { vote_for(item, {}); }

void MessageActions::vote_for(const ChatItem& item, std::vector<std::int64_t> choices) {
    when_done(operations::vote(m_view->messenger(), item.message->id, std::move(choices)), m_view,
              [view = m_view](const Result<>& voted) {
                  if (!voted)
                      view->show_error("Couldn't vote.");
              });
}

void MessageActions::endPoll(const ChatItem& item) {
    when_done(operations::end_poll(m_view->messenger(), item.message->id), m_view,
              [view = m_view](const Result<>& ended) {
                  if (!ended)
                      view->show_error("Couldn't end the poll.");
              });
}

void MessageActions::openLink(const QString& link) {
    if (link.contains("/c#"))
        m_view->home().openPage(Home::AddContact, link);
    else if (parse_room_link(link.toStdString()))
        m_view->home().openPage(Home::CallLink, link);
    else
        open_link(QUrl(link.startsWith("www.") ? "https://" + link : link));
}

} // namespace velmo
