// Units with one changed word in their tables must be refused, or be loaded and run, and the engine must go on. Some words can't be checked
// against the rest of the file, and the unit's code relies on them. The short run doesn't run such units. FQ_SOAK runs all of them in
// processes of their own, whatever the code does, and prints the words that end a process.
#include "engine/support/RunningEngine.h"
#include "exec/dataspace/CodeMsg.h"
#include "linker/graph/LinkTable.h"
#include "loading/SavedTypeMap.h"
#include "server/calls/CallKQ.h"
#include "server/refs/KQRef.h"
#include "support/Program.h"
#include "support/Sequences.h"
#include "support/UnitTables.h"
#include "units/graph/BrokenReasons.h"
#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <iostream>
#include <map>

namespace {

struct WordPlace {
    const char* unit;
    const UnitTable* table;
    uint32_t offset;
};

// These words lead into machine code, which the engine doesn't check.
bool IsPlaceOfCode(const WordPlace& place)
{
    constexpr uint32_t kPlaces[] = {offsetof(CodeEntry, initCodePtrs), offsetof(CodeEntry, routineRefs)};
    return place.table->believedFrom && std::ranges::find(kPlaces, place.offset / 4 * 4) != std::end(kPlaces);
}

class ChangedTables : public RunningEngine {
protected:
    void SetUp() override
    {
        RunningEngine::SetUp();
        for (const char* unit : {"sum.kq", "echoes.kq", "sumtwice.kq", "levels.kq", "watched.kq", "times.kq", "tally.kq"})
            NotePlacesOf(unit);
        for (const char* callee : {"sum.kq", "doubles.kq", "triples.kq"})
            Place(callee);
    }
    void NotePlacesOf(const char* unit)
    {
        Place(unit);
        const std::string path = std::string("/c/") + unit;
        for (const UnitTable& table : kUnitTables)
            ChangeTable(path, table, [&](const std::string& bytes) {
                const std::string plain = table.isPacked ? Unpacked(bytes) : bytes;
                const uint32_t end = table.believedFrom ? table.believedFrom : uint32_t(plain.size());
                for (WordPlace place{unit, &table, 0}; place.offset + 2 <= end; place.offset += 2)
                    if (!IsPlaceOfCode(place))
                        m_places.push_back(place);
                return std::optional(bytes);
            });
    }
    Gexon* LoadChanged(const WordPlace& place, Sequence& sequence);
    void RunForAMoment(Gexon* unit, Sequence& sequence);

    // What the code was compiled for: the unit's types with their places, and the pointers through which the code finds the panel's values.
    struct Surroundings {
        explicit Surroundings(Gexon* unit)
        {
            DSHeader* const header = unit->m_execution.dataBlock->Header();
            EXPECT_EQ(ComputeDSTMDigest(&types, *header->typeMap, false), kNoErr);
            for (int32_t i = 0; i < header->fpElementCount; i++)
                pointers.push_back(DSFPElement(header, i) ? DSFPElement(header, i)->valueSlot : 0);
        }
        bool operator==(const Surroundings&) const = default;

        MD5Digest types;
        std::vector<int32_t> pointers;
    };

