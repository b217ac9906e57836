/*
 * Tests array objects against the memory they work on. A datum is usually built from hex digits,
 * wrapped in an object that refers to it, changed through the object and then read back as digits,
 * so that a wrong answer and a wrong write both show. Calls go through the interface or, with
 * CallSlot, by position in the function table, which pins the table's order too. Views with
 * strides, arrays of fixed size and arrays that are themselves objects get tests of their own.
 * Types whose data are objects need NewArrayObject installed before such data exist, and it is
 * taken out again after they are gone.
 */
#include "data/interfaces/ArrayObjects.h"
#include "core/memory/MemoryManager.h"
#include "data/interfaces/ObjectSlots.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDArrayInterface.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDSubArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"
#include <numeric>
#include <random>
#include <thread>

namespace {
class ArrayObjectsTest : public testing::Test {
protected:
    AlignedTypes m_types;
};
using List = std::vector<uint32_t>;

// Returns the object's data, flattened as an array.
std::string Digits(const TDR& type, IJQData* object)
{
    void* data;
    EXPECT_EQ(object->QueryInterface(IID_JQDataInterfaceBase, &data), 0);
    return FlatData(type, static_cast<JQDataInterfaceBase*>(data)->GetInternalDataPtr(false), 1);
}
// The sizes come first, four bytes for each dimension, then the elements row by row. Element {1,
// 0} is therefore the fourth one, 0004.
constexpr char kTwoByThree[] = "00000002" "00000003" "0001" "0002" "0003" "0004" "0005" "0006";
// A text is a four-byte length and then its bytes, so the rows here are "a", "b" and "c", "d".
constexpr char kTableOfTexts[] = "00000002" "00000002" "00000001" "61" "00000001" "62" "00000001" "63" "00000001" "64";
}

// Slot 14 resizes and slot 15 reshapes. Going from 2 by 3 to 3 by 2, the first keeps elements at
// their indices and gives 1 2, 4 5, 0 0, while the second keeps the running order and gives 1 2, 3
// 4, 5 6.
TEST_F(ArrayObjectsTest, ResizeKeepsIndicesAndReshapeKeepsTheOrder)
{
    const TDR words = TDRArray(2, GetiW()), texts = TDRArray(2, GetStringTD());
    // The sizes 65536 by 65536 multiply to 2^32, which wraps to 0 in 32 bits; both calls must
    // notice this and leave the datum as it was. A size of 0 in one dimension reads back as 0 in
    // both. New elements are zero or empty texts. The rows hold references to the two types, so
    // these must outlive the table.
    const struct { const TDR& type; const char* before; int slot; List sizes; MgErr err; std::string after; } cases[] = {
        {words, kTwoByThree, 14, {3, 3}, 0, "00000003" "00000003" "000100020003" "000400050006" "000000000000"},
        {words, kTwoByThree, 14, {3, 2}, 0, "00000003" "00000002" "00010002" "00040005" "00000000"},
        {words, kTwoByThree, 14, {1, 4}, 0, "00000001" "00000004" "0001000200030000"},
        {words, kTwoByThree, 14, {2, 3}, 0, kTwoByThree},
        {words, kTwoByThree, 14, {0, 3}, 0, "00000000" "00000000"},
        {words, kTwoByThree, 14, {65536, 65536}, 2, kTwoByThree},
        {words, kTwoByThree, 15, {65536, 65536}, 2, kTwoByThree},
        {words, kTwoByThree, 15, {3, 2}, 0, "00000003" "00000002" "00010002" "00030004" "00050006"},
        {words, kTwoByThree, 15, {1, 2}, 0, "00000001" "00000002" "00010002"},
        {words, "00000000" "00000000", 14, {1, 2}, 0, "00000001" "00000002" "00000000"},
        {texts, kTableOfTexts, 14, {1, 3}, 0, "00000001" "00000003" "00000001" "61" "00000001" "62" "00000000"},
        {texts, kTableOfTexts, 14, {3, 1}, 0, "00000003" "00000001" "00000001" "61" "00000001" "63" "00000000"},
        {texts, kTableOfTexts, 15, {1, 3}, 0, "00000001" "00000003" "00000001" "61" "00000001" "62" "00000001" "63"},
    };
    for (const auto& c : cases) {
        TestDatum datum(c.type, c.before);
        TestObject<IJQArray> object(c.type, datum.Data());
        EXPECT_EQ(CallSlot(object, c.slot, c.sizes.data()), c.err);
        // The digits are compared after a refused call as well, which proves that an error left
        // sizes and elements alone.
        EXPECT_EQ(datum.Digits(), Compact(c.after.c_str()));
    }
    // From one row of many elements to many rows of one: no step in between may have the product of both as its number of elements.
    TestDatum row(words);
    TestObject<IJQArray> object(words, row.Data());
    // The one shape that holds both of these would have 100000 * 100000 = 10^10 elements, more
    // than 32 bits can count, although each shape by itself has just 100000.
    uint32_t wide[] = {1, 100000}, tall[] = {100000, 1};
    EXPECT_EQ(object->Resize(wide), kNoErr);
    EXPECT_EQ(object->Resize(tall), kNoErr);
    EXPECT_EQ(row.Sizes()[0], 100000);
}

