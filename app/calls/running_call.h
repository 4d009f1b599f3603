#pragma once
#include "app/calls/call_chat.h"
#include "app/calls/call_device_menu.h"
#include "app/calls/call_stage.h"
#include "app/calls/call_tiles.h"
#include "app/calls/call_videos.h"
#include "app/calls/screen_share.h"
#include "app/calls/sound_share.h"

namespace velmo {

/// What the window shows about a call as a whole.
struct CallState {
    Q_GADGET
    Q_PROPERTY(QString title MEMBER title)
    Q_PROPERTY(QString chat MEMBER chat)
    Q_PROPERTY(QString link MEMBER link)
    Q_PROPERTY(int others MEMBER others)
    Q_PROPERTY(QString other MEMBER other)
    Q_PROPERTY(bool onAir MEMBER on_air)
    Q_PROPERTY(bool calling MEMBER calling)
    Q_PROPERTY(bool deserted MEMBER deserted)
    Q_PROPERTY(bool server MEMBER server)
    Q_PROPERTY(bool voiceChannel MEMBER voice_channel)
    Q_PROPERTY(bool inChat MEMBER in_chat)
    Q_PROPERTY(bool host MEMBER host)
    Q_PROPERTY(bool locked MEMBER locked)
    Q_PROPERTY(bool reconnecting MEMBER reconnecting)
    Q_PROPERTY(bool mic MEMBER mic)
    Q_PROPERTY(bool camera MEMBER camera)
    Q_PROPERTY(bool screen MEMBER screen)
    Q_PROPERTY(bool sharesWindow MEMBER shares_window)
    Q_PROPERTY(bool sound MEMBER sound)
    Q_PROPERTY(QString soundApp MEMBER sound_app)
    Q_PROPERTY(bool lacksMicrophone MEMBER lacks_microphone)

public:
    QString title;           ///< the title of its chat
    QString chat;            ///< the chat that it belongs to; empty for calls by link
    QString link;            ///< lets others join; may be empty
    double connected_at = 0; ///< milliseconds since 1970; 0 until somebody else is present
    int others = 0;
    QString other;         ///< the name of the other person if there is exactly one; otherwise empty
    bool on_air = false;   ///< somebody is present and can be heard
    bool calling = false;  ///< the user called the others, and nobody has joined yet
    bool deserted = false; ///< everybody else has left, and others may still join
    bool server = false;
    bool voice_channel = false;
    bool in_chat = false; ///< it was started from a chat
    bool host = false;
    bool locked = false;
    bool reconnecting = false; ///< the connection was lost and is being re-established
    bool mic = true;
    bool camera = false;
    bool screen = false;
    bool shares_window = false; ///< rather than a whole screen
    bool sound = false;
    QString sound_app;             ///< the program whose sound is shared; empty if it is that of the whole PC
    bool lacks_microphone = false; ///< the user isn't muted, but still can't be heard

    bool operator==(const CallState&) const = default;
};

/// The call that the user is in, as the window shows it. This object lives as long as the call, along with
/// everything that belongs to it, so late results of earlier requests are ignored.
class RunningCall : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("there is one while the user is in a call")
    Q_PROPERTY(velmo::CallState state READ state NOTIFY stateChanged)
    Q_PROPERTY(CallTiles* tiles READ tiles CONSTANT)
    Q_PROPERTY(CallStage* stage READ stage CONSTANT)
    Q_PROPERTY(CallVideos* videos READ videos CONSTANT)
    Q_PROPERTY(CallChat* chat READ chat CONSTANT)
    Q_PROPERTY(ScreenShare* screenShare READ screen_share CONSTANT)
    Q_PROPERTY(SoundShare* soundShare READ sound_share CONSTANT)
    Q_PROPERTY(CallDeviceMenu* devices READ devices CONSTANT)
    /// The camera is being opened or closed.
    Q_PROPERTY(bool cameraBusy READ camera_busy NOTIFY cameraBusyChanged)
    /// A short line that disappears by itself; empty if there is none.
    Q_PROPERTY(QString notice READ notice NOTIFY noticeChanged)
    /// A warning from the server; empty if there is none.
    Q_PROPERTY(QString warning READ warning NOTIFY warningChanged)

public:
    RunningCall(AppModel& app, const Call& call, bool scripted);

    const Call& call() const { return m_call; }
    void show(const Call& call);

    const CallState& state() const { return m_state; }
    CallTiles* tiles() { return &m_tiles; }
    CallStage* stage() { return &m_stage; }
    CallVideos* videos() { return &m_videos; }
    CallChat* chat() { return &m_chat; }
    ScreenShare* screen_share() { return &m_screen_share; }
    SoundShare* sound_share() { return &m_sound_share; }
    CallDeviceMenu* devices() { return &m_devices; }
    bool camera_busy() const { return m_camera_busy; }
    const QString& notice() const { return m_notice; }
    const QString& warning() const { return m_warning; }

    Q_INVOKABLE void setMicrophone(bool on);
    Q_INVOKABLE void setCamera(bool on);
    Q_INVOKABLE void setLocked(bool locked);
    Q_INVOKABLE void leave();
    Q_INVOKABLE void endForEveryone();
    Q_INVOKABLE void remove(const QString& peer);
    /// How loud somebody is played, from 0 to 2, and the sound they share, from 0 to 1.
    Q_INVOKABLE void setVolume(const QString& peer, double volume);
    Q_INVOKABLE void setSoundVolume(const QString& peer, double volume);
    /// Whether files that they send are saved automatically.
    Q_INVOKABLE bool savesFilesOf(const QString& account) const;
    Q_INVOKABLE void saveFilesOf(const QString& account, bool on);
    Q_INVOKABLE void copyLink();
    Q_INVOKABLE QString nameOf(const QString& peer) const;
    Q_INVOKABLE QString lengthAt(double time) const;
    void tell(const QString& text);

Q_SIGNALS:
    void stateChanged();
    void cameraBusyChanged();
    void noticeChanged();
    void warningChanged();

private:
    template <class Event, class Callback> void follow(Callback callback);
    void follow_events();
    void on(const events::CallNotice& notice);
    /// Waits a moment to combine changes, because each reading loads all lines again.
    void read_chat_soon();
    void read_chat();
    void show_state();
    void report_volume(const QString& peer, bool sound, double volume) const;

    AppModel* m_app;
    bool m_scripted;
    Call m_call;
    CallState m_state;
    CallTiles m_tiles;
    CallStage m_stage;
    CallVideos m_videos;
    CallChat m_chat;
    ScreenShare m_screen_share;
    SoundShare m_sound_share;
    CallDeviceMenu m_devices;
    bool m_camera_busy = false;
    QString m_notice;
    QTimer m_notice_time;
    QTimer m_chat_pause;
    QString m_warning;
};

} // namespace velmo
