// Units are opened while one allocation fails, each allocation in turn. If no error is returned, the unit must run.
#include "engine/support/Pumps.h"
#include "engine/support/RunningEngine.h"
#include "exec/dataspace/AlignedBlock.h"
#include "linker/graph/LinkTable.h"
#include "server/refs/KQRef.h"
#include "support/FailingMemory.h"

namespace {

struct OpeningCase {
    const char* file;
    int32_t each;  // one in so many allocations is tried
    // These are added to kKQRefTrusted, which each case has.
    uint32_t options = 0;
    int32_t inARow = 1;
};
class OpeningWithoutMemory : public RunningEngine, public testing::WithParamInterface<OpeningCase> {};
class OpeningWithoutRoomForCode : public RunningEngine {};

TEST_P(OpeningWithoutMemory, FailsOrGivesAUnitThatRuns)
{
    for (const char* const file : {"sum.kq", "sumtwice.kq", "sumthrice.kq", "tally.kq", "pooltally.kq", "tallies.kq", "outside.kq", "meter.kq", "station.kq"})
        Place(file);
    SetMeaningsOfClassFiles();
    WritePumps(std::filesystem::path(RootFolder()) / "c");
    const PathRef path(std::string("/c/") + GetParam().file, PathRef::kStringUnix);
    bool wasHit = true;
    // The failure moves on until an opening ends without meeting it, so the number of allocations
    // needn't be known. With a step of 3, it comes after 0, 3, 6 and so on.
    for (int32_t after = 0; wasHit && !HasFailure(); after += GetParam().each) {
        m_lines.Take();
        uint32_t ref = 0;
        MgErr err = kNoErr;
        {
            // The failure must end with this block, because the checks and their messages below
            // allocate memory themselves. HasFailed is asked while it still lasts.
            const FailingAllocation failing(after, GetParam().inARow);
            err = KQRefGetByPath(kLocalAppRef, &path, {.options = KQRefOptions(kKQRefTrusted | GetParam().options)}, &ref);
            wasHit = FailingAllocation::HasFailed();
        }
        // An error is accepted only if an allocation failed, and then it must be kMemErr. A
        // failure that the engine got over gives kNoErr, and the unit is checked below.
        EXPECT_EQ(err, err && wasHit ? kMemErr : kNoErr) << "no memory after " << after << " allocations: " << Lines();
        if (!err) {
            Gexon* const unit = TargetKQ(ref);
            EXPECT_FALSE(unit->IsBad() || unit->m_linkObj->IsBad()) << "the unit is bad, with no memory after " << after << " allocations: " << Lines();
            EXPECT_EQ(KQRefRelease(ref), kNoErr);
        }
        // A unit still in memory could spare the next round its allocations, and the loop would
        // end too early.
        RunForAWhileUntil([] { return !GetMyComputerJQContext()->FirstKQ(); });
        for (const LinkObjWatcher& left : WatchLinkObjs(kLinkBaseType))
            ADD_FAILURE() << left.Get()->Identity().GetDelimitedName() << " is still loaded, with no memory after " << after << " allocations: " << Lines();
    }
}

// If there is no room for the code of a unit, its other callers don't try to load it again.
TEST_F(OpeningWithoutRoomForCode, EndsAtTheFirstUnit)
{
    // These are static so that the lambda for gAllocRefuseProc can use them without a capture.
    static size_t size;
    static int32_t refused;
    for (const char* const file : {"sumtwice.kq", "sumthrice.kq"})
        Place(file);
    Gexon* const sum = Load("sum.kq");
    size = size_t(sum->m_execution.codeBlock->size);
    RemoveUnit(sum);
    const auto refusals = [&](const char* file) {
        const PathRef path(file, PathRef::kStringUnix);
        uint32_t ref = 0;
        refused = 0;
        // Only requests of exactly this size are refused and counted. The count is already above
        // zero when it is tested, so it also serves as true.
        gAllocRefuseProc = [](size_t wanted) { return wanted == size && ++refused; };
        const MgErr err = KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref);
        gAllocRefuseProc = nullptr;
        EXPECT_EQ(err, kMemErr) << Lines();
        return refused;
    };
    const int32_t ofOne = refusals("/c/sum.kq");
    // Without a refusal here, the comparison below would hold with 0 on both sides and show
    // nothing.
    EXPECT_GT(ofOne, 0);
    EXPECT_EQ(refusals("/c/sumthrice.kq"), ofOne);
    RunForAWhileUntil([] { return !GetMyComputerJQContext()->FirstKQ(); });
}

INSTANTIATE_TEST_SUITE_P(Of, OpeningWithoutMemory,
                         testing::Values(OpeningCase{"sum.kq", 1}, OpeningCase{"sumthrice.kq", 3}, OpeningCase{"tallies.kq", 3}, OpeningCase{"outside.kq", 1},
                                         OpeningCase{"meter.kq", 11}, OpeningCase{"station.kq", 23}, OpeningCase{"pooltally.kq", 3, kKQRefReserve | kKQRefClonesHere},
                                         OpeningCase{"tally.kq", 1, kKQRefOwnChoiceOfDS},
                                         OpeningCase{"sum.kq", 1, 0, 5}),
                         [](const auto& info) {
                             // Test names must be unique and can't have a dot, so ".kq" is cut
                             // off. The two cases of sum.kq become "sum" and
                             // "sumWithoutMemoryFor5". Cases that differ only in step or options
                             // would clash.
                             const std::string unit(info.param.file, std::strlen(info.param.file) - 3);
                             return info.param.inARow == 1 ? unit : unit + "WithoutMemoryFor" + std::to_string(info.param.inARow);
                         });

}  // namespace
