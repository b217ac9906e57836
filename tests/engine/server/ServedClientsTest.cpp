// Short sequences that any client can send: it opens applications and units, sets them up, and uses what it was given.
#include "engine/support/RunningEngine.h"
#include "loading/KQFileFacts.h"
#include "server/JQTargetRef.h"
#include "server/members/Members.h"
#include "server/properties/ValueCell.h"
#include "server/refs/KQRef.h"
#include "server/running/RunKQMethod.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "types/kinds/TestDatum.h"
#include <fstream>

namespace {

class TextValue {
public:
    explicit TextValue(std::string_view text = "") { ValueCell(&m_text).PutText(text); }
    ~TextValue() { DSDisposeHandle(m_text); }
    TextValue(const TextValue&) = delete;
    TextValue& operator=(const TextValue&) = delete;
    void* Place() { return &m_text; }
    std::string_view Get() const { return TextOf(m_text); }

private:
    LStrHandle m_text = nullptr;
};

class ServedClients : public RunningEngine {
protected:
    using RunningEngine::RunningEngine;

    void SetUp() override
    {
        RunningEngine::SetUp();
        m_apps = gAppRefJar.Size();
    }
    // Checks that everything opened has been closed.
    void TearDown() override
    {
        RunUntil([] { return !gKQRefJar.Size(); });
        EXPECT_EQ(gAppRefJar.Size(), m_apps);
        RunningEngine::TearDown();
    }

