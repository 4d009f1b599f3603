#include "app/calls/calls.h"

#include "app/calls/call_texts.h"
#include "app/locale/texts.h"
#include "app/model/window_thread.h"
#include "platform/sound/player.h"

namespace velmo {
namespace {

RingingRow row_of(const RingingCall& call, const ChatEntry* chat) {
    RingingRow row;
    row.call = QString::fromStdString(call.id);
    row.chat = QString::fromStdString(call.conversation);
    row.caller = QString::fromStdString(call.caller);
    row.name = one_line(call.caller_name);
    row.video = call.video;
    row.line = call.video ? "Incoming video call" : "Incoming voice call";
    row.in_group = chat && chat->kind == ChatKind::Group;
    if (row.in_group)
        row.line += " · " + one_line(chat->title);
    return row;
}

} // namespace

Calls::Calls(AppModel& app, bool scripted) : m_app(&app), m_scripted(scripted) {
    m_end_time.setSingleShot(true);
    connect(&m_end_time, &QTimer::timeout, this, &Calls::closeEnd);
    app.follow(this, [this](const events::CallOffered&) { read(); });
    app.follow(this, [this](const events::CallStarted&) { read(); });
    app.follow(this, [this](const events::CallConnected&) { read(); });
    app.follow(this, [this](const events::CallChanged&) { read(); });
    app.follow(this, [this](const events::PeerJoined&) { read(); });
    app.follow(this, [this](const events::PeerLeft&) { read(); });
    app.follow(this, [this](const events::MicChanged&) { read(); });
    app.follow(this, [this](const events::MediaChanged&) { read(); });
    app.follow(this, [this](const events::CallNotice&) { read(); });
    app.follow(this, [this](const events::CallEnded& end) { on(end); });
    app.follow(this, [this](const events::VoiceChannelChanged&) {
        read_voice_channel();
        read();
    });
    connect(&app, &AppModel::refreshed, this, &Calls::read_all);
    read_all();
}

Calls::~Calls() {
    if (m_ring)
        sound_player().stop_ring();
}

/// Keeps a call that has ended until the event about its end arrives, because only that says why.
void Calls::read() {
    const auto call = views::call(m_app->messenger());
    if (call && (!m_call || m_call->call().id == call->id))
        show(call);
    show(views::ringing_call(m_app->messenger()));
}

void Calls::read_all() {
    read_voice_channel();
    show(views::call(m_app->messenger()));
    show(views::ringing_call(m_app->messenger()));
}

void Calls::show(const std::optional<Call>& call) {
    if (call && m_call && m_call->call().id == call->id) {
        m_call->show(*call);
    } else if (call || m_call) {
        auto old =
            std::exchange(m_call, call ? std::make_unique<RunningCall>(*m_app, *call, m_scripted) : nullptr);
        Q_EMIT callChanged();
        if (old) // its views use it until they are deleted
            old.release()->deleteLater();
    }
    update_ring();
}

void Calls::show(const std::optional<RingingCall>& ringing) {
    const bool rang = rings();
    std::vector<RingingRow> rows;
    if (ringing && ringing->id != m_decided)
        rows.push_back(row_of(*ringing, m_app->chat(ringing->conversation)));
    m_ringing.show(std::move(rows));
    update_ring();
    if (rings() != rang)
        Q_EMIT ringingChanged();
}

void Calls::read_voice_channel() {
    m_voice_channel = views::current_voice_channel(m_app->messenger()).value_or("");
    m_voice_channel_muted =
        !m_voice_channel.empty() && views::voice_channel(m_app->messenger(), m_voice_channel).muted;
    Q_EMIT voiceChannelChanged();
}

QString Calls::voice_channel_title() const {
    const ChatEntry* chat = m_app->chat(m_voice_channel);
    return chat ? one_line(chat->title) : "Voice channel";
}

std::optional<OwnSound> Calls::wanted_ring() const {
    if (rings())
        return OwnSound::IncomingCall;
    if (!m_call)
        return {};
    const Call& call = m_call->call();
    const bool waits = call.outgoing && !call.connected_at && call.members.empty() && call.conversation;
    return waits ? std::optional(OwnSound::Calling) : std::nullopt;
}

void Calls::update_ring() {
    const auto wanted = wanted_ring();
    if (std::exchange(m_ring, wanted) == wanted)
        return;
    if (wanted)
        sound_player().ring(*wanted);
    else
        sound_player().stop_ring();
}

void Calls::on(const events::CallEnded& end) {
    if (end.call == m_decided)
        m_decided.clear();
    // A call may end before it was ever shown, for example because the other person is busy.
    const auto ended =
        m_call && m_call->call().id == end.call ? m_call->call() : views::ended_call(m_app->messenger());
    if (!ended || ended->id != end.call) {
        read();
        return;
    }
    read_all();
    show_end(*ended, end);
}

void Calls::show_end(const Call& call, const events::CallEnded& end) {
    using Reason = events::CallEnded::Reason;
    const bool refused =
        end.reason == Reason::Declined || end.reason == Reason::Busy || end.reason == Reason::Ended;
    if (refused && call.outgoing && !call.connected_at)
        sound_player().play(OwnSound::Declined);
    const QString text = call_texts::end_of(call, end);
    if (text.isEmpty())
        return;
    m_end_text = text;
    m_end_chat = call.conversation ? *call.conversation : call.voice_channel.value_or("");
    time_end();
    Q_EMIT endChanged();
}

void Calls::set_end_stays(bool stays) {
    m_end_stays = stays;
    if (!m_end_text.isEmpty())
        time_end();
}

void Calls::time_end() {
    // The pointer may also rest there for hours.
    m_end_time.start(std::chrono::seconds(m_end_stays ? 15 : 4));
}

QString Calls::end_title() const {
    const ChatEntry* chat = m_app->chat(m_end_chat);
    return chat ? one_line(chat->title) : "Call";
}

void Calls::closeEnd() {
    m_end_time.stop();
    m_end_text.clear();
    Q_EMIT endChanged();
}

void Calls::set_shown(bool shown) {
    if (!shown && m_call)
        m_call->stage()->set_expanded(false);
    if (std::exchange(m_shown, shown) != shown)
        Q_EMIT shownChanged();
}

/// Begins one call at a time: a second click means the same call.
void Calls::begin(const QString& chat, const std::function<Operation<>(Messenger&, std::string)>& call,
                  QString (*failure)(const MessengerError&)) {
    if (std::exchange(m_beginning, true))
        return;
    when_done(call(m_app->messenger(), chat.toStdString()), this,
              [this, chat, failure](const Result<>& begun) {
                  m_beginning = false;
                  read();
                  if (!begun)
                      Q_EMIT failed(chat, failure(begun.error()));
              });
}

void Calls::start(const QString& chat, bool server) {
    // Without a connection, the call would ring nobody.
    if (m_app->link() != AppModel::Connected)
        return void(Q_EMIT failed(chat, call_texts::start_failure(MessengerError::Offline)));
    // If the group is already in a call, joins that one: a second call would ring everybody.
    const auto running = views::group_calls(m_app->messenger());
    if (!server && std::ranges::count(running, chat.toStdString(), &GroupCall::conversation) > 0)
        return join(chat);
    set_shown(server);
    const auto road = server ? operations::CallRoad::Server : operations::CallRoad::Direct;
    const auto call = [road](Messenger& messenger, std::string conversation) {
        return operations::start_call(messenger, std::move(conversation), road);
    };
    begin(chat, call, call_texts::start_failure);
}

void Calls::answer(const QString& call) {
    const QString chat = rings() ? m_ringing.rows().front().chat : QString();
    m_decided = call.toStdString();
    Q_EMIT answered(call);
    set_shown(false);
    show(std::optional<RingingCall>());
    when_done(operations::answer_call(m_app->messenger(), m_decided), this,
              [this, chat](const Result<>& answered) {
                  m_decided.clear();
                  if (answered)
                      return;
                  read(); // the call may still be ringing
                  if (answered.error().kind() != MessengerError::NoCall)
                      Q_EMIT failed(chat, call_texts::join_failure(answered.error()));
              });
}

void Calls::decline(const QString& call) {
    m_decided = call.toStdString();
    Q_EMIT answered(call);
    show(std::optional<RingingCall>());
    when_done(operations::decline_call(m_app->messenger(), m_decided), this,
              [this](const Result<>& declined) {
                  m_decided.clear();
                  if (!declined)
                      read();
              });
}

bool Calls::answerRinging() {
    if (!rings())
        return false;
    answer(m_ringing.rows().front().call);
    return true;
}

void Calls::join(const QString& chat) { begin(chat, operations::join_call, call_texts::join_failure); }

void Calls::joinVoiceChannel(const QString& group) {
    set_shown(false); // the previous call may have been shown
    begin(group, operations::join_voice_channel, call_texts::channel_failure);
}

void Calls::leaveVoiceChannel() { operations::leave_voice_channel(m_app->messenger()); }

void Calls::muteVoiceChannel(bool muted) { operations::set_microphone(m_app->messenger(), !muted); }

} // namespace velmo
