#include "store/locked_heap.h"

#include "core/secret.h"

#include <sqlite3.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <sys/mman.h>
#include <utility>

namespace velmo {
namespace {

/// Allocates pieces of a few fixed sizes from large regions that are locked once. Regions live as long as the
/// process, and their pieces are reused. Anything larger than the largest size gets a region of its own.
class LockedHeap {
public:
    void* allocate(std::size_t wanted) {
        std::size_t size = piece_size(wanted);
        Piece* piece = size > largest_piece ? map(size) : find_piece(size);
        if (!piece)
            return nullptr;
        piece->size = size;
        return piece + 1;
    }

    void free(void* memory) {
        Piece* piece = piece_of(memory);
        if (piece->size > largest_piece) {
            ::munmap(piece, piece->size);
            return;
        }
        wipe({static_cast<std::uint8_t*>(memory), size_of(memory)});
        std::scoped_lock hold(m_mutex);
        Piece*& first = m_free[size_class(piece->size)];
        piece->next = first;
        first = piece;
    }

    static std::size_t size_of(void* memory) { return piece_of(memory)->size - sizeof(Piece); }
    static std::size_t rounded(std::size_t wanted) { return piece_size(wanted) - sizeof(Piece); }

private:
    /// The header in front of each piece of memory.
    struct alignas(16) Piece {
        std::size_t size; ///< including this header
        Piece* next;      ///< the next free piece, while this one is free
    };

    static constexpr std::size_t region_size = 1 << 20;
    static constexpr std::size_t smallest_piece = 64;
    static constexpr std::size_t largest_piece = 1 << 16;

    static Piece* piece_of(void* memory) { return static_cast<Piece*>(memory) - 1; }

    /// There are four sizes between one power of two and the next, so at most a fifth of a piece is wasted.
    static std::size_t piece_size(std::size_t wanted) {
        std::size_t size = std::max(wanted + sizeof(Piece), smallest_piece);
        std::size_t step = std::bit_floor(size) / 4;
        return (size + step - 1) / step * step;
    }
    static std::size_t size_class(std::size_t size) {
        auto power = static_cast<std::size_t>(std::bit_width(size) - std::bit_width(smallest_piece));
        return power * 4 + size / (std::bit_floor(size) / 4) - 4;
    }

    Piece* find_piece(std::size_t size) {
        std::scoped_lock hold(m_mutex);
        if (Piece*& first = m_free[size_class(size)])
            return std::exchange(first, first->next);
        if (m_left < size) {
            m_next = reinterpret_cast<std::byte*>(map(region_size));
            m_left = m_next ? region_size : 0;
        }
        if (!m_next)
            return nullptr;
        m_left -= size;
        return reinterpret_cast<Piece*>(std::exchange(m_next, m_next + size));
    }

    static Piece* map(std::size_t size) {
        void* memory = ::mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (memory == MAP_FAILED)
            return nullptr;
        // If these fail, the database still works, only less protected.
        ::mlock(memory, size);
        ::madvise(memory, size, MADV_DONTDUMP);
        return static_cast<Piece*>(memory);
    }

    std::mutex m_mutex;
    std::array<Piece*, 64> m_free{};
    std::byte* m_next = nullptr; ///< the unused rest of the newest region
    std::size_t m_left = 0;
};

LockedHeap& heap() {
    static auto& heap = *new LockedHeap; // must outlive every static object that holds a database
    return heap;
}

void* resize(void* memory, int size) {
    std::size_t old_size = LockedHeap::size_of(memory);
    if (static_cast<std::size_t>(size) <= old_size)
        return memory;
    void* moved = heap().allocate(static_cast<std::size_t>(size));
    if (moved) {
        std::copy_n(static_cast<std::byte*>(memory), old_size, static_cast<std::byte*>(moved));
        heap().free(memory);
    }
    return moved;
}

} // namespace

bool lock_database_memory() {
    sqlite3_mem_methods methods{
        .xMalloc = [](int size) { return heap().allocate(static_cast<std::size_t>(size)); },
        .xFree = [](void* memory) { heap().free(memory); },
        .xRealloc = resize,
        .xSize = [](void* memory) { return static_cast<int>(LockedHeap::size_of(memory)); },
        .xRoundup =
            [](int size) { return static_cast<int>(LockedHeap::rounded(static_cast<std::size_t>(size))); },
        .xInit = [](void*) { return SQLITE_OK; },
        .xShutdown = [](void*) {},
        .pAppData = nullptr,
    };
    return sqlite3_config(SQLITE_CONFIG_MALLOC, &methods) == SQLITE_OK;
}

} // namespace velmo
