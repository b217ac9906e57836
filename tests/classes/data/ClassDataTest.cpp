// Values of classes in files and on the network, in both forms.
#include "classes/ClassTesting.h"
#include "classes/callbacks/ClassCallbacks.h"
#include "classes/data/FlatClassData.h"
#include "data/space/FlatString.h"
#include "data/xml/XMLDataReader.h"
#include "data/xml/XMLDataWriter.h"
#include "hyx/BinaryText.h"
#include "hyx/jq/LStrText.h"
#include "support/CallCosts.h"
#include "support/DebugLines.h"
#include "support/Each.h"
#include "support/EngineThread.h"
#include "support/Texts.h"
#include "types/core/descriptors/ReleaseData.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/TDJQVariant.h"
#include "types/kinds/ManyParts.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDBlock.h"
#include "units/RenameUnit.h"

namespace {

// The private data of most classes here: a cluster of one int32_t. It is made at the first call
// and then shared.
const TDR& Speed()
{
    static const TDR type(TDRCluster(TDWCluster("data") << TDWInt32("speed")));
    return type;
}

// Records come from Written or are built by hand with Record. Read turns them into a value, and
// Speeds gives its numbers. Each level of A, B and C is one int32_t, so the data of a C are three
// numbers in a row: A's, B's and C's own.
class ClassDataTest : public ClassTest {
protected:
    // A is the parent of B, and B that of C.
    ClassDataTest()
    {
        std::string parent;
        for (const char* name : {"A.jqclass", "B.jqclass", "C.jqclass"}) {
            ClassFile file(name, Speed());
            // exchange returns the former name and keeps the new one: A gets an empty parent, B
            // gets A, and C gets B.
            file.parent = std::exchange(parent, name);
            file.Write();
        }
        m_c = LoadClass("C.jqclass")->GetClass();
        m_b = m_c->GetParentClass();
        m_a = m_b->GetParentClass();
    }

    // Makes a value with its own data: one number for each level, beginning at the top.
    UDClassInstPtr Value(OMUDClass* cls, std::initializer_list<int32_t> speeds)
    {
        UDClassInstPtr value;
        value.PointToDefaultDefault(cls);
        // This has to come before the numbers are written, because until then the value points to
        // the default that all values of the class share.
        EXPECT_EQ(value.SeparateFromDefaultDefault(), kNoErr);
        // There must not be more numbers than the value has room for. Levels without a number keep
        // their default, so an empty list gives a value with its own copy of the defaults.
        std::copy(speeds.begin(), speeds.end(), static_cast<int32_t*>(value.GetData()));
        return value;
    }
    static std::vector<int32_t> Speeds(const UDClassInstPtr& value)
    {
        const auto* const first = static_cast<const int32_t*>(value.GetData());
        // The cluster of all levels has one element for each level, and each is an int32_t, so the
        // number of elements is also the number of speeds. This doesn't hold for classes with
        // other data.
        return {first, first + value.GetClass()->GetAllLvlTDR().GetNumElts()};
    }
    static std::string Written(const TDR& type, const UDClassInstPtr& value)
    {
        return FlatBytes([&](JQDataWriter& writer) {
            writer.WriteData(type, &value, 1);
            uint32_t size = 0;
            // The size that Flatten reports must be the number of bytes that WriteData has just
            // written. The callers compare the result with a single record, so this call must not
            // add a second one.
            EXPECT_EQ(OMUDClass::Flatten(&writer, type, &value, &size), kNoErr);
            EXPECT_EQ(size, writer.GetBuffer()->GetBytesWritten());
        });
    }

    // Returns the reader's error, and the number that follows the value.
    MgErr Read(const std::string& bytes, const TDR& type, UDClassInstPtr* value, int32_t* behind = nullptr, int32_t options = 0)
    {
        MemInputBuf buffer(bytes.data(), bytes.size());
        JQDataReader reader(&buffer, gJQAPIVersion, m_context, GetNonSwappingEndianizer(), options);
        (void)reader.ReadData(type, value, 1);
        // Is read even if the value failed, which shows whether the reader stands behind the
        // record. The error is fetched afterwards, so a missing number counts as an error too.
        if (behind)
            *behind = reader.ReadI32();
        return reader.GetError();
    }