TEST_F(ArrayObjectsTest, EveryElementThatBothShapesHaveKeepsItsValue)
{
    const TDR type = TDRArray(3, GetiL());
    // The seed is fixed, so a failure comes back in the same round, whose number the last
    // assertion prints.
    std::minstd_rand random(1);
    // Sizes run from 1 to 4, so no shape is empty and none has more than 64 elements.
    const auto anyShape = [&] { return List{1 + random() % 4, 1 + random() % 4, 1 + random() % 4}; };
    for (int round = 0; round < 200; round++) {
        TestDatum datum(type);
        TestObject<IJQArray> object(type, datum.Data());
        List before = anyShape(), after = anyShape(), at(3);
        ASSERT_EQ(object->Resize(before.data()), kNoErr);
        // The elements start right after the three sizes. The pointer is taken after the first
        // resize and dropped before the second, because resizing can move the block.
        int32_t* const first = datum.Sizes() + 3;
        // Counting starts at 1, which leaves 0 to mark an element that the second resize added.
        std::iota(first, first + before[0] * before[1] * before[2], 1);
        ASSERT_EQ(object->Resize(after.data()), kNoErr);
        for (at[0] = 0; at[0] < after[0]; at[0]++)
            for (at[1] = 0; at[1] < after[1]; at[1]++)
                for (at[2] = 0; at[2] < after[2]; at[2]++) {
                    const bool isOld = at[0] < before[0] && at[1] < before[1] && at[2] < before[2];
                    // This repeats the numbering of the old shape. With before = {2, 3, 4} and at
                    // = {1, 2, 3} it gives 1 + (1 * 3 + 2) * 4 + 3 = 24, the last element. Outside
                    // the old shape the result means nothing and isn't used.
                    const int32_t value = 1 + (at[0] * before[1] + at[1]) * before[2] + at[2];
                    uint8_t* element;
                    ASSERT_EQ(GetArrayElementAddress(object, at.data(), &element), kNoErr);
                    ASSERT_EQ(*reinterpret_cast<int32_t*>(element), isOld ? value : 0) << round;
                }
    }
}

TEST_F(ArrayObjectsTest, ResizeChangesNothingWithoutMemory)
{
    const TDR type = TDRArray(2, GetStringTD());
    TestDatum datum(type, kTableOfTexts);
    TestObject<IJQArray> object(type, datum.Data());
    uint32_t sizes[] = {3, 1};
    // The resize is tried again with failing allocations until the lambda returns true, which it
    // does once the call succeeds. The same datum serves for all attempts, so damage done by a
    // failed one would carry over to the final comparison.
    ForEachFailingAllocation([&] {
        const MgErr err = object->Resize(sizes);
        // The first size tells whether the resize took effect: it may be 3 only together with
        // kNoErr, and must still be 2 when memory ran out.
        EXPECT_EQ(err, datum.Sizes()[0] == 3 ? kNoErr : kMemErr);
        return !err;
    });
    // Column 1 is cut off, which drops "b" and "d", and the third row gets an empty text.
    EXPECT_EQ(datum.Digits(), Compact("00000003" "00000001" "00000001" "61" "00000001" "63" "00000000"));
}

