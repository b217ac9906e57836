#include "exec/panel/DCOCopy.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "data/space/FlatBuffer.h"
#include "data/space/FlatString.h"
#include "data/space/TempDatum.h"
#include "exec/interfaces/IDataObjects.h"
#include "exec/panel/DCOTransfer.h"
#include "support/FailingMemory.h"
#include "support/TestKQ.h"
#include "support/Texts.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDArrayInterface.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"
#include <algorithm>

namespace {

std::string TextOf(LStrHandle text) { return text ? std::string(reinterpret_cast<char*>((*text)->str), (*text)->cnt) : "(null)"; }

UHandle Words(std::initializer_list<int32_t> words, uint32_t room = 0)
{
    UHandle const handle = DSNewHClr(std::max<uint32_t>(room, words.size() * 4));
    std::copy(words.begin(), words.end(), reinterpret_cast<int32_t*>(*handle));
    return handle;
}

}  // namespace

TEST(DCOCopy, CopiesNoMoreThanTheValue)
{
    struct { uint8_t routine; uint32_t size; } const cases[] = {{1, 1}, {2, 2}, {3, 4}, {4, 8}, {5, 16}, {6, 33}};
    for (const auto& c : cases) {
        TestKQ unit({{TDRAlignedBlock(c.size, 4), c.routine}});
        DSHeader* const header = unit.MakeReady();
        alignas(8) uint8_t source[64], copy[64] = {};
        std::fill_n(source, 64, 1);
        ASSERT_EQ(CopyDCOValue(header, unit.Element(0), source, copy), kNoErr);
        EXPECT_EQ(uint32_t(std::count(copy, copy + 64, 1)), c.size);
    }
}

TEST(DCOCopy, CutsWhatADeclaredSizeDoesNotHold)
{
    TestKQ unit({{TDRString("", 4), 13, false}, {TDRArray(2, GetiL()), 10, false}});
    DSHeader* const header = unit.MakeReady();
    LText source("too long"), copy("1234");
    ASSERT_EQ(CopyDCOValue(header, unit.Element(0), &source.h, &copy.h), kNoErr);
    EXPECT_EQ(TextOf(copy.h), "too ");

    UHandle from = Words({3, 2, 1, 2, 3, 4, 5, 6}), to = Words({2, 2}, 8 + 4 * 4);
    ASSERT_EQ(CopyDCOValue(header, unit.Element(1), &from, &to), kNoErr);
    const int32_t* const words = reinterpret_cast<int32_t*>(*to);
    EXPECT_EQ((std::vector<int32_t>(words, words + 6)), (std::vector<int32_t>{2, 2, 1, 2, 3, 4}));
    DSDisposeHandle(from);
    DSDisposeHandle(to);
}

// Texts and arrays with a declared size keep their memory, whatever value they get.
TEST(DCOCopy, RefusesWhatADeclaredSizeCannotBe)
{
    const struct { uint8_t routine; std::initializer_list<int32_t> value; } cases[] = {
        {13, {-1, 0, 0, 0}}, {10, {-1, 2, 0, 0}}, {10, {70000, 70000, 0, 0}}};
    for (const auto& [routine, value] : cases) {
        TestKQ unit({{routine == 13 ? TDR(TDRString("", 12)) : TDR(TDRArray(2, GetiL())), routine, false}});
        DSHeader* const header = unit.MakeReady();
        UHandle from = Words(value), to = Words({1, 1, 5, 6});
        EXPECT_EQ(CopyDCOValue(header, unit.Element(0), &from, &to), kArgErr) << value.begin()[0];
        const int32_t* const words = reinterpret_cast<int32_t*>(*to);
        EXPECT_EQ((std::vector<int32_t>(words, words + 4)), (std::vector<int32_t>{1, 1, 5, 6})) << value.begin()[0];
        DSDisposeHandle(from);
        DSDisposeHandle(to);
    }
}

namespace {

// A terminal whose value is an array object. Such objects have only their handle.
class ArrayObjects : public testing::Test, private IDataObjects {
protected:
    ArrayObjects() : m_unit({{TDRArray(1, GetiL()), 9, false}}), m_header(m_unit.MakeReady())
    {
        Component<IDataObjects>::Provide(this);
        uint32_t place = 0;
        const TDR record = TDRCluster(TDWCluster("terminal") << TDRAlignedBlock(12, 4) << TDRArrayInterface(1, GetiL()));
        EXPECT_EQ(m_unit.Map().AddEntry(TypeMapEntry(record, 0), &place), kNoErr);
        m_unit.Element(0)->tmi = int32_t(place);
    }
    ~ArrayObjects() override { Component<IDataObjects>::Provide(nullptr); }
    MgErr GetUHandleFromJQArrayHack(IJQArray* array, UHandle** handle) override
    {
        *handle = reinterpret_cast<UHandle*>(array);
        return **handle ? kNoErr : kFailureErr;
    }

    TestKQ m_unit;
    DSHeader* const m_header;
};

}  // namespace

