// The memory that the programs give C++ objects: this one is built with it, too.

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>
#include <mutex>
#include <new>
#include <random>
#include <thread>
#include <utility>
#include <vector>

namespace {

constexpr std::align_val_t wide{64};

/// Filled with one byte value, which nobody else may change.
class FilledPiece
{
public:
    enum Kind
    {
        ofKnownSize, // as most objects are
        ofUnknownSize,
        orNull,
        array,
        aligned,
        plain // of the heap behind
    };
    FilledPiece() = default;
    FilledPiece(Kind kind, size_t size, uint8_t value) : kind(kind), size(size), value(value), bytes(take(kind, size))
    {
        const size_t step = kind == aligned ? size_t(wide) : size < 16 ? 1 : 16;
        EXPECT_EQ(reinterpret_cast<uintptr_t>(bytes) % step, 0u) << kind << " " << size;
        memset(bytes, value, size);
    }
    FilledPiece(FilledPiece &&other) noexcept { *this = std::move(other); }
    FilledPiece &operator=(FilledPiece &&other) noexcept
    {
        std::swap(kind, other.kind);
        std::swap(size, other.size);
        std::swap(value, other.value);
        std::swap(bytes, other.bytes);
        return *this;
    }
    ~FilledPiece()
    {
        check(size);
        give();
    }
    void resize(size_t newSize)
    {
        if (kind != plain)
            return;
        bytes = realloc(bytes, newSize);
        check(std::min(size, newSize));
        size = newSize;
        memset(bytes, value, size);
    }

private:
    static void *take(Kind kind, size_t size)
    {
        switch (kind) {
        case orNull:
            return operator new(size, std::nothrow);
        case array:
            return operator new[](size);
        case aligned:
            return operator new(size, wide);
        case plain:
            return malloc(size);
        default:
            return operator new(size);
        }
    }
    void give() const
    {
        switch (kind) {
        case ofKnownSize:
            return operator delete(bytes, size);
        case ofUnknownSize:
            return operator delete(bytes);
        case orNull:
            return operator delete(bytes, std::nothrow);
        case array:
            return operator delete[](bytes, size);
        case aligned:
            return operator delete(bytes, size, wide);
        case plain:
            return free(bytes);
        }
    }
    void check(size_t length) const
    {
        const auto *first = static_cast<const uint8_t *>(bytes);
        const bool isWhole = !length || (*first == value && memcmp(first, first + 1, length - 1) == 0);
        EXPECT_TRUE(isWhole) << kind << " " << size;
    }

    Kind kind = plain;
    size_t size = 0;
    uint8_t value = 0;
    void *bytes = nullptr;
};

TEST(SmallPieces, KeepTheirContentsWhicheverThreadEndsThem)
{
    std::mutex lock;
    std::array<FilledPiece, 200> passedOn;
    auto live = [&](unsigned seed) {
        static thread_local std::vector<FilledPiece> last; // ends after what the thread keeps
        std::mt19937 random(seed);
        auto anySize = [&] { return random() % (random() % 8 ? 200 : 5000); };
        std::vector<FilledPiece> own;
        for (int step = 0; step < 5000; ++step) {
            const auto kind =
                random() % 2 ? FilledPiece::ofKnownSize : FilledPiece::Kind(random() % (FilledPiece::plain + 1));
            const size_t least = kind == FilledPiece::aligned; // jemalloc takes an empty one back as another size
            own.emplace_back(kind, least + anySize(), uint8_t(random()));
            std::swap(own.back(), own[random() % own.size()]);
            own.back().resize(1 + anySize());
            if (random() % 4 == 0) {
                std::lock_guard block(lock);
                std::swap(own.back(), passedOn[random() % passedOn.size()]);
            }
            while (own.size() > 300 || (!own.empty() && random() % 2))
                own.pop_back();
        }
        last = std::move(own);
    };
    std::vector<std::thread> threads;
    for (unsigned t = 0; t < 4; ++t)
        threads.emplace_back([&, t] {
            for (unsigned life = 0; life < 10; ++life)
                std::thread(live, life * 4 + t).join();
        });
    for (std::thread &thread : threads)
        thread.join();
}

} // namespace
