#pragma once
#include "app/model/row_list.h"
#include "messenger/calls.h"

#include <QDeadlineTimer>
#include <QObject>
#include <QTimer>

#include <map>

namespace velmo {

/// A person in a call as their tile shows them.
struct CallTile {
    Q_GADGET
    Q_PROPERTY(QString peer MEMBER peer)
    Q_PROPERTY(QString account MEMBER account)
    Q_PROPERTY(QString identity MEMBER identity)
    Q_PROPERTY(QString name MEMBER name)
    Q_PROPERTY(QString avatarName MEMBER avatar_name)
    Q_PROPERTY(QString caption MEMBER caption)
    Q_PROPERTY(QString soundApp MEMBER sound_app)
    Q_PROPERTY(bool own MEMBER own)
    Q_PROPERTY(bool mic MEMBER mic)
    Q_PROPERTY(bool camera MEMBER camera)
    Q_PROPERTY(bool screen MEMBER screen)
    Q_PROPERTY(bool sound MEMBER sound)
    Q_PROPERTY(double level MEMBER level)
    Q_PROPERTY(double volume MEMBER volume)
    Q_PROPERTY(double soundVolume MEMBER sound_volume)

public:
    QString peer;
    QString account;     ///< empty until they have proved who they are
    QString identity;    ///< determines the colours of their avatar
    QString name;        ///< "You" for the user
    QString avatar_name; ///< the name from which their avatar is drawn
    QString caption;     ///< what they have just said, as far as it was recognised
    QString sound_app;   ///< the program whose sound they share; may be empty
    bool own = false;
    bool mic = true;
    bool camera = false;
    bool screen = false;
    bool sound = false;
    double level = 0; ///< the loudness of their voice, from 0 to 1; it falls slowly
    double volume = 1;
    double sound_volume = 1;

    const QString& key() const { return peer; }
    bool operator==(const CallTile&) const = default;
};

/// The people in a call: the user, followed by the others in the order they joined.
class CallTiles : public RowList<CallTile> {
public:
    /// The user's own account and name.
    CallTiles(QString account, QString name);

    void show_call(const Call& call);
    void on(const events::Levels& levels);
    void on(const events::Speaking& speaking);
    void on(const events::Caption& caption);

    const CallTile* find(const QString& peer) const;

private:
    struct Voice {
        float level = 0;
        bool speaking = false;
        double shown = 0;
    };
    struct Words {
        QString text;
        std::optional<QDeadlineTimer> end{}; ///< when the caption disappears, once it can't change any more
    };
    double shown_level(const std::string& peer, bool mic) const;
    QString caption_of(const std::string& peer, bool mic) const;
    void show_voices();

    QString m_account;
    QString m_name;
    std::string m_own_peer;
    std::map<std::string, Voice> m_voices;
    std::map<std::string, Words> m_captions;
    QTimer m_caption_end;
};

} // namespace velmo
