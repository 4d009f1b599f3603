#pragma once
#include "messenger/call_media.h"

#include <QImage>
#include <QPointer>
#include <QQuickItem>

namespace velmo {

class CallVideos;

/// Shows somebody's camera or shared screen, either fitted into the item or covering all of it. Empty until
/// the first picture has arrived. Works with and without a graphics card.
class VideoView : public QQuickItem {
    Q_OBJECT
    QML_ELEMENT
    /// The source of its pictures.
    Q_PROPERTY(CallVideos* videos READ videos WRITE set_videos NOTIFY changed REQUIRED)
    Q_PROPERTY(QString peer READ peer WRITE set_peer NOTIFY changed REQUIRED)
    /// Shows their shared screen instead of their camera. Set once.
    Q_PROPERTY(bool screen MEMBER m_screen)
    Q_PROPERTY(bool cover MEMBER m_cover NOTIFY changed)
    Q_PROPERTY(bool mirrored MEMBER m_mirrored NOTIFY changed)
    /// The size of the video itself, which may have more pixels than the picture here. Empty if there is no
    /// picture.
    Q_PROPERTY(QSizeF videoSize READ video_size NOTIFY videoSizeChanged)

public:
    explicit VideoView(QQuickItem* parent = nullptr);
    ~VideoView() override;

    CallVideos* videos() const { return m_videos; }
    void set_videos(CallVideos* videos);
    const QString& peer() const { return m_peer; }
    void set_peer(const QString& peer);
    VideoKind kind() const { return m_screen ? VideoKind::Screen : VideoKind::Camera; }
    QSizeF video_size() const { return m_frame.picture ? QSizeF(m_frame.width, m_frame.height) : QSizeF(); }

    /// The current picture, or the one about to be shown.
    const CallVideo::Frame& frame() const { return m_frame; }
    /// The pixels available for the next picture.
    CallVideo::Room room() const;
    /// Whether anybody could see it.
    bool is_on_show() const;
    void show(CallVideo::Frame frame);
    void clear();
    /// How many pictures have appeared on the screen.
    int drawn() const { return m_drawn; }

Q_SIGNALS:
    void changed();
    void videoSizeChanged();

protected:
    QSGNode* updatePaintNode(QSGNode* old, UpdatePaintNodeData* data) override;
    void geometryChange(const QRectF& now, const QRectF& before) override;

private:
    QPointer<CallVideos> m_videos;
    QString m_peer;
    bool m_screen = false;
    bool m_cover = false;
    bool m_mirrored = false;
    CallVideo::Frame m_frame;
    bool m_fresh = false;
    int m_drawn = 0;
};

} // namespace velmo
