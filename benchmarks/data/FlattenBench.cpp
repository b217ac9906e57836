// Single records and what holds them, on their way to and from texts of their bytes, as programs send them. The peers do what a C program
// would for just that record, into a buffer that it has.
#include "core/memory/MemoryManager.h"
#include "data/space/DataSpaceOps.h"
#include "data/space/FlatString.h"
#include "data/space/TypeCast.h"
#include "support/StartedTypes.h"
#include "text/strings/LString.h"
#include "types/core/TDHooks.h"
#include "types/core/descriptors/ReleaseData.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"
#include <benchmark/benchmark.h>
#include <cstring>
#include <type_traits>
#include <vector>

namespace {

// Times flattening, unflattening and casting of a record of numbers, a record with a text and an
// array of such records. One side goes through a type map and the values in Data, which its
// benchmarks share by way of TheData(); an index picks both the type and the value. The other side
// keeps plain structs and moves them field by field with PutRecord and TakeRecord, which build on
// Put and Take. The macros at the end register both sides in pairs.
enum : int32_t { kBigEndian = 0, kLittleEndian = 2 };
// These are positions in the type map, so they have to follow the order in which Data adds its
// types.
enum { kText, kSample, kReading, kReadings };

// The layout has to match the cluster type at an alignment of 8: offsets 0, 4 and 8, 16 bytes in
// all. Flat, the same record takes 1 + 4 + 8 = 13 bytes.
struct Sample {
    uint8_t on;
    int32_t number;
    double level;
};
struct Reading {
    double level;
    LStrHandle unit;
    int32_t number;
};
constexpr int32_t kReadingCount = 1000;

struct Data {
    Data()
    {
        // Comes before the types are built, since their offsets have to agree with those of the
        // structs above.
        SetDSAlignment(8);
        const TDR sample = TDRCluster(TDWCluster("") << TDWBoolean("on") << TDWInt32("number") << TDWFloat64("level"));
        const TDR one = TDRCluster(TDWCluster("") << TDWFloat64("level") << TDWString("unit") << TDWInt32("number"));
        for (const TDR& type : {GetStringTD(), sample, one, TDR(TDRArray(1, one))})
            if (map.AddEntry(TypeMapEntry(type, 0)))
                abort();
        if (CToLHStr("litres", &reading.unit) || Set1DArraySizeFromTDR(one, &readings, kReadingCount))
            abort();
        // The elements start 8 bytes into the array, which puts the doubles on multiples of 8
        // behind the 4-byte length. The copy goes through the type because a plain copy of bytes
        // would leave one text handle shared by 1,000 records.
        for (int32_t i = 0; i < kReadingCount; i++)
            if (one.CopyData(&reading, reinterpret_cast<Reading*>(*readings + 8) + i, nullptr, 0))
                abort();
    }
    // An index other than kSample and kReading gets the array, so kText must not be asked for
    // here.
    void* At(int32_t index) { return index == kSample ? static_cast<void*>(&sample) : index == kReading ? &reading : static_cast<void*>(&readings); }