    std::vector<WordPlace> m_places;
    std::map<std::string, Surroundings> m_sound;  // by unit
};

// Replaces a word by one near it, by another word of the table, or by an extreme value.
std::string Changed(std::string plain, uint32_t at, Sequence& sequence)
{
    const bool isLong = at % 4 == 0 && at + 4 <= plain.size() && sequence.Below(4);
    const auto read = [&](uint32_t place) { return isLong ? int32_t(ReadBE32(&plain[place])) : int16_t(ReadBE16(&plain[place])); };
    const int32_t old = read(at), size = isLong ? 4 : 2;
    int32_t word = old;
    while (isLong ? word == old : int16_t(word) == old) {
        int32_t edges[] = {0, 1, 2, 4, -1, -2, 0x7FFF, 0x8000, 0x10000, INT32_MAX, INT32_MIN, 516, 0x100};
        int32_t steps[] = {1, -1, 2, 4, -4, 8, 12, 76, 256};
        const int32_t other = read(sequence.Below(uint32_t(plain.size()) / size) * size);
        word = sequence.OneIn(3) ? sequence.OneOf(edges) : sequence.OneIn(2) ? int32_t(uint32_t(old) + sequence.OneOf(steps)) : other;
    }
    if (isLong)
        WriteBE32(&plain[at], word);
    else
        WriteBE16(&plain[at], uint16_t(word));
    sequence.Note("at " + std::to_string(at) + ", " + std::to_string(size) + " bytes: " + std::to_string(word) + " for " + std::to_string(old));
    return plain;
}

Gexon* ChangedTables::LoadChanged(const WordPlace& place, Sequence& sequence)
{
    const std::string path = "/c/changed.kq";
    std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + place.unit, RootFolder() + path, std::filesystem::copy_options::overwrite_existing);
    sequence.Note(place.unit + std::string(", table ") + std::to_string(place.table - kUnitTables));
    ChangeTable(path, *place.table, [&](const std::string& bytes) {
        return std::optional(place.table->isPacked ? Packed(Changed(Unpacked(bytes), place.offset, sequence)) : Changed(bytes, place.offset, sequence));
    });
    MgErr err = kNoErr;
    Gexon* const unit = LoadUnitAt(path, GetMyComputerJQContext(), &err);
    EXPECT_NE(err == kNoErr, unit == nullptr);
    return unit;
}

void ChangedTables::RunForAMoment(Gexon* unit, Sequence& sequence)
{
    sequence.Note("runs");
    if (ContextRunKQ(unit, 0, false, 0))
        return;  // the unit is bad
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(300);
    RunUntil([=] { return !IsActive(unit) || std::chrono::steady_clock::now() > end; });
    if (IsActive(unit))
        (void)ContextResetKQ(unit->m_execution.dataBlock, 1);
    RunForAWhileUntil([=] { return !IsActive(unit); });
    EXPECT_FALSE(IsActive(unit));
}

}  // namespace

TEST_F(ChangedTables, AreRefusedOrRun)
{
    int32_t refused = 0, loaded = 0;
    RunSequences(150, [&](Sequence& sequence) {
        constexpr uint64_t kStride = 7919;  // so that the short run has some of each
        const WordPlace& place = m_places[sequence.Seed() * kStride % m_places.size()];
        if (!m_sound.contains(place.unit)) {
            MgErr err = kNoErr;
            Gexon* const sound = LoadUnitFile(place.unit, GetMyComputerJQContext(), &err, "changed.kq");
            ASSERT_TRUE(sound) << err;
            m_sound.emplace(place.unit, sound);
            RemoveUnit(sound);
        }
        if (Gexon* const unit = LoadChanged(place, sequence)) {
            loaded++;
            if (Surroundings(unit) == m_sound.at(place.unit))
                RunForAMoment(unit, sequence);
            RemoveUnit(unit);
        } else {
            refused++;
        }
        m_lines.Take();
    });
    EXPECT_GT(refused, 0);
    EXPECT_GT(loaded, 0);
}

// Each process begins after the word that has ended or blocked the process before.
constexpr const char *kFirstWord = "FQ_FIRST_WORD", *kWordIsNext = "Changed word ", *kAllWordsAreDone = "none: all are done";

TEST_F(ChangedTables, InAProcessOfTheirOwn)
{
    const char* const first = std::getenv(kFirstWord);
    if (!first)
        GTEST_SKIP() << "this test runs only when AllChangedTables starts it";
    const char* const seed = std::getenv("FQ_SEED");  // for other values
    const uint32_t firstSeed = seed ? uint32_t(std::strtoul(seed, nullptr, 10)) : 0;
    for (size_t i = std::strtoul(first, nullptr, 10); i < m_places.size(); i++) {
        Sequence sequence{firstSeed + uint32_t(i)};
        std::cout << kWordIsNext << i << ": " << m_places[i].unit << ", table " << m_places[i].table - kUnitTables << ", at " << m_places[i].offset << std::endl;
        if (Gexon* const unit = LoadChanged(m_places[i], sequence)) {
            RunForAMoment(unit, sequence);
            RemoveUnit(unit);
        }
        m_lines.Take();
    }
    std::cout << kWordIsNext << kAllWordsAreDone << std::endl;
}

