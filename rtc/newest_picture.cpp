#include "rtc/newest_picture.h"

#include <algorithm>
#include <api/video/i420_buffer.h>
#include <atomic>
#include <third_party/libyuv/include/libyuv.h>

namespace velmo::rtc {
namespace {

using Planes = ::rtc::scoped_refptr<webrtc::I420BufferInterface>;

bool is_enough(int width, int height, const Video::Room& room) {
    if (width == 0 || height == 0)
        return false; // The library ends the program over such a picture.
    const bool wide = width >= room.width, high = height >= room.height;
    return room.covered ? wide && high : wide || high;
}

/// Halving costs almost nothing and avoids converting pixels that nobody sees. Any other factor would cost
/// more than it saves.
Planes halved_for(Planes planes, const Video::Room& room) {
    while (room.width > 0 && room.height > 0 && is_enough(planes->width() / 2, planes->height() / 2, room)) {
        const auto half = webrtc::I420Buffer::Create(planes->width() / 2, planes->height() / 2);
        half->ScaleFrom(*planes);
        planes = half;
    }
    return planes;
}

} // namespace

void NewestPicture::put(const webrtc::VideoFrame& frame) {
    std::lock_guard lock(m_lock);
    m_newest = frame;
    ++m_count;
}

void NewestPicture::clear() {
    std::lock_guard lock(m_lock);
    m_newest.reset();
}

std::optional<Video::Frame> NewestPicture::newer_than(std::uint64_t number, Room room) {
    std::optional<webrtc::VideoFrame> frame;
    Frame result;
    {
        std::lock_guard lock(m_lock);
        if (!m_newest || number == m_count)
            return std::nullopt;
        frame = m_newest;
        result.number = m_count;
    }
    Planes planes = frame->video_frame_buffer()->ToI420();
    if (!planes)
        return std::nullopt;
    if (frame->rotation() != webrtc::kVideoRotation_0)
        planes = webrtc::I420Buffer::Rotate(*planes, frame->rotation());
    result.width = planes->width();
    result.height = planes->height();

    planes = halved_for(std::move(planes), room);
    const auto picture = reusable(planes->width(), planes->height());
    libyuv::I420ToARGB(planes->DataY(), planes->StrideY(), planes->DataU(), planes->StrideU(),
                       planes->DataV(), planes->StrideV(), picture->pixels.data(), picture->width * 4,
                       picture->width, picture->height);
    result.picture = picture;
    return result;
}

/// Allocating memory for every picture would cost more than the conversion, so this reuses one that nobody is
/// looking at.
std::shared_ptr<Picture> NewestPicture::reusable(int width, int height) {
    for (const auto& old : m_pictures) {
        if (old && old.use_count() == 1 && old->width == width && old->height == height) {
            std::atomic_thread_fence(std::memory_order_acquire); // its last user has finished reading
            return old;
        }
    }
    std::ranges::rotate(m_pictures, m_pictures.begin() + 1);
    return m_pictures.back() = std::make_shared<Picture>(
               Picture{width, height, Bytes(static_cast<std::size_t>(width) * height * 4)});
}

} // namespace velmo::rtc
