#include "rtc/one_thread_encoder.h"

namespace velmo::rtc {
namespace {

class OneThreadEncoder final : public webrtc::VideoEncoder {
public:
    explicit OneThreadEncoder(std::unique_ptr<webrtc::VideoEncoder> encoder)
        : m_encoder(std::move(encoder)) {}

    int InitEncode(const webrtc::VideoCodec* codec, const Settings& settings) override {
        return m_encoder->InitEncode(
            codec, Settings(settings.capabilities, /*number_of_cores=*/1, settings.max_payload_size));
    }

    // Everything else is passed on to the encoder.
    void SetFecControllerOverride(webrtc::FecControllerOverride* control) override {
        m_encoder->SetFecControllerOverride(control);
    }
    int RegisterEncodeCompleteCallback(webrtc::EncodedImageCallback* callback) override {
        return m_encoder->RegisterEncodeCompleteCallback(callback);
    }
    int Release() override { return m_encoder->Release(); }
    int Encode(const webrtc::VideoFrame& frame, const std::vector<webrtc::VideoFrameType>* types) override {
        return m_encoder->Encode(frame, types);
    }
    void SetRates(const RateControlParameters& rates) override { m_encoder->SetRates(rates); }
    void OnPacketLossRateUpdate(float rate) override { m_encoder->OnPacketLossRateUpdate(rate); }
    void OnRttUpdate(std::int64_t time) override { m_encoder->OnRttUpdate(time); }
    void OnLossNotification(const LossNotification& loss) override { m_encoder->OnLossNotification(loss); }
    EncoderInfo GetEncoderInfo() const override { return m_encoder->GetEncoderInfo(); }

private:
    const std::unique_ptr<webrtc::VideoEncoder> m_encoder;
};

} // namespace

std::unique_ptr<webrtc::VideoEncoder> on_one_thread(std::unique_ptr<webrtc::VideoEncoder> encoder) {
    return std::make_unique<OneThreadEncoder>(std::move(encoder));
}

} // namespace velmo::rtc
