/*
 * Writes types with FlattenTD and compares the digits with known records, many of them from the
 * table that the reader's tests use too. Written() does this for almost all tests: it flattens,
 * checks the size against FlatTDSize, frees the record and returns digits. Other tests cover older
 * versions, marks, contexts and types that have no record or too long a one. At the end a soak
 * test builds random types, writes them, reads them back and writes them again, which ties the
 * writer and the reader together.
 */
#include "types/flat/FlatWriter.h"
#include "core/memory/MemoryManager.h"
#include "support/DebugLines.h"
#include "support/Sequences.h"
#include "types/core/StartedTypes.h"
#include "types/core/TDHooks.h"
#include "types/flat/FlatReader.h"
#include "types/flat/FlatRecords.h"
#include "types/kinds/containers/TDAlignmentMarker.h"
#include "types/kinds/containers/TDArrayInterface.h"
#include "types/kinds/containers/TDExtData.h"
#include "types/kinds/containers/TDInterfaceToData.h"
#include "types/kinds/containers/TDSubArray.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/refnums/TDDotNet.h"
#include "types/kinds/texts/TDCStr.h"
#include "types/kinds/texts/TDPict.h"
#include "types/kinds/texts/TDSubString.h"
#include <random>

namespace {
// Returns "" if the type has no record.
std::string Written(const TDR& td, uint32_t version = gJQAPIVersion)
{
    int16_t* const record = TDIterReadWrite::FlattenTD(td, version);
    if (!record)
        return "";
    // The size is unsigned. The longest record below has 65534 bytes, which would be negative as
    // an int16_t.
    const std::string digits = DigitsOf(record, uint16_t(record[0]));
    // FlatTDSize() works without a record, so it must agree with the real one. Two digits stand
    // for one byte.
    EXPECT_EQ(digits.size() / 2, TDIterReadWrite::FlatTDSize(td, version));
    // The record belongs to the caller. Its digits have been copied by now, so it can go.
    DSDisposePtr(record);
    return digits;
}

// Takes the spaces out of an expected record, so that it can be compared with what Written()
// returns.
std::string Digits(const char* record) { return DigitsOf(BytesOf(record).data(), BytesOf(record).size()); }
}  // namespace

class FlatWriter : public testing::TestWithParam<FlatRecordCase> {
    StartedTypes m_types;
};

TEST_P(FlatWriter, GivesTheRecord)
{
    const FlatRecordCase& c = GetParam();
    // Several records can stand for one type, but the writer gives just one of them. The rows
    // Typedef and TypedefOfTypedef both build Alias("T", 7, "x"), so the second can't be expected
    // from the writer.
    if (c.use == kBothWays) {
        EXPECT_EQ(Written(c.td(), c.version), Digits(c.record));
    }
}

INSTANTIATE_TEST_SUITE_P(Kinds, FlatWriter, testing::ValuesIn(kFlatRecords), [](const auto& info) { return info.param.name; });

struct OtherVersionCase {
    const char* name;
    uint32_t version;
    TDR (*td)();
    const char* record;
};
class FlatWriterVersion : public testing::TestWithParam<OtherVersionCase> {
    StartedTypes m_types;
};

TEST_P(FlatWriterVersion, GivesWhatItKnew)
{
    EXPECT_EQ(Written(GetParam().td(), GetParam().version), Digits(GetParam().record));
}

