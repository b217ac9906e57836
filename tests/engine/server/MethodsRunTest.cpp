// Clients set the values of a unit, run it and read its results, in the whole engine. The test's thread is the main loop.
#include "engine/support/Families.h"
#include "engine/support/RunningEngine.h"
#include "files/manager/FileManager.h"
#include "files/resources/ResourceManager.h"
#include "loading/TypeListResources.h"
#include "loading/TypeResources.h"
#include "panels/serving/ServedUnits.h"
#include "panels/units/UnitReload.h"
#include "platform/Clock.h"
#include "server/AsyncRef.h"
#include "server/methods/PanelValues.h"
#include "server/posted/PostedRefs.h"
#include "server/properties/ValueCell.h"
#include "server/refs/KQRef.h"
#include "types/catalogue/BuiltInTDs.h"
#include "support/ClassFiles.h"
#include "support/PackedFile.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/JqVariant.h"
#include "types/flat/FlatWriter.h"
#include "types/kinds/containers/TDFunction.h"
#include "units/graph/KQToKQLinkRef.h"
#include "units/KQFactory.h"
#include "units/NewUnits.h"
#include "units/testset/TestSet.h"
#include <fstream>
#include <functional>
#include <tuple>

namespace {

// Drives a loaded unit, and the application around it, through calls by method number whose
// arguments are bare addresses, and checks results, error codes and messages. Call, Set and Get go
// to whichever unit m_ref stands for, at first sum.kq, while CallApp goes to the application. Both
// ways write into the same m_outcome, so its message and async reference belong to the latest
// call. A test that swaps another unit's reference into m_ref must swap the old one back, since
// the clean-up releases m_ref together with sum.kq.
constexpr int32_t kRun = 1003, kAbort = 1004, kWriteFlat = 1009, kReadFlat = 1010, kSetTag = 1037, kGetTag = 1038, kWrite = 1051, kRead = 1052,
                  kReadAll = 1053;

class MethodsRun : public RunningEngine {
protected:
    void SetUp() override
    {
        RunningEngine::SetUp();
        m_unit = Load("sum.kq");
        ASSERT_EQ(KQRefGetByPtr(m_unit, &m_ref, kKQRefTrusted, m_outcome.errorText, nullptr), kNoErr);
    }
    void TearDown() override
    {
        // The unit is still needed when its reference is gone, so it's kept from being purged
        // during the release.
        m_unit->SetPurgeability(false);
        EXPECT_EQ(KQRefRelease(m_ref), kNoErr);
        m_unit->SetPurgeability(true);
        RemoveUnit(m_unit);
        RunningEngine::TearDown();
    }

    // Each place is the address of a caller's value, or null.
    MgErr Call(int32_t method, std::vector<void*> places, MethAsyncRef** async = nullptr)
    {
        // Only the addresses are filled in, and void* hides their types from the compiler, so the
        // order and type of the places must fit the method.
        std::vector<JQObjParamRec> parameters(places.size());
        for (size_t i = 0; i < places.size(); i++)
            parameters[i].data = places[i];
        const MgErr err = KQRefDoMethod(m_ref, {.method = method, .count = int32_t(places.size()), .parameters = parameters.data(), .caller = kLocalCaller},
                                        &m_outcome);
        if (async)
            *async = m_outcome.async;
        return err;
    }
    MgErr CallApp(int32_t method, std::span<JQObjParamRec> parameters)
    {
        const JQMethCallRec call{.method = method, .count = int32_t(parameters.size()), .parameters = parameters.data(), .caller = kLocalCaller};
        return JQAppRefDoMethod(GetMyComputerJQContext()->GetImportedHandle(), call, &m_outcome);
    }
    // Streamed behind an EXPECT, this is evaluated only after the check has failed, so it gives
    // the message of that very call.
    std::string Text() const { return StdStringFromPStr(m_outcome.errorText); }

