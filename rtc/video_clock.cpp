#include <limits>
#include <modules/video_coding/timing/timestamp_extrapolator.h>
#include <new>

/// The library tells from the clock of a video's sender when to show a picture. That clock starts anywhere
/// and begins anew every 13 hours, and after a pause the library may compare times from before and after. It
/// then wants to show the picture hours before this PC was started, and Debian's version ends the program
/// over times below zero. A sender can also cause this at any moment.
///
/// The linker puts these functions in the place of the library's own, see CMakeLists.txt. They let it count
/// from a beginning long ago, and forget everything when it starts over.
namespace velmo::rtc {
namespace {

using webrtc::Timestamp;
using Clock = webrtc::TimestampExtrapolator;

constexpr auto long_ago = webrtc::TimeDelta::Micros(std::numeric_limits<std::int64_t>::max() / 2);

} // namespace

void make_real(Clock* clock,
               Timestamp start) asm("__real__ZN6webrtc21TimestampExtrapolatorC1ENS_9TimestampE");
void update_real(Clock* clock, Timestamp now,
                 std::uint32_t time) asm("__real__ZN6webrtc21TimestampExtrapolator6UpdateENS_9TimestampEj");
absl::optional<Timestamp>
find_real(const Clock* clock,
          std::uint32_t time) asm("__real__ZNK6webrtc21TimestampExtrapolator20ExtrapolateLocalTimeEj");

void make(Clock* clock, Timestamp start) asm("__wrap__ZN6webrtc21TimestampExtrapolatorC1ENS_9TimestampE");
void make(Clock* clock, Timestamp start) { make_real(clock, start + long_ago); }

void reset(Clock* clock,
           Timestamp start) asm("__wrap__ZN6webrtc21TimestampExtrapolator5ResetENS_9TimestampE");
void reset(Clock* clock, Timestamp start) { new (clock) Clock(start); }

void update(Clock* clock, Timestamp now,
            std::uint32_t time) asm("__wrap__ZN6webrtc21TimestampExtrapolator6UpdateENS_9TimestampEj");
void update(Clock* clock, Timestamp now, std::uint32_t time) { update_real(clock, now + long_ago, time); }

absl::optional<Timestamp>
find(const Clock* clock,
     std::uint32_t time) asm("__wrap__ZNK6webrtc21TimestampExtrapolator20ExtrapolateLocalTimeEj");
absl::optional<Timestamp> find(const Clock* clock, std::uint32_t time) {
    auto found = find_real(clock, time);
    if (found) // The library starts over if the picture is more than ten seconds late. Zero would mean "now".
        found = Timestamp::Micros(std::max<std::int64_t>(found->us() - long_ago.us(), 1));
    return found;
}

} // namespace velmo::rtc
