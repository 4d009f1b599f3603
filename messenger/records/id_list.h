#pragma once
#include "core/json.h"

#include <ranges>
#include <string>

namespace velmo {

/// Passes many ids as a single parameter: "... WHERE id IN (SELECT value FROM json_each(?))".
template <std::ranges::input_range Ids> std::string id_list(Ids&& ids) {
    std::string list = "[";
    for (const auto& id : ids) {
        if (list.size() > 1)
            list += ',';
        json::append_string(list, id);
    }
    return list += ']';
}

} // namespace velmo