    MgErr Set(const char* name, int32_t value)
    {
        JqVariant variant;
        // A variant travels as a pointer, so its place is the address of that pointer, not of the
        // variant.
        JqVariant* slot = &variant;
        EXPECT_EQ(variant.SetContents(&value, GetiL()), kNoErr);
        // Place 0 is for a result, which a write doesn't have; the name follows in place 1 and the
        // variant in place 2.
        return WithText(name, [&](LStrHandle& text) { return Call(kWrite, {nullptr, &text, &slot}); });
    }
    int32_t Get(const char* name)
    {
        JqVariant variant;
        // The slot already points to a variant, so the method fills this one and nothing has to be
        // deleted. With a null slot the engine makes a variant that the caller deletes.
        JqVariant* slot = &variant;
        int32_t value = -1;
        EXPECT_EQ(WithText(name, [&](LStrHandle& text) { return Call(kRead, {&slot, &text}); }), kNoErr) << Text();
        EXPECT_EQ(variant.GetI32(&value), kNoErr);
        return value;
    }
    // Lends the work a handle with the name and disposes of it afterwards, so the work must not
    // keep it. It's passed by reference because the methods take the handle's address.
    static MgErr WithText(const char* text, const std::function<MgErr(LStrHandle&)>& work)
    {
        LStrHandle handle = nullptr;
        ValueCell(&handle).PutText(std::string_view(text));
        const MgErr err = work(handle);
        DSDisposeHandle(handle);
        return err;
    }

    Gexon* m_unit = nullptr;
    uint32_t m_ref = 0;
    MethodOutcome m_outcome;
};

TEST_F(MethodsRun, ValuesGoInAndComeOut)
{
    EXPECT_EQ(Set("left", 30), kNoErr) << Text();
    EXPECT_EQ(Set("right", 12), kNoErr) << Text();
    bool ended = false;
    MethAsyncRef* run = nullptr;
    ASSERT_EQ(Call(kRun, {nullptr}, &run), kInProgressErr) << Text();
    // Setting the callback after the call isn't too late: the end is reported in the main loop,
    // which this thread doesn't turn before RunUntil.
    run->uDat = &ended;
    run->cbak = [](MethAsyncRef* ref, void* done) {
        EXPECT_EQ(ref->err, kNoErr);
        *static_cast<bool*>(done) = true;
    };
    RunUntil([&] { return ended; });
    EXPECT_EQ(Get("total"), 42);
    EXPECT_EQ(Call(kAbort, {nullptr}), 1000) << "a unit that has ended was stopped";

    LStrHandle data = nullptr;
    UHandle type = nullptr;
    EXPECT_EQ(WithText("left", [&](LStrHandle& text) { return Call(kReadFlat, {&data, &text, &type}); }), kNoErr);
    // The flat number is big-endian, and \36 is octal for 30, the value of left. The length is
    // given because the text would otherwise end at its first zero byte.
    EXPECT_EQ(TextOf(data), std::string_view("\0\0\0\36", 4));
    // Type and data go back as they came from left, but under the name right, whose 12 becomes 30.
    EXPECT_EQ(WithText("right", [&](LStrHandle& text) { return Call(kWriteFlat, {nullptr, &text, &type, &data}); }), kNoErr) << Text();
    EXPECT_EQ(Get("right"), 30);
    DSDisposeHandle(data), DSDisposeHandle(type);
}

// The bytes of a flattened number aren't those of a variant.
TEST_F(MethodsRun, FlatNumbersAreNoVariants)
{
    LStrHandle data = nullptr;
    UHandle type = nullptr;
    ASSERT_EQ(WithText("left", [&](LStrHandle& text) { return Call(kReadFlat, {&data, &text, &type}); }), kNoErr);
    Gexon* const values = Load("values.kq");
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPtr(values, &ref, kKQRefTrusted, m_outcome.errorText, nullptr), kNoErr);
    // From here on Call asks values.kq, while ref keeps the fixture's reference until the second
    // swap.
    std::swap(ref, m_ref);
    // found is a variant, and a number's type descriptor doesn't match it, so the write is refused
    // rather than converted.
    EXPECT_EQ(WithText("found", [&](LStrHandle& text) { return Call(kWriteFlat, {nullptr, &text, &type, &data}); }), kArgErr);
    EXPECT_EQ(Text(), "\"found\" type descriptor does not match");
    // Reads found into the same two handles, which replaces the number's type and bytes by those
    // of a variant, so the same write then succeeds.
    EXPECT_EQ(WithText("found", [&](LStrHandle& text) { return Call(kReadFlat, {&data, &text, &type}); }), kNoErr);
    EXPECT_EQ(WithText("found", [&](LStrHandle& text) { return Call(kWriteFlat, {nullptr, &text, &type, &data}); }), kNoErr) << Text();
    std::swap(ref, m_ref);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    DSDisposeHandle(data), DSDisposeHandle(type);
}

