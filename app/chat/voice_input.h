#pragma once
#include "messenger/voice.h"

#include <QObject>
#include <QTimer>
#include <QtQml/qqmlregistration.h>

namespace velmo {

class ChatView;

/// The voice note that the user records in the open chat, in the place of what they would write. It belongs
/// to its chat, like a draft: elsewhere the microphone is off, and whoever comes back may still send what was
/// recorded. RecordingStrip.qml draws it.
class VoiceInput : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the chat view has one")
    Q_PROPERTY(State state READ state NOTIFY changed)
    /// The microphone is being switched on. That may take some seconds.
    Q_PROPERTY(bool starting READ is_starting NOTIFY changed)
    /// How long the note is, such as "0:07".
    Q_PROPERTY(QString time READ time NOTIFY changed)
    /// How loud it was since the last change, from 0 to 1.
    Q_PROPERTY(double level READ level NOTIFY changed)

public:
    enum State {
        Recording,
        Stopped, ///< the microphone went off by itself, and the note can still be sent
        Paused,  ///< the user was elsewhere meanwhile, and may send it now
        Idle
    };
    Q_ENUM(State)

    explicit VoiceInput(ChatView& view);

    State state() const { return m_state; }
    bool is_starting() const { return m_starting; }
    QString time() const;
    double level() const { return m_level; }

    /// Another chat is open.
    void open(const QString& chat);
    /// Switches the microphone off: nobody sees that it is on.
    void put_aside();
    /// That chat is gone, and its note with it.
    void forget(const QString& chat);

    /// Records in the open chat, and throws away what was recorded before.
    Q_INVOKABLE void start();
    /// Sends the note to its chat. When the composer holds an answer, the note is the answer.
    Q_INVOKABLE void send();
    /// Throws the note away, also while the microphone is being switched on. False when there is nothing.
    Q_INVOKABLE bool cancel();
    /// Ends the recording as if the microphone had.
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
    int m_attempt = 0; ///< counts them: answers to earlier ones don't matter any more
    double m_seconds = 0;
    double m_level = 0;
    QTimer m_ticker; ///< while the microphone is on
};

} // namespace velmo
