#include "rtc/server_call.h"

#include "rtc/posted_call.h"
#include "rtc/server_call_task.h"

namespace velmo::rtc {
namespace {

class ServerCall final : public PostedCall<ServerCallTask> {
public:
    using PostedCall::PostedCall;

    void camera_changed() override { post<&ServerCallTask::camera_changed>(); }
    void tell(CallMessage message) override { post<&ServerCallTask::tell>(std::move(message)); }
    void lock(bool on) override { post<&ServerCallTask::lock>(on); }
    void remove(std::string peer) override { post<&ServerCallTask::remove>(std::move(peer)); }
    void end_for_everyone() override { post<&ServerCallTask::end_for_everyone>(); }
};

} // namespace

std::unique_ptr<OngoingCall> join_server_call(const boost::asio::any_io_executor& executor,
                                              ServerCallSetup setup, CallListener listener) {
    return std::make_unique<ServerCall>(executor, std::move(setup), std::move(listener));
}

} // namespace velmo::rtc