// Values without a place on the connector pane have names, too.
TEST_F(MethodsRun, EachValueHasAName)
{
    Gexon* const wide = Load("wide.kq");
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPtr(wide, &ref, kKQRefTrusted, m_outcome.errorText, nullptr), kNoErr);
    std::swap(ref, m_ref);
    EXPECT_EQ(Set("v0", 1), kNoErr) << Text();
    EXPECT_EQ(Set("v129", 42), kNoErr) << Text();
    RunToEnd(wide);
    // The 42 given to v129 comes out at last, and v0 still has its 1, so neither name has led to
    // the other's value.
    EXPECT_EQ(Get("last"), 42);
    EXPECT_EQ(Get("v0"), 1);
    std::swap(ref, m_ref);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
}

// Empty variants can be written, too, and a variant that was read is written back unchanged.
TEST_F(MethodsRun, VariantsGoIntoWhatHoldsThem)
{
    Gexon* const values = Load("values.kq");
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPtr(values, &ref, kKQRefTrusted, m_outcome.errorText, nullptr), kNoErr);
    std::swap(ref, m_ref);
    JqVariant *none = nullptr, *found = nullptr;
    const auto read = [&](LStrHandle& text) { return Call(kRead, {&found, &text}); };
    EXPECT_EQ(Set("found", 7), kNoErr) << Text();
    EXPECT_EQ(WithText("found", read), kNoErr) << Text();
    // The depth before the round trip. A write that wrapped the variant into one more would make
    // the second count larger.
    const int32_t levels = found->GetLevels();
    EXPECT_EQ(WithText("found", [&](LStrHandle& text) { return Call(kWrite, {nullptr, &text, &found}); }), kNoErr) << Text();
    EXPECT_EQ(WithText("found", read), kNoErr) << Text();
    EXPECT_EQ(found->GetLevels(), levels);
    EXPECT_EQ(Get("found"), 7);

    // &none is the address of a null variant, which is an empty value. A null place would mean an
    // argument that was left out.
    EXPECT_EQ(WithText("found", [&](LStrHandle& text) { return Call(kWrite, {nullptr, &text, &none}); }), kNoErr) << Text();
    EXPECT_EQ(WithText("found", read), kNoErr) << Text();
    // The value of found is itself a variant, so its data are a JqVariant*, which is null for the
    // empty one.
    EXPECT_EQ(*static_cast<JqVariant**>(found->GetData()), nullptr);
    delete found;
    std::swap(ref, m_ref);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    // m_ref is sum.kq again, whose left is a number, so an empty variant doesn't fit.
    EXPECT_EQ(WithText("left", [&](LStrHandle& text) { return Call(kWrite, {nullptr, &text, &none}); }), kArgErr);
    EXPECT_EQ(Text(), "\"left\" type descriptor does not match");
}

// A program runs a unit and waits for its end. When the program is stopped, the unit is stopped, too.
TEST_F(MethodsRun, AUnitThatRunsForAMonthEndsWithWhoWaitsForIt)
{
    // 30 days in milliseconds are 2,592,000,000, which fits into 32 bits only without a sign; the
    // u makes the last multiplication unsigned.
    constexpr uint32_t kMonth = 30 * 86400 * 1000u;
    Gexon* const endless = Load("endless.kq");
    uint32_t ref = 0;
    JQObjParamRec result;
    ASSERT_EQ(KQRefGetByPtr(endless, &ref, kKQRefTrusted, nullptr, nullptr), kNoErr);
    ASSERT_EQ(KQRefDoMethod(ref, {.method = kRun, .count = 1, .parameters = &result, .caller = kLocalCaller}, &m_outcome), kInProgressErr);
    MethAsyncRef* const run = m_outcome.async;
    AdvanceClock(kMonth);
    EXPECT_TRUE(IsActive(endless));
    // The cookie is noted before the kill, because the request may be gone afterwards and run
    // can't be used to look for it.
    const uint32_t request = run->GetCookie();
    EXPECT_EQ(KillJQObjAsyncRef(run), kNoErr);
    RunUntil([=] { return !IsActive(endless); });
    EXPECT_FALSE(AsyncRef::FindByCookie(request)) << "the cancelled request still exists";
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
}

