#include "rtc/files_in.h"

#include <boost/asio/io_context.hpp>

#include <cstdlib>

using namespace velmo;

/// Messages from somebody who sends files, each preceded by its length: announcements are objects, everything
/// else is a piece.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    auto folder = (std::filesystem::temp_directory_path() / "velmo-fuzz-XXXXXX").string();
    if (!::mkdtemp(folder.data()))
        return 0;
    boost::asio::io_context context;
    const auto files =
        std::make_shared<rtc::FilesIn>(context.get_executor(), "peer", folder, [](const rtc::CallReport&) {});
    for (ByteView rest(data, size); rest.size() > 2;) {
        const auto length = std::min<std::size_t>(rest.size() - 2, rest[0] << 8 | rest[1]);
        const auto message = rest.subspan(2, length);
        const auto read = rtc::read_call_message(message);
        if (const auto* meta = std::get_if<rtc::call_message::FileMeta>(&read))
            files->announce(*meta);
        else
            files->receive(Bytes(message.begin(), message.end()));
        rest = rest.subspan(2 + length);
    }
    files->close();
    context.run();
    std::filesystem::remove_all(folder);
    return 0;
}