// Older versions get a form that they can read, even if something is lost. For 0x08101FFF the
// tag's class name is left out, so the record ends after 0005. For 0x07008000 a queue of no type
// gets a void element, 0004 0000, and a strict object has its type right after the class, without
// the flags word 0001.
INSTANTIATE_TEST_SUITE_P(Records, FlatWriterVersion, testing::Values(
    OtherVersionCase{"TagWithoutClass", 0x08101FFF, [] { return TDR(TDRUserDefinedTag(ConstPStr("\1c"))); }, "000A 0037 FFFFFFFF 0005"},
    OtherVersionCase{"QueueOfAnything", 0x07008000, [] { return TDR(TDRQueueRefnum(TDR(), "x")); }, "000C 4070 0012 0004 0000 0178"},
    OtherVersionCase{"Object", 0x07008000, [] { return TDR(TDRJQObjRefnum(5)); }, "000A 0070 0008 0005 0000"},
    OtherVersionCase{"StrictObject", 0x07008000, [] { return TDR(TDRJQObjRefnum(5, GetiL())); }, "000C 0070 0008 0005 0004 0003"}),
    [](const auto& info) { return info.param.name; });

TEST(FlatWriterMarks, StandInTheOuterRecord)
{
    const StartedTypes types;
    TDWBoolean boolean("x");
    boolean.SetTypedef(TDRTypedef(QualifiedName("T"), 0));
    EXPECT_EQ(boolean.SetBooleanMark(true), kNoErr);
    // Label and mark are both in the type word of the typedef, 42F1, which is 4000 for the label
    // and 0200 for the mark. The boolean inside is a plain 0021.
    EXPECT_EQ(Written(TDR(boolean)), Digits("0010 42F1 00000000 0154 0004 0021 0178"));
    TDWInt32 number;
    number.Ephemeralize();
    number.SetMarkBit(true);
    // Two marks are added up in one word: 8000 for the mark bit and 0200 for the ephemeral type,
    // with the code 3 of an Int32.
    EXPECT_EQ(Written(number.View()), Digits("0004 8203"));
}

TEST(FlatWriterContext, IsACookie)
{
    const StartedTypes types;
    static const JQContext* const kContext = reinterpret_cast<const JQContext*>(0x1000);
    // A pointer means nothing outside of this process, so the record holds a number in its place.
    // The hook gives 7 for this context, which appears as 00000007 behind the flags 0001.
    SetCookieFromContextProc([](const JQContext* context) { return context == kContext ? 7u : 0u; });
    EXPECT_EQ(Written(TDRUDClassInst(1, kContext, ConstPStr("\3a.b"), nullptr)), Digits("0010 0070 001E 0001 00000007 03612E62"));
    // Takes the hook back, so that tests that run later don't depend on this one.
    SetCookieFromContextProc(nullptr);
}

TEST(FlatWriterContext, IsNeededToReadManagedTypes)
{
    const StartedTypes types;
    static const JQContext* const kContext = reinterpret_cast<const JQContext*>(0x1000);
    TDWDotNetRefnum td(gDotNetRefnumFactory.CreateNewInstance(nullptr, kContext));
    // Without a type name the refnum has a record of a single flags word. The name is set below,
    // and the same td is then written a second time.
    EXPECT_EQ(Written(td.View()), Digits("0008 0070 0018 1000"));
    DNTypeName name;
    ASSERT_EQ(DNTypeName::Parse("Shapes.Circle, Drawing", &name), kNoErr);
    EXPECT_EQ(TDWDotNetDAZu(td.GetDAZu()).SetTypeName(name), kNoErr);
    const std::string bytes = BytesOf(Written(td.View()).c_str());
    // The reader gets the context as an argument because the record of a .NET refnum doesn't hold
    // it.
    EXPECT_EQ(TDIterReadWrite::UnflattenTD(FlatTD(bytes.data(), bytes.size()), kContext, gJQAPIVersion), TDR(td));
}

TEST(FlatWriterRefuses, WhatHasNoFlatForm)
{
    const StartedTypes types;
    DebugLines lines;
    // An empty TDR has no record either, but this isn't worth a warning.
    EXPECT_EQ(Written(TDR()), "");
    EXPECT_TRUE(lines.Take().empty());

    TDWCluster cluster(nullptr);
    // One part without a flat form is enough to refuse the entire cluster. There must be one
    // warning, not one for each level.
    cluster << TDR(TDImpPtr(new TDAlignmentMarkerImp));
    EXPECT_EQ(Written(cluster.View()), "");
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Flattening unsupported type"}}));
}