TEST_F(ArrayObjectsTest, TellSizesAndElements)
{
    const TDR type = TDRArray(2, GetiW());
    TestDatum datum(type, kTwoByThree);
    TestObject<IJQArray> object(type, datum.Data());
    uint32_t count, sizes[2];
    EXPECT_EQ(CallSlot(object, 6, &count), kNoErr);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(CallSlot(object, 7, sizes), kNoErr);
    EXPECT_EQ(List(sizes, sizes + 2), (List{2, 3}));
    EXPECT_EQ(CallSlot(object, 8, &count), kNoErr);
    EXPECT_EQ(count, 6u);
    EXPECT_EQ(CallSlot(object, 9), 0);
    // The call fills this block through a plain pointer, so the layout must match: the address of
    // the first element, then a stride and a size for each dimension. Strides count bytes, hence 6
    // for a row of three two-byte elements.
    struct { int16_t* first; StridedDimension dimensions[2]; } specifier;
    EXPECT_EQ(CallSlot(object, 11, &specifier), kNoErr);
    EXPECT_EQ(*specifier.first, 1);
    EXPECT_EQ(specifier.dimensions[0].stride, 6);
    EXPECT_EQ(specifier.dimensions[1].size, 3);

    uint32_t last[] = {1, 2}, outside[] = {2, 0};
    TestObject<IJQInt16> element, copy;
    // The argument after the indices chooses between the element itself, with 0, and a copy, with
    // 1. Setting the first to 9 must therefore leave the second at 6.
    ASSERT_EQ(CallSlot(object, 12, last, 0, element.Out()), kNoErr);
    ASSERT_EQ(CallSlot(object, 12, last, 1, copy.Out()), kNoErr);
    element->Set(9);
    EXPECT_EQ(copy->Get(), 6);
    // Row 2 doesn't exist in an array of two rows, so nothing may be written.
    EXPECT_EQ(CallSlot(object, 13, outside, static_cast<IJQInt16*>(element)), kNoSuchElementErr);
    last[1] = 0;
    EXPECT_EQ(CallSlot(object, 13, last, static_cast<IJQInt16*>(copy)), kNoErr);
    // The 9 came in through the element object at {1, 2}, the 6 through slot 13 at {1, 0}.
    EXPECT_EQ(datum.Digits(), Compact("00000002" "00000003" "000100020003" "000600050009"));
    // A four-byte number doesn't fit the element type; it is refused and not converted.
    int32_t wrong = 4;
    TestObject<IJQInt32> other(GetiL(), &wrong);
    EXPECT_EQ(object->SetElement(last, other), kArgErr);

    // Clearing disposes of the whole block, so the handle is null afterwards and even indices that
    // were valid before find no element.
    CallSlot<void>(object, 10);
    EXPECT_EQ(datum.Handle(), nullptr);
    EXPECT_EQ(object->IsEmpty(), 1);
    IJQData* none;
    EXPECT_EQ(object->GetElement(last, 0, &none), kNoSuchElementErr);
}

TEST_F(ArrayObjectsTest, CopiesHaveElementsOfTheirOwn)
{
    const TDR type = TDRArray(2, GetStringTD());
    TestDatum datum(type, kTableOfTexts);
    TestObject<IJQArray> object(type, datum.Data()), copy, column;
    ASSERT_EQ(object->Copy(copy.OutData()), kNoErr);
    // kWholeDimension keeps a dimension and a number picks one index from it. {kWholeDimension, 1}
    // thus takes "b" and "d" out of the table as an array of one dimension.
    uint32_t secondColumn[] = {kWholeDimension, 1}, all[] = {kWholeDimension, kWholeDimension}, first[] = {0, 0};
    ASSERT_EQ(CallSlot(object, 16, secondColumn, column.Out()), kNoErr);
    int32_t equal;
    EXPECT_EQ(object->Equals(copy, &equal), kNoErr);
    EXPECT_EQ(equal, 1);
    {
        TestObject<IJQString> text;
        ASSERT_EQ(copy->GetElement(first, 0, text.OutData()), kNoErr);
        // The text object refers to the element inside the copy, so appending turns the copy's "a"
        // into "a!". Writing it to the original as well makes the two arrays equal again, though
        // their texts lie in different blocks.
        text->Append(reinterpret_cast<const uint8_t*>("!"), 1);
        ASSERT_EQ(object->SetElement(first, text), kNoErr);
    }
    EXPECT_EQ(object->Equals(copy, &equal), kNoErr);
    EXPECT_EQ(equal, 1);
    // If the copy or the column shared texts with the original, this would take their elements
    // away; both are read afterwards.
    object->Clear();
    EXPECT_EQ(Digits(type, copy), Compact("00000002" "00000002" "00000002" "6121" "00000001" "62" "00000001" "63" "00000001" "64"));
    EXPECT_EQ(Digits(TDRArray(1, GetStringTD()), column), Compact("00000002" "00000001" "62" "00000001" "64"));
    IJQArray* none;
    // With no index picked there is no part to take out. The call fails and sets its result to
    // null.
    EXPECT_EQ(copy->IndexArray(all, &none), kFailureErr);
    EXPECT_EQ(none, nullptr);
}