    static std::vector<JQObjParamRec> Entries(const std::vector<void*>& places)
    {
        std::vector<JQObjParamRec> entries(places.size());
        for (size_t i = 0; i < places.size(); i++)
            entries[i].data = places[i];
        return entries;
    }
    // Each place is the address of a client's value, or null.
    static MgErr AskApp(int32_t method, const std::vector<void*>& places)
    {
        std::vector<JQObjParamRec> entries = Entries(places);
        return JQAppRefDoMethod(kLocalAppRef, {.method = method, .count = int32_t(entries.size()), .parameters = entries.data(), .caller = kLocalCaller});
    }
    static MgErr AskUnit(uint32_t ref, int32_t method, const std::vector<void*>& places)
    {
        std::vector<JQObjParamRec> entries = Entries(places);
        return KQRefDoMethod(ref, {.method = method, .count = int32_t(entries.size()), .parameters = entries.data(), .caller = kLocalCaller});
    }
    static MgErr Property(uint32_t ref, uint32_t id, void* value, bool reads)
    {
        JQObjParamRec entry;
        InitObjParamRec(&entry, id, value, reads, kClassUnit);
        VectorOutcome outcome;
        const MgErr err = KQRefAttrVector(ref, {{&entry, 1}, kLocalCaller}, &outcome);
        return err ? err : outcome.error;
    }
    static uint32_t Open(const char* file, KQRefOptions options = kKQRefPlain, MgErr expected = kNoErr)
    {
        const PathRef path(file, PathRef::kStringUnix);
        uint32_t ref = 0;
        EXPECT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted | options}, &ref), expected) << file;
        return ref;
    }
    static int32_t NumberOn(uint32_t ref, const char* label)
    {
        JqVariant value, *place = &value;
        int32_t number = -1;
        TextValue name(label);
        EXPECT_EQ(AskUnit(ref, 1052, {&place, name.Place()}), kNoErr) << label;
        (void)value.GetI32(&number);
        return number;
    }
    static std::string Bytes(const char* unit)
    {
        std::ifstream file(std::string(UNIT_FILES) + "/" + unit, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

private:
    uint32_t m_apps = 0;
};

TEST_F(ServedClients, WriteSettingsAndReadThemAgain)
{
    TextValue name("theirs"), read;
    for (const auto& [write, readAgain] : {std::pair(2108, 2083), {2110, 2109}})
        for (const char* const text : {"first", "", "a \"second\" one"}) {
            TextValue value(text);
            EXPECT_EQ(AskApp(write, {nullptr, name.Place(), value.Place()}), kNoErr) << write;
            EXPECT_EQ(AskApp(readAgain, {nullptr, name.Place(), read.Place()}), kNoErr) << write;
            EXPECT_EQ(read.Get(), text) << write;
        }
}

// All numbers in a path but the last one name objects.
TEST_F(ServedClients, ReadPropertiesOfObjectsByPaths)
{
    constexpr uint32_t kName = 500, kReference = 554, kPane = 565, kApplication = 623, kVersion = 2, kTarget = 131, kProcessor = 0x5D37C008, kNumber = 547;
    Place("sum.kq");
    const uint32_t ref = Open("/c/sum.kq");
    const auto read = [=](const std::vector<uint32_t>& path, MgErr expected = kNoErr) {
        TextValue text;
        std::vector<uint32_t> counted = path;
        counted.insert(counted.begin(), uint32_t(path.size()));
        JQObjParamRec entry{.flags = kParamIsRead | kParamHasPath, .path = counted.data(), .type = GetStringTD(), .data = text.Place()};
        VectorOutcome outcome;
        EXPECT_EQ(KQRefAttrVector(ref, {{&entry, 1}, kLocalCaller}, &outcome), kNoErr);
        EXPECT_EQ(outcome.error, expected);
        return std::string(text.Get());
    };
    TextValue version;
    JQObjParamRec entry{.flags = kParamIsRead, .id = kVersion, .type = GetStringTD(), .data = version.Place()};
    VectorOutcome outcome;
    EXPECT_EQ(JQAppRefAttrVector(kLocalAppRef, {{&entry, 1}, kLocalCaller}, &outcome), kNoErr);
    EXPECT_EQ(read({kName}), "sum.kq");
    EXPECT_EQ(read({kApplication, kVersion}), version.Get());
    EXPECT_FALSE(read({kApplication, kTarget, kProcessor}).empty());
    EXPECT_EQ(read({kReference, kReference, kName}), "sum.kq");
    for (const std::vector<uint32_t>& wrong : {std::vector{kName, kName}, {kNumber, kVersion}, {kApplication, 9999u}, {kReference, kPane, kName}})
        EXPECT_EQ(read(wrong, kNoPropertyErr), "");
    uint8_t runsHere = 0;
    EXPECT_EQ(Property(ref, 582, &runsHere, true), kNotInThisSystemErr);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
}

// The engine writes a value as its own type says, so a client on another machine can't give the place another one. Those of programs were
// checked when they were compiled.
TEST_F(ServedClients, CannotChooseTheTypesOfValues)
{
    constexpr uint32_t kName = 500, kApplication = 623, kVersion = 2, kTarget = 131, kClassName = 0x5D37C000;
    constexpr int32_t kAbort = 1004, kIsUnit = 2056, kResolvePath = 0x5D37C005;
    Place("sum.kq");
    const uint32_t unit = Open("/c/sum.kq");
    for (const Caller& caller : {kLocalCaller, Caller{}}) {
        const auto read = [&](std::vector<uint32_t> path, const TDR& type, void* place) {
            path.insert(path.begin(), uint32_t(path.size()));
            JQObjParamRec entry{.flags = kParamIsRead | kParamHasPath, .path = path.data(), .type = type, .data = place};
            VectorOutcome outcome;
            EXPECT_EQ(KQRefAttrVector(unit, {{&entry, 1}, caller}, &outcome), kNoErr);
            return outcome.error;
        };
        uint32_t target = 0, result = 0;
        EXPECT_EQ(read({kApplication, kTarget}, GetJQJQTargetObjRefTD(), &target), kNoErr);
        TextValue text;
        JQObjParamRec parameters[3];
        parameters[0].type = GetuB(), parameters[0].data = &result;
        const auto call = [&](int32_t method) { return JQMethCallRec{.method = method, .count = 3, .parameters = parameters, .caller = caller}; };
        MethodOutcome outcome;
        const std::pair<const char*, MgErr> answers[] = {
            {"a unit's property", read({kName}, GetuB(), text.Place())},
            {"the application's property", read({kApplication, kVersion}, GetuB(), text.Place())},
            {"the target's property", read({kApplication, kTarget, kClassName}, GetuB(), text.Place())},
            {"a unit's method", KQRefDoMethod(unit, call(kAbort))},
            {"the application's method", JQAppRefDoMethod(kLocalAppRef, call(kIsUnit))},
            {"the target's method", JQTargetRefDoMethodEntry(target, kClassTarget, call(kResolvePath), &outcome)},
        };
        for (const auto& [member, err] : answers)
            EXPECT_EQ(err == kFailureErr, !caller.isLocal) << member << " answered " << err;
        EXPECT_EQ(JQTargetRefRelease(target), kNoErr);
    }
    EXPECT_EQ(KQRefRelease(unit), kNoErr);
}

TEST_F(ServedClients, ReadTheDataOfSimulations)
{
    constexpr uint32_t kData = 0x06A53401;
    for (const auto& [file, expected] : {std::pair("simulates.kq", 2.5), {"sum.kq", 0}}) {
        Place(file);
        const uint32_t ref = Open((std::string("/c/") + file).c_str());
        JqVariant* data = nullptr;
        double number = 0;
        EXPECT_EQ(Property(ref, kData, &data, true), expected ? kNoErr : kFailureErr) << file;
        if (data)
            (void)data->GetF64(&number);
        EXPECT_EQ(number, expected);
        delete data;
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
    }
}

TEST_F(ServedClients, TellUnitsFromOtherFiles)
{
    constexpr int32_t kIsAnyUnit = 2056, kIsOrdinaryUnit = 2138;
    const struct {
        const char* fileType;
        bool isAnyUnit, isOrdinaryUnit;
    } cases[] = {{"JQIN", true, true}, {"JQCC", true, false}, {"JQAR", false, false}, {"text", false, false}};
    for (const auto& [fileType, isAnyUnit, isOrdinaryUnit] : cases) {
        std::string bytes = Bytes("sum.kq");
        for (size_t at = 0; (at = bytes.find("JQIN", at)) != std::string::npos; at += 4)
            bytes.replace(at, 4, fileType);
        std::ofstream(RootFolder() + "/c/file.kq", std::ios::binary) << bytes;
        const PathRef path("/c/file.kq", PathRef::kStringUnix);
        const PathRef* given = &path;
        uint8_t isAny = 2, isOrdinary = 2;
        EXPECT_EQ(AskApp(kIsAnyUnit, {nullptr, &given, &isAny}) | AskApp(kIsOrdinaryUnit, {nullptr, &given, &isOrdinary}), kNoErr);
        EXPECT_EQ(std::pair(isAny, isOrdinary), std::pair(uint8_t(isAnyUnit), uint8_t(isOrdinaryUnit))) << fileType;
    }
}

// They write types in an older form, or pass on those that they got from the engine.
TEST_F(ServedClients, CompareTypes)
{
    const auto compare = [](const std::vector<int16_t>& first, const std::vector<int16_t>& second) {
        TestDatum types[] = {TestDatum(GetInt1DTD()), TestDatum(GetInt1DTD())};
        ValueCell(types[0].Data()).PutWords(first), ValueCell(types[1].Data()).PutWords(second);
        uint32_t differences = 0;
        EXPECT_EQ(AskApp(2028, {&differences, types[0].Data(), types[1].Data()}), kNoErr);
        return differences;
    };
    const auto reference = [](int16_t terminal) { return std::vector<int16_t>{22, 0x70, 8, 2, 14, 0xF0, 1, 0, 0, 4, terminal}; };
    EXPECT_EQ(compare(reference(kTCInt32), reference(kTCInt32)), 0u);
    EXPECT_NE(compare(reference(kTCInt32), reference(kTCFloat64)), 0u);
    const std::vector<int16_t> pumps = {16, kTCTag, -1, -1, 5, 0x0550, 0x756D, 0x7073}, pipes = {16, kTCTag, -1, -1, 5, 0x0550, 0x6970, 0x6573};
    EXPECT_EQ(compare(pumps, pumps), 0u);
    EXPECT_NE(compare(pumps, pipes), 0u) << "in the older form these tags would have no class";
}

TEST_F(ServedClients, SendUnitsThatHaveNoPath)
{
    TextValue bytes(Bytes("sum.kq"));
    uint32_t first = 0, second = 0;
    EXPECT_EQ(AskApp(2038, {nullptr, &first, bytes.Place()}), kNoErr) << Lines();
    EXPECT_EQ(AskApp(2038, {nullptr, &second, bytes.Place()}), kNoErr) << Lines();
    ASSERT_TRUE(TargetKQ(first) && TargetKQ(second));
    EXPECT_NE(TargetKQ(first)->m_identity.GetDelimitedName(), TargetKQ(second)->m_identity.GetDelimitedName());
    EXPECT_EQ(KQRefRelease(first) | KQRefRelease(second), kNoErr);
}

TEST_F(ServedClients, GetANewUnitEachTimeTheyOpenATemplate)
{
    InstallTexts();
    std::ofstream(RootFolder() + "/c/plan.kqt", std::ios::binary) << Bytes("sum.kq");
    const uint32_t first = Open("/c/plan.kqt"), second = Open("/c/plan.kqt");
    ASSERT_TRUE(TargetKQ(first) && TargetKQ(second));
    EXPECT_NE(TargetKQ(first)->m_identity.GetDelimitedName(), TargetKQ(second)->m_identity.GetDelimitedName());
    EXPECT_FALSE(Find("/c/plan.kqt")) << "a client has opened the template itself";
    EXPECT_EQ(KQRefRelease(first) | KQRefRelease(second), kNoErr);
    EXPECT_TRUE(IsKQTemplateFileName(PathRef("/c/knob.ctt", PathRef::kStringUnix)));
}

TEST_F(ServedClients, LeaveNothingOpenThatTheyDoNotWant)
{
    Place("sum.kq");
    const PathRef path("/c/sum.kq", PathRef::kStringUnix);
    const PathRef* given = &path;
    TextValue bytes(Bytes("tally.kq")), name("sum.kq");
    EXPECT_EQ(AskApp(2305, {nullptr, &given}), kNoErr) << Lines();
    EXPECT_EQ(AskApp(2317, {nullptr, &given}), kNoErr) << Lines();
    EXPECT_EQ(AskApp(2038, {nullptr, nullptr, name.Place()}), kNotFoundErr) << "a unit was found in another folder";
    EXPECT_EQ(AskApp(2038, {nullptr, nullptr, bytes.Place()}), kNoErr) << Lines();
    for (const int32_t opensApplication : {2066, 2078})
        EXPECT_EQ(AskApp(opensApplication, {nullptr}), kNoErr);
    RunUntil([] { return !gKQRefJar.Size() && !Find("/c/sum.kq"); });
}

// Clients ask for this by option 8, with and without a proxy caller in between.
TEST_F(ServedClients, HaveInstancesOfTheirOwn)
{
    Place("tally.kq");
    for (const KQRefOptions more : {kKQRefPlain, kKQRefClonesHere}) {
        const uint32_t first = Open("/c/tally.kq", kKQRefOwnChoiceOfDS | more), second = Open("/c/tally.kq", kKQRefOwnChoiceOfDS | more), shared = Open("/c/tally.kq");
        const auto run = [](uint32_t ref) {
            uint8_t waits = 0;
            EXPECT_EQ(AskUnit(ref, kRunMethod, {nullptr, &waits}), kNoErr);
            RunUntil([=] { return !IsKqroReentrantTargetRunning(ResolveKQRef(ref)) && !IsActive(TargetKQ(ref)); });
        };
        for (int32_t i = 0; i < 3; i++)
            run(first);
        run(second);
        EXPECT_EQ(NumberOn(first, "count"), 3) << Lines();
        EXPECT_EQ(NumberOn(second, "count"), 1);
        EXPECT_EQ(NumberOn(shared, "count"), 0);
        run(shared);
        EXPECT_EQ(NumberOn(shared, "count"), 1);
        EXPECT_EQ(NumberOn(first, "count"), 3);
        for (const uint32_t ref : {first, second, shared})
            EXPECT_EQ(KQRefRelease(ref), kNoErr);
        RunUntil([] { return !Find("/c/tally.kq"); });
    }
}

TEST_F(ServedClients, HaveTheValuesOfTheirInstancesOnlyOnce)
{
    constexpr uint32_t kDataSize = 541, kLength = 4 << 20;
    Place("hoards.kq");
    const uint32_t ref = Open("/c/hoards.kq", kKQRefOwnChoiceOfDS);
    TextValue text(std::string(kLength, 'x')), name("text");
    JqVariant value, *place = &value;
    EXPECT_EQ(value.SetContents(text.Place(), GetStringTD()), kNoErr);
    EXPECT_EQ(AskUnit(ref, 1051, {nullptr, name.Place(), &place}), kNoErr);
    uint8_t waits = 0;
    for (int32_t run = 0; run < 2; run++) {
        EXPECT_EQ(AskUnit(ref, kRunMethod, {nullptr, &waits}), kNoErr);
        RunUntil([=] { return !IsKqroReentrantTargetRunning(ResolveKQRef(ref)) && !IsActive(TargetKQ(ref)); });
        uint32_t size = 0;
        EXPECT_EQ(Property(ref, kDataSize, &size, true), kNoErr);
        EXPECT_LT(size, kLength * 3 / 2);
        EXPECT_EQ(NumberOn(ref, "length"), int32_t(kLength)) << "the text was lost in run " << run;
    }
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
}

// A reference loses its instance with its reservation. What the same request still asks of the instance fails.
TEST_F(ServedClients, GiveUpInstancesOfTheirOwn)
{
    constexpr uint32_t kReservation = 504, kForSubroutines = 515;
    Place("descends.kq");
    for (const KQRefOptions more : {kKQRefPlain, kKQRefClonesHere}) {
        const uint32_t ref = Open("/c/descends.kq", kKQRefOwnChoiceOfDS | more);
        uint32_t state = kKQRefReserved, free = kKQRefFree;
        EXPECT_EQ(Property(ref, kReservation, &state, false), kNoErr);
        std::vector<JQObjParamRec> entries(2);
        InitObjParamRec(&entries[0], kReservation, &free, false, kClassUnit);
        InitObjParamRec(&entries[1], kForSubroutines, &state, false, kClassUnit);
        VectorOutcome outcome;
        EXPECT_EQ(KQRefAttrVector(ref, {entries, kLocalCaller}, &outcome), kNoErr);
        EXPECT_EQ(outcome.error, kBadKQRefErr);
        EXPECT_EQ(Property(ref, kReservation, &state, true), kNoErr);
        EXPECT_EQ(state, uint32_t(kKQRefFree));
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
        RunUntil([] { return !Find("/c/descends.kq"); });
    }
}

// Only its callers can end a subroutine: if it ran by itself, it could neither end nor be stopped.
TEST_F(ServedClients, CannotRunASubroutineByItself)
{
    Place("kneads.kq");
    Place("salts.kq");
    for (const KQRefOptions more : {kKQRefPlain, kKQRefClonesHere}) {
        const uint32_t ref = Open("/c/kneads.kq", kKQRefOwnChoiceOfDS | more);
        uint8_t waits = 0;
        EXPECT_EQ(AskUnit(ref, kRunMethod, {nullptr, &waits}), kWrongKQKindErr);
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
        RunUntil([] { return !Find("/c/kneads.kq"); });
    }
}

}  // namespace
