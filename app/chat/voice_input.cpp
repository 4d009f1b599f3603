#include "app/chat/voice_input.h"

#include "app/chat/chat_view.h"
#include "app/chat/composer.h"
#include "app/locale/texts.h"
#include "app/model/window_thread.h"

#include <cmath>

namespace velmo {

VoiceInput::VoiceInput(ChatView& view) : m_view(&view) {
    m_ticker.setInterval(std::chrono::milliseconds(250));
    connect(&m_ticker, &QTimer::timeout, this, &VoiceInput::look);
}

QString VoiceInput::time() const { return format_length(std::floor(m_seconds)); }

void VoiceInput::open(const QString& chat) {
    put_aside();
    m_chat = chat;
    set_state(Idle);
    take_up();
}

void VoiceInput::put_aside() {
    if (m_starting)
        cancel();
    else if (m_state == Recording)
        switch_off(Paused);
}

void VoiceInput::switch_off(State state) {
    operations::stop_listening(m_view->messenger());
    set_state(state);
}

/// Offers a voice note that was recorded earlier in this chat.
void VoiceInput::take_up() {
    const auto recorded = recorded_in(m_chat);
    if (!recorded)
        return;
    m_seconds = recorded->seconds;
    set_state(Paused);
}

void VoiceInput::forget(const QString& chat) {
    if (recorded_in(chat))
        operations::discard_voice_note(m_view->messenger());
}

std::optional<VoiceRecording> VoiceInput::recorded_in(const QString& chat) const {
    auto recorded = views::voice_recording(m_view->messenger());
    return recorded && recorded->conversation == chat.toStdString() ? recorded : std::nullopt;
}

void VoiceInput::start() {
    if (m_chat.isEmpty() || m_starting)
        return;
    m_starting = true;
    set_state(Idle);
    m_view->show_notice({});
    const auto microphone_stopped = [input = QPointer(this)] {
        on_window_thread([input] {
            if (input && input->m_state == Recording)
                input->look();
        });
    };
    when_done(operations::record_voice_note(m_view->messenger(), m_chat.toStdString(), microphone_stopped),
              this, [this, attempt = ++m_attempt](const Result<>& started) {
                  if (attempt != m_attempt)
                      return;
                  m_starting = false;
                  m_seconds = m_level = 0;
                  set_state(started ? Recording : Idle);
                  if (!started)
                      m_view->show_error("No voice message can be recorded here: " +
                                         QString::fromStdString(started.error().detail()));
              });
}

void VoiceInput::look() {
    const auto recording = views::voice_recording(m_view->messenger());
    if (!recording)
        return set_state(Idle);
    m_seconds = recording->seconds;
    m_level = recording->level;
    if (!recording->listening)
        Q_EMIT told("microphone stopped");
    set_state(recording->listening ? Recording : Stopped);
}

void VoiceInput::stop() {
    if (m_state != Recording)
        return;
    switch_off(Stopped);
    Q_EMIT told("microphone stopped");
}

void VoiceInput::send() {
    if (m_state == Idle)
        return;
    set_state(Idle);
    m_view->show_notice({});
    const auto written = m_view->composer()->hand_over();
    when_done(operations::send_voice_note(m_view->messenger(), written.reply()), this,
              [this, written](const Result<bool>& sent) {
                  Q_EMIT told(!sent ? "failed" : *sent ? "sent" : "too short");
                  if (sent)
                      return;
                  m_view->show_error("The voice message couldn't be sent: " +
                                     QString::fromStdString(sent.error().message()));
                  if (written.chat != m_chat || m_starting || m_state != Idle)
                      return;
                  take_up();
                  if (m_state == Paused)
                      m_view->composer()->give_back(written);
              });
    m_view->scroll_to_end();
}

bool VoiceInput::cancel() {
    if (m_state == Idle && !m_starting)
        return false;
    ++m_attempt;
    m_starting = false;
    operations::discard_voice_note(m_view->messenger());
    set_state(Idle);
    return true;
}

void VoiceInput::set_state(State state) {
    const bool takes_turns = (m_state == Idle) != (state == Idle);
    m_state = state;
    if (state == Recording)
        m_ticker.start();
    else
        m_ticker.stop();
    Q_EMIT changed();
    // The focused control has been replaced, so the composer takes the focus.
    if (takes_turns && m_view->home().visible_chat() == m_chat)
        Q_EMIT m_view->composerWanted();
}

} // namespace velmo
