/*
 * Lists the video devices from the kernel's entries in /sys and opens them by their path in /dev.
 * Callers get at both through video_devices(), which returns the kernel's devices unless a
 * replacement has been set. An opened device passes requests on to the kernel and closes its file
 * when destroyed.
 */
#include "rtc/video_device.h"

#include <atomic>
#include <cerrno>
#include <charconv>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <map>
#include <sys/ioctl.h>
#include <unistd.h>

namespace velmo::rtc {
namespace {

namespace fs = std::filesystem;

class KernelDevice final : public VideoDevice {
public:
    explicit KernelDevice(int file) : m_file(file) {}
    // A copy would close the same descriptor a second time.
    KernelDevice(const KernelDevice&) = delete;
    KernelDevice& operator=(const KernelDevice&) = delete;
    ~KernelDevice() override { ::close(m_file); }

    int ask(unsigned long request, void* argument) override {
        // A signal can interrupt a request, which is then made again; other errors go to the
        // caller.
        while (::ioctl(m_file, request, argument) != 0)
            if (errno != EINTR)
                return errno;
        return 0;
    }
    int descriptor() const override { return m_file; }

private:
    int m_file;
};

std::string first_line_of(const fs::path& file) {
    std::string line;
    std::getline(std::ifstream(file), line);
    return line;
}

// Returns 0 if the text doesn't start with a number, as when a file couldn't be read.
int number_in(std::string_view text) {
    int number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

class KernelDevices final : public VideoDevices {
public:
    std::vector<VideoNode> nodes() override {
        constexpr std::string_view prefix = "video";
        // Sorts by number, so that video10 comes after video2.
        std::map<int, VideoNode> found;
        std::error_code none;
        // With an error code, a missing directory gives an empty list instead of an exception.
        for (const auto& entry : fs::directory_iterator("/sys/class/video4linux", none)) {
            const auto name = entry.path().filename().native();
            if (!name.starts_with(prefix))
                continue;
            std::error_code no_hardware; // a camera simulated by a program
            const auto hardware = fs::canonical(entry.path() / "device", no_hardware);
            found[number_in(name.substr(prefix.size()))] = {
                .path = "/dev/" + name,
                .name = first_line_of(entry.path() / "name"),
                .hardware = hardware,
                .index = number_in(first_line_of(entry.path() / "index"))};
        }
        std::vector<VideoNode> nodes;
        nodes.reserve(found.size());
        for (auto& [number, node] : found)
            nodes.push_back(std::move(node));
        return nodes;
    }

    std::expected<std::unique_ptr<VideoDevice>, int> open(const std::string& path) override {
        // Without O_NONBLOCK, fetching a picture would wait until there is one. O_CLOEXEC keeps
        // programs started later from inheriting the camera.
        const int file = ::open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
        if (file < 0)
            return std::unexpected(errno);
        return std::make_unique<KernelDevice>(file);
    }
};

// Not owned: the replacement must exist until another one or null is set.
std::atomic<VideoDevices*> pretended = nullptr;

} // namespace

VideoDevices& video_devices() {
    static KernelDevices kernel;
    auto* others = pretended.load();
    return others ? *others : kernel;
}

void pretend_video_devices(VideoDevices* devices) { pretended = devices; }

} // namespace velmo::rtc
