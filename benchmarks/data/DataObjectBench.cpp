// Data behind objects.
#include "core/memory/MemoryManager.h"
#include "data/interfaces/JQDataInterface.h"
#include "types/core/TDHooks.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"
#include <benchmark/benchmark.h>
#include <boost/multi_array.hpp>
#include <memory>
#include <string>

template <class I> static I* ObjectOver(const TDR& type, void* datum)
{
    SetDSAlignment(8);
    IJQData* object;
    if (JQDataInterfaceFactory(type, datum, kReferToDatum, true, &object))
        abort();
    return static_cast<I*>(object);
}

static void GetAndSet_ours(benchmark::State& state)
{
    int32_t number = 0;
    IJQInt32* object = ObjectOver<IJQInt32>(GetiL(), &number);
    for (auto _ : state) {
        // The compiler must assume that the pointer may have changed here, so it can't carry
        // knowledge of the object from one pass to the next.
        benchmark::DoNotOptimize(object);
        object->Set(object->Get() + 1);
    }
    object->Release();
}
namespace {
struct NumberBase {
    virtual ~NumberBase() = default;
    virtual int32_t Get() = 0;
    virtual int32_t Set(int32_t value) = 0;
};
struct Number : NumberBase {
    explicit Number(int32_t* place) : number(place) {}
    int32_t Get() override { return *number; }
    // The comma operator stores first and then returns 0 as the status, whatever the value.
    int32_t Set(int32_t value) override { return *number = value, 0; }
    int32_t* number;
};
// With only one class, the compiler would guess which function a call means.
struct NegativeNumber final : Number {
    using Number::Number;
    // Get and Set both negate, so callers see what they stored: Set(5) leaves -5 in the variable,
    // and Get gives 5.
    int32_t Get() override { return -*number; }
    int32_t Set(int32_t value) override { return *number = -value, 0; }
};
}
static void GetAndSet_peer(benchmark::State& state)
{
    int32_t number = 0;
    std::unique_ptr<NumberBase> made = std::make_unique<Number>(&number);
    // The condition is known only at run time, which keeps both classes possible for the calls
    // below.
    if (state.iterations())  // never: the loop has not begun
        made = std::make_unique<NegativeNumber>(&number);
    NumberBase* object = made.get();
    for (auto _ : state) {
        benchmark::DoNotOptimize(object);
        object->Set(object->Get() + 1);
    }
}

static constexpr int32_t kAppends = 100000;
static void Append_ours(benchmark::State& state)
{
    const uint8_t byte = 'x';
    for (auto _ : state) {
        // Each pass begins with a null handle, so growth from nothing to 100,000 bytes is timed.
        // The object refers to this variable and is therefore released before the handle is
        // disposed of.
        LStrHandle string = nullptr;
        IJQString* object = ObjectOver<IJQString>(GetStringTD(), &string);
        for (int32_t i = 0; i < kAppends; i++)
            if (object->Append(&byte, 1))
                abort();
        object->Release();
        DSDisposeHandle(string);
    }
}
static void Append_peer(benchmark::State& state)
{
    for (auto _ : state) {
        std::string string;
        for (int32_t i = 0; i < kAppends; i++) {
            benchmark::DoNotOptimize(string);
            string.push_back('x');
        }
    }
}

static void Resize_ours(benchmark::State& state)
{
    UHandle array = nullptr;
    IJQArray* object = ObjectOver<IJQArray>(TDRArray(2, GetfD()), &array);
    // The shapes differ in both dimensions but hardly in size: 1,000,000 elements against 999,999.
    // Alternating between them means that neither call finds the shape it asks for.
    uint32_t square[] = {1000, 1000}, other[] = {1001, 999};
    for (auto _ : state)
        if (object->Resize(square) || object->Resize(other))
            abort();
    object->Clear();
    object->Release();
}

static void Resize_peer(benchmark::State& state)
{
    boost::multi_array<double, 2> array;
    for (auto _ : state) {
        // A multi_array keeps the elements that both shapes have, here 1000 x 999 of them, by
        // copying them to new storage.
        array.resize(boost::extents[1000][1000]);
        array.resize(boost::extents[1001][999]);
        benchmark::DoNotOptimize(array.data());
    }
}

static void MakeObject_ours(benchmark::State& state)
{
    int32_t fields[2] = {};
    IJQTypeDescriptor* type;
    // The type's own object is made once, outside the loop, so that only the object over the data
    // is timed.
    if (JQTypeDescInterfaceFactory(GetiL(), &type))
        abort();
    for (auto _ : state) {
        IJQData* object;
        if (JQDataInterfaceFactory(type, &fields[1], kReferToDatum, false, &object))
            abort();
        object->Release();
    }
    type->Release();
}
static void MakeObject_peer(benchmark::State& state)
{
    int32_t fields[2] = {};
    for (auto _ : state) {
        std::shared_ptr<NumberBase> object = std::make_shared<Number>(&fields[1]);
        benchmark::DoNotOptimize(object);
    }
}

BENCHMARK(GetAndSet_ours)->Name("get and set a number/ours");
BENCHMARK(GetAndSet_peer)->Name("get and set a number/peer");
BENCHMARK(Append_ours)->Name("append a byte, 100,000 times/ours");
BENCHMARK(Append_peer)->Name("append a byte, 100,000 times/peer");
BENCHMARK(Resize_ours)->Name("resize 1000 x 1000 to 1001 x 999/ours");
BENCHMARK(Resize_peer)->Name("resize 1000 x 1000 to 1001 x 999/peer");
BENCHMARK(MakeObject_ours)->Name("object over a field, made and released/ours");
BENCHMARK(MakeObject_peer)->Name("object over a field, made and released/peer");