TEST(AllChangedTables, AreRarelyMoreThanTheirCodeBears)
{
    if (!SoakTime())
        GTEST_SKIP() << "runs only in long test runs (FQ_SOAK)";
    const std::string own = std::filesystem::read_symlink("/proc/self/exe");
    int32_t words = 0, bad = 0;
    for (bool isDone = false; !isDone;) {
        setenv(kFirstWord, std::to_string(words).c_str(), true);
        Program process(own.c_str(), "--gtest_filter=ChangedTables.InAProcessOfTheirOwn");
        process.patience = std::chrono::seconds(30);  // for each word
        while (process.WaitFor(kWordIsNext)) {}
        const std::string& seen = process.Seen();
        isDone = seen.find(kAllWordsAreDone) != seen.npos;
        const size_t last = isDone ? seen.rfind(kWordIsNext, seen.find(kAllWordsAreDone) - std::strlen(kWordIsNext) - 1) : seen.rfind(kWordIsNext);
        ASSERT_NE(last, seen.npos) << seen;
        const std::string word = seen.substr(last, seen.find('\n', last) - last);
        words = std::stoi(word.substr(std::string(kWordIsNext).size())) + 1;
        if (!isDone)
            bad++, std::cout << word << std::endl;
    }
    std::cout << bad << " of " << words << " end the engine, or never end" << std::endl;
    EXPECT_LT(bad, words / 100);
}

// The code of the changed unit was made for another connector pane.
TEST_F(ChangedTables, AreNotCalledWithoutACallRecord)
{
    constexpr size_t kNumberOfParameters = 12 * sizeof(int32_t);
    Place("sum.kq");
    ChangeTable("/c/sum.kq", *std::ranges::find(kUnitTables, MakeQuadChar("DFDS"), &UnitTable::type), [&](const std::string& bytes) {
        std::string plain = Unpacked(bytes);
        WriteBE32(&plain[kNumberOfParameters], 3);
        return std::optional(Packed(plain));
    });
    const PathRef path("/c/sum.kq", PathRef::kStringUnix);
    EXPECT_EQ(CallInstrumentInApp(GetMyComputerJQContext()->GetImportedHandle(), &path, {}), kWrongStateErr);
    RunUntil([] { return !Find("/c/sum.kq"); });
}

static void Replace(const std::string& path, QuadChar type, const std::string& from, const std::string& to)
{
    const auto& table = *std::ranges::find(kUnitTables, type, &UnitTable::type);
    ChangeTable(path, table, [&](const std::string& bytes) {
        std::string plain = table.isPacked ? Unpacked(bytes) : bytes;
        EXPECT_NE(plain.find(from), std::string::npos) << path;
        plain.replace(plain.find(from), from.size(), to);
        return std::optional(table.isPacked ? Packed(plain) : plain);
    });
}

// Only the code knows what it uses these types for. If it ran, variables of its functions would be overwritten, and numbers used as addresses.
TEST_F(ChangedTables, AreNoHarmWhereOnlyTheirCodeKnowsTheTypes)
{
    const struct { const char* path; std::string from, to; } cases[] = {
        {"/c/header.kq", {"\x1D\0\x05\0\x07", 5}, {"\x1D\0\x05\0\0", 5}},                              // a type of 516 bytes in place of a small one
        {"/c/record.kq", {"\x13\0\x17\0\x1B\0\x1D\0\x1F", 9}, {"\x14\0\x17\0\x1B\0\x1D\0\x1F", 9}},  // another type in place of an array
    };
    for (const auto& c : cases) {
        std::filesystem::copy_file(std::string(UNIT_FILES) + "/echoes.kq", RootFolder() + c.path);
        Replace(c.path, MakeQuadChar("VCTP"), c.from, c.to);
        MgErr err = kNoErr;
        Gexon* const unit = LoadUnitAt(c.path, GetMyComputerJQContext(), &err);
        ASSERT_TRUE(unit) << err << Lines();
        RunToEnd(unit);
        EXPECT_NE(Lines().find("The code of " + std::string(c.path + 3) + " was made for other types"), std::string::npos);
    }
}