TEST_F(ArrayObjects, SayWhenTheyCannotBeRead)
{
    UHandle broken = nullptr, kept = Words({1, 5});
    UHandle *const source = &broken, *const destination = &kept;
    EXPECT_EQ(CopyDCOValue(m_header, m_unit.Element(0), &source, const_cast<UHandle**>(&destination)), kFailureErr);
    EXPECT_TRUE(kept);
    DSDisposeHandle(kept);
}

TEST_F(ArrayObjects, TakeWhatThePanelSets)
{
    UHandle set = Words({2, 7, 8}), array = Words({1, 5});
    UHandle* const source = &set;
    UHandle*& value = *DSDatum<UHandle*>(m_header, m_unit.Element(0)->transferOffset);
    value = &array;
    EXPECT_EQ(WriteDCOTransferData(m_header, 0, &source, kTransferPanel, nullptr, nullptr, 0), kNoErr);
    EXPECT_EQ(value, &array);
    EXPECT_EQ(reinterpret_cast<int32_t*>(*array)[2], 8);
    value = nullptr;
    DSDisposeHandle(set);
    DSDisposeHandle(array);
}

TEST(DCOCopy, CopiesArraysOfTexts)
{
    TestKQ unit({{TDRArray(1, GetStringTD()), 14, false}});
    DSHeader* const header = unit.MakeReady();
    LText one("one"), two("two");
    UHandle source = Words({2, int32_t(uintptr_t(one.h)), int32_t(uintptr_t(two.h))}), copy = nullptr;
    ASSERT_EQ(CopyDCOValue(header, unit.Element(0), &source, &copy), kNoErr);
    const auto* const texts = reinterpret_cast<LStrHandle*>(*copy);
    EXPECT_EQ(TextOf(texts[2]), "two");
    EXPECT_NE(texts[2], two.h);
    DSDisposeHandle(source);
    source = nullptr;
    EXPECT_EQ(CopyDCOValue(header, unit.Element(0), &source, &copy), kNoErr);
    EXPECT_EQ(copy, nullptr);
}

namespace {

std::string Word(int32_t value) { return {reinterpret_cast<char*>(&value), sizeof value}; }  // this machine is big-endian
std::string Text(const std::string& text) { return Word(int32_t(text.size())) + text; }

void Fill(const TDR& type, const std::string& flat, TempDatum* datum)
{
    datum->Init(type);
    EXPECT_EQ(UnflattenDataFromBuffer(flat.data(), uint32_t(flat.size()), type, datum->GetData(), nullptr, nullptr, kFlatDataVersion,
                                      GetNonSwappingEndianizer(), 0),
              flat.size());
}

std::string FlatDatum(const TDR& type, const void* datum)
{
    std::string flat(size_t(FlatSizeTDR(type, datum, kFlatDataVersion)), 0);
    FlattenDataToBuffer(flat.data(), type, datum, kFlatDataVersion);
    return flat;
}

}  // namespace

// Copies the value with the first allocation failing, then with the second, and so on.
static void CopyWithoutMemory(TestKQ& unit, const TDR& type, const std::string& before, const std::string& after)
{
    bool hasFailed = true;
    for (int32_t succeeding = 0; hasFailed && !testing::Test::HasFailure(); succeeding++) {
        TempDatum source, destination;
        Fill(type, after, &source);
        Fill(type, before, &destination);
        MgErr err;
        {
            const FailingAllocation failing(succeeding);
            err = CodeOf([&] { return CopyDCOValue(unit.Header(), unit.Element(0), source.GetData(), destination.GetData()); });
            hasFailed = failing.HasFailed();
        }
        EXPECT_TRUE(!err || (err == kMemErr && hasFailed)) << err;
        EXPECT_EQ(FlatDatum(type, destination.GetData()), err ? before : after);
    }
}

// If memory runs out in the middle, a reader must not see a mixture of the old value and the new one.
TEST(DCOCopy, LeavesNoHalfOfAValueWithoutMemory)
{
    SetDSAlignment(8);
    const TDR cluster = TDRCluster(TDWCluster("") << GetiL() << GetStringTD() << TDRArray(1, GetiL()) << GetStringTD());
    const std::string whole = Word(1) + Text("title") + Word(2) + Word(3) + Word(4) + Text("unit");
    const std::string other = Word(2) + Text("a longer title") + Word(3) + Word(3) + Word(4) + Word(5) + Text(""), empty(16, 0);
    const TDR error = TDRCluster(TDWCluster("") << TDRBoolean("status") << TDRInt32("code") << TDRString("source"));
    const struct {
        TDR type;
        uint8_t routine;
        std::vector<std::string> values;
    } cases[] = {
        {cluster, 0, {whole, other, empty}},
        {TDRArray(1, cluster), 0, {Word(0), Word(1) + whole, Word(2) + other + empty, Word(2) + whole + other}},
        {TDRArray(2, GetStringTD()), 0, {Word(1) + Word(2) + Text("1") + Text("2"), Word(2) + Word(1) + Text("one") + Text("two"), Word(3) + Word(0)}},
        {error, 12, {std::string(1, 1) + Word(7) + Text("here"), std::string(1, 0) + Word(0) + Text("elsewhere")}},
        {TDRArray(1, GetStringTD()), 14, {Word(2) + Text("1") + Text("2"), Word(3) + Text("one") + Text("two") + Text("three"), Word(0)}},
    };
    for (const auto& [type, routine, values] : cases) {
        TestKQ unit({{type, routine, false}});
        unit.MakeReady();
        for (const std::string& before : values)
            for (const std::string& after : values)
                CopyWithoutMemory(unit, type, before, after);
    }
}

