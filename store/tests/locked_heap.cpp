#include "store/locked_heap.h"

#include <gtest/gtest.h>
#include <sqlite3.h>

#include <algorithm>
#include <cstdint>
#include <random>
#include <span>
#include <vector>

namespace velmo {
namespace {

// Must run before any test opens a database.
const bool locked = lock_database_memory();

struct Piece {
    std::uint8_t* memory;
    int size;
    std::uint8_t mark;

    void fill() const { std::fill_n(memory, size, mark); }
    bool intact(int count) const {
        return std::all_of(memory, memory + count, [this](auto b) { return b == mark; });
    }
};

TEST(LockedHeap, GivesEachPieceMemoryOfItsOwn) {
    ASSERT_TRUE(locked);
    std::mt19937 random(7);
    auto any_size = [&] { return 1 + static_cast<int>(random() % (1U << (random() % 20))); };
    auto make = [&] {
        int size = any_size();
        Piece piece(static_cast<std::uint8_t*>(sqlite3_malloc(size)), size,
                    static_cast<std::uint8_t>(random()));
        EXPECT_EQ(reinterpret_cast<std::uintptr_t>(piece.memory) % 16, 0);
        piece.fill();
        return piece;
    };
    std::vector<Piece> pieces;
    pieces.reserve(500);
    for (int i = 0; i < 500; ++i)
        pieces.push_back(make());
    for (int i = 0; i < 5'000; ++i) {
        auto& piece = pieces[random() % pieces.size()];
        ASSERT_TRUE(piece.intact(piece.size));
        if (random() % 2) {
            sqlite3_free(piece.memory);
            piece = make();
        } else {
            int size = any_size();
            piece.memory = static_cast<std::uint8_t*>(sqlite3_realloc(piece.memory, size));
            ASSERT_TRUE(piece.intact(std::min(size, piece.size)));
            piece.size = size;
            piece.fill();
        }
    }
    for (auto& piece : pieces)
        sqlite3_free(piece.memory);
}

TEST(LockedHeap, OverwritesFreedMemory) {
    Piece piece(static_cast<std::uint8_t*>(sqlite3_malloc(1000)), 1000, 0xAB);
    piece.fill();
    sqlite3_free(piece.memory);
    // The region stays mapped, so the test can still read it.
    EXPECT_EQ(std::ranges::count(std::span(piece.memory, 1000), 0xAB), 0);
}

} // namespace
} // namespace velmo
