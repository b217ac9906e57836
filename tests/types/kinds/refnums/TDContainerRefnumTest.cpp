/*
 * Checks refnum types that carry an element type, such as queues, notifiers and data logs. The
 * tests build a type around an element, then save, compare, copy or change it and look at the
 * element again. Several of them change a copy and then check that the original kept its element,
 * context or state, because types and ids are shared. One test installs a global probe function
 * and has to remove it before it ends.
 */
#include "types/kinds/refnums/TDContainerRefnum.h"
#include "core/JQExcept.h"
#include "support/FailingMemory.h"
#include "support/Texts.h"
#include "types/core/StartedTypes.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/TDHooks.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/core/saved/TMTypeList.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/VisitedKind.h"

// Saves the type as the first entry of a list, reads that into a second list, and returns its
// entry 0. The lists are separate, so the result comes from the saved bytes and not from the type
// passed in.
static TDR ReadBack(const TDR& td)
{
    TMTypeList list, read;
    JQDataOptions options(kThisVersion);
    FlatHandle flat;
    EXPECT_EQ(list.AddTD(td.GetTDImpPtr()), kNoErr);
    EXPECT_EQ(FlattenListOfTypes(&options, &list, nullptr, &flat.h, false, nullptr), kNoErr);
    EXPECT_EQ(UnFlattenTypeListHandle(options, flat.h, &read, nullptr, false, nullptr), kNoErr);
    return TDR(read.GetTD(0));
}

TEST(TDContainerRefnum, EachKindHasItsClass)
{
    const StartedTypes types;
    // TD_CONTAINER_REFNUMS applies TD_CASE to each kind in its list, so a kind added there gets a
    // row here. Each row has one type with a long element and one without an element.
    const struct {
        const char* kind;
        TDRContainerRefnum td, empty;
        int16_t number;
    } cases[] = {
#define TD_CASE(name, isKind) {#name "Refnum", TDR##name##Refnum(GetiL(), "a"), TDR##name##Refnum(TDR(), nullptr), kRef##name},
        TD_CONTAINER_REFNUMS(TD_CASE)
#undef TD_CASE
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.kind);
        EXPECT_EQ(VisitedKind::Of(c.td), c.kind);
        EXPECT_EQ(c.td.GetDAZuKind(), c.number);
        EXPECT_EQ(c.td.GetContainedType(), GetiL());
        EXPECT_FALSE(c.empty.GetContainedType());
        // The data log is the one kind in the table that doesn't report a subtype, although it
        // holds an element like the others.
        EXPECT_EQ(c.td.IsRefnumWithSubType(), c.number != kRefDataLog);
        EXPECT_EQ(ReadBack(c.td), c.td);
        EXPECT_EQ(ReadBack(c.empty), c.empty);
        EXPECT_EQ(c.td.CloneOrCheckOut().CheckIn(), c.td);
        // The first two bytes are the record's own length, 8. The kind is cast to a single char,
        // so its number must fit in the low byte.
        const char record[] = {0, 8, 0, 0x70, 0, char(c.number), 0, 0};
        EXPECT_EQ(FlatRecord(c.empty), DigitsOf(record, sizeof record));
    }
}

TEST(TDContainerRefnum, ComparesItsElements)
{
    // The pairs show that a label on the element doesn't count, while a different or absent
    // element does.
    const TDRQueueRefnum numbers(GetiL(), nullptr), labelled(TDRInt32("x"), nullptr), texts(GetStringTD(), nullptr), unknown(TDR(), nullptr);
    const struct {
        TDR a, b;
        uint32_t result;
    } cases[] = {
        {numbers, numbers, 0}, {numbers, labelled, 0}, {numbers, texts, kDiffRefnumKind}, {numbers, unknown, kDiffRefnumKind},
        {unknown, unknown, 0}, {numbers, TDRNotifierRefnum(GetiL(), nullptr), kDiffRefnumKind},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.a.GetTDImpPtr()->CmpTD(c.b.GetTDImpPtr().Get(), 0, 0), c.result) << &c - cases;
    // Two ids without an element are different when compared directly, although the types in the
    // row of unknown against unknown compare as equal.
    EXPECT_EQ(TDRContainerDAZu(kRefQueue, nullptr).Compare(TDRContainerDAZu(kRefQueue, nullptr)), kDiffClass);
    EXPECT_EQ(TDRContainerDAZu(kRefQueue, GetiL().GetTDImpPtr()).Compare(numbers.GetDAZu()), 0u);
    // A kind that isn't a container gives an empty id even with a valid element.
    EXPECT_FALSE(TDRContainerDAZu(kRefFIFO, GetiL().GetTDImpPtr()));
}

