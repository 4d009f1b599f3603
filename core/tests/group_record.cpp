/*
 * Checks the signed record of a group message: which fields of an envelope go into it, how it is
 * written and when a signature over it counts. The sender builds the record from its envelope and
 * signs the JSON. The receiver builds it again from the envelope that arrived and verifies its own
 * text, so both sides must arrive at the same bytes. The helpers share one random identity,
 * because the author named in a text has to match the key that signed it.
 */
#include "core/group_record.h"

#include "core/base64url.h"
#include "core/labels.h"

#include <cmath>
#include <gmock/gmock.h>

namespace velmo {

namespace {

const Identity& anna() {
    static const auto identity = Identity::from_keys(Secret<32>::random(), Secret<32>::random());
    return identity;
}

// Puts the given members into an envelope with the id "m" and the time 5. If that cannot be read,
// the test fails but goes on with an empty envelope.
Envelope envelope(std::string_view members) {
    auto json = R"({"id":"m","ts":5,)" + std::string(members) + "}";
    auto envelope = Envelope::from_json(bytes_of(json));
    EXPECT_TRUE(envelope) << json << ": " << envelope.error().message;
    return envelope.value_or(Envelope());
}

/// Signs a text exactly as it is and reads the record in it.
std::optional<GroupRecord> verify_signed(std::string_view text) {
    // The signature covers the label, a bar and the text, while verify gets the text alone and has
    // to put the label in front itself. Signing the bare text would make the tests below fail.
    auto signature = anna().sign(bytes_of(std::string(labels::record) + '|' + std::string(text)));
    return GroupRecord::verify(bytes_of(text), signature, anna().public_key());
}

std::string with_author(std::string_view members) {
    return R"({"author":")" + anna().account() + "\"," + std::string(members) + "}";
}

} // namespace

TEST(GroupRecord, HoldsWhatItsTypeSigns) {
    // Members that a type does not sign are left out even if the envelope has them: a text drops
    // "target", "ids" and "state", a file drops "key" and "blob". Some values change their form:
    // "everyone":false disappears, the duration 3.0 becomes 3, the sticker pair becomes an object,
    // and a vote without choices gets an empty list. An edit keeps its empty "mentions".
    const std::pair<std::string_view, std::string_view> cases[] = {
        {R"("type":"text","conv":"g:1","name":"n","text":"t","reply":"r","fwd":"f","mentions":["a"],"everyone":true,"poll":{"q":"?","opts":["a"],"multi":true},"target":"t","ids":[],"state":"s")",
         R"({"author":"a","conv":"g:1","everyone":true,"fwd":"f","id":"m","mentions":["a"],"name":"n","poll":{"multi":true,"opts":["a"],"q":"?"},"reply":"r","text":"t","ts":5,"type":"text","v":1})"},
        {R"("type":"text","conv":"g:1","everyone":false)",
         R"({"author":"a","conv":"g:1","id":"m","ts":5,"type":"text","v":1})"},
        {R"("type":"file","conv":"g:1","file":{"id":"i","name":"n","mime":"m","size":3,"kind":"voice","sha256":"s","key":"k","blob":"b","get":"g","inline":"c","duration":3.0,"sticker":["x","y"]})",
         R"({"author":"a","conv":"g:1","file":{"duration":3,"id":"i","kind":"voice","mime":"m","name":"n","sha256":"s","size":3,"sticker":{"set":"x","title":"y"}},"id":"m","ts":5,"type":"file","v":1})"},
        {R"("type":"delete","conv":"g:1","ids":["a","b"],"everyone":true,"target":"t")",
         R"({"author":"a","conv":"g:1","id":"m","ids":["a","b"],"ts":5,"type":"delete","v":1})"},
        {R"("type":"vote","conv":"g:1","target":"t")",
         R"({"author":"a","choices":[],"conv":"g:1","id":"m","target":"t","ts":5,"type":"vote","v":1})"},
        {R"("type":"poll-end","conv":"g:1","target":"t","choices":[1],"text":"t")",
         R"({"author":"a","conv":"g:1","id":"m","target":"t","ts":5,"type":"poll-end","v":1})"},
        {R"("type":"edit","conv":"g:1","target":"t","text":"new","mentions":[],"name":"n")",
         R"({"author":"a","conv":"g:1","id":"m","mentions":[],"target":"t","text":"new","ts":5,"type":"edit","v":1})"},
    };
    for (auto [members, text] : cases) {
        auto record = record_body(envelope(members), "a");
        ASSERT_TRUE(record) << members;
        EXPECT_EQ(record->to_json(), text);
        // Parsing the expected text and writing it canonically must give it back, so to_json is
        // held to the canonical form and not just to the right values.
        std::string canonical;
        json::canonical_json(json::parse(text).value(), canonical);
        EXPECT_EQ(canonical, text);
    }
}

