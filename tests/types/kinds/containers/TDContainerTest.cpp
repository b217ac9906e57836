/*
 * Checks the container types from the outside: edits, labels, equality, sorting, flat records,
 * traversals and copies. A writable TDW type is filled with operator<< and compared through a
 * read-only TDR, and Codes turns its elements into a string that a table of cases can hold.
 * Elements keep to copy semantics, so an edit has to be stored in the container before it shows
 * there. Visits and Visit record the path of a traversal and interfere at one chosen step.
 */
#include "types/kinds/containers/TDContainer.h"
#include "core/JQExcept.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/descriptors/TDTraverse.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDPtrTo.h"
#include "types/kinds/TestDatum.h"

// Each code is followed by a space, the last one too, so a container of GetiB, GetiW and GetiL
// gives "1 2 3 " and an empty one gives "".
static std::string Codes(const TDR& td)
{
    std::string codes;
    for (uint32_t i = 0; i < TDRMultiContainer(td).GetNumElts(); i++)
        codes += std::to_string(TDRMultiContainer(td).GetEltTD(i).GetTypeCode()) + " ";
    return codes;
}

TEST(TDMultiContainer, EditsAllOrNothing)
{
    const AlignedTypes types;
    using Edit = MgErr (*)(TDMultiContainerImp&);
    struct {
        const char* name;
        Edit edit;
        MgErr err;
        const char* codes;  // the type codes after the edit of 1, 2, 3
    } cases[] = {
        {"insert in front", [](auto& td) { return td.InsertEltTDAt(GetiQ().GetTDImpPtr(), 0); }, kNoErr, "4 1 2 3 "},
        {"insert at the end", [](auto& td) { return td.InsertEltTDAt(GetiQ().GetTDImpPtr(), 3); }, kNoErr, "1 2 3 4 "},
        {"insert behind the end", [](auto& td) { return td.InsertEltTDAt(GetiQ().GetTDImpPtr(), 4); }, kArgErr, "1 2 3 "},
        {"insert nothing", [](auto& td) { return td.InsertEltTDAt(nullptr, 0); }, kArgErr, "1 2 3 "},
        {"replace", [](auto& td) { return td.ReplaceEltTDAt(GetiQ().GetTDImpPtr(), 1); }, kNoErr, "1 4 3 "},
        {"replace behind the end", [](auto& td) { return td.ReplaceEltTDAt(GetiQ().GetTDImpPtr(), 3); }, kArgErr, "1 2 3 "},
        {"replace by nothing", [](auto& td) { return td.ReplaceEltTDAt(nullptr, 0); }, kArgErr, "1 2 3 "},
        {"remove", [](auto& td) { return td.RemoveEltTD(0); }, kNoErr, "2 3 "},
        {"remove behind the end", [](auto& td) { return td.RemoveEltTD(3); }, kArgErr, "1 2 3 "},
        {"remove all", [](auto& td) { return td.RemoveAllEltTDs(); }, kNoErr, ""},
    };
    // Each case starts from a new cluster, as the edits change it in place.
    for (const auto& c : cases) {
        TDWCluster td("x");
        td << GetiB() << GetiW() << GetiL();
        // Taken before the edit, to show below that a refused edit leaves the hash alone and a
        // successful one changes it. A hash kept from before an edit would go stale unnoticed.
        const uint32_t hash = td.GetTDImpPtr()->GetHashValue();
        EXPECT_EQ(c.edit(static_cast<TDMultiContainerImp&>(*td.GetTDImpPtr())), c.err) << c.name;
        EXPECT_EQ(Codes(td.View()), c.codes) << c.name;
        EXPECT_EQ(td.GetTDImpPtr()->GetHashValue() == hash, c.err != kNoErr) << c.name;
    }
}

