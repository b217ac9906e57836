// A million single values through the binary streams. The peer copies each value with memcpy to where it
// belongs (and turns its bytes around, where we do), without looking for the end of the block.
#include "text/streams/BinDataReader.h"
#include "text/streams/BinDataWriter.h"
#include <benchmark/benchmark.h>
#include <vector>

namespace {

constexpr uint32_t kCount = 1000000;

// The streams are used through references to their base class, so the compiler must not see which class it is.
template <class Stream> Stream& Hidden(Stream& stream)
{
    Stream* hidden = &stream;
    benchmark::DoNotOptimize(hidden);
    return *hidden;
}

template <class T> void WriteAll(BinDataWriter& writer, const T* values)
{
    for (uint32_t i = 0; i < kCount; i++)
        if constexpr (sizeof(T) == 4)
            writer.WriteU32(values[i]);
        else
            writer.WriteU64(values[i]);
}

template <class T> void ReadAll(BinDataReader& reader, T* values)
{
    for (uint32_t i = 0; i < kCount; i++)
        if constexpr (sizeof(T) == 4)
            values[i] = reader.ReadU32();
        else
            values[i] = reader.ReadU64();
}

uint32_t Reversed(uint32_t value) { return __builtin_bswap32(value); }
uint64_t Reversed(uint64_t value) { return __builtin_bswap64(value); }

// As records are read, whose numbers stand one behind the other.
template <class T> void ReadFours(BinDataReader& reader, T* values)
{
    for (uint32_t i = 0; i < kCount; i += 4)
        reader.ReadNumbers(values[i], values[i + 1], values[i + 2], values[i + 3]);
}

template <class T> void CopyAll(const uint8_t* from, uint8_t* to, bool reverse)
{
    for (uint32_t i = 0; i < kCount; i++) {
        T value;
        memcpy(&value, from, sizeof value);
        if (reverse)
            value = Reversed(value);
        memcpy(to, &value, sizeof value);
        from += sizeof value;
        to += sizeof value;
        benchmark::DoNotOptimize(to);  // else all of them become one copy
    }
}

template <class T> void Register(const std::string& type)
{
    static std::vector<T> values(kCount, T(0x0102030405060708));
    static std::vector<uint8_t> bytes(kCount * sizeof(T));
    for (bool reverse : {false, true}) {
        const Endianizer* order = reverse ? GetSwappingEndianizer() : GetNonSwappingEndianizer();
        std::string what = " a million " + type + (reverse ? ", reversed" : "");
        benchmark::RegisterBenchmark(("write" + what + "/ours").c_str(), [=](benchmark::State& state) {
            for (auto _ : state) {
                StaticOutputBuf buffer(bytes.data(), uint32_t(bytes.size()));
                BinDataWriter writer(&buffer, order);
                WriteAll(Hidden(writer), values.data());
            }
        });
        benchmark::RegisterBenchmark(("write" + what + "/peer").c_str(), [=](benchmark::State& state) {
            for (auto _ : state)
                CopyAll<T>(reinterpret_cast<uint8_t*>(values.data()), bytes.data(), reverse);
        });
        benchmark::RegisterBenchmark(("read" + what + "/ours").c_str(), [=](benchmark::State& state) {
            for (auto _ : state) {
                MemInputBuf buffer(bytes.data(), uint32_t(bytes.size()));
                BinDataReader reader(&buffer, order);
                ReadAll(Hidden(reader), values.data());
            }
        });
        benchmark::RegisterBenchmark(("read" + what + ", in fours/ours").c_str(), [=](benchmark::State& state) {
            for (auto _ : state) {
                MemInputBuf buffer(bytes.data(), uint32_t(bytes.size()));
                BinDataReader reader(&buffer, order);
                ReadFours(Hidden(reader), values.data());
            }
        });
        for (const char* how : {"/peer", ", in fours/peer"})
            benchmark::RegisterBenchmark(("read" + what + how).c_str(), [=](benchmark::State& state) {
                for (auto _ : state)
                    CopyAll<T>(bytes.data(), reinterpret_cast<uint8_t*>(values.data()), reverse);
            });
    }
}

const bool gRegistered = (Register<uint32_t>("32-bit values"), Register<uint64_t>("64-bit values"), true);

}  // namespace
