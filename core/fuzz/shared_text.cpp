#include "core/shared_text.h"

#include "core/base64url.h"
#include "core/verify.h"

using namespace velmo;

namespace {

TextOp inserted(std::u16string_view units) {
    TextOp op;
    op.insert(units);
    return op;
}

/// Whatever names are accepted, everybody gets the same text when they merge it. It stays readable if it
/// doesn't contradict what they had.
void check(const SharedText& text, const SharedText& other) {
    const auto again = SharedText::read(text.units(), text.names());
    VERIFY(again && again->units() == text.units());
    auto merged = other, mine = text;
    const auto change = merged.merge(text);
    VERIFY(change.apply(other.units()) == merged.units());
    mine.merge(merged);
    merged.merge(mine);
    mine.merge(merged);
    VERIFY(mine.units() == merged.units());
    VERIFY(!text.agrees_with(other) || SharedText::read(merged.units(), merged.names()));
    LetterName next{3, 1};
    auto edited = text;
    VERIFY(edited.edit(textop::diff(text.units(), other.units()), next));
}

} // namespace

/// An edit in the first line, and names for it.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const ByteView input(data, size);
    const auto end = std::min(text_of(input).find('\n'), size);
    const auto line = text_of(input.first(end));
    const auto names = b64url(input.subspan(std::min(end + 1, size)));

    SharedText text, other;
    LetterName ours{1, 1}, theirs{2, 1};
    text.edit(inserted(u"ab cd\n"), ours);
    other.merge(text);
    text.edit(textop::diff(u"ab cd\n", u"ab xx cd\n"), ours);
    other.edit(textop::diff(u"ab cd\n", u"abcd yy\n"), theirs);
    const auto value = json::parse(line);
    if (const auto op = value ? TextOp::from_json(*value) : std::nullopt; op && text.apply(*op, names))
        check(text, other);
    if (const auto read = SharedText::read(textop::string_to_utf16(line), names))
        check(*read, other);
    return 0;
}
