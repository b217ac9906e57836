/*
 * Checks that a visitor reaches every reference in nested clusters and arrays, in the order of the
 * elements. The test fills a datum by hand with recognizable numbers, runs the visitor over it and
 * compares what was noted.
 */
#include "types/kinds/RefVisitor.h"
#include "core/memory/MemoryManager.h"
#include "types/core/TypeRoutines.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include "types/kinds/TestDatum.h"
#include <gmock/gmock.h>

static void PutArray(void* slot, const std::vector<int32_t>& words)
{
    // The slot owns its handle, so the old array is released before the new one replaces it. The
    // first word is the element count and the elements follow.
    DSDisposeHandle(*static_cast<UHandle*>(slot));
    const UHandle array = DSNewHClr(words.size() * sizeof words[0]);
    std::copy(words.begin(), words.end(), reinterpret_cast<int32_t*>(*array));
    *static_cast<UHandle*>(slot) = array;
}

// A few bytes from outside can claim a billion values without data. Visiting each of them would take minutes.
TEST(RefVisitor, FindsReferencesAtAnyDepthAndPassesOverValuesWithoutData)
{
    const AlignedTypes types;
    const TDR ref = TDRJQObjRefnum(5), nothing = GetVoidTD();
    const TDRCluster inner(TDWCluster(nullptr) << GetiB() << nothing << ref);
    const TDRCluster whole(TDWCluster(nullptr) << nothing << GetiL() << ref << inner << TDR(TDRArray(1, ref)) << TDR(TDRArray(1, nothing)));
    TestDatum datum(whole);
    *static_cast<int32_t*>(whole.GetEltDataPtr(1, datum.Data())) = 7;
    *static_cast<int32_t*>(whole.GetEltDataPtr(2, datum.Data())) = 11;
    *static_cast<int32_t*>(inner.GetEltDataPtr(2, whole.GetEltDataPtr(3, datum.Data()))) = 22;
    PutArray(whole.GetEltDataPtr(4, datum.Data()), {2, 33, 44});
    // Void elements take no space, so the count alone is a complete array.
    PutArray(whole.GetEltDataPtr(5, datum.Data()), {1'000'000'000});
    std::vector<uint32_t> found;
    // Notes the number first and then fails on any type but the reference.
    const RefVisitor note = [&](const TDR& type, uint32_t* place) { return found.push_back(*place), type == ref ? kNoErr : kArgErr; };
    EXPECT_EQ(VisitAllRefs(whole, datum.Data(), note), kNoErr);
    EXPECT_THAT(found, testing::ElementsAre(11u, 22u, 33u, 44u));
}