TEST_F(MethodsRun, WhatIsNotThereIsNamed)
{
    EXPECT_EQ(Set("middle", 1), kArgErr);
    EXPECT_EQ(Text(), "\"middle\" not found");
    EXPECT_EQ(Set("", 1), kArgErr);
    EXPECT_EQ(Text(), "no name provided");
    EXPECT_EQ(Call(999, {nullptr}), 1036);
    EXPECT_EQ(Call(1181, {nullptr}), 1036);
    EXPECT_EQ(Call(1042, {nullptr}), kNoErr);
    EXPECT_EQ(Call(1000, {nullptr}), kNotInThisSystemErr);
}

TEST_F(MethodsRun, IconsComeFromTheUnitsFile)
{
    // One byte per pixel, as the icon has a depth of 8 bits: 32 * 32 makes 1024 bytes.
    constexpr int32_t kIcons = 1057, kPixels = 32 * 32;
    const PathRef path("/c/sum.kq", PathRef::kStringUnix);
    int32_t file = 0;
    ASSERT_EQ(ROpenFile(&path, kFMReadWrite, &file, nullptr, nullptr), kNoErr);
    UHandle icon = DSNewHClr(kPixels);
    (*icon)[5] = 0x77;
    ASSERT_EQ(RAdd(icon, file, MakeQuadChar("icl8"), 0, nullptr), kNoErr);
    RCloseFile(file);
    ImageRec colours{}, sixteen{};
    // The method gets a bare address to fill, so ImageRec must be as large as the type descriptor
    // says, or the call could write past it.
    EXPECT_EQ(size_t(GetImageDataTD().DataSize()), sizeof colours);
    EXPECT_EQ(Call(kIcons, {nullptr, &colours}), kNoErr);
    ASSERT_TRUE(colours.image);
    EXPECT_EQ(colours.depth, 8);
    // The image is an array with a 4-byte count in front, so pixel 5 is at byte 9.
    EXPECT_EQ((*colours.image)[4 + 5], 0x77);
    EXPECT_NE(Call(kIcons, {nullptr, &colours, &sixteen}), kNoErr) << "a missing icon was returned";
    EXPECT_FALSE(sixteen.image);
    (void)GetImageDataTD().DeflateDatum(&colours, true);
}

TEST_F(MethodsRun, UnitsTravelAsBytes)
{
    constexpr int32_t kImage = 1050;
    LStrHandle bytes = nullptr;
    int32_t otherSystem = 3;
    // The copy gets a path of its own, since sum.kq is still loaded under its former one.
    const PathRef path("/c/copy.kq", PathRef::kStringUnix);
    Gexon* copy = nullptr;
    EXPECT_EQ(Call(kImage, {nullptr, &bytes, nullptr, &otherSystem}), kMemErr);
    ASSERT_EQ(Call(kImage, {nullptr, &bytes}), kNoErr);
    ASSERT_EQ(LoadKQFromFlatData(GetMyComputerJQContext(), bytes, nullptr, &path, nullptr, &copy), kNoErr) << Lines();
    ASSERT_TRUE(copy);
    EXPECT_NE(copy, m_unit);
    RunToEnd(copy);
    RemoveUnit(copy);
    DSDisposeHandle(bytes);
}

