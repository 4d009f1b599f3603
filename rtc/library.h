#pragma once
#include <api/peer_connection_interface.h>
#include <atomic>
#include <memory>
#include <rtc_base/thread.h>

/// For the sources of this folder alone: whatever includes WebRTC takes long to compile and needs its flags.
namespace velmo::rtc {

/// WebRTC's library as this program uses it: made at first use, with one thread on which all of it runs. What
/// is called from elsewhere waits for that thread, so we go there ourselves and wait for nothing.
class Library {
public:
    static Library& get();
    static bool is_in_use() { return s_in_use; }
    Library(const Library&) = delete;

    template <class Work> void post(Work work) { m_thread->PostTask(std::move(work)); }
    /// Until everything is done that was posted before.
    void wait() {
        m_thread->BlockingCall([] {});
    }
    webrtc::PeerConnectionFactoryInterface& factory() { return *m_factory; }

private:
    Library();

    static inline std::atomic<bool> s_in_use = false;
    std::unique_ptr<::rtc::Thread> m_thread;
    ::rtc::scoped_refptr<webrtc::PeerConnectionFactoryInterface> m_factory;
};

} // namespace velmo::rtc