// Damaged code can pass damaged values. A value with an impossible size is refused as a whole.
TEST(DCOCopy, RefusesDamagedValues)
{
    SetDSAlignment(8);
    const struct {
        TDR type;
        int32_t value[2];  // the first words of a damaged value
    } cases[] = {
        {GetStringTD(), {-1, 0}},
        {GetStringTD(), {-5, 0}},
        {TDRString(nullptr, 5), {-1, 0}},
        {TDRArray(1, GetiL()), {-1, 0}},
        {TDRArray(2, GetiL()), {70000, 70000}},
        {TDRArray(1, GetStringTD()), {-1, 0}},
        {TDRArray(2, GetStringTD()), {-2, 1}},
    };
    for (const auto& [damaged, value] : cases) {
        const TDRCluster type(TDWCluster("") << GetStringTD() << damaged);
        TestKQ unit({{type, 0, false}});
        unit.MakeReady();
        for (const std::string& text : {std::string(), std::string("before")}) {
            TempDatum source, destination;
            source.Init(type);
            destination.Init(type);
            const LText first("new"), old(text);
            ASSERT_EQ(GetStringTD().CopyData(&first.h, source.GetData(), nullptr, 0), kNoErr);
            ASSERT_EQ(GetStringTD().CopyData(&old.h, destination.GetData(), nullptr, 0), kNoErr);
            UHandle& field = *static_cast<UHandle*>(type.GetEltDataPtr(1, source.GetData()));
            if (!field)
                field = DSNewHClr(16);
            std::copy_n(value, field && DSGetHandleSize(field) >= 8 ? 2 : 1, reinterpret_cast<int32_t*>(*field));
            const std::string before = FlatDatum(type, destination.GetData());
            EXPECT_NE(CopyDCOValue(unit.Header(), unit.Element(0), source.GetData(), destination.GetData()), kNoErr) << value[0];
            EXPECT_EQ(FlatDatum(type, destination.GetData()), before) << value[0];
            ClearMem(*field, 4);
        }
    }
}

TEST(DCOCopy, RefusesToCopyToNowhere)
{
    LText text("text");
    for (const uint8_t routine : {0, 7, int(kCustomCopyProc)}) {
        TestKQ unit({{GetStringTD(), routine, false}});
        DSHeader* const header = unit.MakeReady();
        EXPECT_EQ(CopyDCOValue(header, unit.Element(0), &text.h, nullptr), kArgErr);
    }
}

TEST(DCOCopy, GoesWithoutTheCodesOwnRoutineWhereThatIsNotForThisEngine)
{
    TestKQ unit({{GetiL(), kCustomCopyProc}});
    DSHeader* const header = unit.MakeReady();
    int32_t source = 3, copy = 0;
    EXPECT_EQ(CopyDCOValue(header, unit.Element(0), &source, &copy), kNoErr);  // the unit has no code, so the value is copied plainly
    EXPECT_EQ(copy, 3);
    unit.Element(0)->toOperateHook = 4;
    EXPECT_EQ(CodeDCOCopyToOpMsg(unit.dataSpace, 0, &source), kNoErr);
    unit.isForOtherCode = true;
    EXPECT_EQ(GetDCOCopyRoutine(kCustomCopyProc, header), gDCOCopyRoutines[0]);
}

TEST(DCOCopy, HandsConnectedValuesToTheSlotsThatWantThem)
{
    TestKQ unit({{GetiL(), 3}, {GetiL(), 3}, {GetiL(), 3}});
    DSHeader* const header = unit.MakeDataSpace();
    DSInit* const init = DSInitBlock(header);
    init->countD = 2;  // the list has room for two only
    auto* const list = static_cast<uint32_t*>(DSEntryData(unit.dataSpace, TestKQ::kLists));
    list[0] = 0;
    list[1] = 1 | kConditionalElement;
    ASSERT_EQ(NormalKQInitProc(header), kNoErr);
    for (int32_t i = 0; i < 3; i++)
        unit.ValueOf<int32_t>(i, &FPDCOInfoTableEntry::dataOffset) = 10 + i;

    int32_t values[3] = {};
    struct { KQParamTable head; KQParam params[3]; } call = {};
    for (int32_t i = 0; i < 3; i++)
        call.params[i].value = &values[i];
    call.params[0].size = 4;
    ASSERT_EQ(CopyConnectorDCOs(header, &call.head), kNoErr);
    EXPECT_EQ((std::vector<int32_t>(values, values + 3)), (std::vector<int32_t>{0, 11, 0}));
    NormalKQDisposeProc(header);
}
