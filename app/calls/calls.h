#pragma once
#include "app/calls/running_call.h"
#include "platform/sound/own_sounds.h"

#include <functional>

namespace velmo {

/// A call that is waiting for the user's answer.
struct RingingRow {
    Q_GADGET
    Q_PROPERTY(QString call MEMBER call)
    Q_PROPERTY(QString caller MEMBER caller)
    Q_PROPERTY(QString name MEMBER name)
    Q_PROPERTY(QString line MEMBER line)
    Q_PROPERTY(bool video MEMBER video)
    Q_PROPERTY(bool inGroup MEMBER in_group)

public:
    QString call;
    QString chat;
    QString caller; ///< their account
    QString name;
    QString line; ///< describes the kind of call, and its group
    bool video = false;
    bool in_group = false;

    const QString& key() const { return call; }
    bool operator==(const RingingRow&) const = default;
};

/// The account's calls: the ringing one, the one that the user is in, and how the last one ended. Follows the
/// messenger and plays the ringtones.
class Calls : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the home has it")
    /// Rows of RingingRow, at most one.
    Q_PROPERTY(QAbstractItemModel* ringing READ ringing CONSTANT)
    /// Null if there is none.
    Q_PROPERTY(RunningCall* call READ call NOTIFY callChanged)
    /// Whether the call's screen is shown rather than only its bar.
    Q_PROPERTY(bool shown READ shown WRITE set_shown NOTIFY shownChanged)
    /// Why the last call ended, and in which chat. Shown for a few seconds, otherwise empty.
    Q_PROPERTY(QString endText READ end_text NOTIFY endChanged)
    Q_PROPERTY(QString endTitle READ end_title NOTIFY endChanged)
    /// Whether it stays a little longer: the pointer is over buttons that would move.
    Q_PROPERTY(bool endStays MEMBER m_end_stays WRITE set_end_stays)
    /// The group whose voice channel the user is in, and its title; empty if there is none.
    Q_PROPERTY(QString voiceChannel READ voice_channel NOTIFY voiceChannelChanged)
    Q_PROPERTY(QString voiceChannelTitle READ voice_channel_title NOTIFY voiceChannelChanged)
    Q_PROPERTY(bool voiceChannelMuted READ voice_channel_muted NOTIFY voiceChannelChanged)

public:
    /// While a script operates the window, anything that would have an effect outside of it is only reported.
    Calls(AppModel& app, bool scripted);
    ~Calls() override;

    RowList<RingingRow>* ringing() { return &m_ringing; }
    bool rings() const { return !m_ringing.rows().empty(); }
    RunningCall* call() const { return m_call.get(); }
    bool shown() const { return m_shown; }
    void set_shown(bool shown);
    const QString& end_text() const { return m_end_text; }
    void set_end_stays(bool stays);
    QString end_title() const;
    QString voice_channel() const { return QString::fromStdString(m_voice_channel); }
    QString voice_channel_title() const;
    bool voice_channel_muted() const { return m_voice_channel_muted; }

    /// Shows this call instead of the previous one.
    void show(const std::optional<Call>& call);
    void show(const std::optional<RingingCall>& ringing);

    /// Calls everybody in a chat, directly or through the server.
    Q_INVOKABLE void start(const QString& chat, bool server);
    Q_INVOKABLE void answer(const QString& call);
    Q_INVOKABLE void decline(const QString& call);
    /// Answers the ringing call. Returns false if there is none.
    Q_INVOKABLE bool answerRinging();
    /// Joins the call that a group is in.
    Q_INVOKABLE void join(const QString& chat);
    Q_INVOKABLE void closeEnd();
    Q_INVOKABLE void joinVoiceChannel(const QString& group);
    Q_INVOKABLE void leaveVoiceChannel();
    Q_INVOKABLE void muteVoiceChannel(bool muted);

Q_SIGNALS:
    void callChanged();
    void shownChanged();
    void endChanged();
    void voiceChannelChanged();
    /// A call has started or stopped ringing.
    void ringingChanged();
    /// The user has answered or declined this call, here or elsewhere.
    void answered(const QString& call);
    /// Why something failed, for the chat in which the user attempted it.
    void failed(const QString& chat, const QString& text);

private:
    void begin(const QString& chat, const std::function<Operation<>(Messenger&, std::string)>& call,
               QString (*failure)(const MessengerError&));
    void on(const events::CallEnded& end);
    void read();
    void read_all();
    void read_voice_channel();
    void update_ring();
    /// The ringtone that should be playing now.
    std::optional<OwnSound> wanted_ring() const;
    void show_end(const Call& call, const events::CallEnded& end);
    void time_end();

    AppModel* m_app;
    bool m_scripted;
    RowList<RingingRow> m_ringing;
    std::string m_decided; ///< the call that the user has just answered or declined
    bool m_beginning = false;
    std::unique_ptr<RunningCall> m_call;
    bool m_shown = false;
    std::optional<OwnSound> m_ring;
    QString m_end_text;
    std::string m_end_chat;
    QTimer m_end_time;
    bool m_end_stays = false;
    std::string m_voice_channel;
    bool m_voice_channel_muted = false;
};

} // namespace velmo
