#include "app/chat/chat_calls.h"

#include "app/calls/calls.h"
#include "app/locale/dates.h"
#include "app/locale/texts.h"

namespace velmo {

void ChatCalls::componentComplete() {
    AppModel& app = m_view->app();
    connect(m_view, &ChatView::chatChanged, this, &ChatCalls::read);
    connect(m_view->group(), &Group::changed, this, &ChatCalls::read);
    connect(&app, &AppModel::refreshed, this, &ChatCalls::read);
    connect(m_view->home().calls(), &Calls::callChanged, this, &ChatCalls::read);
    connect(m_view->home().calls(), &Calls::ringingChanged, this, &ChatCalls::read);
    app.follow(this, [this](const events::CallsChanged&) { read(); });
    app.follow(this, [this](const events::VoiceChannelChanged&) { read(); });
    read();
}

void ChatCalls::read() {
    const Messenger& messenger = m_view->messenger();
    const std::string chat = m_view->chat().toStdString();
    const Group& group = *m_view->group();
    const RunningCall* own = m_view->home().calls()->call();
    const auto calls = views::group_calls(messenger);
    const auto other = std::ranges::find_if(calls, [&](const GroupCall& call) {
        return call.conversation == chat && (!own || own->call().id != call.id);
    });
    m_has_channel = group.exists() && !group.left();
    m_call_line = other == calls.end() || !m_has_channel ? QString() : describe(*other);
    m_channel = m_has_channel ? views::voice_channel(messenger, chat) : VoiceChannel();
    Q_EMIT changed();
}

QString ChatCalls::describe(const GroupCall& call) const {
    const auto& ringing = m_view->home().calls()->ringing()->rows();
    const QString caller =
        call.caller == m_view->app().account().toStdString() ? "You" : name_of(call.caller);
    if (!ringing.empty() && ringing.front().call.toStdString() == call.id)
        return caller + " is calling the group";
    return caller + " started it at " + locale::format_time(call.since);
}

QString ChatCalls::channel_line() const {
    if (m_channel.joined || m_channel.members.empty())
        return {};
    QStringList names;
    for (const AccountId& account : m_channel.members)
        names += name_of(account);
    return names.join(", ") + (names.size() == 1 ? " is there" : " are there");
}

QString ChatCalls::name_of(const AccountId& account) const {
    const QString name = one_line(m_view->nameOf(QString::fromStdString(account)).toStdString());
    return name.isEmpty() ? "Someone" : in_its_own_direction(name);
}

} // namespace velmo
