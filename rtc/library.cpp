#include "rtc/library.h"

#include <api/task_queue/default_task_queue_factory.h>
#include <rtc_base/logging.h>
#include <rtc_base/ssl_adapter.h>

namespace velmo::rtc {

Library& Library::get() {
    static Library library;
    return library;
}

Library::Library() {
    ::rtc::LogMessage::LogToDebug(::rtc::LS_NONE); // else it writes to standard error
    ::rtc::InitializeSSL();
    m_thread = ::rtc::Thread::CreateWithSocketServer();
    m_thread->SetName("velmo-rtc", nullptr);
    m_thread->Start();

    webrtc::PeerConnectionFactoryDependencies parts; // no media engine: data channels need none
    parts.network_thread = parts.worker_thread = parts.signaling_thread = m_thread.get();
    parts.task_queue_factory = webrtc::CreateDefaultTaskQueueFactory();
    m_factory = webrtc::CreateModularPeerConnectionFactory(std::move(parts));

    webrtc::PeerConnectionFactoryInterface::Options options;
    options.network_ignore_mask = 0; // a machine without a network still reaches itself
    m_factory->SetOptions(options);
}

Library::~Library() {
    m_thread->BlockingCall([] {}); // links that were given up still close
    m_factory = nullptr;
    m_thread->Stop();
}

} // namespace velmo::rtc
