/*
 * Checks how the history of a class orders its versions, converts data of an earlier version and
 * comes back from its stored form. Small helpers build records and histories, and another pair
 * turns a history into bytes and back, so the storage tests can compare what went in with what
 * comes out. The conversion tests work on a single record: its recipe picks fields of the stored
 * value, and its default data fills the rest. They pass raw addresses of C++ structs, so each
 * struct has to match its type descriptor field by field.
 */
#include "classes/data/ClassMutation.h"
#include "support/SettingsServices.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/DataPtr.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/TestDatum.h"
#include <gtest/gtest.h>

namespace {

class HistoryTest : public testing::Test {
protected:
    SettingsServices m_services;
    AlignedTypes m_types;
};
using MutationHistoryTest = HistoryTest;

// Name index 0 means the current name of the class, and higher ones count the old names from 1.
// Without a type, the record describes a cluster with no fields.
MutationRecord Version(uint8_t name, LibVersion version, const TDR& type = TDRCluster("data"))
{
    MutationRecord record;
    record.oldNameIndex = name;
    record.version = version;
    record.type = TDRCluster(type);
    return record;
}

MutationHistory HistoryOf(std::vector<MutationRecord> records, std::vector<std::string> oldNames = {})
{
    MutationHistory history;
    history.SetRecords(std::move(records), std::move(oldNames));
    return history;
}

std::string Written(const MutationHistory& history)
{
    HandleOutputBuf buffer(256);
    JQDataWriter writer(&buffer, gJQAPIVersion, GetNonSwappingEndianizer());
    EXPECT_EQ(history.Write(writer), kNoErr);
    const AutoDSHandle<UHandle> bytes(buffer.GetHandle(true));
    // The length is passed along because the bytes may contain zeros.
    return {reinterpret_cast<const char*>(*bytes.Get()), size_t(DSGetHandleSize(bytes))};
}

MgErr ReadFrom(const std::string& bytes, MutationHistory* history, uint32_t version = gJQAPIVersion)
{
    MemInputBuf buffer(bytes.data(), bytes.size());
    JQDataReader reader(&buffer, version, nullptr, GetNonSwappingEndianizer(), 0);
    return history->Read(reader);
}

}  // namespace

TEST_F(MutationHistoryTest, OldNamesComeFirstAndTheCurrentVersionLast)
{
    const MutationHistory history = HistoryOf({Version(0, {1, 2}), Version(2, {0, 5}), Version(0, {1, 0}), Version(1, {2, 0})}, {"Old", "Older"});
    std::string order;
    for (const MutationRecord& record : history.Records())
        order += std::to_string(record.oldNameIndex) + ":" + std::to_string(record.version.major) + "." + std::to_string(record.version.minor) + " ";
    // Old names go by index, then comes the current name 0. Under one name the versions ascend, so
    // 1.0 precedes 1.2 although it was given later.
    EXPECT_EQ(order, "1:2.0 2:0.5 0:1.0 0:1.2 ");
    EXPECT_EQ(history.MinimumVersion(0), (LibVersion{1, 0}));
    EXPECT_EQ(history.MaximumVersion(0), (LibVersion{1, 2}));
    EXPECT_EQ(history.MaximumVersion(9), kZeroVersion);
    EXPECT_EQ(history.GetNextNameIndex(1, {2, 0}), 2);
    // The next version may belong to another name: after 2:0.5 comes 0:1.0. The last record is its
    // own successor.
    EXPECT_EQ(history.GetNextVersion(2, {0, 5}), (LibVersion{1, 0}));
    EXPECT_EQ(history.GetNextVersion(0, {1, 2}), (LibVersion{1, 2}));
    // Version 1.1 lies between two records, but only an exact match is found.
    EXPECT_LT(history.FindRecord(0, {1, 1}), 0);
    EXPECT_EQ(history.GetOldName(2), "Older");
    EXPECT_EQ(history.GetOldName(0), "");
    EXPECT_EQ(history.GetOldName(3), "");
}

// -- Data of the version before

class MutateData : public HistoryTest {
protected:
    struct Stored {
        int16_t a;
        int32_t b;
        struct { uint8_t c; double d; } inner;
    };
    const TDRCluster stored = TDRCluster(TDWCluster("data") << TDWInt16("a") << TDWInt32("b")
                                         << (TDWCluster("inner") << TDWUInt8("c") << TDWFloat64("d")).CheckIn());
    // All values differ, so a field taken from the wrong place shows up.
    const Stored data{7, -300, {9, 2.5}};
};