TEST_F(MethodsRun, ProjectsTellTheirVersion)
{
    // The stream is a temporary, so the file is written and closed at the end of this statement,
    // before the engine reads it.
    std::ofstream(RootFolder() + "/c/new.jqproj") << "<?xml version='1.0'?>\n<Project Type=\"Project\" JQVersion=\"12008000\"/>\n";
    PathRef file("/c/new.jqproj", PathRef::kStringUnix);
    Path path = &file;
    LStrHandle text = nullptr;
    uint32_t version = 0;
    JQObjParamRec parameters[3];
    parameters[0].data = &text, parameters[1].data = &path, parameters[2].data = &version;
    EXPECT_EQ(CallApp(2158, parameters), kNoErr);
    // The digits of JQVersion are taken as hexadecimal. The leading 12 is the major version and
    // the 0 after it the minor one, which gives the text 12.0.
    EXPECT_EQ(version, 0x12008000u);
    EXPECT_EQ(TextOf(text), "12.0");
    DSDisposeHandle(text);
    file = PathRef("/c/none.jqproj", PathRef::kStringUnix);
    EXPECT_EQ(CallApp(2388, parameters), kNotFoundErr);
    EXPECT_EQ(CallApp(2019, {}), kNoErr) << "disconnecting must succeed if no host is connected";
}

// A few bytes can declare a type of text that always takes 256 MB.
TEST_F(MethodsRun, TypesOfClientsTakeNoMoreMemoryThanTheirDataNeed)
{
    constexpr int32_t kConvertOldData = 2018;
    constexpr uint8_t kLongText[] = {0, 0, 0, 4, 0, 8, 0, 0x30, 0x90, 0, 0, 0};
    UHandle type = nullptr, newType = nullptr;
    LStrHandle data = nullptr, newData = nullptr;
    ASSERT_EQ(DSCopyBlockToHandle(&type, kLongText, sizeof kLongText), kNoErr);
    ValueCell(&data).PutText("text");
    void* const places[] = {nullptr, nullptr, &type, &data, &newType, &newData};
    JQObjParamRec parameters[6];
    for (size_t i = 0; i < std::size(places); i++)
        parameters[i].data = places[i];
    EXPECT_EQ(CallApp(kConvertOldData, parameters), kMemErr);
    DSDisposeHandle(type), DSDisposeHandle(data);
}

TEST_F(MethodsRun, GroupsAreInputsOrOutputs)
{
    // These structs mirror what the method returns, an array of pairs with its count in front. The
    // compiler's padding after count has to match the engine's layout.
    struct Entry {
        LStrHandle name;
        JqVariant* value;
    };
    struct Entries {
        int32_t count;
        Entry entries[2];
    };
    for (uint8_t outputs : {0, 1}) {
        // Null in each round, because the method makes the array; DeflateDatum then frees it with
        // the names and variants in it.
        Entries** values = nullptr;
        ASSERT_EQ(Call(kReadAll, {&values, &outputs}), kNoErr);
        EXPECT_EQ((*values)->count, 2);
        EXPECT_EQ(TextOf((*values)->entries[0].name), outputs ? "total" : "left");
        (void)GetJqGetAllCtrlValsVariant1DTD().DeflateDatum(&values, true);
    }
}

TEST_F(MethodsRun, TagsStayWithTheUnit)
{
    int32_t number = 7, read = 0;
    // found and flag start with the opposite of what the first call should write, and so does
    // stored for the second, so a call that writes nothing is noticed.
    uint8_t stored = 0, found = 1, flag = 1;
    JqVariant given, taken;
    JqVariant *in = &given, *out = nullptr;
    ASSERT_EQ(given.SetContents(&number, GetiL()), kNoErr);
    EXPECT_EQ(WithText("tag", [&](LStrHandle& text) { return Call(kGetTag, {&found, &text, &flag, &out}); }), kNoErr);
    EXPECT_EQ(found + flag, 0);
    EXPECT_EQ(WithText("tag", [&](LStrHandle& text) { return Call(kSetTag, {&stored, &text, &in, &stored}); }), kNoErr);
    EXPECT_EQ(stored, 1);
    EXPECT_EQ(WithText("tag", [&](LStrHandle& text) { return Call(kGetTag, {&found, &text, &flag, &out}); }), kNoErr);
    ASSERT_EQ(found, 1);
    EXPECT_EQ(out->GetI32(&read), kNoErr);
    EXPECT_EQ(read, 7);

    number = 8;
    // Reuses given for the new value. The tag's 7 must survive this, so the unit has to hold a
    // copy of its own.
    ASSERT_EQ(given.SetContents(&number, GetiL()), kNoErr);
    EXPECT_EQ(WithText("tag", [&](LStrHandle& text) { return Call(kSetTag, {&stored, &text, &in, &flag, &out}); }), kNoErr);
    ASSERT_TRUE(out);
    EXPECT_EQ(out->GetI32(&read), kNoErr);
    EXPECT_EQ(read, 7) << "setting a tag must return its former value";
    delete out;
}

