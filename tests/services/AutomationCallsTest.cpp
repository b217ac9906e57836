/*
 * Checks how automation and .NET refnums are opened and closed where no real object is behind
 * them, and what happens to an error cluster's source. Types with and without an interface or type
 * name are put into a map and handed to AutoOpen and AutoClose together with data of matching
 * shape. The expected codes show when the type alone leads to an error and when the data matters
 * too.
 */
#include "services/AutomationCalls.h"
#include "data/SomeMap.h"
#include "support/DebugLines.h"
#include "support/Texts.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/refnums/TDDotNet.h"
#include "types/kinds/refnums/TDEventRefnums.h"

static TDR AutomationRefnum(bool withInterface)
{
    const TDWAutoDAZu id(TDOMIdImpPtr(new TDAutoDAZuImp));
    if (withInterface) {
        EXPECT_EQ(TDWAutoDAZu(id).SetGUID(1, {1, 2, 3, {}}), kNoErr);
    }
    return TDRRefnum(TDROMId(id.CheckIn()));
}

static TDR ManagedRefnum(const char* typeName)
{
    // There is no context at this address, so nothing may follow the pointer.
    TDWDotNetDAZu id(reinterpret_cast<const JQContext*>(0x1000));
    DNTypeName name;
    if (typeName) {
        EXPECT_EQ(DNTypeName::Parse(typeName, &name), kNoErr);
        EXPECT_EQ(id.SetTypeName(name), kNoErr);
    }
    return TDRRefnum(TDROMId(id.CheckIn()));
}

TEST(AutomationCalls, RefuseWhatWouldHaveToBeOpenedOrClosed)
{
    const AlignedTypes types;
    const TDR object = AutomationRefnum(true), none = AutomationRefnum(false);
    // Read as a single refnum, this is 2. Read as the data of an array, it is the length 2
    // followed by the refnums 5 and 6.
    const uint32_t refnums[] = {2, 5, 6}, empty[] = {0};
    const uint32_t *const master = refnums, *const emptyMaster = empty;
    const uint32_t *const *const full = &master, *const *const nothing = &emptyMaster, *const *const null = nullptr;  // handles
    // For arrays, refnum is the address of a handle. An array of objects fails to close only if it
    // has elements, so length 0 and a null handle both give 0. A managed array gives 1043 even
    // with a null handle.
    const struct {
        const char* name;
        TDR type;
        const void* refnum;
        MgErr open, close;
    } cases[] = {
        {"number", GetiL(), refnums, 1, 0},
        {"object", object, refnums, 3001, 3001},
        {"no interface", none, refnums, 0, 0},
        {"managed", ManagedRefnum("T, A"), refnums, 1, 1043},
        {"managed, without type", ManagedRefnum(nullptr), refnums, 1, 0},
        {"array", TDRArray(1, object), &full, 1, 3001},
        {"empty array", TDRArray(1, object), &nothing, 1, 0},
        {"no array", TDRArray(1, object), &null, 1, 0},
        {"table", TDRArray(2, object), &full, 1, 0},
        {"managed array", TDRArray(1, ManagedRefnum("T, A")), &null, 1, 1043},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const SomeMap map{c.type};
        EXPECT_EQ(AutoOpen(&map, 0), c.open);
        EXPECT_EQ(AutoClose(&map, 0, c.refnum), c.close);
    }
    DebugLines lines;
    const SomeMap map{object};
    EXPECT_EQ(AutoClose(&map, 0, nullptr), 1045);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{3, "Null TDP in AutoClose"}}));
}

TEST(AutomationCalls, KeepTheSourceOfAnError)
{
    LText source("Calculator");
    // The handle is taken out of the LText, so that the cluster alone holds it.
    ErrorIOClust cluster = {0, 0, std::exchange(source.h, nullptr)};
    EXPECT_EQ(DotNetSetErrorIOClust(&cluster, 1, 1172, 5, nullptr, 0), kNoErr);
    // Lends the handle to the LText to read it; the swap below gives it back.
    std::swap(source.h, cluster.source);
    EXPECT_EQ(source.Str(), "Calculator");
    EXPECT_EQ(cluster.code, 1172);
    std::swap(source.h, cluster.source);
    // Unlike the call above, this one empties the source although it gets no new text either.
    EXPECT_EQ(SetOLEVariantErrorIOClust(&cluster, 1, 1, 0, nullptr, 0), kNoErr);
    EXPECT_EQ(LHStrLen(cluster.source), 0);
    DSDisposeHandle(cluster.source);
}
