/*
 * Writes lists of types as flat bytes, reads them back, and compares the bytes with handmade
 * digits. Small helpers build types, Fill puts them into a list, and Flattened writes that list.
 * The options decide the form: the version limits what may be written, a shared list replaces the
 * records by indices, and collected indices replace the lookup of types. Further tests feed in
 * damaged or excessively nested records, let allocations fail, and go through a resource file.
 */
#include "types/core/saved/TDFlatten.h"
#include "files/resources/ResourceManager.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "types/core/saved/FlatBytes.h"
#include "types/core/StartedTypes.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/core/saved/TMTypeList.h"
#include "types/core/descriptors/TestKinds.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <gtest/gtest.h>

static constexpr uint32_t kNow = 0x10008000;

namespace {
class TDFlatten : public testing::Test {
    StartedTypes m_types;
};
}  // namespace

// Returns a writable copy of the built-in type.
static TDImpPtr Leaf(int32_t code, const char* label = nullptr, uint32_t flags = 0)
{
    const TDImpPtr td = MakeDefault(TDTypeCode(code))->CloneOrCheckOut();
    td->SetFlags(flags);
    EXPECT_EQ(td->SetName(label), kNoErr);
    return td;
}

static TDImpPtr Row(const std::vector<TDImpPtr>& elements)
{
    // The elements keep the order of the vector, and the row gets no label.
    TDWCluster row(nullptr);
    for (const TDImpPtr& element : elements)
        row << TDR(element);
    return row.GetTDImpPtr();
}

static TDImpPtr WithTypedef(const TDImpPtr& td, const char* name)
{
    QualifiedName qualifiedName;
    EXPECT_EQ(qualifiedName.FromString(name), kNoErr);
    // The typedef is attached to the given type itself, not to a copy. The 5 comes back in the
    // bytes as the first field after the type word.
    td->SetTypedefAttr(TDWTypedef(qualifiedName, 5).GetImpPtr());
    return td;
}

// There is no built-in function type.
static TDImpPtr Function(const char* label)
{
    const TDImpPtr td = TDLabelled(new TestLeaf(kTCFunction), label);
    td->SetFlags(kTDEphemeral | kTDMark);
    return td;
}

static void Fill(TMTypeList& list, const std::vector<TDImpPtr>& types)
{
    // A failed assertion leaves only this function, and the test goes on with a shorter list.
    for (const TDImpPtr& td : types)
        ASSERT_EQ(list.AddTD(td), kNoErr);
}

static std::string Flattened(JQDataOptions options, const TMTypeList& list, const int32_t* extras = nullptr, bool single = false)
{
    // The options are a copy because writing takes them by a changeable pointer. A shared list is
    // still the caller's own, as only the pointer to it is copied.
    FlatHandle flat;
    EXPECT_EQ(FlattenListOfTypes(&options, &list, extras, &flat.h, single, nullptr), kNoErr);
    return flat.Digits();
}

// The digits in `bytes` serve both as the expected output and as the input for reading.
struct ListCase {
    const char* name;
    std::vector<TDImpPtr> types;
    const char* bytes;
};

