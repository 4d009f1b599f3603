#include "rtc/direct_call.h"

#include "rtc/call_task.h"
#include "rtc/posted_call.h"

namespace velmo::rtc {
namespace {

class DirectCall final : public PostedCall<CallTask> {
public:
    using PostedCall::PostedCall;

    void write(std::string text) override { post<&CallTask::write>(std::move(text)); }
    void send_file(CallFile file) override { post<&CallTask::send_file>(std::move(file)); }
    boost::asio::awaitable<std::map<std::string, PeerStats>> stats() const override {
        return CallTask::stats(m_task);
    }
};

} // namespace

std::unique_ptr<OngoingCall> join_direct_call(const boost::asio::any_io_executor& executor, CallSetup setup,
                                              CallListener listener) {
    return std::make_unique<DirectCall>(executor, std::move(setup), std::move(listener));
}

} // namespace velmo::rtc
