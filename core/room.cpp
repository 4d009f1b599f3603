#include "core/room.h"

#include "core/aead.h"
#include "core/base64url.h"
#include "core/hash.h"
#include "core/labels.h"
#include "core/text.h"

namespace velmo {
namespace {

constexpr std::size_t signal_nonce_size = 12;

/// Binds a sealed signal to its room, sender and recipient, so that it can't be opened anywhere else.
std::string signal_binding(const Room& room, std::string_view sender, std::string_view recipient) {
    std::string data(labels::signal);
    return data.append("|").append(room.id).append("|").append(sender).append("|").append(recipient);
}

} // namespace

Room Room::from_secret(const Secret<16>& secret) {
    const auto key = hkdf_extract(bytes_of(labels::room), {secret.view()});
    Room room;
    room.secret = secret;
    room.signing_seed = hkdf_expand(key, {bytes_of("sign")});
    room.signing_key = signing_public_key(room.signing_seed);
    room.seal_key = hkdf_expand(key, {bytes_of("seal")});
    room.media_key = hkdf_expand(key, {bytes_of("media")});
    room.id = account_id(room.signing_key); // room ids are derived the same way as account ids
    return room;
}

Room Room::generate(bool server) {
    auto room = from_secret(Secret<16>::random());
    room.server = server;
    return room;
}

std::string Room::link() const {
    std::string link = server ? "/s/" : "/r/";
    return link.append(id).append("#").append(b64url(secret.view()));
}

std::string Room::url(std::string_view host) const {
    std::string url = "https://";
    return url.append(host).append(link());
}

std::optional<Room> parse_room_link(std::string_view text) {
    text = text::trim(text);
    const auto hash = text.find('#');
    if (hash == std::string_view::npos)
        return std::nullopt;

    // Only the last two segments of the path count: the letter and the room.
    const auto path = text.substr(0, hash);
    const auto slash = path.rfind('/');
    if (slash == std::string_view::npos)
        return std::nullopt;
    const auto id = path.substr(slash + 1);
    const auto before = path.substr(0, slash);
    const auto letter = before.substr(before.rfind('/') + 1);
    if (letter != "r" && letter != "s")
        return std::nullopt;

    auto decoded = b64url_decode(text.substr(hash + 1));
    if (!decoded)
        return std::nullopt;
    const auto secret = Secret<16>::from(*decoded);
    wipe(*decoded);
    if (!secret)
        return std::nullopt;

    auto room = Room::from_secret(*secret);
    if (room.id != id)
        return std::nullopt;
    room.server = letter == "s";
    return room;
}

StatementProof sign_join(const Room& room, std::string_view nonce) {
    return sign_statement(room.signing_seed, room.signing_key, join_statement(room.id, nonce));
}

std::string seal_signal(const Room& room, std::string_view sender, std::string_view recipient,
                        std::string_view message) {
    const auto nonce = random_bytes<signal_nonce_size>();
    Bytes sealed(nonce.begin(), nonce.end());
    aead_seal(Aead::Aes256Gcm, room.seal_key, nonce, bytes_of(signal_binding(room, sender, recipient)),
              bytes_of(message), sealed);
    return b64url(sealed);
}

std::optional<Bytes> open_signal(const Room& room, std::string_view sender, std::string_view recipient,
                                 std::string_view blob) {
    const auto sealed = b64url_decode(blob);
    if (!sealed || sealed->size() < signal_nonce_size + aead_tag_size)
        return std::nullopt;
    return aead_open(Aead::Aes256Gcm, room.seal_key, ByteView(*sealed).first<signal_nonce_size>(),
                     bytes_of(signal_binding(room, sender, recipient)),
                     ByteView(*sealed).subspan(signal_nonce_size));
}

} // namespace velmo