class NeedsOfUnits : public MethodsRun {
protected:
    // The numbers are positions in the method's list of arguments, from 3 to 11, and index the
    // places in Needed. Even an enumerator that no test uses keeps those after it in position.
    enum Option { kRecursive = 3, kStaticCalls, kClassMethods, kMissing, kStandardUnits, kOriginals, kPolymorphicUnits, kGlobals, kControls };
    using Names = std::vector<std::string>;

    // Makes the fixture's reference one to this unit, until the test ends.
    void Ask(Gexon* unit)
    {
        // The unit loses its reference here but has to outlive the test, as TearDown opens a new
        // one to it.
        m_unit->SetPurgeability(false);
        EXPECT_EQ(KQRefRelease(m_ref), kNoErr);
        ASSERT_EQ(KQRefGetByPtr(unit, &m_ref, kKQRefTrusted, m_outcome.errorText, nullptr), kNoErr);
    }
    void TearDown() override
    {
        // m_ref stands for the unit of Ask, so that one is released first. sum.kq becomes
        // purgeable only when a new reference holds it, and the base class then finds what its
        // SetUp left.
        EXPECT_EQ(KQRefRelease(m_ref), kNoErr);
        ASSERT_EQ(KQRefGetByPtr(m_unit, &m_ref, kKQRefTrusted, m_outcome.errorText, nullptr), kNoErr);
        m_unit->SetPurgeability(true);
        MethodsRun::TearDown();
    }
    // Arguments that the caller leaves out have their defaults.
    Names Needed(Option option, uint8_t value)
    {
        constexpr int32_t kDependencies = 1146;
        LStrArrayHandle names = nullptr;
        // All 14 places are null, and so left out, except the one for the names and the single
        // option under test.
        std::vector<void*> places(14);
        places[1] = &names;
        places[option] = &value;
        EXPECT_EQ(Call(kDependencies, places), kNoErr) << Text();
        Names texts;
        for (int32_t i = 0; names && i < (*names)->count; i++)
            texts.emplace_back(TextOf((*names)->elements[i]));
        EXPECT_EQ(LStrArrayResize(&names, 0), kNoErr);
        return texts;
    }
    // Adds a unit of that kind, which the unit of the reference names without calling it.
    void Name(const char* name, KQTypes kind)
    {
        const PathRef path(std::string("/c/") + name, PathRef::kStringUnix);
        const LinkIdentity identity = LinkIdentity::LinkIdentityFromPath(&path, GetMyComputerJQContext());
        Gexon* const unit = CreateKQOfKind(kind, identity, nullptr);
        MgErr err = kNoErr;
        (void)CreateKQLinkObj(&err, nullptr, unit, kKQLinkObjType, identity, false);
        EXPECT_EQ(err, kNoErr);
        AddKQToTestSet(unit);
        // The reference starts at the unit behind m_ref, so Ask must have been called before.
        auto* const ref = new KQToStaticKQLinkRef(identity, static_cast<KQLinkObj*>(UnitOfRefnum(m_ref)->m_linkObj), TDR(), {}, KQToStaticKQLinkRef::kOnlyNamed);
        EXPECT_EQ(LinkRef::CompleteCreation(ref, nullptr, false), kNoErr);
    }
};

TEST_F(NeedsOfUnits, AreThoseThatTheyCall)
{
    Ask(Load("sumtwice.kq"));
    const Names sum = {"sum.kq"}, none;
    // sum.kq is called directly, so it's found without recursion. It's of the standard kind, so
    // leaving that kind out leaves none.
    EXPECT_EQ(Needed(kRecursive, false), sum);
    EXPECT_EQ(Needed(kClassMethods, true), sum);
    EXPECT_EQ(Needed(kMissing, false), sum);
    EXPECT_EQ(Needed(kStandardUnits, false), none);
}

