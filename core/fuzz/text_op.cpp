#include "core/pad_state.h"
#include "core/verify.h"

using namespace velmo;

/// Two concurrent edits, one on each line: everybody must end up with the same text.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    auto lines = text_of({data, size});
    auto end = std::min(lines.find('\n'), lines.size());
    auto edit = [](std::string_view json) {
        auto value = json::parse(json);
        return value ? TextOp::from_json(*value) : std::nullopt;
    };
    auto ours = edit(lines.substr(0, end)), theirs = edit(lines.substr(end));
    if (!ours || !theirs || ours->base_len() > 1000)
        return 0;
    ours->transform_position(static_cast<std::int64_t>(size) << 56);
    VERIFY(TextOp::from_json(ours->to_json().value()) == ours);

    PadState pad(std::string(ours->base_len(), 'x'));
    auto text = pad.text();
    pad.local_edit(*ours);
    if (!pad.server_op(*theirs, 1))
        return 0;
    auto moved = ours->transform(*theirs).value();
    VERIFY(theirs->compose(moved.first)->apply(text) == pad.text());
    VERIFY(ours->compose(moved.second)->apply(text) == pad.text());
    return 0;
}
