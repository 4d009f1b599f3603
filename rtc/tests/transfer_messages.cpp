#include "rtc/transfer_messages.h"

#include <gtest/gtest.h>

namespace velmo::rtc {
namespace {

Bytes numbered(std::size_t size) {
    Bytes bytes(size);
    for (std::size_t i = 0; i < size; ++i)
        bytes[i] = static_cast<std::uint8_t>(i / 251);
    return bytes;
}

TEST(TransferMessages, AreReadBackFromTheirText) {
    EXPECT_EQ(ask_for_block("f\"1", 7), R"({"t":"get","file":"f\"1","idx":7})");
    EXPECT_EQ(refuse_block(-5), R"({"t":"err","idx":-5})");

    struct Case {
        std::string_view text;
        TransferText meaning;
    };
    for (const auto& [text, meaning] : {
             Case{R"({"t":"get","file":"f","idx":7})", BlockWanted{"f", 7}},
             Case{R"({"t":"get","file":"f","idx":-5})", BlockWanted{"f", -5}},
             Case{R"({"t":"get","file":"f"})", BlockWanted{"f", -1}},
             Case{R"({"t":"get","file":"f","idx":1.5})", BlockWanted{"f", -1}},
             Case{R"({"t":"get","file":"f","idx":9223372036854775808})", BlockWanted{"f", -1}},
             Case{R"({"t":"err","idx":7})", BlockMissing{}},
             Case{R"({"t":"other"})", {}},
             Case{R"(["get"])", {}},
             Case{"get", {}},
         })
        EXPECT_EQ(read_transfer_text(text), meaning) << text;
}

TEST(TransferMessages, BlocksTravelInPieces) {
    for (const auto& [size, pieces] :
         std::vector<std::pair<std::size_t, std::size_t>>{{0, 1}, {16'384, 1}, {16'385, 2}, {262'144, 16}}) {
        const auto content = numbered(size);
        auto messages = block_pieces(7, content);
        ASSERT_EQ(messages.size(), pieces);

        IncomingBlocks incoming;
        incoming.expect(7, size);
        std::swap(messages.front(), messages.back()); // they can arrive in any order
        for (std::size_t i = 0; i < pieces; ++i) {
            auto block = incoming.add(messages[i]);
            ASSERT_TRUE(block);
            ASSERT_EQ(block->has_value(), i == pieces - 1);
            if (*block) {
                EXPECT_EQ(**block, (Block{7, content}));
            }
        }
        EXPECT_EQ(incoming.count(), 0u);
    }
    const auto piece = block_pieces(7, numbered(70'000))[2];
    EXPECT_EQ(Bytes(piece.begin(), piece.begin() + 8), (Bytes{0, 0, 0, 7, 0, 2, 0, 5}));
}

TEST(TransferMessages, StrayPiecesChangeNothing) {
    IncomingBlocks incoming;
    incoming.expect(7, 40'000);
    const auto pieces = block_pieces(7, numbered(40'000));
    auto too_long = pieces[0];
    too_long.push_back(0);
    auto behind_the_end = pieces[0];
    behind_the_end[5] = 3;
    auto of_too_many = pieces[0];
    of_too_many[7] = 17;
    for (const auto& message : {Bytes{}, Bytes{0, 0, 0, 7, 0, 0, 0}, block_pieces(8, {})[0], too_long,
                                behind_the_end, of_too_many, pieces[0], pieces[0], pieces[1]}) {
        auto block = incoming.add(message);
        ASSERT_TRUE(block);
        EXPECT_FALSE(*block);
    }
    EXPECT_TRUE(incoming.add(pieces[2]).value());
}

TEST(TransferMessages, BlocksOfAnotherSizeAreRefused) {
    for (std::size_t size : {0u, 39'999u, 40'001u, 262'144u}) {
        IncomingBlocks incoming;
        incoming.expect(7, 40'000);
        bool refused = false;
        for (const auto& piece : block_pieces(7, numbered(size)))
            refused |= !incoming.add(piece);
        EXPECT_TRUE(refused) << size;
    }
}

} // namespace
} // namespace velmo::rtc
