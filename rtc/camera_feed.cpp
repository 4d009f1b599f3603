#include "rtc/camera_feed.h"

#include "core/log.h"
#include "rtc/camera_frame.h"
#include "rtc/cameras.h"
#include "rtc/local_video.h"

#include <cerrno>
#include <condition_variable>
#include <linux/videodev2.h>
#include <poll.h>
#include <sys/mman.h>
#include <thread>

namespace velmo::rtc {
namespace {

using namespace std::chrono_literals;

constexpr auto log_target = "velmo_rtc::camera";
constexpr CameraFormat wanted{0, 640, 480, 30};
constexpr std::size_t most_tried = 12;
constexpr std::uint32_t capture = V4L2_BUF_TYPE_VIDEO_CAPTURE;

v4l2_buffer buffer_of(std::uint32_t index) {
    v4l2_buffer buffer{};
    buffer.index = index;
    buffer.type = capture;
    buffer.memory = V4L2_MEMORY_MMAP;
    return buffer;
}
v4l2_requestbuffers buffers(std::uint32_t count) {
    v4l2_requestbuffers request{};
    request.count = count;
    request.type = capture;
    request.memory = V4L2_MEMORY_MMAP;
    return request;
}

/// Memory that the kernel writes pictures into.
class Mapping {
public:
    Mapping(const VideoDevice& device, const v4l2_buffer& buffer)
        : m_size(buffer.length),
          m_start(::mmap(nullptr, m_size, PROT_READ, MAP_SHARED, device.descriptor(), buffer.m.offset)) {}
    Mapping(Mapping&& other) noexcept
        : m_size(other.m_size), m_start(std::exchange(other.m_start, MAP_FAILED)) {}
    Mapping& operator=(Mapping&&) = delete;
    ~Mapping() {
        if (*this)
            ::munmap(m_start, m_size);
    }

    explicit operator bool() const { return m_start != MAP_FAILED; }
    ByteView first(std::size_t count) const {
        return {static_cast<const std::uint8_t*>(m_start), std::min(count, m_size)};
    }

private:
    std::size_t m_size;
    void* m_start;
};

/// An open camera that delivers pictures in one format for as long as this object exists.
class CameraStream {
public:
    /// The error is errno.
    static std::expected<std::unique_ptr<CameraStream>, int> start(VideoDevice& camera,
                                                                   const CameraFormat& format) {
        std::unique_ptr<CameraStream> stream(new CameraStream(camera));
        for (const int error : {stream->choose(format), stream->begin()})
            if (error != 0)
                return std::unexpected(error);
        return stream;
    }
    ~CameraStream() {
        auto type = static_cast<int>(capture);
        m_camera.ask(VIDIOC_STREAMOFF, &type);
        m_buffers.clear();
        auto none = buffers(0);
        m_camera.ask(VIDIOC_REQBUFS, &none);
    }
    CameraStream(const CameraStream&) = delete;
    CameraStream& operator=(const CameraStream&) = delete;

    const v4l2_pix_format& format() const { return m_format; }

    /// Passes on the next picture, if one has arrived. Returns errno.
    template <class Take> int next(Take take) {
        pollfd waiting{.fd = m_camera.descriptor(), .events = POLLIN, .revents = 0};
        constexpr int patience = 100; // milliseconds, after which the caller checks whether to stop
        if (::poll(&waiting, 1, patience) <= 0)
            return EAGAIN;
        auto buffer = buffer_of(0);
        if (const int error = m_camera.ask(VIDIOC_DQBUF, &buffer); error != 0)
            return error;
        if ((buffer.flags & V4L2_BUF_FLAG_ERROR) == 0 && buffer.index < m_buffers.size())
            take(CameraFrame{m_format.pixelformat, static_cast<int>(m_format.width),
                             static_cast<int>(m_format.height), static_cast<int>(m_format.bytesperline),
                             m_buffers[buffer.index].first(buffer.bytesused)});
        return m_camera.ask(VIDIOC_QBUF, &buffer);
    }

private:
    explicit CameraStream(VideoDevice& camera) : m_camera(camera) {}

    int choose(const CameraFormat& format) {
        v4l2_format chosen{.type = capture, .fmt = {}};
        chosen.fmt.pix.width = format.width;
        chosen.fmt.pix.height = format.height;
        chosen.fmt.pix.pixelformat = format.pixels;
        chosen.fmt.pix.field = V4L2_FIELD_ANY;
        if (const int error = m_camera.ask(VIDIOC_S_FMT, &chosen); error != 0)
            return error;
        m_format = chosen.fmt.pix;
        if (m_format.pixelformat != format.pixels)
            return EINVAL;
        if (format.fps > 0) {
            v4l2_streamparm rate{.type = capture, .parm = {}};
            rate.parm.capture.timeperframe = {1000, static_cast<std::uint32_t>(format.fps * 1000)};
            m_camera.ask(VIDIOC_S_PARM, &rate); // some cameras don't support this and have a fixed rate
        }
        return 0;
    }

    int begin() {
        if (m_format.width == 0)
            return EINVAL;
        auto granted = buffers(4);
        if (const int error = m_camera.ask(VIDIOC_REQBUFS, &granted); error != 0)
            return error;
        for (std::uint32_t index = 0; index < granted.count; ++index) {
            auto buffer = buffer_of(index);
            if (const int error = m_camera.ask(VIDIOC_QUERYBUF, &buffer); error != 0)
                return error;
            if (!m_buffers.emplace_back(m_camera, buffer))
                return errno;
            if (const int error = m_camera.ask(VIDIOC_QBUF, &buffer); error != 0)
                return error;
        }
        auto type = static_cast<int>(capture);
        return m_camera.ask(VIDIOC_STREAMON, &type);
    }