TEST(GroupRecord, BelongsToSomeGroupMessagesOnly) {
    // First come conversations that are no groups, where "g" lacks its colon, then types that have
    // no record, then types without a field they need, such as a vote without its target.
    for (auto members : {
             R"("type":"text")",
             R"("type":"text","conv":"g")",
             R"("type":"text","conv":"d:a:b")",
             R"("type":"text","conv":"s:1")",
             R"("type":"reaction","conv":"g:1","target":"t","emoji":"e")",
             R"("type":"note","conv":"g:1","text":"t")",
             R"("type":"file","conv":"g:1")",
             R"("type":"delete","conv":"g:1")",
             R"("type":"vote","conv":"g:1","choices":[1])",
             R"("type":"poll-end","conv":"g:1")",
             R"("type":"edit","conv":"g:1","target":"t")",
             R"("type":"edit","conv":"g:1","text":"t")",
         })
        EXPECT_FALSE(record_body(envelope(members), "a")) << members;
}

TEST(GroupRecord, IsRebuiltByTheReceiverFromTheEnvelope) {
    auto sent = Envelope::make(EnvelopeType::File);
    sent.conv = "g:1";
    // The quote, line break, control character and emoji must be escaped alike on both sides. The
    // duration below is NaN, which JSON cannot hold, and even that must not make the two records
    // differ.
    sent.text = "a \"caption\"\n\x01 with 😀";
    sent.file =
        FileRef{"i", "n.ogg", "audio/ogg", 1 << 20, "voice", "s", "", "key", {}, {}, {}, std::nan(""), {}};
    auto [text, signature, public_key] = record_body(sent, anna().account())->sign(anna());

    auto received = Envelope::from_json(bytes_of(sent.to_json())).value();
    auto rebuilt = record_body(received, anna().account()).value();
    EXPECT_EQ(GroupRecord::verify(bytes_of(rebuilt.to_json()), signature, public_key), rebuilt);

    received.text = "another caption";
    auto forged = record_body(received, anna().account())->to_json();
    EXPECT_FALSE(GroupRecord::verify(bytes_of(forged), signature, public_key));
    // The signature is bound to bytes, not to values: a line break after the JSON means nothing to
    // a parser but makes it fail.
    EXPECT_FALSE(GroupRecord::verify(bytes_of(text + "\n"), signature, public_key));
    EXPECT_FALSE(GroupRecord::verify(bytes_of(text), ByteView(signature).first(63), public_key));
    EXPECT_FALSE(GroupRecord::verify(bytes_of(text), signature, ByteView(public_key).first(31)));
}

TEST(GroupRecord, ReadsWhateverItsAuthorSigned) {
    // A null counts as absent, and an unknown member is skipped even if it holds 1e999, which is
    // too large for a double.
    auto good =
        with_author(R"("v":1,"conv":"g:1","id":"m","ts":5,"type":"text","name":null,"later":[1e999])");
    ASSERT_TRUE(verify_signed(good));
    EXPECT_EQ(verify_signed(good)->name, std::nullopt);
    EXPECT_TRUE(verify_signed(" " + good + "\n"));
    // The same fields are also read from an array, where their position takes the place of their
    // names.
    EXPECT_TRUE(verify_signed(R"([1,"g:1","m",5,")" + anna().account() + R"(",null,"text"])"));

    // Refused are text after the record, a missing type or "v", a time written as 5.0, a second
    // author, and an author who is not the account of the signing key.
    for (const auto& bad : {
             good + "{}",
             with_author(R"("v":1,"conv":"g:1","id":"m","ts":5)"),
             with_author(R"("conv":"g:1","id":"m","ts":5,"type":"text")"),
             with_author(R"("v":1,"conv":"g:1","id":"m","ts":5.0,"type":"text")"),
             with_author(R"("v":1,"conv":"g:1","id":"m","ts":5,"type":"text","author":"a")"),
             std::string(R"({"v":1,"conv":"g:1","id":"m","ts":5,"type":"text","author":"somebody else"})"),
         })
        EXPECT_FALSE(verify_signed(bad)) << bad;
}

} // namespace velmo
