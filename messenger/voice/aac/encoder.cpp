#include "messenger/voice/aac/encoder.h"

#include "messenger/voice/aac/libraries.h"

#include <algorithm>

namespace velmo::aac {
namespace {

constexpr int bit_rate = 96'000;

std::unexpected<std::string> failure(std::string_view tried, int error) {
    char reason[AV_ERROR_MAX_STRING_SIZE]{};
    av_strerror(error, reason, sizeof reason);
    return std::unexpected(std::string(tried) + ": " + reason);
}

class Encoder final : public AacEncoder {
public:
    explicit Encoder(Codec codec) : m_codec(std::move(codec)) {}

    std::expected<void, std::string> encode(std::span<const std::int16_t> samples,
                                            std::vector<Bytes>& frames) override {
        const auto length = static_cast<std::size_t>(m_codec->frame_size);
        while (!samples.empty()) {
            const auto count = std::min(length - m_waiting.size(), samples.size());
            for (const std::int16_t sample : samples.first(count))
                m_waiting.push_back(static_cast<float>(sample) / 32768);
            samples = samples.subspan(count);
            if (m_waiting.size() == length)
                if (auto taken = take_waiting(frames); !taken)
                    return taken;
        }
        return {};
    }

    std::expected<void, std::string> finish(std::vector<Bytes>& frames) override {
        if (!m_waiting.empty())
            if (auto taken = take_waiting(frames); !taken)
                return taken;
        return push(nullptr, frames);
    }

private:
    std::expected<void, std::string> take_waiting(std::vector<Bytes>& frames) {
        m_frame->format = m_codec->sample_fmt;
        m_frame->sample_rate = m_codec->sample_rate;
        m_frame->nb_samples = static_cast<int>(m_waiting.size());
        av_channel_layout_copy(&m_frame->ch_layout, &m_codec->ch_layout);
        if (const int error = av_frame_get_buffer(m_frame.get(), 0); error < 0)
            return failure("the AAC encoder's input", error);
        std::ranges::copy(m_waiting, reinterpret_cast<float*>(m_frame->data[0]));
        m_frame->pts = m_given;
        m_given += m_frame->nb_samples;
        m_waiting.clear();
        auto pushed = push(m_frame.get(), frames);
        av_frame_unref(m_frame.get());
        return pushed;
    }

    /// Without a frame, flushes what the encoder still holds.
    std::expected<void, std::string> push(const AVFrame* frame, std::vector<Bytes>& frames) {
        if (const int error = avcodec_send_frame(m_codec.get(), frame); error < 0)
            return failure("the AAC encoder", error);
        for (;;) {
            const int error = avcodec_receive_packet(m_codec.get(), m_packet.get());
            if (error == AVERROR(EAGAIN) || error == AVERROR_EOF)
                return {};
            if (error < 0)
                return failure("the AAC encoder's output", error);
            if (m_packet->size > 0)
                frames.emplace_back(m_packet->data, m_packet->data + m_packet->size);
            av_packet_unref(m_packet.get());
        }
    }

    const Codec m_codec;
    const Packet m_packet{av_packet_alloc()};
    const Frame m_frame{av_frame_alloc()};
    std::vector<float> m_waiting; ///< until there are enough for a frame
    std::int64_t m_given = 0;
};

} // namespace

std::expected<std::unique_ptr<AacEncoder>, std::string> make_encoder() {
    const AVCodec* kind = avcodec_find_encoder_by_name("aac");
    if (!kind)
        return std::unexpected("the AAC encoder isn't there");
    Codec codec(avcodec_alloc_context3(kind));
    codec->sample_rate = sound_rate;
    codec->sample_fmt = AV_SAMPLE_FMT_FLTP;
    codec->bit_rate = bit_rate;
    codec->profile = FF_PROFILE_AAC_LOW;
    av_channel_layout_default(&codec->ch_layout, 1);
    if (const int error = avcodec_open2(codec.get(), kind, nullptr); error < 0)
        return failure("the AAC encoder", error);
    return std::make_unique<Encoder>(std::move(codec));
}

} // namespace velmo::aac
