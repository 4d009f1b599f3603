#include "platform/desktop/x11_idle.h"

#include <cstdlib>
#include <xcb/screensaver.h>

namespace velmo {

void X11Idle::Disconnect::operator()(xcb_connection_t* connection) const { xcb_disconnect(connection); }

std::unique_ptr<X11Idle> X11Idle::connect() {
    Connection connection(xcb_connect(nullptr, nullptr));
    if (xcb_connection_has_error(connection.get()))
        return nullptr;
    const auto* extension = xcb_get_extension_data(connection.get(), &xcb_screensaver_id);
    if (!extension || !extension->present)
        return nullptr;
    const auto root = xcb_setup_roots_iterator(xcb_get_setup(connection.get())).data->root;
    return std::unique_ptr<X11Idle>(new X11Idle(std::move(connection), root));
}

std::optional<std::chrono::milliseconds> X11Idle::time() const {
    auto* connection = m_connection.get();
    const auto question = xcb_screensaver_query_info(connection, m_root);
    const std::unique_ptr<xcb_screensaver_query_info_reply_t, decltype(&std::free)> answer(
        xcb_screensaver_query_info_reply(connection, question, nullptr), &std::free);
    return answer ? std::optional(std::chrono::milliseconds(answer->ms_since_user_input)) : std::nullopt;
}

} // namespace velmo