    OMUDClass *m_a, *m_b, *m_c;
};

// Returns a record in its stored form: the versions beginning with the class, and the data beginning at the top.
std::string Record(const std::string& cls, std::initializer_list<LibVersion> versions, std::initializer_list<std::string> levels)
{
    // The number of versions and that of levels are independent here, so tests can also build
    // records that contradict themselves. The count in front is that of the versions.
    return FlatBytes([&](JQDataWriter& writer) {
        uint8_t name[256];
        EXPECT_EQ(QualifiedNameToPStrHack(QualifiedName(cls), name), kNoErr);
        writer.WriteU32(versions.size());
        writer.WritePStr(name, 4);
        for (const LibVersion& version : versions)
            for (const uint16_t field : {version.major, version.minor, version.fix, version.build})
                writer.WriteU16(field);
        for (const std::string& level : levels) {
            // Each level has its length in front. An empty string becomes a length of 0, which
            // stands for a level with default data.
            writer.WriteI32(level.size());
            writer.WriteBytes(level.data(), level.size());
        }
    });
}

// The highest byte comes first: 77 becomes 0, 0, 0, 0x4D.
std::string I32(int32_t value)
{
    std::string bytes(4, '\0');
    WriteBE32(bytes.data(), value);
    return bytes;
}

constexpr LibVersion kOne{1, 0, 0, 0}, kTwo{2, 0, 0, 0};

TEST_F(ClassDataTest, HasAllVersionsBeforeTheLevelsFromTheTop)
{
    UDClassInstPtr value = Value(m_c, {1, 0, 3});
    // The outer length 0x0B is 11: the inner length byte, nine characters and the zero at the end.
    // With the outer byte that makes 12, so no padding is needed. The literal is split because C
    // is a hexadecimal digit and would otherwise belong to the escape before it.
    const std::string name("\x0B\x09" "C.jqclass\0", 12);
    const std::string version("\0\1\0\0\0\0\0\0", 8);
    // A's 1 and C's 3 are stored as a length of 4 and the number. B's 0 is the default, so B has
    // just a length of 0. Together the levels take 8 + 4 + 8 = 20 bytes.
    EXPECT_EQ(Written(m_c->GetInstanceType(), value), std::string("\0\0\0\3", 4) + name + version + version + version +
                                                          std::string("\0\0\0\4\0\0\0\1" "\0\0\0\0" "\0\0\0\4\0\0\0\3", 20));
    value.Deflate(false);
    value.PointToDefaultDefault(m_c);
    // A value that still points to the shared default needs one version of zeros and no levels,
    // though its class has three.
    EXPECT_EQ(Written(m_c->GetInstanceType(), value), Record("C.jqclass", {kZeroVersion}, {}));
    value.Deflate(false);
    value.PointToDefaultDefault(UltimateBaseClass());
    // The ultimate base class has no levels, so the record is a count of 0 without a name or a
    // version.
    EXPECT_EQ(Written(TDRUDClassInst::ConstructUltBaseClass(), value), std::string(4, '\0'));
    value.Deflate(false);
}

// Whether a value can be read or not, the next one is read from its own place, and nothing remains of the datum's former value.
TEST_F(ClassDataTest, IsReadInStep)
{
    // B's level is empty here, so its speed has to come from the class's default, which is 0.
    const std::string three = Record("C.jqclass", {kOne, kOne, kOne}, {I32(1), "", I32(3)});
    struct {
        const char* name;
        std::string bytes;
        OMUDClass* expected;
        const char* cls;
        std::vector<int32_t> speeds;
    } const cases[] = {
        {"whole", three, m_c, "C.jqclass", {1, 0, 3}},
        {"of a descendant", three, m_a, "C.jqclass", {1, 0, 3}},
        {"of any class", three, UltimateBaseClass(), "C.jqclass", {1, 0, 3}},
        {"default", Record("C.jqclass", {kZeroVersion}, {}), m_b, "C.jqclass", {0, 0, 0}},
        {"nothing", std::string(4, '\0'), UltimateBaseClass(), g_kUltBaseClassLinkNameC, {}},
    };
    // Each record is read into an empty datum, into a value of B and into one of C. The old
    // numbers 7, 8 and 9 must not show up in the result, above all where the record leaves a level
    // to its default.
    for (const auto& c : cases)
        for (UDClassInstPtr value : {UDClassInstPtr(), Value(m_b, {7, 8}), Value(m_c, {7, 8, 9})}) {
            int32_t behind = 0;
            EXPECT_EQ(Read(c.bytes + I32(77), c.expected->GetInstanceType(), &value, &behind), kNoErr) << c.name;
            EXPECT_EQ(behind, 77) << c.name;
            ASSERT_TRUE(value) << c.name;
            EXPECT_EQ(value.GetClass()->GetIdentity().GetDelimitedName(), c.cls) << c.name;
            EXPECT_EQ(Speeds(value), c.speeds) << c.name;
            EXPECT_FALSE(value.IsDefaultDefault()) << c.name;  // the default is shared: compiled code that writes into it would change it for all
            value.Deflate(false);
        }
}

// A record needs no bytes for default data, of the whole value or of one level. Together these values would need 4 GB.
TEST_F(ClassDataTest, ManyLargeDefaultValuesCannotAskForMuchMemory)
{
    ClassFile("Large.jqclass", TDR(TDRCluster(TDWCluster("data") << TDRBlock(TDWBlock(0x100000, "block"))))).Write();
    ClassFile child("Child.jqclass", Speed());
    child.parent = "Large.jqclass";
    child.Write();
    OMUDClass* const cls = LoadClass("Child.jqclass")->GetClass();
    const TDR type = TDRArray(1, cls->GetInstanceType());
    // Three ways to leave out the block of 1 MB: the whole value is the default, both levels are
    // empty, or just the small level of the child has data.
    for (const std::string& each : {Record("Child.jqclass", {kZeroVersion}, {}), Record("Child.jqclass", {kOne, kOne}, {"", ""}),
                                    Record("Child.jqclass", {kOne, kOne}, {"", I32(5)})})
        for (const int32_t count : {20, 4000}) {
            std::string bytes = I32(count);
            for (int32_t i = 0; i < count; i++)
                bytes += each;
            TestDatum array(type);
            MemInputBuf buffer(bytes.data(), bytes.size());
            JQDataReader reader(&buffer, gJQAPIVersion, m_context, GetNonSwappingEndianizer(), 0);
            (void)reader.ReadData(type, array.Data(), 1);
            // 20 values need about 20 MB, which is allowed. 4000 would need about 4 GB, and the
            // reader has to refuse them with 1403.
            EXPECT_EQ(reader.GetError(), count == 20 ? 0 : 1403);
        }
}

// A few hundred bytes describe so many values that their default data need 260 GB.
TEST_F(ClassDataTest, InVariantsHaveNoDefaultDataBeforeTheyAreRead)
{
    ClassFile("Large.jqclass", TDR(TDRCluster(TDWCluster("data") << TDRBlock(TDWBlock(0x100000, "block"))))).Write();
    OMUDClass* const cls = LoadClass("Large.jqclass")->GetClass();
    // Just the version and the type are written. The data that should follow are missing, so the
    // reader has to notice this without first making room for the values.
    const std::string bytes = FlatBytes([&](JQDataWriter& writer) {
        writer.WriteU32(gJQAPIVersion);
        writer.WriteTD(ManyOf(cls->GetInstanceType()));
    });
    MemInputBuf buffer(bytes.data(), bytes.size());
    JQDataReader reader(&buffer, gJQAPIVersion, m_context, GetNonSwappingEndianizer(), 0);
    JqVariant* read = nullptr;
    (void)reader.ReadData(GetJqVariantTD(), &read, 1);
    EXPECT_EQ(reader.GetError(), kCorruptErr);  // the data are missing; it must not be kMemErr
    EXPECT_EQ(read, nullptr);
}

// The class isn't loaded, so its data are kept as bytes. A length beyond the end of the record must not allocate memory.
TEST_F(ClassDataTest, OfStrangersMakesNoRoomForWhatIsMissing)
{
    // The record announces one level of 0x10000000 bytes, which is 256 MB, but only the four bytes
    // of I32(5) follow.
    const std::string bytes = Record("Stranger.jqclass", {kOne}, {}) + I32(0x10000000) + I32(5);
    UDClassInstPtr value;
    MgErr err = kNoErr;
    const CallCosts costs = CostsOf([&] { err = Read(bytes, TDRUDClassInst::ConstructUltBaseClass(), &value); });
    EXPECT_NE(err, kNoErr);
    // The limit is 1 MB: far above what a small record needs, and far below the announced length.
    EXPECT_LT(costs.bytes, 0x100000u);
    value.Deflate(false);
}

TEST_F(ClassDataTest, ComesBackOrIsRefused)
{
    RunSequences(20, [this](Sequence& random) {
        const DebugLines lines;
        OMUDClass* const classes[] = {m_a, m_b, m_c};
        OMUDClass* const cls = random.OneOf(classes);
        UDClassInstPtr value = Value(cls, {}), back;
        // About half of the levels are 0, so records with empty and with full levels both occur.
        for (uint32_t i = 0; i < cls->GetAllLvlTDR().GetNumElts(); i++)
            static_cast<int32_t*>(value.GetData())[i] = random.OneIn(2) ? 0 : int32_t(random.Below(UINT32_MAX));
        const std::string bytes = Written(cls->GetInstanceType(), value);
        // A is the expected type, since the random class is A or one of its descendants.
        EXPECT_EQ(Read(bytes, m_a->GetInstanceType(), &back), kNoErr);
        EXPECT_EQ(Speeds(back), Speeds(value));
        for (int damages = 0; damages < 20; damages++) {
            std::string damaged = bytes;
            // Replaces one to three bytes, a third of them with 0xFF, which makes lengths and
            // counts very large or negative.
            for (uint32_t left = 1 + random.Below(3); left; left--)
                damaged[random.Below(uint32_t(damaged.size()))] = char(random.OneIn(3) ? 0xFF : random.Below(256));
            // One record in four is also cut off at a random place, possibly down to no bytes at
            // all. The same datum is read into each time, so it also holds what the former attempt
            // left there.
            damaged.resize(random.OneIn(4) ? random.Below(uint32_t(damaged.size())) : damaged.size());
            ExpectLittle("an object", damaged.size(), 0, [&] { (void)Read(damaged, m_a->GetInstanceType(), &back); });
            EXPECT_TRUE(back);  // programs go on with the value, even after an error
        }
        back.Deflate(false);
        value.Deflate(false);
    });
}

TEST_F(ClassDataTest, ThatDoesntFitLeavesADefaultValue)
{
    const LibVersion old{0, 9, 0, 0};
    ClassFile("Other.jqclass", Speed()).Write();
    // Other has to be loaded: the case below is about a class that is known but doesn't descend
    // from C, not about a missing one.
    ASSERT_TRUE(LoadClass("Other.jqclass"));
    const std::string speed = I32(5);
    struct {
        const char* name;
        std::string bytes;
        MgErr err;
    } const cases[] = {
        {"no class", std::string(4, '\0'), 1400},
        {"a stranger", Record("Other.jqclass", {kOne}, {speed}), 1400},
        {"the parent", Record("B.jqclass", {kOne, kOne}, {speed, speed}), 1400},
        {"newer", Record("C.jqclass", {kTwo, kOne, kOne}, {speed, speed, speed}), 1401},
        {"unknown", Record("C.jqclass", {kOne, old, kOne}, {speed, speed, speed}), 1402},
        {"too many levels", Record("C.jqclass", {kOne, kOne, kOne, kOne}, {speed, speed, speed, speed}), 1403},
        {"too few", Record("C.jqclass", {kOne, kOne}, {speed, speed}), 1403},
        {"too long", Record("C.jqclass", {kOne, kOne, kOne}, {speed, speed + speed, speed}), 1403},
        {"too short", Record("C.jqclass", {kOne, kOne, kOne}, {speed, "ab", speed}), 1403},
        {"no name", I32(1) + std::string(4, '\0'), 1403},
        {"a size below zero", Record("C.jqclass", {kOne, kOne, kOne}, {}) + I32(-4) + speed, 1403},
        {"cut off", Record("C.jqclass", {kOne, kOne, kOne}, {speed}), 74},
    };
    for (const auto& c : cases)
        for (UDClassInstPtr value : {UDClassInstPtr(), Value(m_c, {7, 8, 9})}) {
            EXPECT_EQ(Read(c.bytes, m_c->GetInstanceType(), &value), c.err) << c.name;
            ASSERT_TRUE(value) << c.name;
            EXPECT_EQ(value.GetClass(), m_c) << c.name;
            // Three zeros, the default of each level. Levels that were read before the error must
            // not remain, nor the former 7, 8 and 9.
            EXPECT_EQ(Speeds(value), std::vector<int32_t>(3)) << c.name;
            EXPECT_FALSE(value.IsDefaultDefault()) << c.name;
            value.Deflate(false);
        }
}

// After an error, programs go on with the value that they asked for: it has to be the class's default.
TEST_F(ClassDataTest, IsTheDefaultInWhatCouldNotBeRead)
{
    const TDR type = TDRCluster(TDWCluster("") << TDWString("name") << m_c->GetInstanceType() << TDWInt32("count"));
    TestDatum read(type);
    // The value is element 1 of the cluster, between the string and the count.
    auto* const value = static_cast<UDClassInstPtr*>(TDRCluster(type).GetEltDataPtr(1, read.Data()));
    const auto check = [&] {
        ASSERT_TRUE(*value);
        EXPECT_EQ(value->GetClass(), m_c);
        // An empty string may be a null handle, so the handle is tested before its length is read.
        EXPECT_FALSE(*static_cast<UHandle*>(read.Data()) && LHStrLen(*static_cast<LStrHandle*>(read.Data())));
    };
    // The first two texts end before the length of the string is complete. The third has the
    // string "a" and a count of one level, but ends where the name of the class should begin. So
    // the error comes once before the value and once inside it.
    for (const std::string& bytes : {std::string(), std::string(3, '\0'), std::string("\0\0\0\1a\0\0\0\1", 9)}) {
        const LText text(bytes);
        EXPECT_NE(UnFlattenFromLStr(text.h, type, read.Data(), m_context, kFlatDataVersion, true, GetNonSwappingEndianizer(), nullptr, false), kNoErr);
        check();
    }
    // Emptying a datum has to give the same result as a failed read: a value of C, not a null
    // pointer.
    EmptyDatum(type, read.Data());
    check();
}

TEST_F(ClassDataTest, IsTheDefaultInFixedArraysThatCouldNotBeRead)
{
    TDWArray two(1, m_c->GetInstanceType());
    // With a fixed size, the array has two elements even when nothing was read, so each of them
    // needs a value.
    ASSERT_EQ(two.SetDimSize(0, FixedSize(2)), kNoErr);
    const TDR type = two.CheckIn();
    TestDatum read(type);
    EmptyDatum(type, read.Data());
    const TDRArray array(type);
    for (int i = 0; i < 2; i++) {
        const auto* const value = static_cast<UDClassInstPtr*>(array.GetFirstEltPtr(read.Handle(), nullptr)) + i;
        ASSERT_TRUE(*value);
        EXPECT_EQ(value->GetClass(), m_c);
    }
}

// A default value takes less room in a record than one with data, so an array may have many of them.
TEST_F(ClassDataTest, ComesBackInLargeArraysOfDefaults)
{
    // 131073 values, one more than 0x20000. A default record takes 24 bytes: 4 for the count, 12
    // for the name and 8 for the version. A record with the speeds 1, 0 and 3 takes 60. The whole
    // text is about 3 MB.
    constexpr int32_t kCount = 0x20001;
    const std::string each = Record("C.jqclass", {kZeroVersion}, {});
    std::string bytes = I32(kCount);
    for (int32_t i = 0; i < kCount; i++)
        bytes += each;
    const TDR type = TDRArray(1, m_c->GetInstanceType());
    TestDatum read(type);
    ASSERT_EQ(UnFlattenFromLStr(LText(bytes).h, type, read.Data(), m_context, kFlatDataVersion, true, GetNonSwappingEndianizer(), nullptr, false), kNoErr);
    EXPECT_EQ(read.Sizes()[0], kCount);
}

// Each level is longer than the room that the buffer has at first. Both byte orders are tried.
TEST_F(ClassDataTest, IsReadAsItWasWritten)
{
    ClassFile("Text.jqclass", TDR(TDRCluster(TDWCluster("data") << TDWInt32("count") << TDWString("text")))).Write();
    OMUDClass* const cls = LoadClass("Text.jqclass")->GetClass();
    const TDR& type = cls->GetInstanceType();
    const std::string text(1000, 'x');
    UDClassInstPtr value = Value(cls, {7});
    // Value has set the count through the first int32_t. The string lies one handle further on,
    // because a handle is aligned to its own size and the count is padded up to there.
    ASSERT_EQ(LStrFromPtr(static_cast<LStrHandle*>(value.GetData()) + 1, text.size(), text.data()), kNoErr);
    for (const Endianizer* order : {GetNonSwappingEndianizer(), GetSwappingEndianizer()}) {
        // The buffer begins with 16 bytes, and the text alone has 1000, so it has to grow while a
        // level is being written. The length in front of that level must still be right
        // afterwards.
        HandleOutputBuf buffer(16);
        JQDataWriter writer(&buffer, gJQAPIVersion, order);
        writer.WriteData(type, &value, 1);
        writer.WriteI32(77);
        const AutoDSHandle<UHandle> bytes(buffer.GetHandle(true));
        ASSERT_TRUE(bytes);
        MemInputBuf input(*bytes.Get(), DSGetHandleSize(bytes));
        JQDataReader reader(&input, gJQAPIVersion, m_context, order, 0);
        UDClassInstPtr read;
        (void)reader.ReadData(type, &read, 1);
        // If the length of the level were wrong, the reader would stand elsewhere and not find the
        // 77.
        EXPECT_EQ(reader.ReadI32(), 77);
        EXPECT_EQ(reader.GetError(), kNoErr);
        EXPECT_TRUE(cls->LevelsEqual(read.GetData(), value.GetData()));
        read.Deflate(false);
    }
    value.Deflate(false);
}

// The datum may hold a value of another class that had the same name before.
TEST_F(ClassDataTest, IsOfTheClassThatHasTheNameNow)
{
    ClassFile("Own.jqclass", Speed()).Write();
    UDClassLibrary* const renamed = LoadClass("Own.jqclass");
    ASSERT_TRUE(renamed);
    // The hold keeps the renamed library loaded while a second one is loaded under its old name.
    const LibraryHold keepsIt(renamed);
    const TDR type = renamed->GetClass()->GetInstanceType();
    UDClassInstPtr value = Value(renamed->GetClass(), {7});
    ASSERT_EQ(renamed->UpdateName(Ident("New.jqclass", "/c/New.jqclass"), LinkObj::kRefsFollowFlagged), kNoErr);
    ChangeKQName(renamed->GetPrivDataCtlUnit(), Ident("New.jqclass:Own.ctl"), 0, 0);
    // The type was made before the renaming, yet the record has the new name: the writer takes it
    // from the class as it is now.
    EXPECT_EQ(Written(type, value), Record("New.jqclass", {kOne}, {I32(7)}));
    const UDClassLibrary* const other = LoadClass("Own.jqclass");
    ASSERT_TRUE(other);
    // The type comes from the renamed class, and the datum still holds a value of it. The record
    // says Own.jqclass, which is now the name of the class loaded second, and the result has to be
    // of that one.
    EXPECT_EQ(Read(Record("Own.jqclass", {kOne}, {I32(5)}), type, &value), kNoErr);
    EXPECT_EQ(value.GetClass(), other->GetClass());
    EXPECT_EQ(Speeds(value), std::vector<int32_t>{5});
    value.Deflate(false);
}

// A value stays as it was stored until its class is loaded.
TEST_F(ClassDataTest, OfAMissingClassIsKept)
{
    // "abc" would fit no int32_t. Without the class nobody can tell what the levels mean, so they
    // have to come back byte for byte, with their versions.
    const std::string stored = Record("Gone.jqclass", {kTwo, kOne}, {"abc", ""});
    const TDR any = TDRUDClassInst::ConstructUltBaseClass();
    UDClassInstPtr value;
    int32_t behind = 0;
    EXPECT_EQ(Read(stored + I32(77), any, &value, &behind), kNoErr);
    EXPECT_EQ(behind, 77);
    ASSERT_TRUE(value && value.GetClass()->IsPlaceholder());
    EXPECT_EQ(Written(any, value), stored);
    UDClassInstPtr copy;
    // The copy has to carry the stored bytes as well, not just the placeholder.
    EXPECT_EQ(UDClassInstPtr::Copy(value, &copy, nullptr), kNoErr);
    EXPECT_EQ(Written(any, copy), stored);
    value.Deflate(false);
    copy.Deflate(false);
}

// Peers may send any number of class names.
TEST_F(ClassDataTest, OfAMissingClassLeavesNothingBehind)
{
    const TDR any = TDRUDClassInst::ConstructUltBaseClass();
    // Counts the classes that exist now. The manager's entry with this index is empty, so it shows
    // below whether a placeholder has been added and whether it has gone again.
    int32_t known = 0;
    while (OMUDClassMgr::MMgr->ClassAt(known))
        known++;
    for (int i = 0; i < 20; i++) {
        const std::string name = "Gone" + std::to_string(i) + ".jqclass";
        UDClassInstPtr value, broken;
        EXPECT_EQ(Read(Record(name.c_str(), {kOne}, {"abc"}), any, &value), kNoErr);
        // This record announces a level that doesn't follow. A placeholder made for a value that
        // then fails must not stay behind either.
        EXPECT_NE(Read(Record(("Broken" + name).c_str(), {kOne}, {}), any, &broken), kNoErr);
        UDClassInstPtr copy;
        EXPECT_EQ(UDClassInstPtr::Copy(value, &copy, nullptr), kNoErr);
        value.Deflate(true);
        (void)m_main.RunPosted();
        // The original is released and the posted work has run, but the copy still needs the
        // placeholder.
        EXPECT_TRUE(copy.GetClass()->IsPlaceholder());
        EXPECT_NE(OMUDClassMgr::MMgr->ClassAt(known), nullptr);
        copy.Deflate(true);
        broken.Deflate(true);
    }
    (void)m_main.RunPosted();
    // The last release may leave the deletion to posted work, which is why that runs once more
    // before this check.
    EXPECT_EQ(OMUDClassMgr::MMgr->ClassAt(known), nullptr);
}

// Several threads share the placeholder of a missing class. The last one that releases it deletes it, even while others look it up.
TEST_F(ClassDataTest, OfAMissingClassLeavesNothingBehindWhenThreadsShareIt)
{
    const TDR any = TDRUDClassInst::ConstructUltBaseClass();
    int32_t known = 0;
    while (OMUDClassMgr::MMgr->ClassAt(known))
        known++;
    // One for each of the four threads below. Each thread counts itself out at its end.
    std::atomic<int> working = 4;
    const auto read = [&] {
        for (int i = 0; i < 3000 / kEach; i++) {
            // The names are the same in all threads, so that several of them make, find and
            // release the same placeholder at once.
            const std::string name = "Gone" + std::to_string(i) + ".jqclass";
            UDClassInstPtr value, broken;
            EXPECT_EQ(Read(Record(name, {kOne}, {"abc"}), any, &value), kNoErr);
            EXPECT_NE(Read(Record("Broken" + name, {kOne}, {}), any, &broken), kNoErr);
            // Looks the class up by its id while other threads add and delete placeholders. The
            // thread's own value keeps this one alive for the time of the call.
            EXPECT_TRUE(ObjManagers::IsParent(TDRUDClassInst(any).GetDAZu(), value.GetClass()->GetId()));
            (void)value.Deflate(true);
            (void)broken.Deflate(true);
        }
        working--;
    };
    {
        EngineThread a(read), b(read), c(read), d(read);
        // The main thread runs the posted work while the others read, so deletions fall between
        // their lookups and not just after the end.
        while (working)
            (void)m_main.RunPosted();
    }
    (void)m_main.RunPosted();
    EXPECT_EQ(OMUDClassMgr::MMgr->ClassAt(known), nullptr);
}

TEST_F(ClassDataTest, IsDroppedWhereTheTypeOrTheReaderSaysSo)
{
    constexpr uint16_t kDropValues = 1;
    uint8_t name[256];
    ASSERT_EQ(QualifiedNameToPStrHack(QualifiedName("B.jqclass"), name), kNoErr);
    UDClassInstPtr value;
    int32_t behind = 0;
    const std::string three = Record("C.jqclass", {kOne, kOne, kOne}, {I32(1), "", I32(3)});
    // The type asks for B and has the flag, so the C in the record is skipped and the shared
    // default of B remains. The 77 shows that the whole record was passed over. Without the flag,
    // the value would be a C with data of its own.
    EXPECT_EQ(Read(three + I32(77), TDRUDClassInst(kDropValues, m_context, name, nullptr), &value, &behind), kNoErr);
    EXPECT_EQ(behind, 77);
    EXPECT_TRUE(value.IsDefaultDefaultOf(m_b));
    const TDR any = TDRUDClassInst::ConstructUltBaseClass();
    // C is loaded, so this option changes nothing for it. For Gone, the same option gives an error
    // where otherwise a placeholder would keep the bytes.
    EXPECT_EQ(Read(three, any, &value, nullptr, UDClassReader::kLoadedClassesOnly), kNoErr);
    EXPECT_EQ(Speeds(value), (std::vector<int32_t>{1, 0, 3}));
    EXPECT_EQ(Read(Record("Gone.jqclass", {kOne}, {I32(1)}), any, &value, nullptr, UDClassReader::kLoadedClassesOnly), kNotResolvedErr);
    value.Deflate(false);
}

// -- Values of former versions

// In its former versions, B's second field was a short integer, then a floating-point number.
class FormerClassData : public ClassDataTest {
protected:
    FormerClassData()
    {
        MutationRecord first, second, now;
        EXPECT_EQ(now.InitFromUDClass(m_b), kNoErr);
        // The first version has two fields, and the speed is the second of them.
        first.version = {0, 1, 0, 0}, first.type = TDRCluster(TDWCluster("data") << TDWInt16("old") << TDWInt16("speed"));
        second.version = {0, 2, 0, 0}, second.type = TDRCluster(TDWCluster("data") << TDWFloat64("speed"));
        // A recipe names, for each field, the field of the version before it that it comes from.
        // The second version takes its speed from field 1 of the first, and today's takes it from
        // field 0 of the second.
        second.recipe = {1};
        now.recipe = {0};
        // The parent is the same in all versions, so just B's own data have to be converted.
        first.parent = second.parent = now.parent;
        const auto history = std::make_shared<MutationHistory>();
        // The records go from the newest to the oldest.
        history->SetRecords({now, second, first}, {});
        m_b->HistoryCache().Set(m_b->GetIdentity(), history);
    }

