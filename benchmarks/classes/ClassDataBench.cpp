// Values of classes beside plain clusters with the same data, and calls of methods beside a hash table of units.
#include "classes/api/ClassMembersTesting.h"
#include "classes/callbacks/ClassCallbacks.h"
#include "types/core/variants/JQDataReader.h"
#include <benchmark/benchmark.h>
#include <unordered_map>

namespace {

// A class, its parent and a method that both have.
struct Family : ClassMembersTest {
    Family()
    {
        // The int32 stands first, so it lies at offset 0 of a level's data, where the constructor
        // later writes through a plain int32_t pointer.
        const TDR data = TDRCluster(TDWCluster("data") << TDWInt32("count") << TDWFloat64("speed") << TDWString("name"));
        for (const auto& [name, parentName] : {std::pair("A.jqclass", ""), std::pair("B.jqclass", "A.jqclass")}) {
            // A is written before B, which names it as its parent, and both files exist before
            // LoadClass asks for B.
            ClassFile file(name, data);
            file.parent = parentName;
            file.members = {{"draw.kq", true}};
            file.Write();
        }
        cls = LoadClass("B.jqclass")->GetClass();
        for (const char* name : {"A.jqclass:draw.kq", "B.jqclass:draw.kq"})
            units[cls->GetLibrary()] = Unit(name, true);
        // The value first points to the default of the class and is then separated from it, so
        // that the numbers below go into data of its own.
        value.PointToDefaultDefault(cls);
        (void)value.SeparateFromDefaultDefault();
        // The data of all levels begins with that of the parent, so 7 goes into the count of A and
        // 8 into the count of B.
        static_cast<int32_t*>(value.GetData())[0] = 7;
        *static_cast<int32_t*>(cls->GetOneLvlData(value.GetData())) = 8;
    }
    // The test base class leaves this pure virtual, and Family is created directly, without a test
    // macro that would supply a body.
    void TestBody() override {}

    OMUDClass* cls;
    UDClassInstPtr value;
    std::unordered_map<const void*, Gexon*> units;
};

Family& TheFamily()
{
    // Made at the first call and never deleted, so its destructor does not run when the process
    // ends.
    static Family* const family = new Family;
    return *family;
}

void Copy(benchmark::State& state, const TDR& type, const void* from, void* to)
{
    // The target stays the same, so from the second pass on a copy replaces a value that is
    // already there.
    for (auto _ : state)
        benchmark::DoNotOptimize(type.CopyData(from, to, nullptr, 0));
}

// The caller owns the handle: Write disposes of it at once, Read leaves that to AutoDSHandle.
UHandle Written(const TDR& type, const void* from)
{
    HandleOutputBuf buffer(256);
    JQDataWriter writer(&buffer, gJQAPIVersion, GetNonSwappingEndianizer());
    writer.WriteData(type, from, 1);
    return buffer.GetHandle(true);
}

void Write(benchmark::State& state, const TDR& type, const void* from, void*)
{
    for (auto _ : state)
        DSDisposeHandle(Written(type, from));
}

void Read(benchmark::State& state, const TDR& type, const void* from, void* to)
{
    // The bytes are made once, before the loop. The reader must be given the same version and byte
    // order as the writer in Written.
    const AutoDSHandle<UHandle> bytes(Written(type, from));
    const JQContext* const context = TheFamily().cls->GetIdentity().GetContext();
    for (auto _ : state) {
        MemInputBuf input(*bytes.Get(), DSGetHandleSize(bytes));
        JQDataReader reader(&input, gJQAPIVersion, context, GetNonSwappingEndianizer(), 0);
        benchmark::DoNotOptimize(reader.ReadData(type, to, 1));
    }
}

// Passes the address of the instance pointer itself with the type of the class. OfCluster passes
// the data behind that pointer with a plain cluster type, so one run function serves both sides.
template <void (*run)(benchmark::State&, const TDR&, const void*, void*)> void OfClass(benchmark::State& state)
{
    const Family& family = TheFamily();
    UDClassInstPtr to;
    run(state, family.cls->GetInstanceType(), &family.value, &to);
    to.Deflate(false);
}

template <void (*run)(benchmark::State&, const TDR&, const void*, void*)> void OfCluster(benchmark::State& state)
{
    const Family& family = TheFamily();
    LevelDatum to;
    if (to.Make(family.cls->GetAllLvlTDR()))
        return state.SkipWithError("no memory");
    run(state, to.GetTD(), family.value.GetData(), to.GetData());
}

void FindMethod(benchmark::State& state)
{
    Family& family = TheFamily();
    // The index is looked up by name only once; the loop times just the step from index to unit.
    const int32_t index = family.cls->GetDispatchIndex("draw.kq");
    for (auto _ : state)
        benchmark::DoNotOptimize(family.cls->GetDispatchTable().GetDispatchEntryUnit(index));
}

void FindInHashTable(benchmark::State& state)
{
    const Family& family = TheFamily();
    const void* key = family.cls->GetLibrary();
    for (auto _ : state) {
        // The compiler must assume that the key may have changed here, so it cannot move the
        // lookup out of the loop.
        benchmark::DoNotOptimize(key);
        benchmark::DoNotOptimize(static_cast<Gexon*>(family.units.find(key)->second));
    }
}

BENCHMARK(OfClass<Copy>)->Name("a value of a class is copied/ours");
BENCHMARK(OfCluster<Copy>)->Name("a value of a class is copied/peer");
BENCHMARK(OfClass<Write>)->Name("written/ours");
BENCHMARK(OfCluster<Write>)->Name("written/peer");
BENCHMARK(OfClass<Read>)->Name("read/ours");
BENCHMARK(OfCluster<Read>)->Name("read/peer");
BENCHMARK(FindMethod)->Name("the unit of a method/ours");
BENCHMARK(FindInHashTable)->Name("the unit of a method/peer");

}  // namespace