// The log has the same line whether a person, a host or a client wants the unit.
TEST_F(ChangedTables, AreNamedWithWhatDoesNotFit)
{
    const struct { const char* unit; QuadChar type; std::string from, to; const char* misfit; } cases[] = {
        {"watched.kq", MakeQuadChar("VCTP"), {"\0\0\0\x40\0\4", 6}, {"\0\0\0\x80\0\4", 6}, "the calls"},  // the clump before the calls is larger
        {"repeats.kq", MakeQuadChar("VCTP"), {"\0\0\0\x3C\0\4", 6}, {"\0\0\0\x48\0\4", 6}, "the calls"},  // kept numbers lie where the code expects them
        {"sum.kq", MakeQuadChar("VCTP"), {"\0\0\0\xD8", 4}, {"\x50\0\0\0", 4}, "they take more memory than any program has"},
        {"sumtwice.kq", MakeQuadChar("LIds"), "sum.kq", "sun.kq", "its code calls sun.kq, which it doesn't name"},
        {"echoes.kq", MakeQuadChar("DFDS"), {"\0\0\0\x04\0\x02\0\x08", 8}, {"\0\x01\0\x04\0\x02\0\x08", 8}, "the charts"},  // each point has 64 KB
        {"sum.kq", MakeQuadChar("DFDS"), {"\0\0\x04\x84", 4}, {"\0\0\0\0", 4}, "the pointer of panel element 0"},
        {"sum.kq", MakeQuadChar("VCTP"), {"\0\0\0\x74", 4}, {"\0\0\0\x04", 4}, "its code writes behind them"},  // the last record is smaller
        {"words.kq", MakeQuadChar("VCTP"), {"\0\0\0\x40\0\4", 6}, {"\0\0\0\x40\0\x80", 6}, "the type map"},  // clumps begin at multiples of 128
    };
    Place("rests.kq");
    for (const auto& c : cases) {
        Place(c.unit);
        Replace(std::string("/c/") + c.unit, c.type, c.from, c.to);
        m_lines.Take();
        MgErr err = kNoErr;
        EXPECT_FALSE(LoadUnitAt(std::string("/c/") + c.unit, GetMyComputerJQContext(), &err)) << c.misfit;
        EXPECT_NE(Lines().find(c.misfit), std::string::npos) << c.misfit;
    }
}

// Statecharts have no code of their own, but they are shown and debugged, so their tables are checked as well.
TEST_F(ChangedTables, OfStatechartsAreLookedAtToo)
{
    constexpr size_t kWords[] = {24, 224};
    const auto tableOf = [](const char (&type)[5]) { return *std::ranges::find(kUnitTables, MakeQuadChar(type), &UnitTable::type); };
    for (const int32_t damage : {0, 0x7FFFFF, 0x7FFFFFF0})
        for (const size_t word : kWords) {
            Place("sum.kq");
            TakeCodeOut("/c/sum.kq", WithoutCode::kStatechart);
            ChangeTable("/c/sum.kq", tableOf("DFDS"), [&](const std::string& bytes) {
                std::string plain = Unpacked(bytes);
                if (damage)
                    WriteBE32(&plain[word], damage);
                return std::optional(Packed(plain));
            });
            MgErr err = kNoErr;
            Gexon* const unit = LoadUnitAt("/c/sum.kq", GetMyComputerJQContext(), &err);
            EXPECT_EQ(!unit, damage != 0) << word << Lines();
            if (unit)
                RemoveUnit(unit);
        }
}

TEST_F(ChangedTables, WithoutCodeMayHaveAnEmptyRecordOfIt)
{
    constexpr size_t kStateOfUnit = 24;
    constexpr uint32_t kMayLackCode = 0x2000;
    const auto tableOf = [](const char (&type)[5]) { return *std::ranges::find(kUnitTables, MakeQuadChar(type), &UnitTable::type); };
    Place("sum.kq");
    ChangeTable("/c/sum.kq", tableOf("JQSR"), [](std::string bytes) { return WriteBE32(&bytes[kStateOfUnit], kMayLackCode), std::optional(bytes); });
    ChangeTable("/c/sum.kq", tableOf("KQCD"), [](const std::string&) { return std::optional(Packed("")); });
    MgErr err = kNoErr;
    Gexon* const unit = LoadUnitAt("/c/sum.kq", GetMyComputerJQContext(), &err);
    ASSERT_TRUE(unit) << err << Lines();
    RemoveUnit(unit);
}

