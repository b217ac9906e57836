/*
 * Tests cluster objects on one shared layout: a number, a Boolean, a text and an inner cluster of
 * two numbers. The fixture wraps a datum in an object that refers to it, and the tests reach its
 * fields as objects, replace them from other objects or move them as raw bytes. Results are mostly
 * checked in the digits of the datum.
 */
#include "data/interfaces/ClusterObjects.h"
#include "core/memory/MemoryManager.h"
#include "data/interfaces/ObjectSlots.h"
#include "support/DebugLines.h"
#include "support/LeakCheck.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"

namespace {
class ClusterObjectsTest : public testing::Test {
protected:
    AlignedTypes m_types;
    // The order of the members matters: the outer type needs the inner one, the datum needs the
    // type, and the object refers to the datum, so it must be destroyed first.
    const TDR m_pair = TDRCluster(TDWCluster("pair") << TDWInt32("x") << TDWInt32("y"));
    const TDR m_type = TDRCluster(TDWCluster("c") << TDWInt32("n") << TDWBoolean("b") << TDWString("s") << m_pair);
    TestDatum m_datum{m_type, "00000005" "02" "00000001" "61" "00000007" "00000008"};
    TestObject<IJQCluster> m_object{m_type, m_datum.Data()};
};
}

TEST_F(ClusterObjectsTest, FieldsAreSharedObjects)
{
    IJQInt32 *number, *again;
    ASSERT_EQ(CallSlot(m_object, 6, 0, 0, &number), kNoErr);
    ASSERT_EQ(CallSlot(m_object, 6, 0, 0, &again), kNoErr);
    EXPECT_EQ(number, again);
    // Asking twice gave one object. After this release, number's reference and one more remain,
    // which keeps the field alive inside the cluster.
    EXPECT_EQ(again->Release(), 2u);
    number->Set(9);
    TestDatum other(m_type, "00000006" "00" "00000000" "00000001" "00000002");
    void* data;
    ASSERT_EQ(m_object->QueryInterface(IID_JQDataInterfaceBase, &data), 0);
    EXPECT_EQ(static_cast<JQDataInterfaceBase*>(data)->SetInternalDataPtr(other.Data()), kNoErr);
    EXPECT_EQ(number->Get(), 6) << "the field must follow its cluster to the new data";
    number->Release();
    // The first datum still has the 9 written before the switch, and nothing from the second.
    EXPECT_EQ(m_datum.Digits(), Compact("00000009" "02" "00000001" "61" "00000007" "00000008"));

    TestObject<IJQCluster> pair;
    DebugLines lines;
    IJQData* none;
    // Asking for a copy of the inner cluster is refused, with a null result and a debug line.
    EXPECT_EQ(m_object->GetElement(3, 1, &none), kMemErr);
    EXPECT_EQ(none, nullptr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "clusterCode not implemented"}}));
    EXPECT_EQ(CallSlot(m_object, 6, 4, 0, &none), kNoSuchFieldErr);
    EXPECT_EQ(JQDataInterfaceFactory(m_type, nullptr, kReferToDatum, false, &none), kArgErr);
}

TEST_F(ClusterObjectsTest, SetElementWritesTheField)
{
    int32_t number = 3;
    // The string object refers to this handle and doesn't own it. Set fills it, and the test
    // disposes of it at the end.
    LStrHandle text = nullptr;
    TestObject<IJQInt32> value(GetiL(), &number);
    TestObject<IJQString> string(GetStringTD(), &text);
    string->Set(reinterpret_cast<const uint8_t*>("xy"), 2);
    EXPECT_EQ(CallSlot(m_object, 7, 0, static_cast<IJQInt32*>(value)), kNoErr);
    EXPECT_EQ(m_object->SetElement(2, string), kNoErr);
    EXPECT_EQ(m_object->SetElement(1, value), kArgErr);
    EXPECT_EQ(m_object->SetElement(4, value), kNoSuchFieldErr);
    EXPECT_EQ(m_datum.Digits(), Compact("00000003" "02" "00000002" "7879" "00000007" "00000008"));
    DSDisposeHandle(text);
}

TEST_F(ClusterObjectsTest, ScalarsGoInAndOutAsBytes)
{
    DebugLines lines;
    uint32_t word = 0;
    uint8_t byte = 0;
    EXPECT_EQ(CallSlot(m_object, 8, 0, 4, &word), kNoErr);
    EXPECT_EQ(word, 5u);
    EXPECT_EQ(CallSlot(m_object, 8, 1, 1, &byte), kNoErr);
    EXPECT_EQ(byte, 2);
    word = 4;
    EXPECT_EQ(CallSlot(m_object, 9, 0, 4, &word), kNoErr);
    EXPECT_EQ(m_datum.Digits().substr(0, 8), "00000004");
    // The refusals are a wrong size, a text, an inner cluster and an index past the last field.
    // One of the four leaves a debug line.
    const struct { uint32_t index, size; MgErr err; } refused[] = {{0, 8, kArgErr}, {2, 4, kNotImplementedErr}, {3, 4, kArgErr}, {4, 4, kNoSuchFieldErr}};
    for (const auto& c : refused)
        EXPECT_EQ(CallSlot(m_object, 8, c.index, c.size, &word), c.err) << c.index;
    EXPECT_EQ(m_object->GetScalarElement(0, 4, nullptr), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "GetSetScalarCommon: Unable to Handle Type Code = 48"}}));
}

TEST_F(ClusterObjectsTest, AreEqualByTheirFields)
{
    // The twin has a text handle of its own, so equality must come from the bytes of the text. The
    // stranger differs in just one of them, 62 for 61.
    TestDatum same(m_type, m_datum.Digits().c_str()), other(m_type, "00000005" "02" "00000001" "62" "00000007" "00000008");
    TestObject<IJQCluster> twin(m_type, same.Data()), stranger(m_type, other.Data());
    int32_t equal;
    EXPECT_EQ(m_object->Equals(twin, &equal), kNoErr);
    EXPECT_EQ(equal, 1);
    EXPECT_EQ(m_object->Equals(stranger, &equal), kNoErr);
    EXPECT_EQ(equal, 0);
}

TEST_F(ClusterObjectsTest, AnOwnerDisposesOfTheBlock)
{
    // Declared first, the check is destroyed last, after the owner has disposed of its block.
    LeakCheck leaks;
    void* const block = DSNewPClr(m_type.DataSize());
    TestObject<IJQCluster> owner(m_type, block, kAdoptDatum);
    IJQData* text;
    ASSERT_EQ(owner->GetElement(2, 0, &text), kNoErr);
    // This gives the text a large block of its own. Freeing the cluster's block without disposing
    // of its fields would leak it.
    EXPECT_EQ(static_cast<IJQString*>(text)->SetCapacity(100000), kNoErr);
    text->Release();
}