TEST(TDContainerRefnum, ChangesOnlyItsOwnElement)
{
    const TDRQueueRefnum numbers(GetiL(), nullptr);
    // The change is made on a checked-out copy, so numbers must still hold its long afterwards.
    TDWQueueRefnum changed(numbers.CloneOrCheckOut());
    EXPECT_EQ(changed.SetContainedType(GetStringTD()), kNoErr);
    EXPECT_EQ(TDRQueueRefnum(changed), TDRQueueRefnum(GetStringTD(), nullptr));
    EXPECT_EQ(numbers.GetContainedType(), GetiL());
    // An absent element is refused with kArgErr. A writer with no type behind it fails
    // differently, with kFailureErr.
    EXPECT_EQ(changed.SetContainedType(TDR()), kArgErr);
    EXPECT_EQ(TDWQueueRefnum().SetContainedType(GetiL()), kFailureErr);
}

// A new refnum type shares the OM id of the type that it was made from. Changing the new type must not change the old one.
TEST(TDContainerRefnum, ChangesNoSharedOMId)
{
    const StartedTypes types;
    const TDRUDClassInst object(0, nullptr, PText("A"), nullptr);
    // The new refnum starts out with the id of object. Setting its context must give it an id of
    // its own, or object would move to the new context too. The address 8 is just a marker to
    // compare and must not be read through.
    TDWRefnum moved(TDRRefnum(object).GetDAZu());
    moved.SetContextRecursive(reinterpret_cast<const JQContext*>(8));
    EXPECT_EQ(TDR(moved).GetContext(), reinterpret_cast<const JQContext*>(8));
    EXPECT_EQ(object.GetDAZu().GetContext(), nullptr);

    TDWInt32 number("x");
    number.GetTDImpPtr()->EphemeralizeTD(false);
    const TDRQueueRefnum queue(number.View(), nullptr);
    const TDWRefnum lasting(TDRRefnum(queue).GetDAZu());
    // The first call reports that it changed something, and the second then finds nothing left to
    // change. The element of the old queue still reports a change, so the first call worked on a
    // separate copy.
    EXPECT_TRUE(lasting.GetTDImpPtr()->UnephemeralizeTD(false));
    EXPECT_FALSE(lasting.GetTDImpPtr()->UnephemeralizeTD(true));
    EXPECT_TRUE(queue.GetContainedType().GetTDImpPtr()->UnephemeralizeTD(true));
}

// A queue type without its element type would be shared with queues of any elements.
TEST(TDContainerRefnum, KeepsItsElementWithoutMemory)
{
    const StartedTypes types;
    int32_t round = 0;
    // Returns true once a run ends without an error and with a queue. Until then, a run may stop
    // at any allocation along the way.
    ForEachFailingAllocation([&] {
        TDR queue;
        const MgErr err = CodeOf([&] {
            const TDWInt32 element(std::to_string(++round).c_str());  // a new type each time, which isn't shared yet
            queue = TDWQueueRefnum(element.View(), nullptr).CheckIn();
        });
        // An error or no queue at all is acceptable here. A queue that has lost its element is
        // not.
        EXPECT_TRUE(err || !queue || TDRContainerRefnum(queue).GetContainedType());
        return !err && queue;
    });
}

TEST(TDContainerRefnum, OldBooleansAreInDatalogFiles)
{
    const TDR record = TDRCluster(TDWCluster(nullptr) << GetBoolTD());
    TDImpPtr mutated = TDRDataLogRefnum(record, nullptr).GetTDImpPtr()->CloneOrCheckOut();
    // The change reaches through the refnum and the cluster to the Boolean inside, and 1 reports
    // that something changed. The same cluster in a queue is left alone and gives 0.
    EXPECT_EQ(MutateBooleanTDImpPtr(&mutated, 1), 1);
    EXPECT_EQ(TDRCluster(TDRContainerRefnum(mutated).GetContainedType()).GetEltTD(0).GetTypeCode(), kTCBooleanU16);
    TDImpPtr other = TDRQueueRefnum(record, nullptr).GetTDImpPtr()->CloneOrCheckOut();
    EXPECT_EQ(MutateBooleanTDImpPtr(&other, 1), 0);
}

TEST(TDContainerRefnum, ProbesShowWhatIsInQueues)
{
    // The hook returns 77 for a queue, so the error code of the conversion shows whether the hook
    // was called.
    SetCopyDSMechToStringForProbeFunc([](const TDR& type, const JQContext*, const void*, void*) { return MgErr(type.IsQueueRef() ? 77 : 0); });
    const uint32_t refnum = 5;
    LStrHandle text = nullptr;
    const TDRQueueRefnum queue(GetiL(), nullptr);
    EXPECT_EQ(queue.CopyDataConvert(GetStringTD(), &refnum, &text, kConvertForProbe), 77);
    // Without kConvertForProbe the same conversion must not reach the hook.
    EXPECT_NE(queue.CopyDataConvert(GetStringTD(), &refnum, &text, 0), 77);
    // The hook is global, so it would still answer in later tests if it stayed set.
    SetCopyDSMechToStringForProbeFunc(nullptr);
}