TEST(FlatWriterRefuses, WhatIsLongerThanItsSizeWord)
{
    const StartedTypes types;
    TDWCluster cluster(nullptr);
    // The head takes 6 bytes and each Int32 4, so 16382 parts give 65534 bytes. This is the
    // largest even size that fits into 16 bits, and one more part leads to 65538.
    for (int32_t i = 0; i < 16382; ++i)
        cluster << GetiL();
    EXPECT_EQ(Written(cluster.View()).size() / 2, 65534u);
    cluster << GetiL();
    DebugLines lines;
    // The size is calculated without a complaint even if no record can be made. A caller has to
    // compare it with the limit on its own.
    EXPECT_EQ(TDIterReadWrite::FlatTDSize(cluster.View()), 65538u);
    EXPECT_EQ(Written(cluster.View()), "");
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "Can't flatten this type descriptor.  It would be too big!"}}));
    // The buffer has room for all 65538 bytes, so it's the size word that makes the call fail and
    // not a lack of space. The last byte shows that the writer didn't run to the end.
    std::vector<uint8_t> buffer(65538, 0xEE);
    EXPECT_FALSE(TDIterReadWrite::FlattenTDInto(buffer.data(), cluster.View()));
    EXPECT_EQ(buffer.back(), 0xEE);
}

// Each level contains the level below it twice. There are few descriptors, but the record would be endless.
TEST(FlatWriterRefuses, SharedPartsThatGrowWithoutEnd)
{
    const StartedTypes types;
    TDR td = GetiL();
    // A level of size s gives 2 * s + 26: two arrays with heads of 10 bytes and a cluster head of
    // 6. Starting from 4 bytes, 40 levels come to more than 2^44 bytes, so a walk through each
    // part would not end in reasonable time.
    for (int32_t level = 0; level < 40; ++level) {
        TDWCluster cluster(nullptr);
        cluster << TDR(TDRArray(1, td)) << TDR(TDRArray(1, td));
        td = TDR(cluster);
    }
    DebugLines lines;
    // Just a value above the limit is asked for, not the exact size.
    EXPECT_GT(TDIterReadWrite::FlatTDSize(td), kMaxFlatSize);
    EXPECT_EQ(Written(td), "");
}