// An earlier compile may have left the mark. The code in the file is a later one.
TEST_F(ChangedTables, MayHaveTheMarkOfAFailedCompile)
{
    constexpr size_t kFlagsOfUnit = 4;
    constexpr uint32_t kCompileFailed = 0x10000;
    ChangeTable("/c/sum.kq", {MakeQuadChar("JQSR")}, [](std::string bytes) {
        return WriteBE32(&bytes[kFlagsOfUnit], ReadBE32(&bytes[kFlagsOfUnit]) | kCompileFailed), std::optional(bytes);
    });
    MgErr err = kNoErr;
    Gexon* const unit = LoadUnitAt("/c/sum.kq", GetMyComputerJQContext(), &err);
    ASSERT_TRUE(unit) << err << Lines();
    RunToEnd(unit);
    RemoveUnit(unit);
}

// Callers must not wait for a unit that can never run.
TEST_F(ChangedTables, WithoutCodeAreNotCalled)
{
    const PathRef path("/c/triples.kq", PathRef::kStringUnix);
    for (const WithoutCode how : {WithoutCode::kStatechart, WithoutCode::kToBeCompiled}) {
        for (const char* const unit : {"watched.kq", "triples.kq"})
            Place(unit);
        TakeCodeOut("/c/triples.kq", how);
        MgErr err = kNoErr;
        Gexon* const caller = LoadUnitAt("/c/watched.kq", GetMyComputerJQContext(), &err);
        ASSERT_TRUE(caller) << err << Lines();
        std::vector<std::string> reasons;
        EXPECT_EQ(GetKQBrokenReasons(caller, &reasons), kNoErr);
        ASSERT_FALSE(reasons.empty());
        EXPECT_EQ(reasons.front(), "watched.kq calls triples.kq, which was saved without compiled code");
        RemoveUnit(caller);
        EXPECT_EQ(CallInstrumentInApp(GetMyComputerJQContext()->GetImportedHandle(), &path, {}), kKQBadErr);
        RunUntil([] { return !Find("/c/triples.kq"); });
    }
}

// Nothing of the callee may remain in memory, either: once its file has been repaired, it is used at once.
TEST_F(ChangedTables, OfACalleeMakeItsCallerBad)
{
    const struct { QuadChar type; std::string from, to; } cases[] = {
        {MakeQuadChar("VCTP"), {"\x40\x03\0\x06num", 7}, {"\x40\x6D\0\x06num", 7}},  // a type that can't be read
        {MakeQuadChar("JQSR"), {"\x00\x01\x00\x02", 4}, {"\x00\x01\x00\x06", 4}},    // read as a control
        {MakeQuadChar("JQSR"), {"\x00\x01\x00\x02", 4}, {"\x00\x01\x00\x08", 4}},    // read as a client's stand-in
    };
    const PathRef path("/c/watched.kq", PathRef::kStringUnix);
    for (const auto& c : cases) {
        for (const char* const unit : {"watched.kq", "doubles.kq", "triples.kq"})
            Place(unit);
        Replace("/c/triples.kq", c.type, c.from, c.to);
        uint32_t ref = 0;
        ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref), kNoErr) << Lines();
        EXPECT_TRUE(TargetKQ(ref)->IsBad());
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
        RunForAWhileUntil([] { return WatchLinkObjs(kLinkBaseType).empty(); });
        ASSERT_TRUE(WatchLinkObjs(kLinkBaseType).empty());
        Place("triples.kq");
        ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref), kNoErr) << Lines();
        RunToEnd(TargetKQ(ref));
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
        RunForAWhileUntil([] { return WatchLinkObjs(kLinkBaseType).empty(); });
    }
}
