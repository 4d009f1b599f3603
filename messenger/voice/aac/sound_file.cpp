#include "messenger/voice/aac/sound_file.h"

#include "messenger/voice/aac/libraries.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace velmo::aac {
namespace {

// FFmpeg's other readers follow addresses and paths that they find in the file.
constexpr auto formats = "mov,wav,caf,mp3,aac";
constexpr auto codecs = "aac,mp3float,mp3,pcm_u8,pcm_s8,pcm_s16le,pcm_s16be,pcm_s24le,pcm_s24be,pcm_s32le,"
                        "pcm_s32be,pcm_f32le,pcm_f32be";

/// What devices can play, in samples per second.
constexpr int lowest_rate = 1000;
constexpr int highest_rate = 384'000;

/// A file in memory, for FFmpeg.
class Memory {
public:
    explicit Memory(Bytes bytes) : m_bytes(std::move(bytes)) {
        constexpr int buffer = 32'768;
        m_context = avio_alloc_context(static_cast<unsigned char*>(av_malloc(buffer)), buffer, 0, this, read,
                                       nullptr, seek);
    }
    ~Memory() {
        av_freep(static_cast<void*>(&m_context->buffer));
        avio_context_free(&m_context);
    }
    Memory(const Memory&) = delete;
    Memory& operator=(const Memory&) = delete;

    AVIOContext* context() const { return m_context; }

private:
    static int read(void* me, std::uint8_t* to, int room) {
        auto* self = static_cast<Memory*>(me);
        const auto count = std::min<std::int64_t>(room, std::ssize(self->m_bytes) - self->m_position);
        if (count <= 0)
            return AVERROR_EOF;
        std::memcpy(to, self->m_bytes.data() + self->m_position, static_cast<std::size_t>(count));
        self->m_position += count;
        return static_cast<int>(count);
    }

    static std::int64_t seek(void* me, std::int64_t offset, int from) {
        auto* self = static_cast<Memory*>(me);
        const auto size = std::ssize(self->m_bytes);
        if (from == AVSEEK_SIZE)
            return size;
        const std::int64_t base = from == SEEK_CUR ? self->m_position : from == SEEK_END ? size : 0;
        if (offset < -base || offset > size - base)
            return -1;
        return self->m_position = base + offset;
    }

    const Bytes m_bytes;
    std::int64_t m_position = 0;
    AVIOContext* m_context;
};

/// One sample of a frame, from -1 to 1.
float value_at(const AVFrame& frame, int channel, int i) {
    const auto format = static_cast<AVSampleFormat>(frame.format);
    const bool planar = av_sample_fmt_is_planar(format) != 0;
    const std::uint8_t* data = frame.extended_data[planar ? channel : 0];
    const int at = planar ? i : i * frame.ch_layout.nb_channels + channel;
    switch (av_get_packed_sample_fmt(format)) {
    case AV_SAMPLE_FMT_U8:
        return static_cast<float>(data[at] - 128) / 128;
    case AV_SAMPLE_FMT_S16:
        return static_cast<float>(reinterpret_cast<const std::int16_t*>(data)[at]) / 32768;
    case AV_SAMPLE_FMT_S32:
        return static_cast<float>(reinterpret_cast<const std::int32_t*>(data)[at]) / 2147483648.F;
    case AV_SAMPLE_FMT_FLT:
        return reinterpret_cast<const float*>(data)[at];
    default:
        return 0;
    }
}

/// Mixes all channels into one.
void mix(const AVFrame& frame, Samples& samples) {
    const int channels = frame.ch_layout.nb_channels;
    for (int i = 0; i < frame.nb_samples; ++i) {
        float sum = 0;
        for (int channel = 0; channel < channels; ++channel)
            sum += value_at(frame, channel, i);
        const float value = sum / static_cast<float>(channels) * 32768;
        // Some files contain values that aren't numbers.
        samples.push_back(
            std::isfinite(value) ? static_cast<std::int16_t>(std::clamp(value, -32768.F, 32767.F)) : 0);
    }
}

class File final : public SoundFile {
public:
    explicit File(Bytes bytes) : m_memory(std::move(bytes)) {}
    ~File() override { avformat_close_input(&m_format); }
    File(const File&) = delete;
    File& operator=(const File&) = delete;

    bool open() {
        m_format = avformat_alloc_context();
        m_format->pb = m_memory.context();
        m_format->format_whitelist = av_strdup(formats);
        m_format->codec_whitelist = av_strdup(codecs);
        m_format->protocol_whitelist = av_strdup("");
        if (avformat_open_input(&m_format, nullptr, nullptr, nullptr) < 0 ||
            avformat_find_stream_info(m_format, nullptr) < 0)
            return false;
        const AVCodec* kind = nullptr;
        const int track = av_find_best_stream(m_format, AVMEDIA_TYPE_AUDIO, -1, -1, &kind, 0);
        if (track < 0)
            return false;
        m_track = m_format->streams[track];
        m_decoder.reset(avcodec_alloc_context3(kind));
        m_decoder->codec_whitelist = av_strdup(codecs);
        return avcodec_parameters_to_context(m_decoder.get(), m_track->codecpar) >= 0 &&
               avcodec_open2(m_decoder.get(), kind, nullptr) >= 0 && find_sound();
    }

    int rate() const override { return m_rate; }

    /// The headers of some files are wrong, so the last piece counts as well.
    double length() const override {
        std::int64_t end = std::max<std::int64_t>(m_track->duration, 0);
        if (const int pieces = avformat_index_get_entries_count(m_track); pieces > 0)
            end = std::max(end, avformat_index_get_entry(m_track, pieces - 1)->timestamp);
        return static_cast<double>(end) * av_q2d(m_track->time_base);
    }

    void seek(double seconds) override {
        av_seek_frame(m_format, m_track->index,
                      static_cast<std::int64_t>(seconds / av_q2d(m_track->time_base)), AVSEEK_FLAG_BACKWARD);
        avcodec_flush_buffers(m_decoder.get());
    }

    bool read(Samples& samples) override {
        // A file may contain millions of pieces without any sound.
        for (int pieces = 0; pieces < 100; ++pieces) {
            if (avcodec_receive_frame(m_decoder.get(), m_frame.get()) == 0) {
                mix(*m_frame, samples);
                return true;
            }
            if (av_read_frame(m_format, m_packet.get()) < 0)
                return false;
            if (m_packet->stream_index == m_track->index)
                // A piece that can't be decoded is left out.
                avcodec_send_packet(m_decoder.get(), m_packet.get());
            av_packet_unref(m_packet.get());
        }
        return true;
    }

private:
    /// The decoder only knows the sample rate once it has found sound.
    bool find_sound() {
        Samples first;
        while (first.empty())
            if (!read(first))
                return false;
        m_rate = m_frame->sample_rate;
        seek(0);
        return m_rate >= lowest_rate && m_rate <= highest_rate;
    }

    Memory m_memory;
    AVFormatContext* m_format = nullptr;
    AVStream* m_track = nullptr;
    Codec m_decoder;
    const Packet m_packet{av_packet_alloc()};
    const Frame m_frame{av_frame_alloc()};
    int m_rate = 0;
};

} // namespace

std::unique_ptr<SoundFile> open(Bytes bytes) {
    auto file = std::make_unique<File>(std::move(bytes));
    return file->open() ? std::move(file) : nullptr;
}

} // namespace velmo::aac
