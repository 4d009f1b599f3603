#pragma once
#include "rtc/ongoing_call.h"
#include "rtc/received_sounds.h"

#include <boost/asio/any_io_executor.hpp>

namespace velmo::rtc {

/// What all calls do in the same way: each function is run by the call's task, on its strand.
template <class Task> class PostedCall : public OngoingCall {
public:
    template <class Setup>
    PostedCall(const boost::asio::any_io_executor& executor, Setup setup, CallListener listener)
        : m_task(std::make_shared<Task>(executor, std::move(setup), std::move(listener))) {
        post<&Task::start>();
    }
    ~PostedCall() override { post<&Task::end>(); }
    PostedCall(const PostedCall&) = delete;
    PostedCall& operator=(const PostedCall&) = delete;

    void set_microphone(bool on) override { post<&Task::set_microphone>(on); }
    void screen_changed(ScreenQuality quality) override { post<&Task::screen_changed>(quality); }
    void watch(std::string peer, bool on) override { post<&Task::watch>(std::move(peer), on); }
    void set_volume(std::string peer, double volume) override {
        post<&Task::set_volume>(std::move(peer), SoundKind::Voice, volume);
    }
    void set_sound_volume(std::string peer, double volume) override {
        post<&Task::set_volume>(std::move(peer), SoundKind::Shared, volume);
    }
    void share_sound(std::shared_ptr<LocalSound> sound, std::optional<std::string> app) override {
        post<&Task::share_sound>(std::move(sound), std::move(app));
    }
    std::shared_ptr<Video> video(std::string_view peer, VideoKind kind) const override {
        return m_task->video(peer, kind);
    }

protected:
    template <auto function, class... Values> void post(Values... values) {
        m_task->post([... values = std::move(values)](Task& task) mutable {
            std::invoke(function, task, std::move(values)...);
        });
    }

    const std::shared_ptr<Task> m_task;
};

} // namespace velmo::rtc