TEST_F(TDFlatten, ListsHaveTheseBytes)
{
    const TDImpPtr number = Leaf(kTCInt32);
    // A list starts with the number of records in 4 bytes. Each record has its size, which counts
    // the size field too, and a word with the type code in the low byte and flags in the high
    // byte. 0x4000 announces a label: a length byte and the characters, padded to an even number
    // of bytes. After the records come the number of entries and, for each, the index of its
    // record. Equal types share a record, so three entries can all say 0000.
    const ListCase cases[] = {
        {"nothing", {}, "00000000 0000"},
        {"void", {Leaf(kTCVoid)}, "00000001 0004 0000 0001 0000"},
        {"label with a padding byte", {Leaf(kTCVoid, "ab")}, "00000001 0008 4000 02 61 62 00 0001 0000"},
        {"label without", {Leaf(kTCBoolean, "x")}, "00000001 0006 4021 01 78 0001 0000"},
        {"boolean with its flag", {Leaf(kTCBoolean, "x", kTDBoolean)}, "00000001 0006 4121 01 78 0001 0000"},
        {"flags", {Leaf(kTCInt8, nullptr, kTDEphemeral | kTDMark | kTDGeneric | kTDArray)}, "00000001 0005 8E01 00 0001 0000"},
        {"one type twice", {number, Leaf(kTCInt32), number}, "00000001 0005 0003 00 0003 0000 0000 0000"},
        {"elements come first", {Row({number, Leaf(kTCInt8), Leaf(kTCInt32)}), Leaf(kTCInt8)},
         "00000003 0005 0003 00 0005 0001 00 000C 0050 0003 0000 0001 0000 0002 0002 0001"},
        {"typedef", {WithTypedef(Leaf(kTCInt8, "x"), "a:bc")},
         "00000001 0018 00F1 00000005 00000002 01 61 02 62 63 000B 4001 00 01 78 0001 0000"},
    };
    for (const ListCase& c : cases) {
        SCOPED_TRACE(c.name);
        // Converting to bytes and back removes the blanks, so the digits can be compared with the
        // output.
        const std::string digits = DigitsOf(BytesOf(c.bytes).data(), BytesOf(c.bytes).size());
        TMTypeList list, read;
        Fill(list, c.types);
        EXPECT_EQ(Flattened(JQDataOptions(kNow), list), digits);
        // The temporary handle lives until the end of the statement, so it outlasts the call that
        // reads it.
        ASSERT_EQ(UnFlattenTypeListHandle(JQDataOptions(kNow), FlatHandle(c.bytes).h, &read, nullptr, false, nullptr), kNoErr);
        // Writing the result again shows that nothing was lost in reading, without comparing the
        // types one by one.
        EXPECT_EQ(Flattened(JQDataOptions(kNow), read), digits);
        for (int32_t i = 0; i < read.GetNumTypes(); ++i)
            EXPECT_TRUE(read.GetTD(i)->IsCheckedIn());
    }
}

TEST_F(TDFlatten, IndicesFrom0x8000OnTake4Bytes)
{
    TMTypeList list;
    std::vector<int32_t> extras = {0x7FFF, 0x8000, 0x12345, 0x7FFFFFFF};
    Fill(list, std::vector<TDImpPtr>(extras.size(), Leaf(kTCVoid)));
    const std::string digits = Flattened(JQDataOptions(kNow), list, extras.data());
    // Each entry is the index 0000 followed by its extra number. Up to 0x7FFF a number takes 2
    // bytes. A larger one takes 4 bytes with the highest bit set as a mark, so 0x12345 is written
    // as 80012345 and 0x7FFFFFFF is the largest possible.
    EXPECT_EQ(digits, "0000000100040000" "0004" "00007FFF" "000080008000" "000080012345" "0000FFFFFFFF");

    TMTypeList read;
    int32_t* readExtras = nullptr;
    ASSERT_EQ(UnFlattenTypeListHandle(JQDataOptions(kNow), FlatHandle(digits.c_str()).h, &read, &readExtras, false, nullptr), kNoErr);
    EXPECT_EQ(std::vector<int32_t>(readExtras, readExtras + read.GetNumTypes()), extras);
    DSDisposePtr(readExtras);

    TMTypeList none;
    readExtras = nullptr;
    ASSERT_EQ(UnFlattenTypeListHandle(JQDataOptions(kNow), FlatHandle("00000000 0000").h, &none, &readExtras, false, nullptr), kNoErr);
    // Even an empty list yields an allocated block when extras are asked for, and the caller has
    // to dispose of it.
    EXPECT_NE(readExtras, nullptr);
    DSDisposePtr(readExtras);

    // The size of a record also takes more room if the record has 0x8000 bytes.
    for (const auto& [elements, start] : {std::pair(0x3FFC, "7FFE0050"), std::pair(0x3FFD, "800080020050")}) {
        TMTypeList longRow;
        Fill(longRow, {Row(std::vector<TDImpPtr>(elements, Leaf(kTCVoid)))});
        // The 16 digits skipped are the record count and the record of the element. The row takes
        // 6 bytes plus 2 for each element: 0x3FFC elements give 0x7FFE. One more gives 0x8000,
        // which needs a size field of 4 bytes, and these 2 extra bytes make it 0x8002.
        EXPECT_EQ(Flattened(JQDataOptions(kNow), longRow).substr(16, strlen(start)), start);
    }
}

