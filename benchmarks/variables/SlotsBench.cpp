// A unit with 10,000 places that use one variable is bound to it.
#include "variables/StartedVariables.h"
#include "exec/dataspace/DataSpace.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "units/graph/DSLinkObj.h"
#include "units/graph/LinkedUnits.h"
#include "units/KQDataSpace.h"
#include "variables/links/DSToVariableLinkRef.h"
#include <benchmark/benchmark.h>

constexpr int32_t kSlots = 10000;

namespace {
struct UnitWithSlots : LinkedUnits {
    // LinkedUnits is a test fixture; this empty body lets an object of it be made outside a test.
    void TestBody() override {}
    DSLinkObj* Make()
    {
        Gexon* const unit = CreateKQOfKind(kStandardKQ, Ident("Unit"), nullptr);
        unit->m_dstm = new DSTM;
        // Two blocks, first the header and then 40,000 bytes for the places. FillSlots relies on
        // this order when it counts its offsets from the end of the header.
        for (const int32_t size : {int32_t(sizeof(DSHeader)), 4 * kSlots})
            (void)unit->m_dstm->AddEntry(TypeMapEntry(TDRAlignedBlock(size, 4), 0));
        MgErr err;
        unit->m_execution.dataBlock = DataSpaceCreate(&err, unit, 4, 0, unit->m_dstm);
        InitDataSpace(unit->m_execution.dataBlock, kInitNewDataSpace);
        return FindOrCreateDSLinkObj(&err, unit->m_execution.dataBlock, unit->m_identity);
    }
    static LinkIdentity Variable() { return Ident("Rig:Tank.jqlib:Level"); }
};
}  // namespace

static void FillSlots(benchmark::State& state)
{
    UnitWithSlots units;
    StartVariables();
    {
        DSLinkObj* const data = units.Make();
        GenericList<int32_t> places;
        // Place 0 lies right behind the header and each further one 4 bytes on, so the last is at
        // 39,996 behind it.
        for (int32_t i = 0; i < kSlots; i++)
            (void)places.Insert(int32_t(sizeof(DSHeader)) + 4 * i, kListEnd);
        auto* const ref = new DSToAbsoluteVariableLinkRef(units.Variable(), data, places);
        (void)LinkRef::CompleteCreation(ref, nullptr, false);
        VariableLinkerInfo info;
        info.variableType = info.configType = GetBoolTD();
        MgErr err = kNoErr;
        LoadState load(units.Variable(), LoadStateFlags::kNoDialog);
        VariableRunTimeInfoLinkObj* const variable = VariableRunTimeInfoLinkObj::Load(&err, units.Variable(), false, info, {}, &load);
        // Lets go of the variable and binds it again, so that each round starts unbound. The time
        // covers both steps.
        for (auto _ : state) {
            (void)ref->ChangeRefee(nullptr);
            (void)ref->ChangeRefee(variable);
        }
        (void)ref->RemoveNoRecurse();
        (void)variable->RemoveNoRecurse();
    }
}
BENCHMARK(FillSlots)->Name("bind 10,000 places to a variable/ours")->Unit(benchmark::kMicrosecond);

// The yardstick is filling 10,000 records with three pointers and a name. The name has 16
// characters, one more than libstdc++ keeps inside a string, so there each copy also allocates.
// Freeing the records is timed too.
static void FillSlots_Vector(benchmark::State& state)
{
    struct Record {
        void *interface, *config, *data;
        std::string name;
    };
    for (auto _ : state) {
        std::vector<Record> records(kSlots, Record{nullptr, nullptr, nullptr, R"(\\Rig\Tank\Level)"});
        benchmark::DoNotOptimize(records.data());
    }
}
BENCHMARK(FillSlots_Vector)->Name("bind 10,000 places to a variable/peer")->Unit(benchmark::kMicrosecond);
