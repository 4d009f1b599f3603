#include "app/shell/messenger_desktop.h"

#include "app/model/window_thread.h"
#include "platform/desktop/new_pictures.h"
#include "platform/desktop/pictures.h"

namespace velmo {

MessengerDesktop::MessengerDesktop() : m_sleep(std::make_shared<SleepBlock>()) {}

MessengerDesktop::~MessengerDesktop() {
    on_window_thread([sleep = std::move(m_sleep)] {});
}

Bytes MessengerDesktop::small_picture(ByteView picture, int side, int quality) {
    return pictures::small_jpeg(picture, side, quality);
}

Bytes MessengerDesktop::still_picture(ByteView picture, int side) { return pictures::as_png(picture, side); }

Bytes MessengerDesktop::moving_picture(ByteView picture, int side) { return pictures::as_gif(picture, side); }

void MessengerDesktop::stay_awake(bool on) {
    on_window_thread([sleep = m_sleep, on] { sleep->set(on); });
}

} // namespace velmo