TEST_F(TDFlatten, SomeFlagsAndTypesAreNotForAll)
{
    struct Notifier : IDataLossNotifier {
        void DataLost(int32_t lost) override { all += lost; }
        int32_t all = 0;
    } notifier;
    // An old version gets another type code for a fixed-point number, and this is reported as a
    // loss. A flag that the version or the type doesn't allow is dropped without a report. The
    // function without a label also lacks 0x0200, which the one with a label keeps.
    struct {
        uint32_t version;
        TDImpPtr td;
        const char* word;
        int32_t lost;
    } cases[] = {
        {0x08208002, Leaf(kTCFixedPoint), "000A", 1},
        {0x08208003, Leaf(kTCFixedPoint), "005F", 0},
        {0x09001FFF, Leaf(kTCInt8, nullptr, kTDGeneric), "0001", 0},
        {0x09002000, Leaf(kTCInt8, nullptr, kTDGeneric), "0401", 0},
        {kNow, Leaf(kTCInt8, nullptr, kTDBoolean), "0001", 0},
        {kNow, Function(nullptr), "80F0", 0},
        {kNow, Function("f"), "C2F0", 0},
    };
    for (const auto& c : cases) {
        JQDataOptions options(c.version);
        options.lossNotifier = &notifier;
        // The notifier adds up what it is told, so it starts from 0 for each case.
        notifier.all = 0;
        TMTypeList list;
        Fill(list, {c.td});
        // The type word follows the 4-byte record count and the 2-byte record size, which are 12
        // digits.
        EXPECT_EQ(Flattened(options, list).substr(12, 4), c.word);
        EXPECT_EQ(notifier.all, c.lost);
    }
}

// The second size of a typedef is never read. Old versions counted only the last part of the name for it.
TEST_F(TDFlatten, OldVersionsCountTypedefsTheirWay)
{
    for (const auto& [version, size] : {std::pair(0x08608001, "000A"), std::pair(0x08608002, "0009")}) {
        TMTypeList list;
        Fill(list, {WithTypedef(Leaf(kTCInt8), "a:bc")});
        // The 42 digits before this size are 21 bytes: 4 for the record count, 2 for the record
        // size, 2 for the type word, 4 for the number 5, 4 for the number of name parts, and 5 for
        // the parts "a" and "bc" with their lengths.
        EXPECT_EQ(Flattened(JQDataOptions(version), list).substr(42, 8), std::string(size) + "0001");
    }
}

TEST_F(TDFlatten, KeepsToTheByteOrderAsked)
{
    JQDataOptions options(kNow);
    FlatHandle flat;
    ASSERT_EQ(FlattenSingleTD(&options, TDR(Row({Leaf(kTCInt8)})), &flat.h, GetSwappingEndianizer()), kNoErr);
    // Each field is swapped within its own width: the record count over 4 bytes, the others over
    // 2. The single label byte stays as it is.
    EXPECT_EQ(flat.Digits(), "02000000" "0500010000" "0800500001000000" "01000100");
    TDR td;
    ASSERT_EQ(UnFlattenOneType(options, flat.h, &td, GetSwappingEndianizer()), kNoErr);
    EXPECT_TRUE(td.IsClust());
}

TEST_F(TDFlatten, RefusesWhatIsNoType)
{
    DebugLines lines;
    JQDataOptions options(kNow);
    TMTypeList list;
    // The empty type makes the whole list fail, although the first type could be written. No
    // handle is left behind.
    Fill(list, {Leaf(kTCInt8), nullptr});
    FlatHandle flat;
    EXPECT_EQ(FlattenListOfTypes(&options, &list, nullptr, &flat.h, false, nullptr), kFailureErr);
    EXPECT_EQ(flat.h, nullptr);
    const int32_t negative = -1;
    EXPECT_EQ(FlattenListOfTypes(&options, &list, &negative, nullptr, false, nullptr), kFailureErr);
    TMTypeList one;
    Fill(one, {Leaf(kTCInt8)});
    // Drops the lines of the calls above, so that the first line below belongs to the negative
    // number.
    lines.Take();
    // The highest bit marks a 4-byte number, so a negative one can't be expressed.
    EXPECT_EQ(FlattenListOfTypes(&options, &one, &negative, &flat.h, false, nullptr), kArgErr);
    EXPECT_EQ(lines.Take()[0], (DebugLine{kDWarn, "Exceeded limits of TDDataWriter::WriteVariableSizeField"}));
}

