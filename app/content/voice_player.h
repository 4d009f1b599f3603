#pragma once
#include "app/content/chat_file.h"
#include "app/model/app_model.h"
#include "messenger/voice.h"

#include <QHash>
#include <QTimer>

#include <optional>

namespace velmo {

/// Plays the voice notes of chats, one at a time. A stopped note continues from where it was. Messages show
/// their position through a VoiceProgress.
class VoicePlayer : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the chat view has one")

public:
    VoicePlayer();

    /// Call this before anything else.
    void set_app(AppModel& app);

    /// Plays a note, or stops it if it is playing. If it isn't here, it is fetched first.
    Q_INVOKABLE void toggle(const velmo::ChatFile& file);
    /// Cancels a note that is about to play.
    void forget_wanted() { m_wanted.clear(); }

    /// The file that is playing; empty if there is none.
    const QString& playing() const { return m_playing; }
    /// The position at which a note is, or was stopped, in seconds.
    std::optional<double> position_of(const QString& file) const;
    /// The length in seconds of a note that was played before; otherwise 0.
    double length_of(const QString& file) const { return m_lengths.value(file); }

Q_SIGNALS:
    void changed();
    /// A note couldn't be played.
    void failed();
    /// A note of this length is about to play.
    void opened(const QString& file, double seconds);

private:
    void open(const QString& file);
    void play(const QString& file, VoiceNote note);
    void stop();
    void look();

    AppModel* m_app = nullptr;
    QString m_wanted; ///< the note that is being opened
    QString m_playing;
    double m_position = 0;
    QHash<QString, double> m_stopped; ///< positions of stopped notes
    QHash<QString, double> m_lengths;
    QTimer m_ticker; ///< runs while something is playing
};

/// The position of a voice note. Each message has its own:
///
///     VoiceProgress { player: view.voice; file: item.file }
class VoiceProgress : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(VoicePlayer* player READ player WRITE set_player NOTIFY changed REQUIRED)
    Q_PROPERTY(QVariant file READ file WRITE set_file NOTIFY changed REQUIRED)
    Q_PROPERTY(bool playing READ is_playing NOTIFY changed)
    /// "1:15", or "0:13 / 1:15" once it has been played.
    Q_PROPERTY(QString time READ time NOTIFY changed)
    /// From 0 to 1; negative for a note at its beginning.
    Q_PROPERTY(double fraction READ fraction NOTIFY changed)

public:
    using QObject::QObject;

    VoicePlayer* player() const { return m_player; }
    void set_player(VoicePlayer* player);
    QVariant file() const { return QVariant::fromValue(m_file); }
    void set_file(const QVariant& file);
    bool is_playing() const;
    QString time() const;
    double fraction() const;

Q_SIGNALS:
    void changed();

private:
    std::optional<double> position() const;
    double length() const;

    VoicePlayer* m_player = nullptr;
    ChatFile m_file;
};

} // namespace velmo
