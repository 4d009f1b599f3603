#include "core/text_op.h"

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

    const std::u16string text(ours->base_len(), 'x');
    const auto moved = ours->transform(*theirs);
    if (!moved)
        return 0;
    VERIFY(theirs->compose(moved->first)->apply(text) == ours->compose(moved->second)->apply(text));
    return 0;
}
