#include "core/media_messages.h"

#include "core/verify.h"

using namespace velmo;

/// Any message that can be read must read the same after it was written.
template <class Message> void check(ByteView input) {
    const auto message = protobuf::read<Message>(input);
    if (!message)
        return;
    const auto written = protobuf::write(*message);
    VERIFY(protobuf::write(protobuf::read<Message>(bytes_of(written)).value()) == written);
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    check<media::Request>({data, size});
    check<media::Response>({data, size});
    check<media::Data>({data, size});
    return 0;
}
