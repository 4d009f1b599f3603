/*
 * Turns call events into desktop notifications, and clicks on those notifications back into
 * actions. A tag links the two directions: a prefix plus the id of a call or conversation, set
 * when the alert is shown, used again to remove it, and taken apart in follow. The alert for an
 * incoming call is removed once that call is answered, joined or ended. The alert for a missed
 * call carries the conversation's id, since calling back needs the chat and not the old call.
 */
#include "app/home/call_alerts.h"

#include "app/calls/calls.h"
#include "app/locale/texts.h"
#include "app/model/report.h"
#include "app/photos/photo_cropper.h"
#include "messenger/own_account.h"

namespace velmo {
namespace {

/// Prefixes for the tags. No chat ID begins like this.
const QString ringing = "call|";
const QString missed = "missed|";

QString tag_of(const QString& kind, const std::string& id) { return kind + QString::fromStdString(id); }

/// Describes the caller and the kind of call, as far as the settings for notifications allow.
Notification describe(const Messenger& messenger, const std::string& caller, const char* what, bool video) {
    // Without previews the text gives away neither the caller nor whether it was a video call: the
    // body is just "Incoming call" or "Missed call".
    if (views::notify_preview(messenger) == NotifyPreview::None)
        return {.tag = {}, .title = "velmo", .body = QString(what) + " call"};
    const QString name = one_line(caller);
    return {.tag = {},
            .title = name.isEmpty() ? "Someone" : name,
            .body = QString(what) + (video ? " video call" : " call")};
}

} // namespace

CallAlerts::CallAlerts(Home& home, Notifications& desktop) : m_home(&home), m_desktop(&desktop) {
    home.app()->follow(this, [this](const events::CallOffered& call) { on(call); });
    home.app()->follow(this, [this](const events::MissedCall& call) { on(call); });
    home.app()->follow(
        this, [this](const events::CallEnded& call) { m_desktop->remove(tag_of(ringing, call.call)); });
    // The call was answered, for example in the window.
    connect(home.calls(), &Calls::answered, this,
            [this](const QString& call) { m_desktop->remove(ringing + call); });
    // The call was joined from the group's chat.
    connect(home.calls(), &Calls::callChanged, this, [this] {
        // The signal brings no id, so the running call is looked up. There may be none, as when a
        // call has just finished.
        if (const RunningCall* call = m_home->calls()->call())
            m_desktop->remove(tag_of(ringing, call->call().id));
    });
}

void CallAlerts::on(const events::CallOffered& call) {
    // A picture across the whole window hides the call's bar.
    const bool seen = m_home->watched() && !m_home->picture().isValid() && !m_home->cropper()->is_shown();
    // A scripted run gets the alert even if the window is being watched, so that show can report
    // it.
    if (seen && !m_home->scripted())
        return;
    const Messenger& messenger = m_home->app()->messenger();
    const auto offered = views::ringing_call(messenger);
    // The call may have stopped ringing by the time the event arrives, or another may be ringing
    // instead. An alert for it would offer buttons for the wrong moment.
    if (!offered || offered->id != call.call)
        return;
    Notification alert = describe(messenger, offered->caller_name, "Incoming", call.video);
    alert.tag = tag_of(ringing, call.call);
    alert.buttons = {{"accept", "Accept"}, {"decline", "Decline"}};
    alert.urgent = true;
    show(alert, "call", call.call);
}

void CallAlerts::on(const events::MissedCall& call) {
    const ChatEntry* chat = m_home->app()->chat(call.conversation);
    if (chat && chat->muted)
        return;
    const Messenger& messenger = m_home->app()->messenger();
    Notification alert =
        describe(messenger, views::caller_name(messenger, call.caller), "Missed", call.video);
    // The addition would reveal more than the settings allow when previews are off, so it is left
    // out then.
    if (call.busy && views::notify_preview(messenger) != NotifyPreview::None)
        alert.body += " (you were in another call)";
    alert.tag = tag_of(missed, call.conversation);
    alert.buttons = {{"call-back", "Call Back"}};
    show(alert, "missed", call.conversation);
}

void CallAlerts::show(const Notification& notification, const char* kind, const std::string& id) {
    if (m_home->scripted())
        report({{"notify", json::Object{{kind, id},
                                        {"title", notification.title.toStdString()},
                                        {"body", notification.body.toStdString()}}}});
    m_desktop->show(notification);
}

bool CallAlerts::follow(const QString& tag, const QString& action, const QByteArray& activation_token) {
    if (tag.startsWith(ringing)) {
        const QString call = tag.sliced(ringing.size());
        // Declining doesn't emit followed, so the window stays where it is.
        if (action == "decline") {
            m_home->calls()->decline(call);
            return true;
        }
        // Any action other than the two buttons, such as a plain click, leaves the call ringing
        // and leads into the window.
        if (action == "accept")
            m_home->calls()->answer(call);
        Q_EMIT followed(activation_token);
        return true;
    }
    if (!tag.startsWith(missed))
        return false;
    const QString chat = tag.sliced(missed.size());
    // The chat may have been deleted since the alert appeared. The click still counts as handled,
    // because the tag was about a call.
    if (m_home->app()->chat(chat.toStdString())) {
        m_home->openChat(chat);
        if (action == "call-back")
            m_home->calls()->start(chat, false);
        Q_EMIT followed(activation_token);
    }
    return true;
}

} // namespace velmo