TEST(TDMultiContainer, KeepsItsOwnCopyOfWhatIsWritable)
{
    const AlignedTypes types;
    TDWInt32 number("a");
    TDWCluster outer("x");
    outer << number << GetiL();
    // The rename comes after the append, so the label "a" found below proves that the cluster
    // doesn't share the writable type.
    ASSERT_EQ(number.SetName("b"), kNoErr);
    EXPECT_EQ(TDLabelText(*TDRMultiContainer(outer.GetTDImpPtr()).GetEltTD(0).GetTDImpPtr()), "a");
    EXPECT_EQ(TDRMultiContainer(outer.GetTDImpPtr()).GetEltTD(1), GetiL());

    TDW element = outer.GetEltTD(1);  // a changed element has to be stored again
    ASSERT_EQ(element.SetName("c"), kNoErr);
    EXPECT_EQ(TDRMultiContainer(outer.GetTDImpPtr()).FindEltByName("c"), -1);
    ASSERT_EQ(outer.ReplaceEltTDAt(element.View(), 1), kNoErr);
    EXPECT_EQ(TDRMultiContainer(outer.GetTDImpPtr()).FindEltByName("c"), 1);
    // GetiL() is shared by everyone who asks for it, so naming the element taken from the cluster
    // must not name it too.
    EXPECT_FALSE(GetiL().HasName());
}

TEST(TDMultiContainer, AChainEndsAtItsFirstFailure)
{
    const AlignedTypes types;
    DebugLines lines;
    TDWCluster td("x");
    // The invalid TDR in second place is refused, and the valid elements behind it are then
    // refused as well. Otherwise GetiW would move up to index 1 and the cluster would look
    // complete.
    td << GetiB() << TDR() << GetiW() << GetiL();
    EXPECT_EQ(Codes(td.View()), "1 ");
    // The first failure gives two messages, one from the append and one from operator<< with error
    // 1. The two later elements give only the operator's message, with error 42.
    const std::vector<DebugLine> expected = {{kDWarnInternal, "Trying to append an invalid TD to a TDMultiContainer"},
                                             {kDWarnInternal, "TDWMultiContainer::operator<<: AppendEltTD failed (1)"},
                                             {kDWarnInternal, "TDWMultiContainer::operator<<: AppendEltTD failed (42)"},
                                             {kDWarnInternal, "TDWMultiContainer::operator<<: AppendEltTD failed (42)"}};
    EXPECT_EQ(lines.Take(), expected);
}

TEST(TDMultiContainer, FindsTheFirstElementWithALabel)
{
    const AlignedTypes types;
    // The label "a" occurs at 1 and 3, and the lower index wins. "A" at 2 is a different label
    // because case counts.
    const TDRCluster td(TDWCluster("x") << GetiB() << TDWInt8("a") << TDWInt16("A") << TDWInt32("a"));
    EXPECT_EQ(td.FindEltByName("a"), 1);
    EXPECT_EQ(td.FindEltByName("A"), 2);
    EXPECT_EQ(td.FindEltByName("b"), -1);
    EXPECT_EQ(td.FindEltByName(""), -1);
}

TEST(TDContainer, EqualContentIsOneObject)
{
    const AlignedTypes types;
    // Builds a new cluster on every call, so equal results come from equal content and not from a
    // shared variable.
    const auto pair = [](const TDR& a, const TDR& b) { return TDRCluster(TDWCluster(nullptr) << a << b); };
    const TDRCluster td = pair(GetiB(), GetiL());
    EXPECT_EQ(pair(GetiB(), GetiL()), td);
    EXPECT_EQ(td.CloneOrCheckOut().CheckIn(), td);
    EXPECT_NE(pair(GetiL(), GetiB()), td);
    EXPECT_NE(pair(GetiB(), TDRInt32("x")), td);
    EXPECT_NE(TDR(TDWPtrTo(GetiB(), nullptr)), TDR(TDWPtrTo(GetiL(), nullptr)));
    // The hash depends on the order of the elements.
    const uint32_t own = GetClust0TD().GetTDImpPtr()->GetHashValue(), a = GetiB().GetTDImpPtr()->GetHashValue(), b = GetiL().GetTDImpPtr()->GetHashValue();
    EXPECT_EQ(td.GetTDImpPtr()->GetHashValue(), RotateLeft32(own + a + b, 1));

    EXPECT_LT(GetClust0TD().CompareForSorting(td), 0);
    // The first elements are equal here, so the second pair decides: GetiL sorts before GetiQ.
    EXPECT_LT(td.CompareForSorting(pair(GetiB(), GetiQ())), 0);
    EXPECT_TRUE(ConversionIsLossless(pair(GetiB(), GetiL()).GetTDImpPtr().Get(), pair(GetiW(), GetiQ()).GetTDImpPtr().Get()));
    // One lossy element is enough to make the whole conversion lossy. GetiL to GetiQ would keep
    // its values, but GetiW to GetiB can't.
    EXPECT_FALSE(ConversionIsLossless(pair(GetiW(), GetiL()).GetTDImpPtr().Get(), pair(GetiB(), GetiQ()).GetTDImpPtr().Get()));
}

