#include "messenger/notes/unnamed_text.h"

#include "core/verify.h"
#include "messenger/notes/twins.h"

using namespace velmo;

/// A copy that somebody wrote by hand: in the first line the edit to the text that others know, then the
/// text.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const auto input = text_of(ByteView(data, size));
    const auto end = std::min(input.find('\n'), size);
    const auto copy = textop::string_to_utf16(input.substr(std::min(end + 1, size)));
    const auto value = json::parse(input.substr(0, end));
    auto known = value ? TextOp::from_json(*value) : std::nullopt;
    if (!known || known->base_len() != copy.size()) {
        known.emplace();
        known->retain(copy.size());
    }

    LetterName ours{1, 1};
    SharedText told;
    TextOp first;
    first.insert(u"ab cd\nef\n");
    told.edit(first, ours);
    auto text = told;
    text.edit(textop::diff(text.units(), u"ab cd gh\nij"), ours);

    auto mine = text;
    const notes::UnnamedText theirs{copy, *known, LetterName::made_up | 7 << 20};
    notes::take_unnamed(mine, told, theirs);
    VERIFY(SharedText::read(mine.units(), mine.names()));
    notes::take_unnamed(mine, told, theirs);
    VERIFY(notes::edit_to_told(mine, told).base_len() == mine.units().size());
    notes::reconcile(mine, text);
    mine.merge(text);
    return 0;
}
