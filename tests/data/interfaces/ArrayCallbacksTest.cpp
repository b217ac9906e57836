#include "data/interfaces/ArrayCallbacks.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "data/SomeMap.h"
#include "data/arrays/ArrayResize.h"
#include "data/interfaces/ObjectSlots.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/LeakCheck.h"
#include "text/strings/LString.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"

namespace {
class ArrayCallbacksTest : public testing::Test {
protected:
    AlignedTypes m_types;
};
constexpr char kTexts[] = "00000002" "00000001" "61" "00000001" "62";

// Holds one long text, so that a leak is large enough to be noticed.
struct LongText : TestDatum {
    LongText() : TestDatum(TDRArray(1, GetStringTD()), "00000001" "00000000")
    {
        EXPECT_EQ(SetLStrHandleText(&reinterpret_cast<LStrHandle*>(*Handle())[1], std::string(100000, 'x').data(), 100000), kNoErr);
    }
};
}

// The object has a copy of the handle, or refers to that of a datum. In both cases each slot gets its own handle, and nothing leaks.
TEST_F(ArrayCallbacksTest, StoredDataBelongToOneSlot)
{
    const TDR texts = TDRArray(1, GetStringTD());
    LeakCheck leaks;
    for (const int32_t mode : {kReferToDatum, kCopyDatum}) {
        TestDatum source(texts, kTexts);
        LongText destination;
        IJQData* object;
        ASSERT_EQ(JQDataInterfaceFactory(texts, source.Data(), DataObjectMode(mode), true, &object), kNoErr);
        EXPECT_EQ(ConvertInterfaceToJQData(object, destination.Data()), kNoErr);
        EXPECT_EQ(destination.Digits(), kTexts);
        EXPECT_NE(destination.Handle(), source.Handle());
    }
    {
        TestDatum datum(texts, kTexts);
        IJQData* object;
        ASSERT_EQ(JQDataInterfaceFactory(texts, datum.Data(), kReferToDatum, true, &object), kNoErr);
        EXPECT_EQ(ConvertInterfaceToJQData(object, datum.Data()), kNoErr) << "an object can't be stored in the data that it refers to";
        EXPECT_EQ(datum.Digits(), kTexts);
    }
}

TEST_F(ArrayCallbacksTest, AFailureClearsNoMoreThanTheDatum)
{
    DebugLines lines;
    uint8_t booleans[] = {1, 1, 1, 1, 1};
    IJQData* object;
    ASSERT_EQ(JQDataInterfaceFactory(GetBoolTD(), nullptr, kReferToDatum, true, &object), kNoErr);
    EXPECT_EQ(ConvertInterfaceToJQData(object, booleans), kFailureErr);
    EXPECT_EQ(std::vector(booleans, booleans + 5), (std::vector<uint8_t>{0, 1, 1, 1, 1}));
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{2, "ConvertInterfaceToJQData : Internal data ptr was NULL. This should not happen."}}));

    int32_t fields[] = {1, 2}, other[] = {3, 4};
    ASSERT_EQ(JQDataInterfaceFactory(TDRCluster(TDWCluster("c") << TDWInt32("x") << TDWInt32("y")), fields, kReferToDatum, true, &object), kNoErr);
    EXPECT_EQ(ConvertInterfaceToJQData(object, other), kNoErr);
    EXPECT_EQ(other[0], 3) << "the cluster was copied, but must be changed in place";
}