    // B's level is two short integers: 1 for the old field and 0x2A, which is 42, for the speed.
    // It is as long as today's int32_t, so its length doesn't give it away: read without
    // conversion it would be 0x0001002A, or 65578.
    const std::string m_first = Record("C.jqclass", {kOne, {0, 1, 0, 0}, kOne}, {I32(1), std::string("\0\1\0\x2A", 4), I32(3)});
    // 0x4045000000000000 is 42.0 as a floating-point number of 64 bits.
    const std::string m_second = Record("C.jqclass", {kOne, {0, 2, 0, 0}, kOne}, {I32(1), std::string("\x40\x45\0\0\0\0\0\0", 8), I32(3)});
};

TEST_F(FormerClassData, IsBroughtUpToDate)
{
    // The first record has to go through both recipes, from the short integer to the
    // floating-point number and on to the int32_t, the second one through the last recipe alone.
    // Both arrive at 42, while the levels of A and C stay as they are.
    for (const std::string& bytes : {m_first, m_second}) {
        UDClassInstPtr value;
        EXPECT_EQ(Read(bytes, m_c->GetInstanceType(), &value), kNoErr);
        EXPECT_EQ(Speeds(value), (std::vector<int32_t>{1, 42, 3}));
        value.Deflate(false);
    }
}

TEST_F(FormerClassData, IsKnownToTheLibrary)
{
    ASSERT_EQ(StoreClassGenealogy(m_b), kNoErr);
    const std::string genealogy = m_b->GetLibrary()->Genealogy();
    // Gives the class a stored text and clears its cached history, so the history has to be made
    // anew from that text. Returns the number of its records, or 0 after an error. There must be
    // either an error or a history, never both or neither.
    const auto records = [&](OMUDClass* cls, const std::string& text) -> size_t {
        cls->GetLibrary()->SetGenealogy(text);
        cls->HistoryCache().Clear();
        const MgErr err = EnsureCurrentMutationHistory(cls);
        const auto history = cls->HistoryCache().Get();
        EXPECT_EQ(bool(err), !history);
        return history ? history->Records().size() : 0;
    };
    EXPECT_EQ(records(m_b, genealogy), 3u);
    UDClassInstPtr value;
    // The history now comes from the text and not from the fixture. The conversion shows that
    // types and recipes have survived the storing.
    EXPECT_EQ(Read(m_first, m_c->GetInstanceType(), &value), kNoErr);
    EXPECT_EQ(Speeds(value), (std::vector<int32_t>{1, 42, 3}));
    value.Deflate(false);
    EXPECT_EQ(records(m_a, genealogy), 1u) << "the history of another class was accepted";
    // Without a stored text, the history is just the record of the current version.
    EXPECT_EQ(records(m_b, ""), 1u);
    // A text that is there but can't be decoded is an error, unlike an empty one.
    EXPECT_EQ(records(m_b, "<String>\n<Name></Name>\n<Val>abc</Val>\n</String>\n"), 0u);
}

// Histories come from files, so they may be damaged.
TEST_F(FormerClassData, OfDamagedHistoriesDoesNoHarm)
{
    // The stored form is the identity of the class, then its history. Both are written here
    // without the text around them, so that the test can damage single bytes.
    const std::string bytes = FlatBytes([&](JQDataWriter& writer) {
        EXPECT_EQ(m_b->GetIdentity().Flatten(&writer, &m_b->GetIdentity()), kNoErr);
        EXPECT_EQ(m_b->HistoryCache().Get()->Write(writer), kNoErr);
    });
    // Wraps the bytes as the library keeps them: as binary text in a string, and that as XML. The
    // cache is cleared so that the next read has to use them. Whatever the history says, the value
    // has to end up as a C.
    const auto readWith = [&](const std::string& history) {
        fq::hyx::String text;
        fq::hyx::EncodeBinaryText(text, history.data(), history.size());
        AutoDSHandle<LStrHandle> string;
        fq::hyx::jq::StringToLStr(text, string.Slot());
        std::string xml;
        XMLDataWriter(&xml).WriteData(GetStringTD(), string.Slot());
        m_b->GetLibrary()->SetGenealogy(xml);
        m_b->HistoryCache().Clear();
        UDClassInstPtr value;
        const MgErr err = Read(m_first, m_c->GetInstanceType(), &value);
        EXPECT_EQ(value.GetClass(), m_c);
        value.Deflate(false);
        return err;
    };
    // The undamaged bytes have to work first. Otherwise the damaged ones might all fail because of
    // the wrapping and show nothing.
    EXPECT_EQ(readWith(bytes), kNoErr);
    for (size_t at = 0; at < bytes.size(); at++)
        for (const int change : {0x01, 0x80, 0xFF}) {
            std::string damaged = bytes;
            // Flips the lowest bit, the highest bit or all bits of one byte. That changes numbers
            // slightly, makes them very large or negative, or turns them around.
            damaged[at] ^= change;
            (void)readWith(damaged);
        }
}

// Each thread has its own values. The threads share the classes and their histories, which are made at the first use.
TEST_F(FormerClassData, AnyThreadReadsAndWritesValues)
{
    ASSERT_EQ(StoreClassGenealogy(m_b), kNoErr);
    // The history is in the library's text, but no longer in the cache, so the threads meet while
    // it is made for the first time.
    m_b->HistoryCache().Clear();
    // Is compared with the count at the end, to see that each value and copy was released.
    const int32_t values = m_c->InflationCount();
    std::atomic<int32_t> wrong = 0;
    const auto work = [&] {
        const TDR type = m_c->GetInstanceType();
        for (int round = 0; round < 100; round++) {
            UDClassInstPtr value, copy;
            // The comparisons stop at the first failure. 64 is the size of a record of C with
            // three full levels: 4 for the count, 12 for the name, 24 for the versions and three
            // times 8 for the levels.
            const bool isRight = !Read(round % 2 ? m_first : m_second, type, &value) && !UDClassInstPtr::Copy(value, &copy, nullptr) &&
                                 !UDClassInstPtr::NotEqual(value, copy) && Speeds(copy) == std::vector<int32_t>{1, 42, 3} && Written(type, copy).size() == 64;
            wrong += !isRight;
            value.Deflate(false);
            copy.Deflate(false);
            // Takes the history away while other threads may be using it. They have to keep what
            // they hold, and the next one that needs it makes it again.
            if (round % 10 == 0)
                m_b->HistoryCache().Clear();
        }
    };
    std::vector<std::unique_ptr<EngineThread>> threads;
    for (int i = 0; i < 4; i++)
        threads.push_back(std::make_unique<EngineThread>(work));
    // Destroys the threads before the results are looked at, as they still change wrong and the
    // number of values.
    threads.clear();
    EXPECT_EQ(wrong, 0);
    EXPECT_EQ(m_c->InflationCount(), values);
}

// Types remember their class. They must not use one that was unloaded, and have to find the one that is loaded after it.
TEST_F(ClassDataTest, IsReadWhileItsClassIsUnloadedAndLoadedAgain)
{
    const std::string stored = Record("C.jqclass", {kOne, kOne, kOne}, {I32(1), "", I32(3)});
    // This one type is used to the end, through all reloads. It was made for the first C, which is
    // gone after the first round.
    const TDR type = m_c->GetInstanceType();
    std::atomic<int32_t> reads = 0, wrong = 0;
    std::atomic<bool> isOver = false;
    const auto work = [&] {
        for (; !isOver; reads++) {
            UDClassInstPtr value;
            const MgErr err = Read(stored, type, &value);
            // While C is unloaded, a placeholder is a right answer, and its data are not numbers
            // that Speeds could read. With the class loaded, the speeds have to be right. An error
            // counts as wrong in both states.
            wrong += err || !(value.GetClass()->IsPlaceholder() || Speeds(value) == std::vector<int32_t>{1, 0, 3});
            (void)value.Deflate(false);
        }
    };
    // Waits for 20 more reads by any of the threads, so that reading goes on in each state of the
    // class. The main thread runs posted work meanwhile.
    const auto letThemRead = [&] {
        for (const int32_t before = reads; reads < before + 20;)
            (void)m_main.RunPosted();
    };
    {
        const EngineThread a(work), b(work), c(work);
        for (int32_t round = 0; round < 20; round++) {
            letThemRead();
            {
                // The operation covers just the unloading and ends with the block, before the
                // threads are given time to read without the class.
                const AutoCloseOperation closing(AutoCloseOperation::kDirect);
                (void)m_c->GetLibrary()->RemoveRecurse();
            }
            letThemRead();
            // The former pointer must not be used after the unloading, so the member is set anew
            // in each round.
            m_c = LoadClass("C.jqclass")->GetClass();
            UDClassInstPtr value;
            // Here the class is certainly loaded, so a placeholder would be wrong: the old type
            // has to find the new class.
            EXPECT_EQ(Read(stored, type, &value), kNoErr);
            EXPECT_EQ(value.GetClass(), m_c);
            (void)value.Deflate(false);
        }
        // Has to be set before the block ends, where the threads are destroyed: their loops run
        // until they see it.
        isOver = true;
    }
    EXPECT_EQ(wrong, 0);
}

// B was the child of two classes that have been deleted. Now its parent is A.
TEST_F(ClassDataTest, FollowsChangesOfTheAncestry)
{
    MutationRecord first, now;
    ASSERT_EQ(now.InitFromUDClass(m_b), kNoErr);
    // B's own data are the same in both versions, so only the levels above B change.
    now.recipe = {MutationRecord::kLayoutUnchanged};
    first.version = {0, 1, 0, 0}, first.type = now.type;
    first.parent = UltimateBaseClass()->GetIdentity();
    // Gives B a history in which the old version had other parents. The two numbers say how many
    // levels above B are new since then and how many of the stored ones are to be dropped.
    const auto read = [&](uint16_t added, uint16_t removed, const std::string& bytes) {
        first.parentLevelsAdded = added, first.parentLevelsRemoved = removed;
        const auto history = std::make_shared<MutationHistory>();
        history->SetRecords({now, first}, {});
        m_b->HistoryCache().Set(m_b->GetIdentity(), history);
        UDClassInstPtr value;
        int32_t behind = 0;
        EXPECT_EQ(Read(bytes + I32(77), m_c->GetInstanceType(), &value, &behind), kNoErr);
        EXPECT_EQ(behind, 77);
        const std::vector<int32_t> speeds = Speeds(value);
        value.Deflate(false);
        return speeds;
    };
    const LibVersion old = first.version;
    // In the old version nothing was above B. The record has the levels of B and C, and A's level
    // is added with its default: 0, 2, 3.
    EXPECT_EQ(read(1, 0, Record("C.jqclass", {kOne, old}, {I32(2), I32(3)})), (std::vector<int32_t>{0, 2, 3}));
    // Four levels are stored, beginning at the top. The two of the deleted classes are dropped and
    // one for A is added, which makes 4 - 2 + 1 = 3. Their contents would not even fit an int32_t,
    // so they must not be read as data of A.
    EXPECT_EQ(read(1, 2, Record("C.jqclass", {kOne, old, kTwo, kTwo}, {"gone", "gone, too", I32(2), I32(3)})), (std::vector<int32_t>{0, 2, 3}));
    // One level is stored above B, and with 0xFFFF it is dropped too, although the number is far
    // larger than what is there.
    EXPECT_EQ(read(1, 0xFFFF, Record("C.jqclass", {kOne, old, kTwo}, {"gone", I32(2), I32(3)})), (std::vector<int32_t>{0, 2, 3}));
}

// -- As XML

class ClassXMLTest : public ClassDataTest {
protected:
    std::string XML(const UDClassInstPtr& value) const
    {
        std::string text;
        XMLDataWriter(&text).WriteData(m_c->GetInstanceType(), &value);
        return text;
    }
    // Hides the Read of the base class, which takes a record in binary form. Tests that need that
    // one have to name its class.
    MgErr Read(const std::string& text, UDClassInstPtr* value) const
    {
        return CodeOf([&] { XMLDataReader(text, m_context).ReadData(m_c->GetInstanceType(), value); });
    }
};

TEST_F(ClassXMLTest, IsTheSameValue)
{
    // There are as many versions as levels. They begin with the class itself, while the clusters
    // below begin at the top.
    const std::string versions = "<Version>1.0.0.0</Version>\n<Version>1.0.0.0</Version>\n<Version>1.0.0.0</Version>\n";
    const auto level = [](const std::string& cls, const std::string& speed) {
        return "<Cluster>\n<Name>" + cls + "</Name>\n<NumElts>1</NumElts>\n<I32>\n<Name>speed</Name>\n<Val>" + speed + "</Val>\n</I32>\n</Cluster>\n";
    };
    UDClassInstPtr value = Value(m_c, {1, 0, 3}), read;
    const std::string text = XML(value);
    // B's level has its default, so its cluster is empty and has neither a name nor a number of
    // elements.
    EXPECT_EQ(text, "<Object>\n<Name></Name>\n<NumLevels>3</NumLevels>\n<Class>C.jqclass</Class>\n" + versions + level("A.jqclass", "1") +
                        "<Cluster>\n</Cluster>\n" + level("C.jqclass", "3") + "</Object>\n");
    EXPECT_EQ(Read(text, &read), kNoErr);
    EXPECT_EQ(Speeds(read), (std::vector<int32_t>{1, 0, 3}));
    value.PointToDefaultDefault(m_c);
    // As in the binary form, the shared default is a single version of zeros without levels,
    // whatever the class has.
    EXPECT_EQ(XML(value), "<Object>\n<Name></Name>\n<NumLevels>1</NumLevels>\n<Class>C.jqclass</Class>\n<Version>0.0.0.0</Version>\n</Object>\n");
    EXPECT_EQ(Read(XML(value), &read), kNoErr);
    EXPECT_EQ(Speeds(read), std::vector<int32_t>(3));
    // Without a destination the function just returns the length. The other text was written with
    // an empty name, so the difference is the name alone, and its less-than sign counts as four
    // characters when escaped: 6 instead of 3.
    EXPECT_EQ(OMUDClass::FlattenXML(nullptr, PStr("\3a<b"), &value), XML(value).size() + std::string("a&lt;b").size());
    value.Deflate(false);
    read.Deflate(false);
}

TEST_F(ClassXMLTest, SaysWhatIsWrong)
{
    const auto object = [](const std::string& cls, const std::string& version) {
        return "<Object>\n<Name>x</Name>\n<NumLevels>1</NumLevels>\n<Class>" + cls + "</Class>\n<Version>" + version + "</Version>\n</Object>\n";
    };
    // Empty parts of a version count as 0 as long as the three dots are there, but "1.2" has too
    // few parts. A number of levels that is empty means no class, which doesn't fit C, while one
    // that isn't a number is an error of the text.
    struct {
        std::string text;
        MgErr err;
    } const cases[] = {
        {object("C.jqclass", "0.0.0.0"), kNoErr},
        {object("C.jqclass", "0..0."), kNoErr},
        {object("C.jqclass", "1.2"), 1108},
        {object("C.jqclass", "1.0.x.0"), 1108},
        {object("C.jqclass", "2.0.0.0"), 1401},
        {object("Gone.jqclass", "1.0.0.0"), 1527},
        {"<Object>\n<Name>x</Name>\n<NumLevels/>\n</Object>\n", 1400},
        {"<Object>\n<Name>x</Name>\n<NumLevels>many</NumLevels>\n</Object>\n", 1108},
    };
    for (const auto& [text, err] : cases) {
        UDClassInstPtr value;
        value.PointToDefaultDefault(m_c);
        EXPECT_EQ(Read(text, &value), err) << text;
        // After each error the value is still one of C, which is what the type asks for.
        EXPECT_EQ(value.GetClass(), m_c) << text;
        value.Deflate(false);
    }
}

// -- Random and damaged records

TEST_F(ClassXMLTest, DamagedValuesDoNoHarm)
{
    // No speed is 0, so all three levels are stored with their data and can be damaged.
    UDClassInstPtr value = Value(m_c, {1, 2, 3});
    const std::string text = XML(value), bytes = Written(m_c->GetInstanceType(), value);
    value.Deflate(false);
    // Is counted after the value has been released, so the same number has to be there at the end.
    const int32_t values = m_c->InflationCount();
    // Cuts the text off at the place, or sets one byte to 0 or 0xFF, or flips one bit. The shift
    // comes before the exclusive or, and the bit depends on the place: at 10 it is bit 2, so the
    // byte changes by 4.
    const auto damage = [](std::string whole, size_t at, int how) {
        if (how == 0)
            return whole.substr(0, at);
        whole[at] = how == 1 ? 0 : how == 2 ? 0xFF : whole[at] ^ 1 << at % 8;
        return whole;
    };
    for (int how = 0; how < 4; how++) {
        for (size_t at = 0; at < bytes.size(); at++) {
            (void)ClassDataTest::Read(damage(bytes, at, how), m_c->GetInstanceType(), &value);
            ASSERT_TRUE(value.GetClass()) << at;
            // Is released after each attempt, so every record is read into an empty datum and the
            // count below shows any value that was made on the way and forgotten.
            value.Deflate(false);
        }
        for (size_t at = 0; at < text.size(); at++) {
            (void)Read(damage(text, at, how), &value);
            value.Deflate(false);
        }
    }
    EXPECT_EQ(m_c->InflationCount(), values);
}

}  // namespace
