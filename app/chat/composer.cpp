#include "app/chat/composer.h"

#include "app/chat/attachments.h"
#include "app/chat/chat_history.h"
#include "app/chat/chat_view.h"
#include "app/locale/texts.h"
#include "app/model/window_thread.h"
#include "app/ui/composed_text.h"
#include "messenger/chats.h"
#include "messenger/limits.h"
#include "messenger/messages.h"

#include <algorithm>
#include <ranges>

namespace velmo {

Composer::Composer(ChatView& view) : m_view(&view), m_mentions(*view.group()) {
    m_pause.setSingleShot(true);
    m_pause.setInterval(std::chrono::seconds(1));
    connect(&m_pause, &QTimer::timeout, this, &Composer::keep_draft);
}

void Composer::set_text(const QString& text) {
    if (text == m_text)
        return;
    replace_text(text);
    tell_typing();
}

bool Composer::is_blank() const {
    const bool is_caption = m_task == Editing && m_subject.message->file;
    return !is_caption && m_text.trimmed().isEmpty();
}

QString Composer::subject() const {
    if (m_task == Writing)
        return {};
    return m_subject.has_text() ? one_line(*m_subject.message->text) : "Attachment";
}

void Composer::open(const QString& chat) {
    put_aside();
    end_edit();
    m_draft_picks.insert(m_chat, m_mentions.put_aside());
    m_chat = chat;
    m_mentions.open();
    m_mentions.restore(m_draft_picks.take(chat));
    m_told_typing.invalidate();
    set_task(Writing);
    replace_text(m_view->app().draft(chat));
}

void Composer::put_aside() {
    finish_composing();
    keep_draft();
}

void Composer::keep_draft() {
    m_pause.stop();
    if (!m_chat.isEmpty())
        m_view->app().set_draft(m_chat, m_task == Editing ? m_put_aside : m_text);
}

void Composer::send() {
    // Text that an input method still holds belongs to the message.
    finish_composing();
    if (is_blank())
        return;
    const QString text = m_text.trimmed();
    const bool is_too_long = text.toUtf8().size() > static_cast<qsizetype>(longest_message);
    if (is_too_long && m_task == Editing)
        return m_view->show_error("That's more than a message holds.");
    // Clears the notice about an earlier attempt.
    m_view->show_notice({});
    if (m_task == Editing)
        return save_edit(text);
    if (is_too_long)
        m_view->attachments()->send_as_file(text);
    else
        send_message(text);
    // Clears the text before the message is sent, so that a second Enter can't send it twice.
    replace_text({});
    keep_draft();
    m_told_typing.invalidate();
}

QString Composer::move_text() {
    if (m_task == Editing)
        return {};
    const QString text = m_text.trimmed();
    replace_text({});
    m_pause.stop();
    return text;
}

std::optional<std::string> Composer::Written::reply() const {
    return answered.message ? std::optional(answered.message->id) : std::nullopt;
}

Composer::Written Composer::hand_over(Draft& draft, const QString& text) {
    auto written = hand_over();
    written.text = text;
    if (m_task != Editing) {
        written.picks = m_mentions.move_to(draft);
        draft.reply = written.reply();
    }
    return written;
}

Composer::Written Composer::hand_over() {
    Written written{.chat = m_chat};
    if (m_task == Answering) {
        written.answered = m_subject;
        set_task(Writing);
    }
    return written;
}

void Composer::send_message(const QString& text) {
    Draft draft{.text = text.toStdString()};
    const Written written = hand_over(draft, text);
    when_done(operations::send_text(m_view->messenger(), m_chat.toStdString(), std::move(draft)), this,
              [this, written](const Result<std::string>& sent) {
                  if (sent)
                      return;
                  m_view->show_error("Couldn't send: " + QString::fromStdString(sent.error().message()) +
                                     ".");
                  give_back(written);
              });
    m_view->scroll_to_end();
}

void Composer::save_edit(const QString& text) {
    const ChatItem message = m_subject;
    Draft draft{.text = text.toStdString()};
    const auto picks = m_mentions.move_to(draft);
    end_edit();
    if (message.message->text == draft.text)
        return;
    when_done(operations::edit_message(m_view->messenger(), message.message->id, std::move(draft)), this,
              [this, chat = m_chat, message, text, picks](const Result<>& edited) {
                  if (edited)
                      return;
                  m_view->show_error("Couldn't edit that message.");
                  // Continues the edit if possible, because as plain text it would be sent as a new message.
                  if (chat != m_chat || m_task == Editing)
                      return give_back({.chat = chat, .text = text, .picks = picks});
                  start_edit(message, text);
                  m_mentions.restore(picks);
              });
}

void Composer::give_back(const Written& written) {
    const auto before = [&written](const QString& rest) {
        return rest.isEmpty() || written.text.isEmpty() ? written.text + rest : written.text + "\n" + rest;
    };
    if (written.chat != m_chat) {
        m_view->app().set_draft(written.chat, before(m_view->app().draft(written.chat)));
        m_draft_picks[written.chat].insert(written.picks);
    } else if (m_task == Editing) {
        m_put_aside = before(m_put_aside);
        m_put_aside_picks.insert(written.picks);
    } else {
        replace_text(before(m_text));
        m_mentions.restore(written.picks);
        if (m_task == Writing && written.answered.message)
            set_task(Answering, written.answered);
    }
}

void Composer::reply(const ChatItem& message) {
    if (!message.can_reply())
        return;
    end_edit();
    set_task(Answering, message);
    Q_EMIT m_view->composerWanted();
}

void Composer::edit(const ChatItem& message) {
    start_edit(message, QString::fromStdString(message.message->text.value_or("")));
    Q_EMIT m_view->composerWanted();
}

bool Composer::editNewest() {
    if (!m_text.isEmpty() || m_task == Editing || m_view->is_secret())
        return false;
    const auto newest_first = m_view->messages()->items() | std::views::reverse;
    const auto newest = std::ranges::find_if(newest_first, &ChatItem::can_edit);
    if (newest == newest_first.end())
        return false;
    edit(ChatItem(*newest));
    return true;
}

bool Composer::pickMention(int place) {
    const auto text = m_mentions.pick(place < 0 ? std::nullopt : std::optional(place));
    if (text)
        replace_text(*text);
    return text.has_value();
}

bool Composer::escape() { return m_mentions.dismiss() || cancel(); }

bool Composer::cancel() {
    if (m_task == Writing)
        return false;
    end_edit();
    set_task(Writing);
    return true;
}

void Composer::refresh() {
    if (m_task == Writing || m_view->messages()->has(m_subject.id()))
        return;
    end_edit();
    set_task(Writing);
}

/// Switching from one edit to another keeps the text written before the first.
void Composer::start_edit(const ChatItem& message, const QString& text) {
    if (m_task != Editing) {
        m_put_aside = m_text;
        m_put_aside_picks = m_mentions.put_aside();
    }
    set_task(Editing, message);
    m_mentions.restore(*message.message);
    replace_text(text);
}

void Composer::end_edit() {
    if (m_task != Editing)
        return;
    set_task(Writing);
    m_mentions.put_aside();
    m_mentions.restore(std::exchange(m_put_aside_picks, {}));
    replace_text(std::exchange(m_put_aside, {}));
}

void Composer::replace_text(const QString& text) {
    m_text = text;
    m_pause.start();
    m_mentions.follow(text);
    Q_EMIT textChanged();
}

void Composer::set_task(Task task, const ChatItem& subject) {
    m_task = task;
    m_subject = subject;
    Q_EMIT taskChanged();
}

/// The other person sees the typing notice for several seconds, so sending it every three seconds is enough.
void Composer::tell_typing() {
    constexpr qint64 pause = 3000;
    if (m_chat.isEmpty() || m_task == Editing || is_blank())
        return;
    if (m_told_typing.isValid() && m_told_typing.elapsed() < pause)
        return;
    m_told_typing.start();
    operations::send_typing(m_view->messenger(), m_chat.toStdString());
}

} // namespace velmo