TEST_F(ArrayCallbacksTest, ElementsComeWithWhatFollowsThemInTheBlock)
{
    TestDatum words(TDRArray(1, GetiW()), "00000003" "0001" "0002" "0003"), table(TDRArray(2, GetiW()), "00000001" "00000001" "0001");
    TestObject<IJQArray> row(TDRArray(1, GetiW()), words.Data()), square(TDRArray(2, GetiW()), table.Data());
    IJQArray *slot = row, *other = square, *none = nullptr;
    uint64_t result = 5;
    EXPECT_EQ(IndexArrayInterface(&slot, 1, &result), kNoErr);
    EXPECT_EQ(result, 0x0002000300000000u);
    EXPECT_EQ(IndexArrayInterface(&slot, 3, &result), kNoErr);
    EXPECT_EQ(result, 0u);
    EXPECT_EQ(IndexArrayInterface(&none, 0, &result), kNoErr);
    EXPECT_EQ(IndexArrayInterface(&other, 0, &result), kArgErr);
    uint32_t two = 2, *count = &two;
    EXPECT_EQ(ResizeArrayInterface(2, 4, &other, &count), kArgErr);
    EXPECT_EQ(ResizeArrayInterface(2, 4, &slot, &count), kNoErr);
    EXPECT_EQ(words.Digits(), Compact("00000002" "0001" "0002"));
    count = nullptr;
    EXPECT_EQ(ResizeArrayInterface(2, 4, &slot, &count), kNoErr) << "without a count the array must become empty";
    EXPECT_EQ(words.Handle(), nullptr);
}

// Compiled code may copy an array before anything says what its elements are.
TEST_F(ArrayCallbacksTest, ElementSizesThatTheBlockDoesNotHaveAreRefused)
{
    TestDatum words(TDRArray(1, GetiL()), "00000002" "00000001" "00000002");
    IJQArray* array = nullptr;
    ASSERT_EQ(CopyArrayHandleToInterface(0, words.Handle(), &array), kNoErr);
    uint32_t three = 3, *count = &three;
    EXPECT_EQ(ResizeArrayInterface(400, 4, &array, &count), kArgErr);
    ASSERT_EQ(ResizeArrayInterface(4, 4, &array, &count), kNoErr);
    UHandle copy = nullptr;
    ASSERT_EQ(CopyArrayInterfaceToHandle(0, array, &copy), kNoErr);
    EXPECT_EQ(FlatData(TDRArray(1, GetiL()), &copy, 1), Compact("00000003" "00000001" "00000002" "00000000"));
    DSDisposeHandle(copy);
    IJQArray* same = array;
    array->AddRef();
    EXPECT_EQ(ReleaseInterfaceToData(reinterpret_cast<IJQData**>(&same)), 1) << "the result must be the number of references left";
    EXPECT_EQ(ReleaseInterfaceToData(reinterpret_cast<IJQData**>(&array)), 0);
    EXPECT_EQ(array, nullptr);
}

// Otherwise the program would write its elements behind the end of the block.
TEST_F(ArrayCallbacksTest, UndescribedElementsGetNoPlaces)
{
    TestDatum numbers(TDRArray(1, GetiL()), "00000003" "00000001" "00000002" "00000003"), none(TDRArray(1, GetiL()));
    TestObject<IJQArray> sizes(TDRArray(1, GetiL()), numbers.Data()), noSizes(TDRArray(1, GetiL()), none.Data());
    IJQArray *empty = nullptr, *copy = nullptr;
    ASSERT_EQ(CopyArrayHandleToInterface(0, nullptr, &empty), kNoErr);
    EXPECT_EQ(FlatArrayInterfaceResize(&empty, sizes), kFailureErr);
    EXPECT_TRUE(empty->IsEmpty());

    ASSERT_EQ(CopyArrayHandleToInterface(0, numbers.Handle(), &copy), kNoErr);
    uint64_t element = 5;
    EXPECT_EQ(IndexArrayInterface(&copy, 2, &element), kFailureErr);
    EXPECT_EQ(element, 0u);
    EXPECT_EQ(IndexArrayInterface(&copy, 3, &element), kNoErr) << "an index behind the last element must cause no error";
    EXPECT_EQ(FlatArrayInterfaceResize(&copy, noSizes), kNoErr) << "resizing to no elements failed";
    EXPECT_TRUE(copy->IsEmpty());
    empty->Release();
    copy->Release();
}