// A damaged list gives an error, and leaves the caller's list unchanged.
TEST_F(TDFlatten, DamagedListsAreErrors)
{
    // Reading past the end, or an index or count that doesn't fit, is kCorruptErr. A record that
    // no type can be built from gives kMemErr. An element must come before the row that uses it,
    // so a row at index 0 can't refer to record 1.
    struct {
        const char* name;
        const char* bytes;
        MgErr err;
    } cases[] = {
        {"nothing", "", kCorruptErr},
        {"ends within a record", "00000001 0006 4021 05 78", kCorruptErr},
        {"fewer records than announced", "FFFFFFFF 0004 0000 0001 0000", kCorruptErr},
        {"unknown type code", "00000001 0004 00EE 0001 0000", kMemErr},
        {"typedef of a typedef", "00000001 0020 00F1 0000000000000000 0010 00F1 0000000000000000 0005 0001 00 0001 0000", kMemErr},
        {"element that comes later", "00000002 0008 0050 0001 0001 0005 0001 00 0001 0000", kMemErr},
        {"entry that does not exist", "00000001 0005 0001 00 0001 0001", kCorruptErr},
        {"fewer entries than announced", "00000001 0005 0001 00 FFFFFFFF 0000", kCorruptErr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        DebugLines lines;
        TMTypeList list;
        int32_t* extras = nullptr;
        EXPECT_EQ(UnFlattenTypeListHandle(JQDataOptions(kNow), FlatHandle(c.bytes).h, &list, &extras, false, nullptr), c.err);
        EXPECT_EQ(list.GetNumTypes(), 0);
        // No block of extras is handed out on failure, so the caller has nothing to dispose of.
        EXPECT_EQ(extras, nullptr);
    }
}

// Each row contains the type before it `elements` times. So a few bytes can describe a type of any depth and size.
static std::string NestedRows(int32_t rows, int32_t elements)
{
    // `rows` counts the number at the start as well, and must fit into 2 bytes. `elements` must
    // fit into one.
    std::string bytes = BytesOf("0000") + char(rows >> 8) + char(rows) + BytesOf("0005 0001 00");
    for (int32_t i = 0; i < rows - 1; ++i) {
        // The size field says 4 however many elements follow. Reading goes by the number of
        // elements instead.
        bytes += BytesOf("0004 0050 00") + char(elements);
        for (int32_t k = 0; k < elements; ++k)
            bytes += std::string{char(i >> 8), char(i)};
    }
    // The list has no entries, so the limits must apply while the records are built, not when a
    // type is used.
    return bytes + BytesOf("0000");
}

TEST_F(TDFlatten, TypesWithoutEndAreErrors)
{
    // With one element per row only the depth grows, and 100 levels are the limit. With two, the
    // size doubles at each level: 18 levels hold 2^17 = 131072 numbers and are accepted, 19 levels
    // hold twice as many and are refused long before the depth matters.
    struct {
        int32_t rows, elements;
        MgErr err;
    } cases[] = {{100, 1, kNoErr}, {101, 1, kMemErr}, {18, 2, kNoErr}, {19, 2, kMemErr}, {60000, 1, kMemErr}};
    for (const auto& c : cases) {
        TMTypeList list;
        const FlatHandle flat(NestedRows(c.rows, c.elements));
        EXPECT_EQ(UnFlattenTypeListHandle(JQDataOptions(kNow), flat.h, &list, nullptr, false, nullptr), c.err) << c.rows;
    }
}

TEST_F(TDFlatten, SharedListsLeaveOnlyIndices)
{
    const TDImpPtr a = Leaf(kTCInt8), b = Leaf(kTCInt32), c = Leaf(kTCFloat64);
    TMTypeList shared;
    // The order matters: `a` and `c` are neighbours only at the third and fourth place.
    Fill(shared, {a, b, a, c});
    const JQDataOptions options(&shared, nullptr, kNow, false, false);
    // A list is written as its length and the place of its first type in the shared list, counted
    // from 1. So {a, c} becomes 0002 0003. A single type is only its place, and 0000 stands for
    // none. The cases run in order on one shared list, which is why its size stays at 6 after {c,
    // a} was appended.
    struct {
        std::vector<TDImpPtr> types;
        bool single;
        const char* digits;
        int32_t sharedTypes;
    } cases[] = {
        {{a, c}, false, "00020003", 4},
        {{c, a}, false, "00020005", 6},  // wasn't part of a row
        {{b}, true, "0002", 6},
        {{}, true, "0000", 6},
        {{}, false, "0000", 6},
    };
    for (const auto& test : cases) {
        TMTypeList list, read;
        Fill(list, test.types);
        EXPECT_EQ(Flattened(options, list, nullptr, test.single), test.digits);
        EXPECT_EQ(shared.GetNumTypes(), test.sharedTypes);
        ASSERT_EQ(UnFlattenTypeListHandle(options, FlatHandle(test.digits).h, &read, nullptr, test.single, nullptr), kNoErr);
        for (size_t i = 0; i < test.types.size(); ++i)
            EXPECT_EQ(read.GetTD(i), test.types[i]);
    }
    TMTypeList list;
    EXPECT_EQ(UnFlattenTypeListHandle(options, FlatHandle("FFFFFFFF 0001").h, &list, nullptr, false, nullptr), kCorruptErr);
    EXPECT_EQ(UnFlattenTypeListHandle(options, FlatHandle("").h, &list, nullptr, false, nullptr), kCorruptErr);
    (void)UnFlattenTypeListHandle(options, FlatHandle("0002 FFFFFFFF").h, &list, nullptr, false, nullptr);
    // The start of this list lies far beyond the shared types. The result of the call isn't
    // checked, only that no second type was made up.
    EXPECT_FALSE(list.GetTD(1)) << "a list was read that is longer than any file";
}

TEST_F(TDFlatten, CollectedIndicesAreWrittenBackInOrder)
{
    DebugLines lines;
    JQDataOptions options(nullptr, nullptr, kNow, false, true);
    // Each write uses up the next index, whatever type is passed. The options must therefore be
    // the same object in all calls.
    options.collectedIndices = {7, 0x8001};
    for (const char* digits : {"0007", "80008001"}) {
        FlatHandle flat;
        ASSERT_EQ(FlattenSingleTD(&options, TDR(Leaf(kTCInt8)), &flat.h, nullptr), kNoErr);
        EXPECT_EQ(flat.Digits(), digits);
    }
    FlatHandle flat;
    // Both indices are used up by now, so a further write fails.
    EXPECT_EQ(FlattenSingleTD(&options, TDR(Leaf(kTCInt8)), &flat.h, nullptr), kFailureErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "invalid call"}}));
}

