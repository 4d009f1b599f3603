/*
 * Tests a strict JSON parser, its writer, typed lookups in objects and a second, canonical writer.
 * The plain writer keeps members in their order and shows that a number is a double, as in 12.0.
 * The canonical one sorts members and gives each stored value a single spelling, so that equal
 * data yields equal bytes.
 */
#include "core/json.h"

#include <cmath>
#include <gmock/gmock.h>
#include <limits>

namespace velmo::json {

TEST(Json, ReadsAndWritesBack) {
    // Integers that fit 64 bits stay exact, and 2^64 becomes a double. So does "-0", since an
    // integer has no negative zero. A repeated member keeps its first place but takes its last
    // value: "a" goes from 1 to 4 and still stands before "b".
    const std::pair<std::string_view, std::string_view> cases[] = {
        {" null ", "null"},
        {"[true,false]", "[true,false]"},
        {"0", "0"},
        {"-9223372036854775808", "-9223372036854775808"},
        {"18446744073709551615", "18446744073709551615"},
        {"18446744073709551616", "1.8446744073709552e+19"}, // too large for any integer type
        {"-0", "-0.0"},
        {"12.0", "12.0"},
        {"1e2", "100.0"},
        {"1e-400", "0.0"},
        {"[ ]", "[]"},
        {"{\t}", "{}"},
        {R"({"b":1,"a":[{"c":null}]})", R"({"b":1,"a":[{"c":null}]})"},
        {R"({"a":1,"b":2,"a":3,"a":4})", R"({"a":4,"b":2})"},
        {R"("\"\\\/\b\f\n\r\t\u00e9\ud83d\ude00\u0001")", "\"\\\"\\\\/\\b\\f\\n\\r\\té😀\\u0001\""},
        {R"("a text that is longer than eight characters\n, and goes on")",
         R"("a text that is longer than eight characters\n, and goes on")"},
    };
    for (auto [text, written] : cases) {
        auto value = parse(text);
        ASSERT_TRUE(value) << text << ": " << value.error().message;
        EXPECT_EQ(write(*value), written);
    }
}

TEST(Json, RefusesWhatIsMalformed) {
    using namespace std::string_view_literals;
    // The cases with a zero byte need the sv suffix: as a plain C string "1\0" would end after the
    // 1 and be valid. Among the strings are halves of surrogate pairs, both escaped and as raw
    // bytes, and an overlong form of zero.
    const std::string_view cases[] = {
        "",
        " ",
        "nul",
        "nulll",
        "True",
        "1 2",
        "01",
        "-",
        "+1",
        ".5",
        "1.",
        "1e",
        "1e+",
        "0x10",
        "NaN",
        "1e999",
        "[",
        "]",
        "[1",
        "[1,]",
        "[,1]",
        "[1 2]",
        "{",
        "{1:2}",
        R"({"a"})",
        R"({"a":})",
        R"({"a":1,})",
        "{,}",
        "'a'",
        R"("a)",
        R"("\x")",
        R"("\u12g4")",
        R"("\u12")",
        R"("\ud83d")",
        R"("\ud83dA")",
        R"("\ud83d\n")",
        R"("\ude00")",
        "\"\n\"",
        "\"\0\""sv,
        "1\0"sv,
        "\"\xFF\"",
        "\"\xED\xA0\x80\"",
        "\"\xC0\x80\"",
        "/* */ 1",
    };
    for (auto text : cases)
        EXPECT_FALSE(parse(text)) << text;
    EXPECT_FALSE(parse_object("[]"));
}

TEST(Json, LimitsNesting) {
    EXPECT_TRUE(parse("[[{}]]", 3));
    EXPECT_FALSE(parse("[[{}]]", 2));
    // Five million open brackets must come back as an error and not use up the stack.
    EXPECT_FALSE(parse(std::string(5'000'000, '[')));
}