TEST_F(ArrayCallbacksTest, AResizeByTypeTellsWhatTheElementsAre)
{
    SomeMap map{GetfD(), GetStringTD()};
    TestDatum numbers(TDRArray(1, GetiL()), "00000002" "00000001" "00000002");
    TestObject<IJQArray> sizes(TDRArray(1, GetiL()), numbers.Data());
    IJQArray *doubles = nullptr, *texts = nullptr, *words = nullptr;
    const auto resize = [&](int32_t index, IUnknown* array) {
        return ArrayInterfaceResizeDSTM(&map, index, 1, &array, static_cast<IJQArray*>(sizes));
    };
    ASSERT_EQ(CopyArrayHandleToInterface(0, nullptr, &doubles), kNoErr);
    ASSERT_EQ(resize(0, doubles), kNoErr);
    uint8_t* first;
    ASSERT_EQ(GetArrayInterfaceDataPtr(doubles, &first), kNoErr);
    reinterpret_cast<double*>(first)[1] = 2.5;
    UHandle stored = nullptr;
    ASSERT_EQ(CopyArrayInterfaceToHandle(0, doubles, &stored), kNoErr);
    EXPECT_EQ(FlatData(TDRArray(1, GetfD()), &stored, 1), Compact("00000002" "0000000000000000" "4004000000000000"));
    DSDisposeHandle(stored);

    LeakCheck leaks;
    ASSERT_EQ(CopyArrayHandleToInterface(0, nullptr, &texts), kNoErr);
    ASSERT_EQ(resize(1, texts), kNoErr);
    ASSERT_EQ(GetArrayInterfaceDataPtr(texts, &first), kNoErr);
    EXPECT_EQ(SetLStrHandleText(reinterpret_cast<LStrHandle*>(first), std::string(100000, 'x').data(), 100000), kNoErr);
    texts->Release();

    ASSERT_EQ(CopyArrayHandleToInterface(0, numbers.Handle(), &words), kNoErr);
    EXPECT_EQ(resize(0, words), kArgErr) << "an array of smaller elements was accepted for doubles";
    words->Release();
    doubles->Release();
}

// If the array's element type wasn't known, the copy refers to the same strings as the original. A resize must not release them.
TEST_F(ArrayCallbacksTest, AResizeLeavesTheStringsOfOthersAlone)
{
    SomeMap map{GetStringTD()};
    TestDatum texts(TDRArray(1, GetStringTD()), kTexts), number(TDRArray(1, GetiL()), "00000001" "00000007");
    TestObject<IJQArray> sizes(TDRArray(1, GetiL()), number.Data());
    IJQArray* copy = nullptr;
    ASSERT_EQ(CopyArrayHandleToInterface(0, texts.Handle(), &copy), kNoErr);
    IUnknown* array = copy;
    EXPECT_EQ(ArrayInterfaceResizeDSTM(&map, 0, 1, &array, static_cast<IJQArray*>(sizes)), kNoErr);
    uint32_t size = 0;
    EXPECT_EQ(GetArrayInterfaceDimSize(copy, 1, &size), kNoErr);
    EXPECT_EQ(size, 1u);
    EXPECT_EQ(texts.Digits(), kTexts);
    copy->Release();
}

TEST_F(ArrayCallbacksTest, SizesComeFromAnotherArray)
{
    const TDR type = TDRArray(2, GetiW());
    TestDatum from(type, "00000001" "00000002" "0008" "0009"), to(type, "00000002" "00000001" "0001" "0002"), row(TDRArray(1, GetiW()));
    TestObject<IJQArray> source(type, from.Data()), destination(type, to.Data()), other(TDRArray(1, GetiW()), row.Data());
    IJQArray* slot = destination;
    EXPECT_EQ(FlatArrayInterfaceResize(&slot, source), kNoErr);
    EXPECT_EQ(to.Digits(), Compact("00000001" "00000002" "0001" "0000"));
    EXPECT_EQ(FlatArrayInterfaceResize(&slot, other), kArgErr);
    EXPECT_EQ(FlatArrayInterfaceResize(nullptr, source), kArgErr);
}