TEST_F(MutateData, FieldsMoveChangeTheirTypesAndNewOnesGetTheirDefaults)
{
    // b as a double, a new field, the inner cluster with its fields exchanged, and a last field without a step
    struct New {
        double b;
        int32_t added;
        struct { double d; int16_t c; } inner;
        int32_t last;
    };
    const TDRCluster type(TDWCluster("data") << TDWFloat64("b") << TDWInt32("added")
                          << (TDWCluster("inner") << TDWFloat64("d") << TDWInt16("c")).CheckIn() << TDWInt32("last"));
    MutationRecord record = Version(0, {1, 1}, type);
    ASSERT_EQ(record.defaultData.Make(type), kNoErr);
    // Defaults are set just for the two fields that the stored data cannot supply.
    static_cast<New*>(record.defaultData.GetData())->added = 11;
    static_cast<New*>(record.defaultData.GetData())->last = 12;
    // Fields of the stored type, each cluster before its own: a 0, b 1, inner 2, c 3, d 4
    record.recipe = {1, MutationRecord::kFieldIsNew, 2, 4, 3};
    LevelDatum made;
    ASSERT_EQ(made.Make(type), kNoErr);
    // Step n of the recipe belongs to field n of the new type, counted in the same order. So b
    // takes field 1 and becomes -300.0, added takes its default 11, inner takes 2, its d takes 4
    // and its c takes 3. The steps end there, so last gets its default 12.
    ASSERT_EQ(record.MutateData(stored, &data, type, made.GetData()), kNoErr);
    const New& now = *static_cast<const New*>(made.GetData());
    EXPECT_EQ(now.b, -300.0);
    EXPECT_EQ(now.added, 11);
    EXPECT_EQ(now.inner.d, 2.5);
    EXPECT_EQ(now.inner.c, 9);
    EXPECT_EQ(now.last, 12);
}

TEST_F(MutateData, AnUnchangedLayoutTakesAllAndAStepBeyondTheFieldsIsRefused)
{
    MutationRecord record = Version(0, {1, 1}, stored);
    // This single step stands for the whole value, so no field needs a step of its own.
    record.recipe = {MutationRecord::kLayoutUnchanged};
    LevelDatum made;
    ASSERT_EQ(made.Make(stored), kNoErr);
    ASSERT_EQ(record.MutateData(stored, &data, stored, made.GetData()), kNoErr);
    EXPECT_EQ(static_cast<const Stored*>(made.GetData())->inner.d, 2.5);
    // The stored type has fields 0 to 4, so 5 is the first index out of range.
    record.recipe = {5};
    EXPECT_EQ(record.MutateData(stored, &data, stored, made.GetData()), kCorruptErr);
}

// In a damaged file, the default data of a history may have another type than the class. They must not be used.
TEST_F(MutateData, DefaultsOfAnotherTypeAreNotTaken)
{
    const TDRCluster number(TDWCluster("data") << TDWInt32("speed") << TDWInt32("limit")), text(TDWCluster("data") << TDWInt32("speed") << TDWString("limit"));
    MutationRecord record = Version(0, {1, 1}, number);
    ASSERT_EQ(record.defaultData.Make(number), kNoErr);
    std::fill_n(static_cast<int32_t*>(record.defaultData.GetData()), 2, 7);
    LevelDatum made;
    ASSERT_EQ(made.Make(text), kNoErr);
    // The record has no recipe, so both fields look to the defaults. The first has the same type
    // in both clusters and gives 7. Taking the second would turn the number 7 into a string
    // handle, so limit has to stay empty.
    ASSERT_EQ(record.MutateData(stored, &data, text, made.GetData()), kNoErr);
    struct New { int32_t speed; LStrHandle limit; };
    EXPECT_EQ(static_cast<const New*>(made.GetData())->speed, 7);
    EXPECT_EQ(LHStrLen(static_cast<const New*>(made.GetData())->limit), 0);
}

// -- The stored form

TEST_F(MutationHistoryTest, IsReadAsItWasWritten)
{
    const TDRCluster type(TDWCluster("data") << TDWInt32("speed") << TDWString("unit"));
    MutationRecord now = Version(0, {1, 2, 3, 4}, type);
    ASSERT_EQ(now.defaultData.Make(type), kNoErr);
    *static_cast<int32_t*>(now.defaultData.GetData()) = 77;
    ASSERT_EQ(ConvertStdStringToLStr("rpm", static_cast<LStrHandle*>(type.GetEltDataPtr(1, now.defaultData.GetData()))), kNoErr);
    now.recipe = {MutationRecord::kFieldIsNew, 3};
    now.parent = LinkIdentity(QualifiedName("Machine.jqclass"), nullptr, nullptr);
    now.mutationFlags = 5;
    now.engineVersion = 0x09008000;
    now.userComments = "faster";
    now.parentOldNameIndex = 2;
    now.parentLevelsAdded = 3;
    now.parentLevelsRemoved = 4;
    MutationHistory history;
    // The braces copy now, so it can still be compared with what was read.
    ASSERT_EQ(ReadFrom(Written(HistoryOf({now, Version(1, {9, 9})}, {"Engine.jqclass"})), &history), kNoErr);
    ASSERT_EQ(history.Records().size(), 2u);
    // The record is looked up by name index and version, since sorting has put it behind the one
    // with the old name.
    const MutationRecord& read = *history.GetRecord(0, {1, 2, 3, 4});
    EXPECT_EQ(read.type, type);
    EXPECT_EQ(*static_cast<const int32_t*>(read.defaultData.GetData()), 77);
    EXPECT_EQ(StdStringFromLStr(*static_cast<const LStrHandle*>(type.GetEltDataPtr(1, read.defaultData.GetData()))), "rpm");
    EXPECT_EQ(read.recipe, now.recipe);
    EXPECT_EQ(read.parent.GetDelimitedName(), "Machine.jqclass");
    EXPECT_EQ(read.mutationFlags, 5);
    EXPECT_EQ(read.engineVersion, 0x09008000u);
    EXPECT_EQ(read.userComments, "faster");
    EXPECT_EQ(read.parentOldNameIndex, 2);
    EXPECT_EQ(read.parentLevelsAdded, 3);
    EXPECT_EQ(read.parentLevelsRemoved, 4);
    EXPECT_EQ(history.GetOldName(1), "Engine.jqclass");
}

