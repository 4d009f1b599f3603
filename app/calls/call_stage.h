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

/// What is shown large in a call: the tile or shared screen that the user has chosen, otherwise the screen
/// that was shared last. The user can close shared screens, which are then not transmitted to this PC.
class CallStage : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the call has it")
    /// The call fills the height of the window and hides the chat.
    Q_PROPERTY(bool expanded READ expanded WRITE set_expanded NOTIFY changed)
    /// The person whose tile or screen fills the whole call area; empty if there is none.
    Q_PROPERTY(QString largePeer READ large_peer NOTIFY changed)
    Q_PROPERTY(bool largeScreen READ is_large_screen NOTIFY changed)
    /// The person whose shared screen is shown; empty if there is none.
    Q_PROPERTY(QString screen READ screen NOTIFY changed)
    /// The name of that person.
    Q_PROPERTY(QString sharer READ sharer NOTIFY changed)
    /// The people whose shared screens the user has closed.
    Q_PROPERTY(QStringList closed READ closed NOTIFY changed)
    /// The zoom of the shown screen.
    Q_PROPERTY(ScreenZoom* zoom READ zoom CONSTANT)

public:
    explicit CallStage(Messenger& messenger) : m_messenger(&messenger) {}

    void show_call(const Call& call);
    void on(const events::MediaChanged& media);

    bool expanded() const { return m_expanded; }
    void set_expanded(bool expanded);
    QString large_peer() const { return m_large ? QString::fromStdString(m_large->peer) : QString(); }
    bool is_large_screen() const { return m_large && m_large->screen; }
    QString screen() const { return QString::fromStdString(m_screen); }
    QString sharer() const;
    QStringList closed() const;
    ScreenZoom* zoom() { return &m_zoom; }

    Q_INVOKABLE void enlarge(const QString& peer, bool screen);
    /// Shows nothing large any more. Returns false if nothing was.
    Q_INVOKABLE bool restore();
    /// Opens or closes somebody's shared screen.
    Q_INVOKABLE void watch(const QString& peer, bool on);
    /// Returns false if no screen is shown.
    Q_INVOKABLE bool zoomScreen(velmo::ScreenZoom::Step step);

    /// The height of all tiles together, which exceeds the available space if there are too many.
    Q_INVOKABLE qreal heightOf(int count, QSizeF room, bool upright) const {
        return TileGrid::fit(room, count, upright).height(count);
    }
    /// The position of a tile when all of them share the space.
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
    std::vector<std::string> m_sharers; ///< in the order they started sharing
    std::set<std::string> m_closed;
    std::string m_screen;
    ScreenZoom m_zoom;
};

} // namespace velmo
