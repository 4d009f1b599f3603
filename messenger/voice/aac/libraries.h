#pragma once
extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/channel_layout.h>
#include <libavutil/error.h>
#include <libavutil/log.h>
#include <libavutil/mem.h>
}

#include <memory>

namespace velmo::aac {

/// Frees objects of FFmpeg, whose functions take the address of the pointer and set it to null.
template <auto free> struct Free {
    void operator()(auto* thing) const { free(&thing); }
};
using Packet = std::unique_ptr<AVPacket, Free<av_packet_free>>;
using Frame = std::unique_ptr<AVFrame, Free<av_frame_free>>;
using Codec = std::unique_ptr<AVCodecContext, Free<avcodec_free_context>>;

} // namespace velmo::aac