TEST(TDContainer, ElementsAreRecordsOfTheirOwn)
{
    const AlignedTypes types;
    // GetiB occurs twice here and once more in the outer cluster below. It is still written as one
    // record, ahead of the containers, which refer to it by its index 0. The outer cluster
    // therefore lists 1, 2, 0: this cluster, GetiL and GetiB.
    const TDR inner = TDRCluster(TDWCluster("ab") << GetiB() << GetiB());
    struct {
        TDR td;
        const char* bytes;
    } cases[] = {
        {GetClust0TD(), "00000001 0006 0050 0000  0001 0000"},
        {inner, "00000002 0005 0001 00  000E 4050 0002 0000 0000 02616200  0001 0001"},
        {TDRCluster(TDWCluster(nullptr) << inner << GetiL() << GetiB()),
         "00000004 0005 0001 00  000E 4050 0002 0000 0000 02616200  0005 0003 00  000C 0050 0003 0001 0002 0000  0001 0003"},
        {TDRArray(1, GetiL()), "00000002 0005 0003 00  000C 0040 0001 FFFFFFFF 0000  0001 0001"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.bytes);
        JQDataOptions options(kThisVersion);
        FlatHandle flat;
        ASSERT_EQ(FlattenSingleTD(&options, c.td, &flat.h, nullptr), kNoErr);
        EXPECT_EQ(flat.Digits(), Compact(c.bytes));
        TDR read;
        ASSERT_EQ(UnFlattenOneType(options, flat.h, &read, nullptr), kNoErr);
        EXPECT_EQ(read, c.td);

        // The size includes only records that haven't been written yet.
        TDDataWriter writer(nullptr, kThisVersion, GetNonSwappingEndianizer());
        int32_t size = 0;
        EXPECT_EQ(c.td.GetFlatSizeForSaving(&size, &writer), kNoErr);
        // The 8 bytes left out are the count in front of the records and the four bytes behind
        // them. For the empty cluster the handle has 4 + 6 + 4 = 14 bytes and the size is 6.
        EXPECT_EQ(size, int32_t(DSGetHandleSize(flat.h)) - 8);
        EXPECT_EQ(c.td.GetFlatSizeForSaving(&size, &writer), kNoErr);
        // The call sets the size and doesn't add to it, so the value of the first call is gone.
        EXPECT_EQ(size, 0);
    }
}

TEST(TDContainer, DamagedElementsAreErrors)
{
    const AlignedTypes types;
    // The first cluster names itself as its element, the second claims 0x7FFF elements in a record
    // of 8 bytes, and the third record refers to index 5 in a list of one. Reading must fail
    // without handing out a type.
    for (const char* bytes : {"00000001 0008 0050 0001 0000 0001 0000", "00000001 0008 0050 7FFF 0001 0000", "00000001 0006 0083 0005 0001 0000"}) {
        DebugLines lines;
        TDR td;
        EXPECT_NE(UnFlattenOneType(JQDataOptions(kThisVersion), FlatHandle(bytes).h, &td, nullptr), kNoErr) << bytes;
        EXPECT_FALSE(td);
    }
}

struct Visits {
    int32_t at;  // the number of the visit that returns `result`
    TDTraverseValue result;
    std::string codes = {};
    TDImpPtr replacement = {};
};

// Notes the code of every visited type and interferes once, when the countdown in `at` reaches 0.
// The count goes on below 0 afterwards, so a start of -1 never interferes.
static TDTraverseValue Visit(TDImp* td, void* data, TDImpPtr* replacement)
{
    auto& visits = *static_cast<Visits*>(data);
    visits.codes += std::to_string(td->GetTypeCode()) + " ";
    if (visits.at-- != 0)
        return kTDTraverseOn;
    *replacement = visits.replacement;
    return visits.result;
}

