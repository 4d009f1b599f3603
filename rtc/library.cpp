#include "rtc/library.h"

#include "rtc/one_thread_encoder.h"
#include "rtc/playout.h"

#include <openssl/crypto.h>

#include <api/audio_codecs/audio_decoder_factory_template.h>
#include <api/audio_codecs/audio_encoder_factory_template.h>
#include <api/audio_codecs/opus/audio_decoder_opus.h>
#include <api/audio_codecs/opus/audio_encoder_opus.h>
#include <api/create_peerconnection_factory.h>
#include <api/field_trials.h>
#include <api/video_codecs/video_decoder_factory_template.h>
#include <api/video_codecs/video_decoder_factory_template_libvpx_vp8_adapter.h>
#include <api/video_codecs/video_decoder_factory_template_libvpx_vp9_adapter.h>
#include <api/video_codecs/video_encoder_factory_template.h>
#include <api/video_codecs/video_encoder_factory_template_libvpx_vp8_adapter.h>
#include <api/video_codecs/video_encoder_factory_template_libvpx_vp9_adapter.h>
#include <modules/audio_processing/include/audio_processing.h>
#include <rtc_base/logging.h>
#include <rtc_base/ssl_adapter.h>

namespace velmo::rtc {
namespace {

struct Vp8Encoder : webrtc::LibvpxVp8EncoderTemplateAdapter {
    static std::unique_ptr<webrtc::VideoEncoder> CreateEncoder(const webrtc::SdpVideoFormat& format) {
        return on_one_thread(LibvpxVp8EncoderTemplateAdapter::CreateEncoder(format));
    }
};

// By name: the library's own sets bring dozens of other libraries to the program's start, and yet no Opus.
using VideoEncoders =
    webrtc::VideoEncoderFactoryTemplate<Vp8Encoder, webrtc::LibvpxVp9EncoderTemplateAdapter>;
using VideoDecoders = webrtc::VideoDecoderFactoryTemplate<webrtc::LibvpxVp8DecoderTemplateAdapter,
                                                          webrtc::LibvpxVp9DecoderTemplateAdapter>;

/// Else OpenSSL cleans up at the program's end, while the library's thread may still be using it.
[[maybe_unused]] const int openssl_stays = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

} // namespace

Library& Library::get() {
    // It stays for whoever still lets go of something while the program ends.
    static auto& library = *new Library;
    static const struct Farewell {
        ~Farewell() { library.wait(); } // links that were given up still close
    } farewell;
    return library;
}

Library::Library() {
    ::rtc::LogMessage::LogToDebug(::rtc::LS_NONE); // else it writes to standard error
    ::rtc::InitializeSSL();
    m_thread = ::rtc::Thread::CreateWithSocketServer();
    m_thread->SetName("velmo-rtc", nullptr);
    m_thread->Start();

    // With a thread for each of its three roles, describing many tracks means hundreds of hops between them.
    auto* thread = m_thread.get();
    m_factory = webrtc::CreatePeerConnectionFactory(
        thread, thread, thread, playout(), webrtc::CreateAudioEncoderFactory<webrtc::AudioEncoderOpus>(),
        webrtc::CreateAudioDecoderFactory<webrtc::AudioDecoderOpus>(), std::make_unique<VideoEncoders>(),
        std::make_unique<VideoDecoders>(), nullptr, webrtc::AudioProcessingBuilder().Create(), nullptr,
        // By default, a video of few pixels only goes out in the smaller one of its two sizes.
        webrtc::FieldTrials::CreateNoGlobal("WebRTC-LegacySimulcastLayerLimit/Disabled/"));

    webrtc::PeerConnectionFactoryInterface::Options options;
    options.network_ignore_mask = 0; // a machine without a network still reaches itself
    m_factory->SetOptions(options);
    s_in_use = true;
}

} // namespace velmo::rtc