TEST_F(MutationHistoryTest, DamagedOnesAreRefusedAndLeaveTheFormerOne)
{
    const std::string sound = Written(HistoryOf({Version(0, {1, 0}, TDRCluster(TDWCluster("data") << TDWInt32("speed")))}, {"Old"}));
    // Starts with a version that the stored bytes do not contain, so even a partly accepted read
    // would show.
    MutationHistory history = HistoryOf({Version(0, {3, 0})});
    for (size_t length = 0; length < sound.size(); length++)
        EXPECT_NE(ReadFrom(sound.substr(0, length), &history), kNoErr) << length;
    EXPECT_NE(ReadFrom(std::string(8, '\0'), &history), kNoErr);
    EXPECT_EQ(history.Records().size(), 1u);
    EXPECT_EQ(history.MaximumVersion(0), (LibVersion{3, 0}));
    for (size_t i = 0; i < sound.size(); i++)
        for (const char damage : {'\x01', '\x80', '\xFF'}) {
            // Flips the lowest bit, the highest bit or all bits of one byte. The result is not
            // checked, as a changed byte can still give a readable history; reading just has to
            // come to an end without a crash.
            std::string bytes = sound;
            bytes[i] ^= damage;
            MutationHistory any;
            (void)ReadFrom(bytes, &any);
        }
}

TEST_F(MutationHistoryTest, CompiledCodeGetsAnArray)
{
    const TDRCluster type(TDWCluster("data") << TDWInt32("speed"));
    MutationRecord now = Version(0, {1, 2, 3, 4}, type);
    ASSERT_EQ(now.defaultData.Make(type), kNoErr);
    *static_cast<int32_t*>(now.defaultData.GetData()) = 77;
    now.recipe = {8, 9};
    now.parent = LinkIdentity(QualifiedName("Machine.jqclass"), nullptr, nullptr);
    now.parentLevelsRemoved = 4;
    UHandle array = nullptr;
    ASSERT_EQ(HistoryOf({now, Version(1, {1, 0})}).ToFlattened(&array), kNoErr);
    // Points at the variable array and not at its present contents, so it also sees what the
    // second flattening leaves there.
    DataPtr records(&array, GetUDClassMutationHistoryTD());
    ASSERT_EQ(records.NumElts(), 2);
    // The record with the old name sorts first, so now is the second element.
    DataEltPtr last = records.Begin();
    ++last;
    const TDRCluster cluster(last.GetTD());
    const auto field = [&](uint32_t index) { return cluster.GetEltDataPtr(index, last.GetData()); };
    EXPECT_EQ(*static_cast<LibVersion*>(field(0)), (LibVersion{1, 2, 3, 4}));
    int32_t speed = 0;
    // A cluster of one int32 is laid out like the int32 alone, so its contents fit into speed.
    EXPECT_EQ(JqVariantGetContentsAs(*static_cast<JqVariant**>(field(2)), &speed, type), kNoErr);
    EXPECT_EQ(speed, 77);
    EXPECT_EQ(DataPtr(static_cast<UHandle*>(field(3)), cluster.GetEltTD(3)).NumElts(), 2);
    EXPECT_EQ(StdStringFromLStr(*static_cast<LStrHandle*>(field(4))), "Machine.jqclass");
    EXPECT_EQ(*static_cast<uint16_t*>(field(11)), 4);
    // flattens again into the same array, which becomes shorter
    EXPECT_EQ(HistoryOf({Version(0, {1, 0})}).ToFlattened(&array), kNoErr);
    EXPECT_EQ(records.NumElts(), 1);
    // The array still holds one record, which the test has to release itself.
    records.Deflate();
}
