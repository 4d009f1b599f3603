#pragma once
#include "app/model/app_model.h"
#include "app/model/errand.h"
#include "app/model/row_list.h"
#include "messenger/call_media.h"
#include "messenger/calls.h"

#include <QImage>

namespace velmo {

/// A screen or window that the user can share.
struct ShareSource {
    Q_GADGET
    Q_PROPERTY(QString id MEMBER id)
    Q_PROPERTY(QString title MEMBER title)
    Q_PROPERTY(bool window MEMBER window)
    Q_PROPERTY(QImage picture MEMBER picture)

public:
    QString id;
    QString title;
    bool window = false;
    QImage picture; ///< null until it has been loaded

    const QString& key() const { return id; }
    bool operator==(const ShareSource& other) const {
        return id == other.id && title == other.title && window == other.window &&
               picture.cacheKey() == other.picture.cacheKey();
    }
};

/// A person who can see the user's shared screen, and how well it reaches them.
struct ScreenViewer {
    Q_GADGET
    Q_PROPERTY(QString name MEMBER name)
    Q_PROPERTY(QString status MEMBER status)
    Q_PROPERTY(int state MEMBER state)

public:
    enum State { Fine, AtLimit, Limited, Closed };
    Q_ENUM(State)

    std::string peer;
    QString name;
    QString status;
    int state = Fine;

    const std::string& key() const { return peer; }
    bool operator==(const ScreenViewer&) const = default;
};

/// What the user's shared screen looks like to others in a call, and how well shared screens are transmitted.
class ScreenShare : public Errand {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the call has it")
    /// What can be shared, as rows of ShareSource. Filled while the user is choosing.
    Q_PROPERTY(QAbstractItemModel* sources READ sources CONSTANT)
    Q_PROPERTY(int screenCount READ screen_count NOTIFY sourcesChanged)
    Q_PROPERTY(int windowCount READ window_count NOTIFY sourcesChanged)
    /// The list is being loaded.
    Q_PROPERTY(bool looking READ looking NOTIFY sourcesChanged)
    /// The longest side of the transmitted picture, and frames per second.
    Q_PROPERTY(int size READ size NOTIFY changed)
    Q_PROPERTY(int rate READ rate NOTIFY changed)
    /// Both as text.
    Q_PROPERTY(QString quality READ quality NOTIFY changed)
    /// Rows of ScreenViewer. Only for direct calls.
    Q_PROPERTY(QAbstractItemModel* viewers READ viewers CONSTANT)

public:
    ScreenShare(AppModel& app, bool scripted);

    RowList<ShareSource>* sources() { return &m_sources; }
    int screen_count() const;
    int window_count() const;
    bool looking() const { return m_looking; }
    int size() const { return m_quality.size; }
    int rate() const { return m_quality.rate; }
    QString quality() const;
    RowList<ScreenViewer>* viewers() { return &m_viewers; }
    const std::map<std::string, PeerStats>& stats() const { return m_stats; }

    void show_call(const Call& call);
    void on(const events::Watching& watching);

    /// Loads what can be shared: names come first, pictures as they are ready.
    Q_INVOKABLE void look();
    /// The user has chosen or cancelled.
    Q_INVOKABLE void forgetSources();
    Q_INVOKABLE void share(const QString& source);
    /// Continues sharing the same screen or window in another quality.
    Q_INVOKABLE void setQuality(int size, int rate);
    Q_INVOKABLE void stop();
    void share(const QString& source, std::optional<ScreenQuality> quality);

    /// "1080p · up to 6.2 Mbit/s"
    Q_INVOKABLE QString sizeLine(int size) const;
    Q_INVOKABLE QString rateLine(int rate) const;

Q_SIGNALS:
    void sourcesChanged();
    /// A short line for the user.
    void told(const QString& text);

private:
    void take_sources(const std::vector<ScreenSource>& sources);
    void read_quality();
    void ask_for_stats();
    void show_viewers();

    AppModel* m_app;
    bool m_scripted;
    Call m_call;
    ScreenQuality m_quality;
    RowList<ShareSource> m_sources;
    int m_look = 0; ///< counts the requests, so that late results of earlier ones can be ignored
    bool m_looking = false;
    std::set<std::string> m_closed_by;
    std::map<std::string, PeerStats> m_stats;
    RowList<ScreenViewer> m_viewers;
    QTimer m_stats_time;
};

} // namespace velmo
