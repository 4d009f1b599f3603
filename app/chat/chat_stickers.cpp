#include "app/chat/chat_stickers.h"

#include "app/chat/chat_view.h"
#include "app/chat/composer.h"
#include "app/model/window_thread.h"
#include "app/stickers/set_card.h"
#include "messenger/files.h"

namespace velmo {

ChatStickers::ChatStickers(ChatView& view) : m_view(&view) {}

ChatStickers::~ChatStickers() = default;

void ChatStickers::togglePanel() {
    if (close())
        return;
    m_panel_open = true;
    Q_EMIT changed();
}

/// Deletes the card later, because its button may still be handling the click.
bool ChatStickers::close() {
    if (!m_panel_open && !m_card)
        return false;
    m_panel_open = false;
    if (m_card)
        m_card.release()->deleteLater();
    Q_EMIT changed();
    Q_EMIT m_view->composerWanted();
    return true;
}

void ChatStickers::send(const QString& set, const QString& sha) {
    if (m_view->chat().isEmpty())
        return;
    const auto written = m_view->composer()->hand_over();
    const auto reply = written.reply();
    const auto chat = m_view->chat().toStdString();
    const bool is_gif = set.isEmpty();
    Messenger& messenger = m_view->messenger();
    when_done(is_gif ? operations::send_gif(messenger, chat, reply, sha.toStdString())
                     : operations::send_sticker(messenger, chat, reply, set.toStdString(), sha.toStdString()),
              this, [this, is_gif, written](const Result<std::string>& sent) {
                  if (sent)
                      return;
                  m_view->show_error((is_gif ? "The GIF didn't go: " : "The sticker didn't go: ") +
                                     QString::fromStdString(sent.error().message()));
                  m_view->composer()->give_back(written);
              });
    close();
    m_view->scroll_to_end();
}

void ChatStickers::openSet(const ChatItem& item) {
    const auto& file = item.message->file;
    if (!file || !file->sticker)
        return;
    close();
    m_card =
        std::make_unique<SetCard>(m_view->app(), *m_view->home().stickers(),
                                  SetCard::Sample{.message = item.message->id,
                                                  .set = file->sticker->set,
                                                  .title = QString::fromStdString(file->sticker->title),
                                                  .sender = item.mine() ? QString() : item.author_name()});
    Q_EMIT changed();
}

bool ChatStickers::isSaved(const ChatFile& gif) const {
    return views::has_gif(m_view->messenger(), gif.view().sha256);
}

void ChatStickers::toggleSaved(const ChatFile& gif) {
    Messenger& messenger = m_view->messenger();
    if (isSaved(gif)) {
        when_done(operations::remove_gif(messenger, gif.view().sha256), this,
                  [this](const Result<>& removed) {
                      if (removed)
                          m_view->show_notice("Removed from your GIFs.");
                  });
        return;
    }
    when_done(views::file_content(messenger, gif.view().id), this, [this](Result<Bytes> content) {
        if (!content)
            return m_view->show_notice("That GIF couldn't be saved.");
        when_done(operations::keep_gif(m_view->messenger(), std::move(*content)), this,
                  [this](const Result<bool>& saved) {
                      m_view->show_notice(saved.value_or(false) ? "Saved to your GIFs."
                                                                : "That GIF couldn't be saved.");
                  });
    });
}

} // namespace velmo
