#include "platform/core/hash.h"

#include <array>
#include <bit>
#include <cstring>

#if defined(__x86_64__)
#include <immintrin.h>
#endif

// The sums here are the values between the inversions at the start and at the end. Their lowest bit holds the highest
// power.

namespace {

constexpr uint32_t polynomial = 0xEDB88320;

/// crcTables[k][b] is what byte b adds to the sum if k more bytes follow it in the same step.
constexpr auto crcTables = [] {
    std::array<std::array<uint32_t, 256>, 8> tables{};
    for (uint32_t b = 0; b < 256; ++b) {
        uint32_t crc = b;
        for (int bit = 0; bit < 8; ++bit)
            crc = crc >> 1 ^ (crc & 1 ? polynomial : 0);
        tables[0][b] = crc;
    }
    for (uint32_t b = 0; b < 256; ++b)
        for (size_t k = 1; k < 8; ++k)
            tables[k][b] = tables[k - 1][b] >> 8 ^ tables[0][tables[k - 1][b] & 0xFF];
    return tables;
}();

uint32_t addByTables(uint32_t sum, const uint8_t *at, size_t length)
{
    static_assert(std::endian::native == std::endian::little);
    for (; length >= 8; length -= 8, at += 8) {
        uint64_t step;
        memcpy(&step, at, 8);
        step ^= sum;
        sum = 0;
        for (size_t i = 0; i < 8; ++i)
            sum ^= crcTables[7 - i][step >> (8 * i) & 0xFF];
    }
    for (; length; --length)
        sum = sum >> 8 ^ crcTables[0][(sum ^ *at++) & 0xFF];
    return sum;
}

#if defined(__x86_64__)

/// Returns the remainder of x to the power of `power`, as a factor for carry-less products.
constexpr long long remainderOf(unsigned power)
{
    uint32_t remainder = 0x80000000;
    for (; power; --power)
        remainder = remainder >> 1 ^ (remainder & 1 ? polynomial : 0);
    return (long long)remainder << 1;
}

/// Calculates what 16 bytes contribute to the sum `bits` bits later, and adds it to the bytes at that place.
template <unsigned bits> __attribute__((target("pclmul"))) inline __m128i fold(__m128i bytes, __m128i later)
{
    const __m128i factors = _mm_set_epi64x(remainderOf(bits - 32), remainderOf(bits + 32));
    const __m128i low = _mm_clmulepi64_si128(bytes, factors, 0x00), high = _mm_clmulepi64_si128(bytes, factors, 0x11);
    return _mm_xor_si128(_mm_xor_si128(low, high), later);
}

/// Adds at least 64 bytes. It folds them into 16 bytes, and adds those and the remaining bytes by the tables.
__attribute__((target("pclmul"))) uint32_t addByProducts(uint32_t sum, const uint8_t *at, size_t length)
{
    auto load = [&at](size_t i) { return _mm_loadu_si128(reinterpret_cast<const __m128i *>(at) + i); };
    __m128i a = _mm_xor_si128(load(0), _mm_cvtsi32_si128(int(sum))), b = load(1), c = load(2), d = load(3);
    for (at += 64, length -= 64; length >= 64; at += 64, length -= 64) {
        a = fold<512>(a, load(0));
        b = fold<512>(b, load(1));
        c = fold<512>(c, load(2));
        d = fold<512>(d, load(3));
    }
    __m128i last = fold<128>(fold<128>(fold<128>(a, b), c), d);
    for (; length >= 16; at += 16, length -= 16)
        last = fold<128>(last, load(0));
    uint8_t bytes[16];
    memcpy(bytes, &last, sizeof(bytes));
    return addByTables(addByTables(0, bytes, sizeof(bytes)), at, length);
}

bool hasProducts() { return __builtin_cpu_supports("pclmul"); }

#else

bool hasProducts() { return false; }
uint32_t addByProducts(uint32_t sum, const uint8_t *at, size_t length) { return addByTables(sum, at, length); }

#endif

} // namespace

void Crc32::add(size_t length, const void *bytes)
{
    static const bool byProducts = hasProducts();
    const auto *at = static_cast<const uint8_t *>(bytes);
    crc = ~(byProducts && length >= 64 ? addByProducts(~crc, at, length) : addByTables(~crc, at, length));
}