TEST_F(NeedsOfUnits, CanBeAskedForByTheirKind)
{
    Place("tally.kq");
    Place("pooltally.kq");
    Ask(Load("tallies.kq"));
    Name("levels.kq", kGlobalKQ);
    Name("speed.ctl", kControlKQ);
    Name("sum2.kq", kStandardKQ);
    // Each case lists the names that stay if one option is false. They're compared in order, so
    // the lists are alphabetical. Without static calls, for example, levels.kq, speed.ctl and
    // sum2.kq go, the three that Name has linked.
    const struct {
        Option leftOut;
        Names rest;
    } cases[] = {
        {kRecursive, {"levels.kq", "pooltally.kq", "speed.ctl", "sum2.kq", "tally.kq"}},
        {kStaticCalls, {"pooltally.kq", "tally.kq"}},
        {kStandardUnits, {"levels.kq", "speed.ctl"}},
        {kOriginals, {"levels.kq", "pooltally.kq", "speed.ctl", "sum2.kq", "tally.kq"}},  // clones have the names of their originals
        {kGlobals, {"pooltally.kq", "speed.ctl", "sum2.kq", "tally.kq"}},
        {kControls, {"levels.kq", "pooltally.kq", "sum2.kq", "tally.kq"}},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Needed(c.leftOut, false), c.rest) << c.leftOut;
        // With true, each option must give the first case's full list, so only false takes names
        // away.
        EXPECT_EQ(Needed(c.leftOut, true), cases[0].rest) << c.leftOut;
    }
}

TEST_F(NeedsOfUnits, IncludeClonesTheirOriginalsOrBoth)
{
    Place("tally.kq");
    Place("pooltally.kq");
    Gexon* const program = Load("tallies.kq");
    Ask(program);
    // Before a run the clones go by the names of their originals, as the test above shows. After
    // it they're listed with :1 and :2.
    RunToEnd(program);
    const Names clones = {"pooltally.kq", "tally.kq:1", "tally.kq:2"}, originals = {"pooltally.kq", "tally.kq"};
    const Names both = {"pooltally.kq", "tally.kq", "tally.kq:1", "tally.kq:2"};
    EXPECT_EQ(Needed(kOriginals, 0), clones);
    EXPECT_EQ(Needed(kOriginals, 1), originals);
    EXPECT_EQ(Needed(kOriginals, 2), both);
    EXPECT_EQ(Needed(kOriginals, 255), originals) << "a Boolean stands for the originals";
}

TEST_F(NeedsOfUnits, IncludeTheMethodsOfTheirObjects)
{
    SetMeaningsOfClassFiles();
    const Family family = {{"Shape", {.methods = {{"area", {.number = 1}}}}}, {"Circle", {.parent = "Shape", .methods = {{"area", {.number = 2}}}}}};
    WriteClasses(family);
    WriteProgram(family, "both.kq", {{{"Shape", "Circle", "area"}, {"Shape", "Shape", "area"}}});
    MgErr err = kNoErr;
    Ask(LoadUnitAt("/c/both.kq", GetMyComputerJQContext(), &err));
    // For the value 1 only Shape's method counts, while 2 adds that of Circle, which overrides it
    // and could run in its place.
    const Names nearest = {"Shape.jqclass:area.kq"}, all = {"Circle.jqclass:area.kq", "Shape.jqclass:area.kq"};
    EXPECT_EQ(Needed(kClassMethods, 0), Names());
    EXPECT_EQ(Needed(kClassMethods, 1), nearest);
    EXPECT_EQ(Needed(kClassMethods, 2), all);
    EXPECT_EQ(Needed(kClassMethods, 255), nearest) << "a Boolean stands for the methods that are called";
}