TEST_F(TDFlatten, OneTypeIsOneAtMost)
{
    DebugLines lines;
    const JQDataOptions options(kNow);
    TDR td;
    ASSERT_EQ(UnFlattenOneType(options, FlatHandle("00000001 0005 0003 00 0001 0000").h, &td, nullptr), kNoErr);
    EXPECT_EQ(td.GetTypeCode(), kTCInt32);
    // Two entries are too many even if they name the same record. On this error `td` keeps its
    // earlier value.
    EXPECT_EQ(UnFlattenOneType(options, FlatHandle("00000001 0005 0003 00 0002 0000 0000").h, &td, nullptr), kFailureErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "UnFlattenOneType : We're only supposed to have one type."}}));
    EXPECT_EQ(td.GetTypeCode(), kTCInt32);
    // An empty list is no error, but it clears `td`.
    ASSERT_EQ(UnFlattenOneType(options, FlatHandle("00000000 0000").h, &td, nullptr), kNoErr);
    EXPECT_FALSE(td);
}

TEST_F(TDFlatten, SurvivesFailingAllocations)
{
    // The list is built before any allocation is made to fail, so only writing and reading are put
    // to the test.
    TMTypeList list;
    Fill(list, {Row({Leaf(kTCInt8, "a"), Leaf(kTCInt32)})});
    const int32_t extra = 5;
    DebugLines lines;
    // The callback returns true only when the whole way to bytes and back succeeded. FlatHandle
    // and the disposal of `extras` release what a partly successful round has allocated.
    ForEachFailingAllocation([&] {
        JQDataOptions options(kNow);
        FlatHandle flat;
        if (const MgErr err = FlattenListOfTypes(&options, &list, &extra, &flat.h, false, nullptr)) {
            EXPECT_EQ(err, kMemErr);
            return false;
        }
        TMTypeList read;
        int32_t* extras = nullptr;
        const MgErr err = UnFlattenTypeListHandle(options, flat.h, &read, &extras, false, nullptr);
        // Extras are handed out exactly when reading succeeds.
        EXPECT_EQ(extras != nullptr, err == kNoErr);
        if (extras)
            DSDisposePtr(extras);
        return err == kNoErr;
    });
}