    DSTM map;
    Sample sample = {1, 7, 1.5};
    Reading reading = {1.5, nullptr, 7};
    UHandle readings = nullptr;
};
// Built on the first call and then shared. Unflatten and Cast write into these same values, but
// from texts made of them, so later benchmarks still find equal contents.
Data& TheData()
{
    static Data data;
    return data;
}

LStrHandle Flat(int32_t index, int32_t order)
{
    LStrHandle text = nullptr;
    if (FlattenInLStrDSTM(&text, &TheData().map, index, TheData().At(index), kFlatDataVersion, 0, nullptr, 1, int16_t(order)))
        abort();
    return text;
}

template <int32_t index, int32_t order> void Flatten(benchmark::State& state)
{
    Data& data = TheData();
    // The loop starts with a text that already holds this result, so it writes over a handle of
    // the right size rather than a null one.
    LStrHandle text = Flat(index, order);
    for (auto _ : state)
        if (FlattenInLStrDSTM(&text, &data.map, index, data.At(index), kFlatDataVersion, 0, nullptr, 1, order))
            abort();
    DSDisposeHandle(text);
}

template <int32_t index, int32_t order> void Unflatten(benchmark::State& state)
{
    Data& data = TheData();
    const LStrHandle text = Flat(index, order);
    for (auto _ : state)
        if (UnFlattenFromLStrDSTM(text, &data.map, index, data.At(index), 0, nullptr, 1, order, nullptr, 0))
            abort();
    DSDisposeHandle(text);
}

template <int32_t index> void Cast(benchmark::State& state)
{
    Data& data = TheData();
    const LStrHandle text = Flat(index, kBigEndian);
    for (auto _ : state)
        if (TypeCast(&data.map, kText, index, text, data.At(index), 0, nullptr))
            abort();
    DSDisposeHandle(text);
}

// -- The peers

template <int32_t order> uint32_t Ordered(uint32_t value) { return order ? __builtin_bswap32(value) : value; }
// kBigEndian is 0 and leaves the bytes as they lie in memory, while kLittleEndian is 2 and
// reverses them, which suits a processor that is itself big-endian. Reversed, 0x00000007 becomes
// 0x07000000.
template <int32_t order> uint64_t Ordered(uint64_t value) { return order ? __builtin_bswap64(value) : value; }

// Word must be as wide as Value, because its size decides how much is read and written. The bits
// move unconverted: a double of 1.5 goes out as 0x3FF8000000000000, not as the integer 1. The
// pointer is taken by reference and ends up behind the word, ready for the next field.
template <int32_t order, class Word, class Value> void Put(char*& to, const Value& value)
{
    Word word;
    memcpy(&word, &value, sizeof word);
    word = Ordered<order>(word);
    memcpy(to, &word, sizeof word);
    to += sizeof word;
}
template <int32_t order, class Word, class Value> void Take(const char*& from, Value& value)
{
    Word word;
    memcpy(&word, from, sizeof word);
    word = Ordered<order>(word);
    memcpy(&value, &word, sizeof word);
    from += sizeof word;
}

// Keeps the text in place, up to 32 bytes of it, so the peers need no allocation for each record.
struct PlainReading {
    double level;
    uint32_t length;
    char unit[32];
    int32_t number;
};

template <int32_t order> void PutRecord(char*& to, const Sample& sample)
{
    *to++ = char(sample.on);
    Put<order, uint32_t>(to, sample.number);
    Put<order, uint64_t>(to, sample.level);
}
// Just the used part of the text goes out: with "litres", 8 + 4 + 6 + 4 = 22 bytes of a struct of
// 48.
template <int32_t order> void PutRecord(char*& to, const PlainReading& reading)
{
    Put<order, uint64_t>(to, reading.level);
    Put<order, uint32_t>(to, reading.length);
    memcpy(to, reading.unit, reading.length);
    to += reading.length;
    Put<order, uint32_t>(to, reading.number);
}
template <int32_t order> void TakeRecord(const char*& from, Sample& sample)
{
    sample.on = uint8_t(*from++);
    Take<order, uint32_t>(from, sample.number);
    Take<order, uint64_t>(from, sample.level);
}
template <int32_t order> void TakeRecord(const char*& from, PlainReading& reading)
{
    Take<order, uint64_t>(from, reading.level);
    Take<order, uint32_t>(from, reading.length);
    // The length comes from the flat bytes, so it is compared with the 32 bytes of room before the
    // copy.
    if (reading.length > sizeof reading.unit)
        abort();
    memcpy(reading.unit, from, reading.length);
    from += reading.length;
    Take<order, uint32_t>(from, reading.number);
}

template <class Record> std::vector<Record> Records(int32_t count)
{
    // The choice has to be made at compile time, since the initializer of one struct doesn't fit
    // the other.
    if constexpr (std::is_same_v<Record, Sample>)
        return std::vector<Record>(count, {1, 7, 1.5});
    else
        return std::vector<Record>(count, {1.5, 6, "litres", 7});
}

template <class Record, int32_t order, int32_t count> void PutPlain(benchmark::State& state)
{
    std::vector<Record> records = Records<Record>(count);
    // The 4 bytes are for the count in front of an array. A flat record is never longer than its
    // struct: 13 against 16 bytes, and at most 8 + 4 + 32 + 4 = 48 against 48.
    std::vector<char> flat(4 + count * sizeof(Record));
    for (auto _ : state) {
        benchmark::DoNotOptimize(records.data());
        char* to = flat.data();
        // A single record has no count in front of it; an array does.
        if (count > 1)
            Put<order, uint32_t>(to, count);
        for (const Record& record : records)
            PutRecord<order>(to, record);
        benchmark::ClobberMemory();
    }
}
template <class Record, int32_t order, int32_t count> void TakePlain(benchmark::State& state)
{
    std::vector<Record> records = Records<Record>(count);
    // No room for a count is needed, as TakePlain writes none and knows the number of records from
    // its template argument.
    std::vector<char> flat(count * sizeof(Record));
    char* to = flat.data();
    for (const Record& record : records)
        PutRecord<order>(to, record);
    for (auto _ : state) {
        const char* from = flat.data();
        benchmark::DoNotOptimize(from);
        for (Record& record : records)
            TakeRecord<order>(from, record);
        benchmark::DoNotOptimize(records.data());
        benchmark::ClobberMemory();
    }
}

}  // namespace

#define BESIDE(name, ours, peer)         \
    BENCHMARK(ours)->Name(name "/ours"); \
    BENCHMARK(peer)->Name(name "/peer")
// The functions are passed in parentheses, because the commas in their template arguments would
// otherwise split them into several macro arguments.
#define IN_BOTH_ORDERS(name, ours, index, peer, Record, count)                           \
    BESIDE(name, (ours<index, kBigEndian>), (peer<Record, kBigEndian, count>));          \
    BESIDE(name ", little endian", (ours<index, kLittleEndian>), (peer<Record, kLittleEndian, count>))
BESIDE("cast a text to a record of numbers", Cast<kSample>, (TakePlain<Sample, kBigEndian, 1>));
BESIDE("cast a text to a record with a text", Cast<kReading>, (TakePlain<PlainReading, kBigEndian, 1>));
IN_BOTH_ORDERS("flatten a record of numbers", Flatten, kSample, PutPlain, Sample, 1);
IN_BOTH_ORDERS("flatten a record with a text", Flatten, kReading, PutPlain, PlainReading, 1);
IN_BOTH_ORDERS("flatten 1000 records with texts", Flatten, kReadings, PutPlain, PlainReading, kReadingCount);
IN_BOTH_ORDERS("unflatten a record of numbers", Unflatten, kSample, TakePlain, Sample, 1);
IN_BOTH_ORDERS("unflatten a record with a text", Unflatten, kReading, TakePlain, PlainReading, 1);
IN_BOTH_ORDERS("unflatten 1000 records with texts", Unflatten, kReadings, TakePlain, PlainReading, kReadingCount);