// Old versions described the pane by a record of another name and form.
TEST_F(MethodsRun, FilesOfOldVersionsTellTheSameOfAUnitsPane)
{
    constexpr int32_t kOldSignature = 2107, kSignature = 2143, kType = 2330;
    const std::string now = PackedFile::BytesOf(std::string(UNIT_FILES) + "/sum.kq");
    PackedFile::Put("/c/now.kq", now);
    PackedFile::Put("/c/old.kq", PackedFile::Changed(now, [this](int32_t file) {
        constexpr QuadChar kHeader = MakeQuadChar("JQSR");
        constexpr uint32_t kLastOld = 0x08002170;
        const std::string header = PackedFile::Take(file, kHeader);
        // The version is in the first four bytes, so these are replaced by the old one, in this
        // machine's byte order; the rest and the length stay.
        PackedFile::AddResource(file, kHeader, 0, std::string(reinterpret_cast<const char*>(&kLastOld), sizeof kLastOld) + header.substr(sizeof kLastOld));
        (void)PackedFile::Take(file, kConnectorPaneResource);
        (void)PackedFile::Take(file, kSrcTypesResource);
        // Size and contents have to be made for the same version, or the buffer wouldn't fit. With
        // both newer records taken out, this one is left to describe the pane.
        std::string pane(TDIterReadWrite::FlatTDSize(m_unit->GetCPTM(), kLastOld), '\0');
        ASSERT_TRUE(TDIterReadWrite::FlattenTDInto(pane.data(), m_unit->GetCPTM(), kLastOld));
        PackedFile::AddResource(file, MakeQuadChar("CPTM"), 0, pane);
    }));
    const auto ask = [this](int32_t method, const char* place, void* answer) {
        PathRef file(place, PathRef::kStringUnix);
        Path path = &file;
        JQObjParamRec parameters[3];
        // What answer points to depends on the method: a number for the signatures, a pointer to a
        // variant for the type.
        parameters[1].data = &path, parameters[2].data = answer;
        EXPECT_EQ(CallApp(method, parameters), kNoErr) << method << place << Text();
    };
    for (const int32_t method : {kOldSignature, kSignature}) {
        // The start values differ, so two calls that write nothing don't pass as equal.
        uint32_t old = 0, current = 1;
        ask(method, "/c/old.kq", &old);
        ask(method, "/c/now.kq", &current);
        EXPECT_EQ(old, current) << method;
    }
    JqVariant* type = nullptr;
    ask(kType, "/c/old.kq", &type);
    ASSERT_TRUE(type);
    EXPECT_EQ(TDRFunction(type->GetType()).GetNumElts(), TDRFunction(m_unit->GetCPTM()).GetNumElts());
    delete type;
}

TEST_F(MethodsRun, UnitsAndTheirFilesTellBothSignatures)
{
    constexpr QuadChar kHeader = MakeQuadChar("JQSR");
    const std::string first(16, '1'), second(16, '2');
    PackedFile::Put("/c/signed.kq", PackedFile::Changed(PackedFile::BytesOf(std::string(UNIT_FILES) + "/sum.kq"), [&](int32_t file) {
        const std::string header = PackedFile::Take(file, kHeader);
        // The signatures cover bytes 52 to 67 and 80 to 95, so they don't overlap, and the header
        // keeps its length.
        PackedFile::AddResource(file, kHeader, 0, std::string(header).replace(0x34, 16, first).replace(0x50, 16, second));
    }));
    PathRef file("/c/signed.kq", PathRef::kStringUnix);
    Path path = &file;
    LStrHandle text = nullptr;
    JQObjParamRec parameters[2];
    parameters[0].data = &text, parameters[1].data = &path;
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &file, {.options = kKQRefTrusted}, &ref), kNoErr);
    // Each round gets one signature twice, from the file by the application's method and from the
    // unit as a property.
    for (const auto& [method, property, expected] : {std::tuple(2184, 576u, first), {2183, 617u, second}}) {
        EXPECT_EQ(CallApp(method, parameters), kNoErr) << Text();
        EXPECT_EQ(TextOf(text), expected) << method;
        // Emptied in between, so the first answer can't pass for the second one.
        ValueCell(&text).PutText("");
        JQObjParamRec entry{.flags = kParamIsRead, .id = property, .type = GetStringTD(), .data = &text};
        VectorOutcome outcome;
        EXPECT_EQ(KQRefAttrVector(ref, {{&entry, 1}, kLocalCaller}, &outcome), kNoErr);
        EXPECT_EQ(TextOf(text), expected) << "the unit has another signature than its file";
    }
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    DSDisposeHandle(text);
}

}  // namespace
