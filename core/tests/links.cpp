/*
 * Checks the texts that carry contacts and rooms, and the cryptography tied to a room. Contact and
 * room links are written, read back in several spellings and then refused in near misses. A room
 * is built from its secret alone, so its id and keys are compared with those of a second room made
 * from that secret and with fixed values. Join proofs and signals are then checked against the
 * room, the nonce and the two people they were made for.
 */
#include "core/aead.h"
#include "core/base64url.h"
#include "core/contact_link.h"
#include "core/room.h"

#include <gtest/gtest.h>

namespace velmo {

namespace {

ContactLink some_contact() {
    return {
        .account = account_id(random_bytes<32>()), .key = random_bytes<32>(), .intro = random_bytes<16>()};
}

} // namespace

TEST(ContactLink, IsReadBackWithAccountKeyAndServer) {
    const auto contact = some_contact();
    const auto payload = contact_link_payload(contact);
    // 65 bytes in base64url without padding: 63 of them fill 84 characters, and the last two take
    // three more.
    EXPECT_EQ(payload.size(), 87);
    const auto text = format_contact_link(contact, "velmo.example:5273");
    EXPECT_EQ(text, "https://velmo.example:5273/c#" + payload);
    // Space around the link is dropped, even a no-break space, and the host doesn't matter. The
    // link with two # signs shows that the last one starts the payload.
    for (const auto& link :
         {text, " \n" + text + "\u00A0", "#" + payload, "anything/c/#" + payload, "https://a#b/c#" + payload})
        EXPECT_EQ(parse_contact_link(link), contact) << link;
}

TEST(ContactLink, RefusesTextsThatAreNoContactLink) {
    const auto payload = contact_link_payload(some_contact());
    // All three variants are valid base64url, so they get past the decoder and have to be refused
    // for their length or their first byte.
    auto bytes = *b64url_decode(payload);
    const auto shorter = b64url(ByteView(bytes).first(64));
    bytes.push_back(0);
    const auto longer = b64url(bytes);
    // Back to the right length, so that the first byte is the only thing wrong with the next
    // variant.
    bytes.pop_back();
    bytes[0] = 2;
    const auto later_version = b64url(bytes);
    for (const auto& text : {std::string(), payload, "/c" + payload, "/r#" + payload, "/abc#" + payload,
                             "c#" + payload, "/c//#" + payload, "#" + payload + "=", "#" + payload + "#",
                             "#" + shorter, "#" + longer, "#" + later_version})
        EXPECT_FALSE(parse_contact_link(text)) << text;
}

TEST(Room, DerivesIdAndKeysFromItsSecret) {
    const auto room = Room::generate(true);
    const auto same = Room::from_secret(room.secret);
    EXPECT_EQ(same.id, room.id);
    EXPECT_EQ(same.signing_key, room.signing_key);
    EXPECT_EQ(same.seal_key, room.seal_key);
    EXPECT_EQ(same.media_key, room.media_key);
    // Both keys come from one secret, yet they have to differ, or signals and media would share a
    // key.
    EXPECT_FALSE(room.seal_key == room.media_key);
    EXPECT_NE(Room::generate(true).id, room.id);
}

// The secret of a room travels in its link: a different derivation would lock people out of their existing
// rooms.
TEST(Room, DerivesTheSameKeysInEveryVersion) {
    // The other 13 bytes are zero. Bytes 1, 2, 3 become "AQID", and the 16 bytes together make the
    // 22 characters behind the # below.
    const auto room = Room::from_secret(Secret<16>(ByteArray<16>{1, 2, 3}));
    EXPECT_EQ(room.link(), "/r/djKRPmEGtcVz4f-4FDkkIw#AQIDAAAAAAAAAAAAAAAAAA");
    EXPECT_EQ(b64url(room.seal_key.view()), "OKf5pUhdBz9USasrtGK8opMYvnI3V51T8OJPWQ2RzCA");
    EXPECT_EQ(b64url(room.media_key.view()), "3lYcyCg6VzgVSOLL5tf3xqyR6bra6dOwdi4FzKoGseY");
}

TEST(Room, IsReadBackFromItsLink) {
    for (const bool server : {false, true}) {
        const auto room = Room::generate(server);
        const auto link = room.link();
        EXPECT_TRUE(link.starts_with(server ? "/s/" : "/r/"));
        EXPECT_EQ(room.url("velmo.example"), "https://velmo.example" + link);
        // The last variant lacks the leading slash, which a room link may do without, unlike a
        // contact link.
        for (const auto& text : {link, room.url("velmo.example"), " " + link + "\n", link.substr(1)}) {
            const auto found = parse_room_link(text);
            ASSERT_TRUE(found) << text;
            EXPECT_EQ(found->id, room.id);
            EXPECT_EQ(found->secret, room.secret);
            EXPECT_EQ(found->server, server);
        }
    }
}

TEST(Room, RefusesTextsThatAreNoRoomLink) {
    const auto room = Room::generate(false);
    const auto id = room.id, secret = b64url(room.secret.view());
    const auto other = Room::generate(false).id;
    // The id follows from the secret, so a link with the id of another room contradicts itself and
    // is refused. Cutting the secret to 20 characters leaves 15 of its 16 bytes.
    const std::vector<std::string> others = {std::string(),
                                             room.link().substr(0, room.link().find('#')),
                                             "#" + secret,
                                             id + "#" + secret,
                                             "/r/" + id + "/#" + secret,
                                             "/R/" + id + "#" + secret,
                                             "/c/" + id + "#" + secret,
                                             "/rr/" + id + "#" + secret,
                                             "/r/" + other + "#" + secret,
                                             "/r/" + id + "?x=1#" + secret,
                                             "/r/" + id + "#" + secret + "#",
                                             "/r/" + id + "#" + secret.substr(0, 20),
                                             "/r//" + id + "#" + secret};
    for (const auto& text : others)
        EXPECT_FALSE(parse_room_link(text)) << text;
}

TEST(Room, JoinProofHoldsForItsNonce) {
    const auto room = Room::generate(false);
    const auto proof = sign_join(room, "nonce");
    // A proof that holds yields the key it was signed with, which still has to be compared with
    // that of the room. For another nonce there is no key at all.
    EXPECT_EQ(verify_statement(proof, join_statement(room.id, "nonce")), room.signing_key);
    EXPECT_FALSE(verify_statement(proof, join_statement(room.id, "other")));
}

// Seals signals by hand instead of with seal_signal, so that a change of the format made in both
// seal_signal and open_signal still fails here.
class Signals : public testing::Test {
protected:
    std::string seal(std::string_view text, std::string_view from, std::string_view to) const {
        const auto nonce = random_bytes<12>();
        Bytes blob(nonce.begin(), nonce.end());
        // This text isn't sent, only authenticated: the receiver builds it again from the room and
        // the two names, so a different room or swapped names make opening fail.
        const auto data = "velmo/signal/v1|" + room.id + "|" + std::string(from) + "|" + std::string(to);
        // Appends to the blob, which already holds the nonce: 12 bytes of nonce come first, then
        // ciphertext and tag.
        aead_seal(Aead::Aes256Gcm, room.seal_key, nonce, bytes_of(data), bytes_of(text), blob);
        return b64url(blob);
    }
    const Room room = Room::generate(false);
};

TEST_F(Signals, OpenForTheRoomAndTheTwoPeople) {
    // An empty text is valid too. Its blob has only the nonce and the tag, 12 + 16 = 28 bytes.
    for (const std::string_view text : {"", "offer"}) {
        const auto opened = open_signal(room, "anna", "bert", seal(text, "anna", "bert"));
        ASSERT_TRUE(opened);
        EXPECT_EQ(text_of(*opened), text);
    }
    EXPECT_EQ(text_of(open_signal(room, "anna", "bert", seal_signal(room, "anna", "bert", "offer")).value()),
              "offer");
    const auto blob = seal("offer", "anna", "bert");
    EXPECT_FALSE(open_signal(room, "bert", "anna", blob));
    EXPECT_FALSE(open_signal(Room::generate(false), "anna", "bert", blob));
    EXPECT_FALSE(open_signal(room, "anna", "bert", blob + "="));
    // One byte less than nonce and tag need, so there is nothing that could be decrypted.
    EXPECT_FALSE(open_signal(room, "anna", "bert", b64url(Bytes(27))));
}

} // namespace velmo
