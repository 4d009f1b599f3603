#pragma once
#include "messenger/voice.h"

#include <QObject>
#include <QTimer>
#include <QtQml/qqmlregistration.h>

namespace velmo {

class ChatView;

/// The voice note that the user is recording in the open chat. It belongs to that chat, like a draft: in
/// other chats the microphone is off, and on returning the recording can still be sent. RecordingStrip.qml
/// shows it.
class VoiceInput : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the chat view has one")
    Q_PROPERTY(State state READ state NOTIFY changed)
    /// The microphone is being switched on, which may take several seconds.
    Q_PROPERTY(bool starting READ is_starting NOTIFY changed)
    /// The length of the recording, such as "0:07".
    Q_PROPERTY(QString time READ time NOTIFY changed)
    /// The loudness since the last change, from 0 to 1.
    Q_PROPERTY(double level READ level NOTIFY changed)

public:
    enum State {
        Recording,
        Stopped, ///< the microphone stopped by itself, and the note can still be sent
        Paused,  ///< the user went to another chat or into a call, and can send it now
        Idle
    };
    Q_ENUM(State)

    explicit VoiceInput(ChatView& view);

    State state() const { return m_state; }
    bool is_starting() const { return m_starting; }
    QString time() const;
    double level() const { return m_level; }

    /// Another chat was opened.
    void open(const QString& chat);
    /// Switches the microphone off because nobody can see that it is on, or because a call begins.
    void put_aside();
    /// This chat was deleted, and the recording with it.
    void forget(const QString& chat);

    /// Starts recording in the open chat and discards any earlier recording.
    Q_INVOKABLE void start();
    /// Sends the note to its chat, as a reply if the composer contains one.
    Q_INVOKABLE void send();
    /// Discards the recording, even while the microphone is still being switched on. Returns false if there
    /// is none.
    Q_INVOKABLE bool cancel();
    /// Ends the recording as if the microphone had stopped by itself.
    void stop();

Q_SIGNALS:
    void changed();
    /// For scripts: "microphone stopped", "sent", "too short" or "failed".
    void told(const QString& what);

private:
    std::optional<VoiceRecording> recorded_in(const QString& chat) const;
    void set_state(State state);
    void switch_off(State state);
    void look();
    void take_up();

    ChatView* m_view;
    QString m_chat;
    State m_state = Idle;
    bool m_starting = false;
    int m_attempt = 0; ///< counts the attempts, so that answers to earlier ones are ignored
    double m_seconds = 0;
    double m_level = 0;
    QTimer m_ticker; ///< runs while the microphone is on
};

} // namespace velmo