TEST(TDContainer, TraversalsSkipStopAndReplace)
{
    const AlignedTypes types;
    // Visits count from 0 and a container comes before its elements: 80, 1, 80, 2, 131, 3, 4.
    // Skipping at visit 2 leaves out only the 2 inside that cluster. The 7 returned at visit 3
    // ends the traversal and becomes its result. A replacement at visit 2 is stored in the
    // container, and neither the old element's content nor the new type is visited.
    struct {
        Visits visits;
        TDTraverseValue result;
        const char* visited;
        const char* codes;
    } cases[] = {
        {{-1, 0}, 0, "80 1 80 2 131 3 4 ", "1 80 131 4 "},
        {{0, kTDTraverseSkip}, 0, "80 ", "1 80 131 4 "},
        {{2, kTDTraverseSkip}, 0, "80 1 80 131 3 4 ", "1 80 131 4 "},
        {{3, 7}, 7, "80 1 80 2 ", "1 80 131 4 "},
        {{2, 0, "", GetfD().GetTDImpPtr()}, 0, "80 1 80 131 3 4 ", "1 10 131 4 "},
    };
    for (auto& c : cases) {
        // Built anew for each case because a replacement changes the traversed cluster itself.
        TDWCluster td(nullptr);
        td << GetiB() << (TDWCluster(nullptr) << GetiW()) << TDWPtrTo(GetiL(), nullptr) << GetiQ();
        EXPECT_EQ(TraverseTDImp(td.GetTDImpPtr().Get(), Visit, &c.visits, TDShouldRecurse_Always), c.result);
        EXPECT_EQ(c.visits.codes, c.visited);
        EXPECT_EQ(Codes(td.View()), c.codes);
    }
}

TEST(TDContainer, BooleansChangeAtEveryDepth)
{
    const AlignedTypes types;
    const TDR td = TDRCluster(TDWCluster("x") << GetBoolTD() << (TDWCluster("y") << GetBoolTD() << GetiB()) << TDWPtrTo(GetBoolTD(), nullptr));
    // The exchange works in both directions, so doing it twice and checking the result in leads
    // back to the original type, as the last line of the test shows.
    const TDImpPtr old = CloneWithOtherBooleans(*td.GetTDImpPtr());
    EXPECT_EQ(Codes(TDR(old)), "32 80 131 ");
    EXPECT_EQ(Codes(TDRCluster(old).GetEltTD(1)), "32 1 ");
    EXPECT_EQ(TDRSingleContainer(TDRCluster(old).GetEltTD(2)).GetEltTD().GetTypeCode(), kTCBooleanU16);
    EXPECT_EQ(TDR(CloneWithOtherBooleans(*old)->CheckIn()), td);
}

// The mark is removed from copies only, as other types may share the elements.
TEST(TDContainer, EphemeralElementsAreExchanged)
{
    const AlignedTypes types;
    TDWInt32 number(nullptr);
    number.Ephemeralize();
    const TDR shared = number.CheckIn();
    TDWCluster td(nullptr);
    td << shared;
    EXPECT_NE(td.Unephemeralize(), 0);
    // The first call reported a change. Now no marked element is left, and the result is 0.
    EXPECT_EQ(td.Unephemeralize(), 0);
    EXPECT_EQ(td.CheckIn(), TDR(TDRCluster(TDWCluster(nullptr) << GetiL())));
    EXPECT_TRUE(shared.GetTDImpPtr()->HasFlag(kTDEphemeral));
}

TEST(TDContainer, ACopyHasAllItsElementsOrDoesNotExist)
{
    const AlignedTypes types;
    const TDR td = TDRCluster(TDWCluster("x") << TDWInt32("a") << (TDWCluster("b") << TDWPtrTo(GetiB(), "c")));
    // A failed allocation may show up as an empty copy or as an error from AppendEltTD. In either
    // case nothing half done may remain: a copy that exists has both elements, and the outer
    // cluster has one element or none.
    ForEachFailingAllocation([&] {
        return !CodeOf([&] {
            const TDR copy(td.GetTDImpPtr()->CloneOrCheckOut());
            EXPECT_TRUE(!copy || Codes(copy) == "3 80 ");
            TDWCluster outer(nullptr);
            const MgErr err = copy ? outer.AppendEltTD(copy) : kMemErr;
            EXPECT_EQ(outer.GetNumElts(), err ? 0u : 1u);
            return err;
        });
    });
}