    VideoDevice& m_camera;
    v4l2_pix_format m_format{};
    std::vector<Mapping> m_buffers;
};

/// Uses the best format that the camera really delivers.
std::expected<std::unique_ptr<CameraStream>, std::string> start_stream(VideoDevice& camera) {
    auto formats = formats_of(camera);
    std::erase_if(formats, [](const CameraFormat& format) { return !is_readable(format.pixels); });
    if (formats.empty())
        return std::unexpected("the camera lists no video formats");
    sort_by_fitness(formats, wanted);
    formats.resize(std::min(formats.size(), most_tried));
    int last = 0;
    for (const auto& format : formats) {
        auto stream = CameraStream::start(camera, format);
        if (stream) {
            log::info(log_target, "camera: {}x{} {} at {:.2f} fps", format.width, format.height,
                      format.pixels_name(), format.fps);
            return std::move(*stream);
        }
        last = stream.error();
        if (last == EBUSY || last == ENODEV || last == EACCES)
            break;
    }
    return std::unexpected(camera_error(last));
}

std::expected<std::unique_ptr<VideoDevice>, std::string> open_chosen(const std::optional<std::string>& id) {
    const auto found = cameras();
    if (found.empty())
        return std::unexpected("no camera");
    const bool is_there = id && std::ranges::count(found, *id, &Camera::id) > 0;
    return open_camera(is_there ? *id : found.front().id);
}

/// A broken driver may hang forever; then the thread is abandoned along with everything it uses.
class CameraTask {
public:
    CameraTask(std::shared_ptr<LocalVideo::Track> track, std::optional<std::string> id)
        : m_track(std::move(track)), m_id(std::move(id)) {}

    void run(const std::stop_token& stop) {
        const auto failure = read_until(stop);
        const std::lock_guard lock(m_lock);
        m_failure = failure;
        m_state = Ended;
        m_changed.notify_all();
    }

    /// Returns nothing once pictures are arriving, or why there are none.
    std::optional<std::string> wait_for_start(const std::stop_token& stop) {
        std::unique_lock lock(m_lock);
        if (!m_changed.wait_for(lock, stop, 10s, [this] { return m_state != Opening; }))
            return "camera: it took too long to open";
        return m_state == Running ? std::nullopt : std::optional("camera: " + m_failure);
    }
    bool wait_for_end(std::chrono::milliseconds limit) {
        std::unique_lock lock(m_lock);
        return m_changed.wait_for(lock, limit, [this] { return m_state == Ended; });
    }
    std::optional<std::string> failure() {
        const std::lock_guard lock(m_lock);
        return m_state == Ended ? std::optional(m_failure) : std::nullopt;
    }

private:
    /// Returns why it ended.
    std::string read_until(const std::stop_token& stop) {
        const auto camera = open_chosen(m_id);
        if (!camera)
            return camera.error();
        const auto stream = start_stream(**camera);
        if (!stream)
            return stream.error();
        {
            const std::lock_guard lock(m_lock);
            m_state = Running;
            m_changed.notify_all();
        }
        constexpr int most_lost = 100;
        for (int lost = 0; !stop.stop_requested();) {
            const int error = (*stream)->next([&](const CameraFrame& frame) {
                if (const auto planes = planes_of(frame); planes && !stop.stop_requested())
                    m_track->push(planes);
            });
            // EIO: either a single picture was lost, or the camera has failed and keeps reporting it.
            lost = error == EIO ? lost + 1 : 0;
            if (error != 0 && error != EAGAIN && (error != EIO || lost >= most_lost)) {
                log::warn(log_target, "camera: {}; stopped", camera_error(error));
                return camera_error(error);
            }
        }
        return "The camera stopped.";
    }

    const std::shared_ptr<LocalVideo::Track> m_track;
    const std::optional<std::string> m_id;
    std::mutex m_lock;
    std::condition_variable_any m_changed;
    enum State : std::uint8_t { Opening, Running, Ended } m_state = Opening;
    std::string m_failure;
};

class CameraFeed final : public VideoFeed {
public:
    CameraFeed(std::shared_ptr<LocalVideo::Track> track, std::optional<std::string> id)
        : m_task(std::make_shared<CameraTask>(std::move(track), std::move(id))),
          m_thread([task = m_task](const std::stop_token& stop) { task->run(stop); }) {}
    ~CameraFeed() override {
        m_thread.request_stop();
        if (m_task->wait_for_end(3s))
            return;
        log::warn(log_target, "camera: not stopped after 3s, left to stop on its own");
        m_thread.detach();
    }

    std::optional<std::string> wait_for_start(const std::stop_token& stop) {
        return m_task->wait_for_start(stop);
    }
    std::optional<std::string> failure() const override { return m_task->failure(); }

private:
    const std::shared_ptr<CameraTask> m_task;
    std::jthread m_thread;
};

} // namespace

std::expected<std::unique_ptr<VideoFeed>, std::string>
start_camera(LocalVideo& video, const std::optional<std::string>& id, const std::stop_token& stop) {
    auto feed = std::make_unique<CameraFeed>(video.track().shared_from_this(), id);
    if (auto failure = feed->wait_for_start(stop))
        return std::unexpected(std::move(*failure));
    return feed;
}

} // namespace velmo::rtc