TEST_F(ArrayCallbacksTest, AFailedCopyLeavesTheDestination)
{
    const TDR texts = TDRArray(1, GetStringTD());
    LeakCheck leaks;
    LongText source;
    TestDatum destination(texts);
    TestObject<IJQArray> object(texts, source.Data());
    IJQData* slot = nullptr;
    ForEachFailingAllocation([&] {
        const MgErr err = CopyArrayInterfaceToInterface(0, object, &slot);
        EXPECT_EQ(err, slot ? kNoErr : kMemErr);
        return !err;
    });
    EXPECT_EQ(ReleaseInterfaceToData(&slot), 0);
    ForEachFailingAllocation([&] {
        const MgErr err = CopyArrayInterfaceToHandle(0, object, &destination.Handle());
        EXPECT_EQ(err, destination.Handle() ? kNoErr : kMemErr);
        return !err;
    });
    EXPECT_TRUE(destination.Digits() == source.Digits());
}

TEST_F(ArrayCallbacksTest, ObjectsWithoutAnArrayAreReported)
{
    DebugLines lines;
    int32_t number = 0;
    TestObject<IJQInt32> object(GetiL(), &number);
    auto* slot = reinterpret_cast<IJQArray*>(static_cast<IJQInt32*>(object));
    UHandle array = nullptr;
    EXPECT_EQ(InsertIntoArrayInterface(nullptr, 1, 4, 4, 0, 0, 1), kArgErr);
    EXPECT_EQ(InsertIntoArrayInterface(&slot, 1, 4, 4, 0, 0, 1), kFailureErr);
    EXPECT_EQ(CopyArrayInterfaceToHandle(0, object, &array), kFailureErr);
    EXPECT_EQ(CopyArrayInterfaceToHandle(0, nullptr, &array), kArgErr);
    EXPECT_EQ(CopyArrayHandleToInterface(0, array, &slot), kFailureErr);
    EXPECT_EQ(CopyArrayHandleToInterface(0, array, nullptr), kArgErr);
    EXPECT_EQ(SetInterfaceDataPtr(nullptr, &number), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{2, "InsertIntoArrayInterface : NULL arrayIn"},
                                                    {2, "InsertIntoArrayInterface : arrayIn was not a CJQArray"},
                                                    {2, "CopyArrayInterfaceToHandle : aSrcIn was not a CJQArray"},
                                                    {2, "CopyArrayInterfaceToHandle : NULL destArray not handled"},
                                                    {2, "CopyArrayHandleToInterface : apIn was not a CJQArray"},
                                                    {2, "CopyArrayHandleToInterface : Unhandled NULL apIn"},
                                                    {3, "Invalid interface pointer in SetInterfaceDataPtr"}}));
}

namespace {
// An array made by compiled code. Only the size of its elements is known, not their type.
class Doubles {
public:
    Doubles(uint32_t count, double last)
    {
        uint32_t* size = &count;
        uint8_t* first = nullptr;
        EXPECT_EQ(ResizeArrayInterface(8, 8, &slot, &size), kNoErr);
        EXPECT_EQ(GetArrayInterfaceDataPtr(slot, &first), kNoErr);
        reinterpret_cast<double*>(first)[count - 1] = last;
    }
    ~Doubles() { slot->Release(); }
    double At(uint32_t index)
    {
        double value = -1;
        EXPECT_EQ(IndexArrayInterface(&slot, index, &value), kNoErr);
        return value;
    }

    IJQArray* slot = nullptr;
};
}

TEST_F(ArrayCallbacksTest, UndescribedElementsAreCompared)
{
    Doubles a(3, 1.5), b(3, 2.5), c(3, 1.5);
    int32_t equal;
    EXPECT_EQ(a.slot->Equals(b.slot, &equal), kNoErr);
    EXPECT_EQ(equal, 0);
    EXPECT_EQ(a.slot->Equals(c.slot, &equal), kNoErr);
    EXPECT_EQ(equal, 1);
}

