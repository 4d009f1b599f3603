#include "rtc/cameras.h"

#include "core/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cctype>
#include <cerrno>
#include <cmath>
#include <cstring>
#include <linux/videodev2.h>
#include <numeric>
#include <system_error>
#include <tuple>

namespace velmo::rtc {
namespace {

constexpr std::size_t most_formats = 1024;
constexpr std::uint32_t longest_side = 16'384;

/// Some devices of a camera deliver only metadata, not pictures.
bool gives_pictures(VideoDevice& device) {
    v4l2_capability about{};
    if (device.ask(VIDIOC_QUERYCAP, &about) != 0)
        return false;
    const auto can = about.capabilities & V4L2_CAP_DEVICE_CAPS ? about.device_caps : about.capabilities;
    return (can & V4L2_CAP_VIDEO_CAPTURE) != 0 && (can & V4L2_CAP_STREAMING) != 0;
}

std::string id_of(const VideoNode& node) { return node.hardware.empty() ? node.path : node.hardware; }

/// The devices that deliver a camera's pictures. If a device can't be opened, it counts as one if it is the
/// first of its hardware.
std::vector<VideoNode> camera_nodes() {
    std::vector<VideoNode> found;
    for (auto& node : video_devices().nodes()) {
        if (std::ranges::find(found, id_of(node), id_of) != found.end())
            continue;
        const auto device = video_devices().open(node.path);
        if (device ? gives_pictures(**device) : node.index == 0 && device.error() != ENOENT)
            found.push_back(std::move(node));
    }
    return found;
}

double fps_of(const v4l2_fract& interval) {
    return interval.numerator > 0 ? static_cast<double>(interval.denominator) / interval.numerator : 0;
}

/// Calls back for each entry in one of the camera's lists.
template <class Entry, class Take>
void for_each_entry(VideoDevice& camera, unsigned long request, Entry entry, Take take) {
    for (entry.index = 0; entry.index < most_formats && camera.ask(request, &entry) == 0; ++entry.index)
        take(entry);
}

std::vector<double> rates_of(VideoDevice& camera, std::uint32_t pixels, std::uint32_t width,
                             std::uint32_t height) {
    std::vector<double> rates;
    v4l2_frmivalenum question{};
    question.pixel_format = pixels;
    question.width = width;
    question.height = height;
    for_each_entry(camera, VIDIOC_ENUM_FRAMEINTERVALS, question, [&](const v4l2_frmivalenum& entry) {
        // For a range, uses the fastest rate.
        if (entry.type == V4L2_FRMIVAL_TYPE_DISCRETE || entry.index == 0)
            rates.push_back(
                fps_of(entry.type == V4L2_FRMIVAL_TYPE_DISCRETE ? entry.discrete : entry.stepwise.min));
    });
    if (rates.empty())
        rates.push_back(0);
    return rates;
}

struct Size {
    std::uint32_t width, height;
};

/// For a camera that scales its pictures: the largest size and those that calls ask for.
std::vector<Size> sizes_within(const v4l2_frmsize_stepwise& range) {
    std::vector<Size> sizes{{range.max_width, range.max_height}};
    const auto fits = [](std::uint32_t side, std::uint32_t least, std::uint32_t most, std::uint32_t step) {
        return side >= least && side < most && (side - least) % std::max(step, 1U) == 0;
    };
    for (const auto& [width, height] : {Size{1920, 1080}, Size{1280, 720}, Size{640, 480}, Size{640, 360}})
        if (fits(width, range.min_width, range.max_width, range.step_width) &&
            fits(height, range.min_height, range.max_height, range.step_height))
            sizes.push_back({width, height});
    return sizes;
}

std::vector<Size> sizes_of(VideoDevice& camera, std::uint32_t pixels) {
    std::vector<Size> sizes;
    v4l2_frmsizeenum question{};
    question.pixel_format = pixels;
    for_each_entry(camera, VIDIOC_ENUM_FRAMESIZES, question, [&](const v4l2_frmsizeenum& entry) {
        if (entry.type == V4L2_FRMSIZE_TYPE_DISCRETE)
            sizes.push_back({entry.discrete.width, entry.discrete.height});
        else if (entry.index == 0)
            sizes = sizes_within(entry.stepwise);
    });
    std::erase_if(sizes, [](const Size& size) {
        const auto [shorter, longer] = std::minmax(size.width, size.height);
        return shorter == 0 || longer > longest_side;
    });
    return sizes;
}

/// Smaller is better; the most important criterion comes first.
auto unfitness(const CameraFormat& format, const CameraFormat& wanted) {
    const auto area = std::int64_t{format.width} * format.height;
    const bool too_small = format.width < wanted.width || format.height < wanted.height;
    const auto distance = std::abs(std::int64_t{wanted.width} - format.width) +
                          std::abs(std::int64_t{wanted.height} - format.height);
    const bool too_slow = format.fps + 0.5 < wanted.fps;
    const auto rate = std::llround(format.fps * 1000);
    // The formats that are cheapest to convert.
    constexpr std::array cheap{V4L2_PIX_FMT_NV12, V4L2_PIX_FMT_YUYV, V4L2_PIX_FMT_MJPEG};
    return std::tuple(too_small, too_small ? -area : area, distance, too_slow, too_slow ? -rate : rate,
                      std::ranges::find(cheap, format.pixels) - cheap.begin());
}

} // namespace

std::vector<Camera> cameras() {
    std::vector<Camera> found;
    for (const auto& node : camera_nodes())
        found.push_back({.id = id_of(node), .name = text::trim(node.name).empty() ? "Camera" : node.name});
    return found;
}

std::expected<std::unique_ptr<VideoDevice>, std::string> open_camera(const std::string& id) {
    const auto nodes = camera_nodes();
    const auto node = std::ranges::find(nodes, id, id_of);
    if (node == nodes.end())
        return std::unexpected(camera_error(ENODEV));
    auto device = video_devices().open(node->path);
    if (!device)
        return std::unexpected(camera_error(device.error()));
    return std::move(*device);
}

std::string camera_error(int number) {
    switch (number) {
    case EACCES:
    case EPERM:
        return "Camera access is off. This PC's administrator can allow it: your user has to be in the group "
               "\"video\".";
    case EBUSY:
        return "Another app is using the camera.";
    case ENODEV:
    case ENOENT:
    case ENXIO:
        return "The camera was unplugged.";
    default:
        return std::generic_category().message(number);
    }
}

std::string CameraFormat::pixels_name() const {
    std::string name;
    for (unsigned shift = 0; shift < 32; shift += 8)
        name += static_cast<char>(pixels >> shift & 0x7FU);
    const bool readable = std::ranges::all_of(
        name, [](unsigned char character) { return std::isalnum(character) != 0 || character == ' '; });
    return readable ? std::string(text::trim(name)) : fmt::format("{:08X}", pixels);
}

std::vector<CameraFormat> formats_of(VideoDevice& camera) {
    std::vector<CameraFormat> formats;
    v4l2_fmtdesc question{};
    question.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    for_each_entry(camera, VIDIOC_ENUM_FMT, question, [&](const v4l2_fmtdesc& kind) {
        for (const auto& [width, height] : sizes_of(camera, kind.pixelformat))
            for (const auto fps : rates_of(camera, kind.pixelformat, width, height))
                if (formats.size() < most_formats)
                    formats.push_back({kind.pixelformat, width, height, fps});
    });
    return formats;
}

void sort_by_fitness(std::vector<CameraFormat>& formats, const CameraFormat& wanted) {
    // Equally good formats stay in the camera's order.
    std::vector<std::size_t> places(formats.size());
    std::iota(places.begin(), places.end(), std::size_t{0});
    std::ranges::sort(places, {}, [&](std::size_t place) {
        return std::tuple_cat(unfitness(formats[place], wanted), std::tuple(place));
    });
    std::vector<CameraFormat> sorted;
    sorted.reserve(formats.size());
    for (const auto place : places)
        sorted.push_back(formats[place]);
    formats = std::move(sorted);
}

} // namespace velmo::rtc
