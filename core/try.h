#pragma once
#include <expected>
#include <utility>

/// The value of a std::expected, or out of the function with its error.
/// A coroutine can't return: there, look at the result yourself.
#define TRY(expression)                                                                                      \
    ({                                                                                                       \
        auto&& tried_ = (expression);                                                                        \
        if (!tried_.has_value()) [[unlikely]]                                                                \
            return std::unexpected(std::move(tried_).error());                                               \
        std::move(tried_).value();                                                                           \
    })