TEST_F(TDFlatten, ResourcesHoldLists)
{
    constexpr QuadChar kType = MakeQuadChar("TYPE");
    ASSERT_EQ(ResourceManagerService()->Init(), kNoErr);
    ResFile* file = nullptr;
    ASSERT_EQ(ResFileFactory::RCreateMemFile(&file, kType, kType), kNoErr);
    const int32_t refnum = RMapResFile(file);

    JQDataOptions options(kNow);
    TMTypeList list;
    Fill(list, {Leaf(kTCInt8), Leaf(kTCInt32)});
    // Resource 1 holds two types and resource 2 a single one. The reads below depend on this.
    EXPECT_EQ(FlattenTypeListToResource(&options, 1, refnum, kType, &list, nullptr, false), kNoErr);
    EXPECT_EQ(FlattenSingleTDToResource(&options, 2, refnum, kType, TDR(Leaf(kTCInt32))), kNoErr);
    EXPECT_EQ(FlattenSingleTDToResource(&options, 2, -1, kType, TDR(Leaf(kTCInt32))), kNotResourceFileErr);

    TDR td;
    EXPECT_EQ(UnFlattenOneTypeFromResource(options, 2, refnum, kType, &td), kNoErr);
    EXPECT_EQ(td.GetTypeCode(), kTCInt32);
    // Resource 1 exists, but it is refused because a single type is asked for.
    EXPECT_EQ(UnFlattenOneTypeFromResource(options, 1, refnum, kType, &td), kFailureErr);
    EXPECT_EQ(UnFlattenOneTypeFromResource(options, 3, refnum, kType, &td), kResourceNotFoundErr);
    EXPECT_EQ(RCloseFile(refnum), kNoErr);
}

// A size of more than 15 bits takes 4 bytes. That applies to the record's size, and to the size of what follows its typedef.
TEST_F(TDFlatten, SizeFieldsGrowOneByOne)
{
    DebugLines lines;
    // With the typedef "T" the record has 20 bytes plus 2 for each field, so it reaches 0x8000 at
    // 16374 fields. The longer name adds 6 bytes and gets there at 16371. The inner size, which
    // leaves out the name, follows some fields later, so the range covers the steps where one size
    // has grown and the other hasn't.
    for (int32_t fields = 16365; fields < 16385; fields++) {
        TDWCluster row(nullptr);
        for (int32_t i = 0; i < fields; i++)
            ASSERT_EQ(row.AppendEltTD(GetiL()), kNoErr);
        for (const char* name : {"T", "Typedef"}) {
            const TDR td(WithTypedef(row.GetTDImpPtr(), name)->CheckIn());
            FlatHandle flat;
            JQDataOptions options(kNow);
            ASSERT_EQ(FlattenSingleTD(&options, td, &flat.h, nullptr), kNoErr);
        }
    }
    // The bytes themselves aren't compared. A wrong size would have to show up as an error or a
    // debug line.
    EXPECT_TRUE(lines.Take().empty());
}
