#pragma once
#include <functional>
#include <utility>

namespace velmo {

/// Does something when it is destroyed, however its scope is left.
class [[nodiscard]] AtEnd {
public:
    explicit AtEnd(std::move_only_function<void()> action) : m_action(std::move(action)) {}
    AtEnd(AtEnd&& other) noexcept : m_action(std::exchange(other.m_action, nullptr)) {}
    AtEnd& operator=(AtEnd&&) = delete;
    ~AtEnd() {
        if (m_action)
            m_action();
    }

private:
    std::move_only_function<void()> m_action;
};

} // namespace velmo
