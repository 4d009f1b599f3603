#pragma once
#include <expected>
#include <utility>

/// Unwraps a std::expected, or returns its error from the function. Doesn't work in coroutines, which can't
/// use `return`: check the result there yourself.
#define TRY(expression)                                                                                      \
    ({                                                                                                       \
        auto&& tried_ = (expression);                                                                        \
        if (!tried_.has_value()) [[unlikely]]                                                                \
            return std::unexpected(std::move(tried_).error());                                               \
        std::move(tried_).value();                                                                           \
    })