TEST_F(ArrayCallbacksTest, SizesThatCannotBeCostNoElements)
{
    Doubles array(3, 1.5);
    const struct { int32_t dimensions, eltSize, headerSize; } wrong[] = {{1, -8, 8}, {1, 0, 8}, {1, 4, 8}, {1, 16, 8}, {1, INT32_MIN, 8}, {2, 8, 8}, {1, 8, -8}};
    for (const auto& c : wrong)
        EXPECT_EQ(InsertIntoArrayInterface(&array.slot, c.dimensions, c.eltSize, c.headerSize, 0, 0, 1), kArgErr) << c.eltSize;
    for (uint32_t many : {0x20000000u, 0x7FFFFFFFu, 0x80000000u, 0xFFFFFFFFu}) {
        uint32_t* count = &many;
        EXPECT_NE(array.slot->Resize(&many), kNoErr) << many;
        EXPECT_NE(array.slot->Reshape(&many), kNoErr) << many;
        EXPECT_NE(ResizeArrayInterface(0, 8, &array.slot, &count), kNoErr) << many;
    }
    EXPECT_EQ(array.At(2), 1.5);

    // A copy can't be resized while the size of its elements is unknown. Its block may have room for more elements than it has.
    uint32_t two = 2, three = 3, *count = &three;
    UHandle rounded = nullptr, sizes = reinterpret_cast<UHandle>(&count);
    ASSERT_EQ(FlatVectorResize(8, 8, &rounded, sizes), kNoErr);
    reinterpret_cast<double*>(*rounded)[2] = 2.5;
    IJQArray* copy = nullptr;
    ASSERT_EQ(CopyArrayHandleToInterface(0, rounded, &copy), kNoErr);
    DSDisposeHandle(rounded);
    EXPECT_EQ(copy->Resize(&two), kFailureErr);
    ASSERT_EQ(ResizeArrayInterface(8, 8, &copy, &count), kNoErr);
    double value;
    EXPECT_EQ(IndexArrayInterface(&copy, 1, &value), kNoErr);
    EXPECT_EQ(value, 2.5);
    copy->Release();
}

TEST_F(ArrayCallbacksTest, SharedObjectsKeepTheirDatum)
{
    TestDatum text(GetStringTD(), "00000001" "61"), stored(GetStringTD());
    TestObject<IJQString> string(GetStringTD(), text.Data(), kCopyDatum);
    string->AddRef();
    EXPECT_EQ(ConvertInterfaceToJQData(string, stored.Data()), kNoErr);
    EXPECT_EQ(string->Append(reinterpret_cast<const uint8_t*>("x"), 1), kNoErr);
    EXPECT_EQ(stored.Digits(), Compact("00000001" "61"));
}

// Compiled code gets the error, and its slots stay as they were.
TEST_F(ArrayCallbacksTest, ShortMemoryLeavesTheSlots)
{
    const TDR texts = TDRArray(1, GetStringTD());
    TestDatum source(texts, kTexts), destination(texts);
    uint32_t size, *count = &size;
    IJQArray* array = nullptr;
    for (size = 5; size <= 9; size += 4)
        ForEachFailingAllocation([&] {
            const MgErr err = CodeOf([&] { return ResizeArrayInterface(8, 8, &array, &count); });
            uint32_t now = 0;
            EXPECT_EQ(GetArrayInterfaceDimSize(array, 1, &now), kNoErr);
            EXPECT_EQ(now, err ? size == 5 ? 0 : 5 : size);
            return !err;
        });
    array->Release();
    ForEachFailingAllocation([&] {
        IJQData* object;
        MgErr err = JQDataInterfaceFactory(texts, source.Data(), kCopyDatum, true, &object);
        if (!err)
            err = ConvertInterfaceToJQData(object, destination.Data());
        return !err;
    });
    EXPECT_EQ(destination.Digits(), kTexts);
}
