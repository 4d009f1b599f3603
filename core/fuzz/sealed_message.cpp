#include "core/base64url.h"
#include "core/room.h"
#include "core/sealing.h"
#include "core/verify.h"

using namespace velmo;

namespace {

Identity identity(std::uint8_t number) {
    ByteArray<32> key{};
    key[0] = number;
    return Identity::from_keys(Secret<32>(key), Secret<32>(key));
}

} // namespace

/// Random bytes never open, and a sealed message opens unless one of its bits was changed.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static const auto anna = identity(1), bert = identity(2);
    static const auto room = Room::from_secret(Secret<16>());
    const ByteView input(data, size);
    VERIFY(!open_message(input, bert, anna.account(), std::nullopt));
    VERIFY(!open_signal(room, "anna", "bert", text_of(input)));
    VERIFY(!open_signal(room, "anna", "bert", b64url(input)));
    if (input.empty())
        return 0;

    auto sealed = seal_message(input, anna, bert.x25519_public(), bert.account()).value();
    const auto opened = open_message(sealed, bert, anna.account(), anna.x25519_public());
    VERIFY(opened && std::ranges::equal(*opened, input));
    sealed[data[0] % sealed.size()] ^= static_cast<std::uint8_t>(1 << size % 8);
    VERIFY(!open_message(sealed, bert, anna.account(), std::nullopt));
    return 0;
}