namespace {
TDR FixedPoint(int32_t wordLength)
{
    TDWFixedPoint td;
    td.SetEncoding(1, wordLength, 4, 0);
    return TDR(td);
}

// Returns one type of each kind that the reader makes without a context, except for those in the records above.
std::vector<TDR> OtherKinds()
{
    std::vector<TDR> kinds = {GetiB(), GetiW(), GetiQ(), GetuB(), GetuW(), GetuL(), GetuQ(), GetfS(), GetfX(), GetcS(), GetcD(), GetcX(), FixedPoint(16),
                              FixedPoint(64), GetBoolTD(), TDRBooleanU16("a"), GetPathTD(), GetPictTD(), TDRCStr("a"), TDRPStr("a"), GetSubStringTD(),
                              TDR(TDWBlock(5, "a")), TDR(TDWAlignedBlock(5, 4, "a")), TDR(TDWTypeBlock(GetiL(), "a")),
                              TDR(TDWVoidBlock(GetiL(), "a")), TDR(TDWRepeatedBlock(5, GetiL(), "a")), TDR(TDWOleVariant()), TDR(TDWIDispatch()),
                              TDR(TDWIUnknown()), TDR(TDRPolyKQ(5)), GetPtrToTD()};
    for (int16_t flavor = kOldFloat64Waveform; flavor <= kUInt64Waveform; ++flavor)
        if (flavor != 4)
            kinds.push_back(TDR(TDW(NewMeasureDataTD(MeasureDataFlavor(flavor)))));
    // .NET refnums need a context and class instances a name, so neither can be made here with
    // null arguments. Kinds without a factory, and those whose factory gives nothing or a type
    // that isn't a refnum, are left out too.
    for (int16_t kind = kRefGeneric; kind <= kRefVantrelFile; ++kind)
        if (TDRefnumFactory* const factory = kind == kRefDotNet || kind == kRefUDClassInst ? nullptr : RefnumFactoryOf(RefnumKind(kind)))
            if (const TDImpPtr td = factory->CreateNewInstance(nullptr, nullptr); td && td->GetTypeCode() == kTCRefnum)
                kinds.push_back(TDR(TDW(td)));
    // Rows that are only read are included as well. It's their type that counts here, and the
    // writer gives it a record of its own.
    for (const FlatRecordCase& c : kFlatRecords)
        kinds.push_back(c.td());
    return kinds;
}

// Adds a label, a typedef, both or neither.
TDR Dressed(TDW td, std::mt19937& random)
{
    // Half of the types get a label of 1 to 5 letters. Odd and even lengths both occur, so records
    // with and without a pad byte are tried.
    if (random() % 2) {
        EXPECT_EQ(td.SetName(std::string(1 + random() % 5, char('a' + random() % 26))), kNoErr);
    }
    if (random() % 4 == 0)
        td.SetTypedef(TDRTypedef(QualifiedName(std::string(1 + random() % 5, 'T')), int32_t(random() % 3)));
    return TDR(td);
}

// Picks a simple kind when no levels are left, and otherwise in one of three cases. The rest are
// arrays, queues and, in half of the cases, clusters. With at most 4 parts in a cluster, 4 levels
// can't give more than 256 simple types.
TDR SomeType(const std::vector<TDR>& kinds, std::mt19937& random, int32_t levels)
{
    // The list is used again in later rounds, while Dressed() changes what it gets. So it is given
    // the result of CloneOrCheckOut() and not the entry itself.
    if (!levels || random() % 3 == 0)
        return Dressed(kinds[random() % kinds.size()].CloneOrCheckOut(), random);
    const auto part = [&] { return SomeType(kinds, random, levels - 1); };
    switch (random() % 4) {
    case 0:
        return Dressed(TDRArray(1 + random() % 3, part()).CloneOrCheckOut(), random);
    case 1:
        return Dressed(TDRQueueRefnum(part(), nullptr).CloneOrCheckOut(), random);
    default:
        TDWCluster cluster(nullptr);
        // Gives 0 to 4 parts, so empty clusters are covered too.
        for (uint32_t left = random() % 5; left; --left)
            cluster << part();
        return Dressed(cluster, random);
    }
}
}  // namespace

TEST(FlatWriterSoak, IsReadBackAsTheSameType)
{
    const StartedTypes types;
    std::mt19937 random(SeedOfRun(std::mt19937::default_seed));
    const std::vector<TDR> kinds = OtherKinds();
    for (Rounds rounds(uint32_t(kinds.size()) + 1000); rounds.GoOn();) {
        // The first rounds take each kind once, in order, so none depends on chance. The 1000
        // rounds that are added to the number of kinds use random types of up to 4 levels.
        const TDR td = rounds.Count() <= kinds.size() ? kinds[rounds.Count() - 1] : SomeType(kinds, random, 4);
        const std::string record = Written(td);
        // Set before the record is read, so a failure further down shows which record caused it.
        SCOPED_TRACE(record);
        const std::string bytes = BytesOf(record.c_str());
        const TDR read = TDIterReadWrite::UnflattenTD(FlatTD(bytes.data(), bytes.size()), nullptr, gJQAPIVersion);
        EXPECT_EQ(read, td);
        // Equal types must also give equal records. This would find a detail that the comparison
        // of types overlooks but the writer puts out.
        EXPECT_EQ(Written(read), record);
    }
}
