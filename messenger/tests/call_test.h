#pragma once
#include "messenger/call_media.h"
#include "messenger/calls.h"
#include "messenger/calls/table.h"
#include "messenger/tests/chat_test.h"
#include "platform/sound/microphone.h"
#include "server/server.h"

#include <algorithm>

namespace velmo {

/// Replaces every microphone with a tone, and every camera and screen with a test picture.
struct TestDevices {
    TestDevices() { use_test_tone(440); }
    ~TestDevices() { use_test_tone(0); }
    TestDevices(const TestDevices&) = delete;
    TestDevices& operator=(const TestDevices&) = delete;
};

/// Whether this many other people are present and can be heard.
inline bool hears(const User& user, std::ptrdiff_t count) {
    const auto call = views::call(user);
    return call && std::ranges::count_if(
                       call->members, [](const CallMember& member) { return member.level > 0.5; }) == count;
}

/// The first of the others.
inline CallMember other_in_call(const User& user) {
    const auto call = views::call(user);
    return call && !call->members.empty() ? call->members.front() : CallMember();
}

inline bool sees(const User& user, VideoKind kind) {
    const auto video = views::call_video(user, other_in_call(user).peer, kind);
    return video && video->newer_than(0, {});
}

/// Waits for something that requires links between these people. On a very busy machine, a link can break for
/// good; then they all reconnect, as they would after losing the connection.
inline bool comes_over_links(Server& server, const std::vector<const User*>& users,
                             const std::function<bool()>& condition) {
    for (int attempt = 0; attempt < 3; ++attempt) {
        if (eventually(condition))
            return true;
        for (const auto* user : users)
            if (const auto call = views::call(*user)) {
                // Until the others are back, nobody may believe that the call is over.
                (*user)->state().calls->patience.alone = std::chrono::seconds(20);
                server.hooks().drop(call->own_peer, ServerHooks::Ending::Cut);
            }
    }
    return eventually(condition);
}

} // namespace velmo