TEST(Json, ReadsObjectsWithVeryManyMembersQuickly) {
    std::string text = "{";
    // The keys run from 0 to 199,999 and then start again, so 100,000 of them come twice. Key "7"
    // is written at 7 and at 200,007, and the later value wins. Searching all earlier members for
    // each new one would take billions of comparisons.
    for (int i = 0; i < 300'000; ++i)
        text += '"' + std::to_string(i % 200'000) + "\":" + std::to_string(i) + ',';
    text.back() = '}';
    auto object = parse_object(text);
    ASSERT_TRUE(object);
    EXPECT_EQ(object->members().size(), 200'000u);
    EXPECT_EQ(object->integer("7"), 200'007);
}

TEST(Json, LookupsTellTypesApart) {
    auto object = *parse_object(
        R"({"n":5,"f":5.0,"big":9223372036854775808,"t":"x","b":false,"z":null,"a":[],"o":{}})");
    EXPECT_EQ(object.integer("n"), 5);
    // A double is not taken for an integer, even if it is whole. The next value, 2^63, is one more
    // than a signed 64-bit integer holds, so it too gives nothing instead of wrapping around.
    EXPECT_EQ(object.integer("f"), std::nullopt);
    EXPECT_EQ(object.integer("big"), std::nullopt);
    EXPECT_EQ(object.find("big")->as_double(), 9223372036854775808.0);
    EXPECT_EQ(object.text("t"), "x");
    EXPECT_EQ(object.text("n"), std::nullopt);
    EXPECT_EQ(object.flag("b"), false);
    EXPECT_EQ(object.flag("z"), std::nullopt);
    EXPECT_TRUE(object.array("a") && !object.object("a"));
    EXPECT_TRUE(object.object("o") && !object.array("missing"));
}

std::string canonical(const Value& value) {
    std::string out;
    canonical_json(value, out);
    return out;
}

TEST(CanonicalJson, NumbersHaveOneForm) {
    constexpr double exact_integers = 9007199254740992;
    // The stored type decides: the integer 10000000000000000 is written in full, the equal double
    // as 1e+16. Doubles get the shortest digits that read back the same, with an exponent above
    // 2^53 and below 0.0001. The next double after 2^53 is 2 larger and already becomes
    // 9.007199254740994e+15. NaN and infinity have no JSON form and become null.
    const std::pair<Value, std::string_view> cases[] = {
        {0, "0"},
        {std::numeric_limits<std::uint64_t>::max(), "18446744073709551615"},
        {std::numeric_limits<std::int64_t>::min(), "-9223372036854775808"},
        {10000000000000000, "10000000000000000"},
        {1e16, "1e+16"},
        {0.0, "0"},
        {-0.0, "-0"},
        {1.0, "1"},
        {12.5, "12.5"},
        {1.0 / 3, "0.3333333333333333"},
        {0.0001, "0.0001"},
        {std::nextafter(0.0001, 0), "9.999999999999999e-05"},
        {exact_integers, "9007199254740992"},
        {std::nextafter(exact_integers, 1e99), "9.007199254740994e+15"},
        {2.5e-7, "2.5e-07"},
        {-1.5e100, "-1.5e+100"},
        {5e-324, "5e-324"},
        {std::numeric_limits<double>::max(), "1.7976931348623157e+308"},
        {std::nan(""), "null"},
        {-INFINITY, "null"},
    };
    for (const auto& [value, text] : cases)
        EXPECT_EQ(canonical(value), text);
}

TEST(CanonicalJson, MembersAreSortedByTheirBytes) {
    // Sorting reaches into nested objects, while arrays keep their order. "É" starts with byte
    // 0xC3 and so comes after "z".
    Object object{{"z", 0.00001},
                  {"a", Array{1.0, -0.0, 2.5, 1e21}},
                  {"É", nullptr},
                  {"m", Object{{"b", false}, {"a", "x"}}},
                  {"s", "Tab\t\"/\\é\x01"},
                  {"n", -42},
                  {"k", 3}};
    EXPECT_EQ(
        canonical(object),
        R"({"a":[1,-0,2.5,1e+21],"k":3,"m":{"a":"x","b":false},"n":-42,"s":"Tab\t\"/\\é\u0001","z":1e-05,"É":null})");
    // In UTF-8 "！" starts with 0xEF and the emoji with 0xF0. Sorting by UTF-16 units would swap
    // them, as the emoji starts with 0xD83D there and "！" is 0xFF01.
    EXPECT_EQ(canonical(Object{{"text", 0}, {"ids", 0}, {"😀", 0}, {"id", 0}, {"！", 0}, {"Id", 0}}),
              R"({"Id":0,"id":0,"ids":0,"text":0,"！":0,"😀":0})");
    // Control characters without a short escape get four lower-case hex digits; 0x7F and the slash
    // stay as they are.
    EXPECT_EQ(canonical("\x0b\x1b\x7f/"), "\"\\u000b\\u001b\x7f/\"");
}

} // namespace velmo::json
