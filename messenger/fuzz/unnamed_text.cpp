#include "messenger/notes/unnamed_text.h"

#include "core/verify.h"

using namespace velmo;

/// A copy that somebody wrote by hand: in the first line the edit to the text that others know, then the
/// text.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const auto input = text_of(ByteView(data, size));
    const auto end = std::min(input.find('\n'), size);
    const auto copy = textop::string_to_utf16(input.substr(std::min(end + 1, size)));
    const auto value = json::parse(input.substr(0, end));
    auto known = value ? TextOp::from_json(*value) : std::nullopt;
    if (known && known->base_len() != copy.size())
        known.reset();

    LetterName ours{1, 1};
    SharedText text;
    TextOp first;
    first.insert(u"ab cd\nef\n");
    text.edit(first, ours);
    const notes::ToldTexts told{std::make_shared<SharedText>(text)};
    text.edit(textop::diff(text.units(), u"ab cd gh\nij"), ours);

    auto mine = text;
    notes::take_unnamed(mine, told, copy, known, LetterName::made_up | 7 << 20);
    VERIFY(SharedText::read(mine.units(), mine.names()));
    const auto once = mine.units();
    notes::take_unnamed(mine, told, copy, known, LetterName::made_up | 7 << 20);
    VERIFY(mine.units() == once);
    VERIFY(notes::edit_to_known(mine, told));
    notes::drop_twins(mine, text);
    VERIFY(mine.merge(text));
    return 0;
}