TEST_F(ArrayObjectsTest, ViewsReachElementsAndKeepTheirShape)
{
    // A view of the last two elements of each row in a 2 by 3 array.
    int16_t words[] = {1, 2, 3, 4, 5, 6};
    // Rows lie 6 bytes apart and elements 2 bytes apart, starting at words + 1, so the view shows
    // 2 3 and 5 6. Element {1, 1} is 6 + 2 = 8 bytes further on, which is words[5].
    struct { int16_t* first; StridedDimension dimensions[2]; } view = {words + 1, {{2, 6}, {2, 2}}};
    const TDR type = TDRSubArray(2, GetiW());
    DebugLines lines;
    TestObject<IJQArray> object(type, &view), copy, row, one;
    EXPECT_EQ(lines.Take().size(), 1u) << "the attempt to resize a view must be reported";
    uint32_t sizes[] = {1, 1}, second[] = {1, kWholeDimension}, last[] = {1, 1}, outside[] = {kWholeDimension, 2};
    EXPECT_EQ(object->Resize(sizes), kFailureErr);
    EXPECT_EQ(object->Reshape(sizes), kFailureErr);
    // Clearing must do nothing to a view, since the copy made next still has its four elements.
    object->Clear();
    ASSERT_EQ(object->Copy(copy.OutData()), kNoErr);
    ASSERT_EQ(object->IndexArray(second, row.Out()), kNoErr);
    ASSERT_EQ(object->IndexArray(last, one.Out()), kNoErr);
    // The copy is an ordinary array with its elements packed, without the gaps of the view.
    EXPECT_EQ(Digits(TDRArray(2, GetiW()), copy), Compact("00000002" "00000002" "00020003" "00050006"));
    EXPECT_EQ(Digits(TDRArray(1, GetiW()), row), Compact("00000002" "00050006"));
    // Picking an index in both dimensions still gives an array, with one dimension and one
    // element.
    EXPECT_EQ(Digits(TDRArray(1, GetiW()), one), Compact("00000001" "0006"));
    IJQArray* none;
    // Column 2 is outside the view although memory goes on there: its first element would be
    // words[3], which belongs to the next row.
    EXPECT_EQ(object->IndexArray(outside, &none), kNoSuchElementErr);
    TestObject<IJQInt16> element;
    ASSERT_EQ(object->GetElement(last, 0, element.OutData()), kNoErr);
    element->Set(7);
    EXPECT_EQ(words[5], 7);

    void* found;
    EXPECT_EQ(object->QueryInterface(IID_CJQArray, &found), kNoInterfaceResult);
    EXPECT_EQ(object->QueryInterface(IID_CJQSubArray, &found), 0);
    // This gives back the reference from the query that succeeded; the refused one added none.
    object->Release();
}

TEST_F(ArrayObjectsTest, ArrayInterfacesAreOrdinaryArraysInside)
{
    // This type's data are objects, which it makes itself.
    const TDR type = TDRArrayInterface(1, GetStringTD());
    // The type calls this function to make its objects, so it must be in place before the first
    // datum is built. The inner block ends the life of both datums before the function is removed.
    SetNewArrayObjectProc(NewArrayObject);
    {
        TestDatum datum(type, "00000001" "00000001" "61"), copy(type);
        // The datum is a pointer to an array object, not a handle to elements.
        auto* const object = *static_cast<IJQArray**>(datum.Data());
        uint32_t size = 2;
        EXPECT_EQ(object->Resize(&size), kNoErr);
        EXPECT_EQ(datum.Digits(), Compact("00000002" "00000001" "61" "00000000"));
        ASSERT_EQ(type.CopyData(datum.Data(), copy.Data(), nullptr, 0), kNoErr);
        int32_t equal;
        EXPECT_EQ(object->Equals(*static_cast<IJQArray**>(copy.Data()), &equal), kNoErr);
        EXPECT_EQ(equal, 1);
        object->Clear();
        // CopyData must have made a second object. With a shared one, clearing the original would
        // have emptied this copy too.
        EXPECT_EQ(copy.Digits(), Compact("00000002" "00000001" "61" "00000000"));
    }
    SetNewArrayObjectProc(nullptr);
}

