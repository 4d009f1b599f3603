#pragma once
#include "app/calls/screen_zoom.h"
#include "app/calls/tile_grid.h"
#include "messenger/calls.h"

#include <QString>

#include <optional>
#include <set>
#include <vector>

namespace velmo {

class Messenger;

/// What of a call is shown large: the tile or the shared screen that the user has chosen, or else the screen
/// that was shared last. The user may close shared screens; these aren't sent here.
class CallStage : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the call has it")
    /// The call fills the window's height, and the chat gives way.
    Q_PROPERTY(bool expanded READ expanded WRITE set_expanded NOTIFY changed)
    /// Whose tile or screen fills all of the call. Empty without one.
    Q_PROPERTY(QString largePeer READ large_peer NOTIFY changed)
    Q_PROPERTY(bool largeScreen READ is_large_screen NOTIFY changed)
    /// Whose shared screen is shown. Empty without one.
    Q_PROPERTY(QString screen READ screen NOTIFY changed)
    /// How its owner is called.
    Q_PROPERTY(QString sharer READ sharer NOTIFY changed)
    /// Of whom the user has closed the screen that they share.
    Q_PROPERTY(QStringList closed READ closed NOTIFY changed)
    /// Of that screen.
    Q_PROPERTY(ScreenZoom* zoom READ zoom CONSTANT)

public:
    explicit CallStage(Messenger& messenger) : m_messenger(&messenger) {}

    void show_call(const Call& call);
    void take(const events::MediaChanged& media);

    bool expanded() const { return m_expanded; }
    void set_expanded(bool expanded);
    QString large_peer() const { return m_large ? QString::fromStdString(m_large->peer) : QString(); }
    bool is_large_screen() const { return m_large && m_large->screen; }
    QString screen() const { return QString::fromStdString(m_screen); }
    QString sharer() const;
    QStringList closed() const;
    ScreenZoom* zoom() { return &m_zoom; }

    Q_INVOKABLE void enlarge(const QString& peer, bool screen);
    /// Gives up what is shown large. False when nothing is.
    Q_INVOKABLE bool restore();
    /// Opens somebody's shared screen, or closes it.
    Q_INVOKABLE void watch(const QString& peer, bool on);
    /// False when no screen is shown.
    Q_INVOKABLE bool zoomScreen(velmo::ScreenZoom::Step step);

    /// What all tiles take then: more than the room has, when there are too many.
    Q_INVOKABLE qreal heightOf(int count, QSizeF room, bool upright) const {
        return TileGrid::fit(room, count, upright).height(count);
    }
    /// The place of a tile when all of them share a room.
    Q_INVOKABLE QRectF placeOf(int tile, int count, QSizeF room, bool upright) const {
        return TileGrid::fit(room, count, upright).place(tile, room, count);
    }

Q_SIGNALS:
    void changed();

private:
    struct Large {
        std::string peer;
        bool screen;
        bool expanded_before;
    };
    bool can_be_large(const Large& large) const;
    bool shares(const std::string& peer) const;
    std::string newest_screen() const;
    void update();

    Messenger* m_messenger;
    Call m_call;
    bool m_expanded = false;
    std::optional<Large> m_large;
    std::vector<std::string> m_sharers; ///< in the order in which they began
    std::set<std::string> m_closed;
    std::string m_screen;
    ScreenZoom m_zoom;
};

} // namespace velmo
