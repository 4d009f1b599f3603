#pragma once
#include "messenger/desktop.h"
#include "platform/desktop/sleep_block.h"

#include <memory>

namespace velmo {

/// Provides what the messenger needs from the desktop. Create it on the window's thread.
class MessengerDesktop : public Desktop {
public:
    MessengerDesktop();
    ~MessengerDesktop() override;

    Bytes small_picture(ByteView picture, int side, int quality) override;
    Bytes still_picture(ByteView picture, int side) override;
    Bytes moving_picture(ByteView picture, int side) override;
    void stay_awake(bool on) override;

private:
    std::shared_ptr<SleepBlock> m_sleep; ///< lives on the window's thread, and is used only there
};

} // namespace velmo