// A type may fix the number of elements. A part taken out of such an array has a size of its own; the size of the array can't be changed.
TEST_F(ArrayObjectsTest, FixedArraysKeepTheirSizes)
{
    TDWArray fixed(2, GetiW());
    ASSERT_EQ(fixed.SetDimSize(0, FixedSize(2)), kNoErr);
    ASSERT_EQ(fixed.SetDimSize(1, FixedSize(3)), kNoErr);
    const TDR type = fixed.CheckIn();
    TestDatum datum(type, kTwoByThree);
    TestObject<IJQArray> object(type, datum.Data()), row;
    uint32_t second[] = {1, kWholeDimension}, larger[] = {3, 3}, same[] = {2, 3};
    ASSERT_EQ(object->IndexArray(second, row.Out()), kNoErr);
    IJQTypeDescriptor* rowType;
    TDR td;
    ASSERT_EQ(row->GetType(&rowType), kNoErr);
    EXPECT_EQ(GetTDRFromTypeDescriptor(rowType, &td), kNoErr);
    rowType->Release();
    // Taking out a row loses the fixed size: the result has the plain type of one dimension,
    // although the row holds three elements.
    EXPECT_TRUE(td == TDR(TDRArray(1, GetiW())));
    EXPECT_EQ(object->Resize(larger), kFailureErr);
    // Asking for the sizes that the array already has changes nothing and so is allowed.
    EXPECT_EQ(object->Resize(same), kNoErr);
    EXPECT_EQ(datum.Digits(), Compact(kTwoByThree));
}

TEST_F(ArrayObjectsTest, PartsThatAreObjectsAreHandedOut)
{
    SetNewArrayObjectProc(NewArrayObject);
    const TDR part = TDRArrayInterface(1, GetiW());
    {
        TestDatum datum(TDRCluster(TDWCluster("c") << part), "00000001" "0007"), row(TDRArray(1, GetiW()), "00000002" "0001" "0002");
        TestObject<IJQCluster> cluster(TDRCluster(TDWCluster("c") << part), datum.Data());
        IJQArray* field;
        ASSERT_EQ(cluster->GetElement(0, 0, reinterpret_cast<IJQData**>(&field)), kNoErr);
        // The field is already an object, so the cluster hands out the very pointer in its datum
        // instead of wrapping it.
        EXPECT_EQ(field, *static_cast<IJQArray**>(datum.Data()));
        TestObject<IJQArray> value(part, row.Data(), kCopyDatum);
        EXPECT_EQ(cluster->SetElement(0, value), kNoErr);
        EXPECT_EQ(datum.Digits(), Compact("00000002" "0001" "0002"));
        // SetElement put another object in the field and gave up the cluster's reference to the
        // old one. The test holds the last reference, so releasing it must give 0.
        EXPECT_EQ(field->Release(), 0u) << "the cluster still holds the field that was replaced";
    }
    SetNewArrayObjectProc(nullptr);
}

TEST_F(ArrayObjectsTest, ThreadsShareAnObject)
{
    const TDR type = TDRArray(2, GetStringTD());
    TestDatum datum(type, kTableOfTexts);
    TestObject<IJQArray> object(type, datum.Data());
    // The threads read the shared object and change nothing but their own copies. The indices
    // alternate between {0, 1} and {1, 1}.
    const auto work = [&] {
        for (uint32_t i = 0; i < 200; i++) {
            TestObject<IJQArray> copy;
            TestObject<IJQString> element;
            int32_t equal = 0;
            uint32_t at[] = {i % 2, 1};
            ASSERT_EQ(object->Copy(copy.OutData()), kNoErr);
            EXPECT_EQ(object->Equals(copy, &equal), kNoErr);
            EXPECT_EQ(equal, 1);
            // The extra reference is taken and returned from eight threads at once, so a count
            // that isn't atomic could lose a step.
            object->AddRef();
            ASSERT_EQ(copy->GetElement(at, 0, element.OutData()), kNoErr);
            EXPECT_EQ(element->Append(reinterpret_cast<const uint8_t*>("!"), 1), kNoErr);
            object->Release();
        }
    };
    std::vector<std::thread> threads;
    for (int32_t i = 0; i < 8; i++)
        threads.emplace_back(work);
    for (std::thread& thread : threads)
        thread.join();
    // The datum is read after the threads have been joined. None of the 8 * 200 appended marks may
    // have reached it.
    EXPECT_EQ(datum.Digits(), Compact(kTableOfTexts));
}
