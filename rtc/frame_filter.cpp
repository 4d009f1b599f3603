#include "rtc/frame_filter.h"

#include <api/make_ref_counted.h>
#include <map>
#include <mutex>

namespace velmo::rtc {
namespace {

class FrameFilter : public webrtc::FrameTransformerInterface {
public:
    explicit FrameFilter(std::shared_ptr<FrameCipher> cipher) : m_cipher(std::move(cipher)) {}

private:
    using Frame = webrtc::TransformableFrameInterface;
    using Next = ::rtc::scoped_refptr<webrtc::TransformedFrameCallback>;

    void RegisterTransformedFrameCallback(Next next) override {
        std::lock_guard lock(m_lock);
        m_sound = std::move(next);
    }
    void UnregisterTransformedFrameCallback() override {
        std::lock_guard lock(m_lock);
        m_sound = nullptr;
    }
    void RegisterTransformedFrameSinkCallback(Next next, std::uint32_t ssrc) override {
        std::lock_guard lock(m_lock);
        m_pictures[ssrc] = std::move(next);
    }
    void UnregisterTransformedFrameSinkCallback(std::uint32_t ssrc) override {
        std::lock_guard lock(m_lock);
        m_pictures.erase(ssrc);
    }

    /// Called on several of the library's threads. The lock is held until the end, because whoever removes
    /// the callback expects no further calls.
    void Transform(std::unique_ptr<Frame> frame) override {
        std::lock_guard lock(m_lock);
        const auto pictures = m_pictures.find(frame->GetSsrc());
        const bool is_picture = pictures != m_pictures.end();
        const auto& next = is_picture ? pictures->second : m_sound;
        if (next && change(*frame, is_picture ? readable_start(*frame) : 1))
            next->OnTransformedFrame(std::move(frame));
    }

    /// The unencrypted header of a VP8 picture.
    static std::size_t readable_start(const Frame& frame) {
        return static_cast<const webrtc::TransformableVideoFrameInterface&>(frame).IsKeyFrame() ? 10 : 3;
    }

    bool change(Frame& frame, std::size_t readable) {
        const ByteView content(frame.GetData().data(), frame.GetData().size());
        if (frame.GetDirection() == Frame::Direction::kReceiver) {
            const auto opened = m_cipher->open(content, readable);
            if (opened)
                frame.SetData(*opened);
            return opened.has_value();
        }
        if (!m_cipher->seal(content, readable, m_sealed))
            return false;
        frame.SetData(m_sealed);
        return true;
    }

    const std::shared_ptr<FrameCipher> m_cipher;
    std::mutex m_lock;
    Next m_sound;
    std::map<std::uint32_t, Next> m_pictures;
    Bytes m_sealed; ///< reused from frame to frame
};

} // namespace

::rtc::scoped_refptr<webrtc::FrameTransformerInterface> frame_filter(std::shared_ptr<FrameCipher> cipher) {
    return ::rtc::make_ref_counted<FrameFilter>(std::move(cipher));
}

} // namespace velmo::rtc
