// Values that callers pass to units and get back: at terminals that a call leaves unwired, in arrays that the unit changes in its caller's
// memory, and in outputs that the engine copies after the run. Each kind of caller calls adjust.unit and its variants, which use all of these.
#include "core/memory/AutoDeletor.h"
#include "engine/support/ClientEngine.h"
#include "exec/calls/Turnstile.h"
#include "exec/dataspace/CodeMsg.h"
#include "remotecall/TSServer.h"
#include "server/calls/CallKQ.h"
#include "server/cinterface/Calls.h"
#include "server/cinterface/References.h"
#include "server/refs/KQRef.h"
#include "support/Sequences.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDFunction.h"
#include "units/graph/BrokenReasons.h"
#include <algorithm>
#include <random>
#include <vector>

namespace {

// Runs small units with known inputs and compares what comes back through ordinary calls,
// references, outside code and the raw record of a call. The fixture puts four variants of one
// unit in place and opens the engine to connections. The tests then typically load a caller, set
// its terminals by number, run it, read its outputs and remove it. The variants share one rule:
// the amount is appended to the list, the total is the amount plus the old length, the peak is
// twice the amount, and the alarm is the amount if above 100, else -1.
class HandedValues : public ClientEngine {
protected:
    static constexpr const char* kSisters[] = {"adjust.kq", "adjustclones.kq", "adjustpool.kq", "adjustsub.kq"};
    // The first two are the defaults that the variants must fall back on for the amount and the
    // alarm. kNotGiven marks an output variable that the call mustn't write: no correct result is
    // -7, since amounts start at 0 and the alarm's own default is -1.
    static constexpr int32_t kOwnAmount = 5, kOwnAlarm = -1, kNotGiven = -7;
    enum AdjustsTerminal : int32_t { kRounds, kWrong, kFirst, kMade };
    // Used for both adjustsref.kq and adjustsown.kq, so the terminals of these two callers must
    // keep the same order.
    enum ByReferenceTerminal : int32_t { kTarget, kAmount, kFew, kTotal, kNote, kList, kPeak, kAlarm, kError };
    // Indexes the panel of adjust.kq and the parameter record of its variants. The array in
    // ReachUnitsFromOutsideCode has the same order, so a change here has to be made there too.
    enum AdjustTerminal : int32_t { kOfRun, kLabelOfRun, kListOfRun, kTotalOfRun, kNoteOfRun, kLongerOfRun, kPeakOfRun, kAlarmOfRun };

    struct NumberList {
        // The count stands directly before the elements in one block. Both are 32-bit, so there is
        // no padding and the size is 4 * (1 + count) bytes.
        int32_t count, items[];
    };
    using NumberArray = AutoDSHandle<NumberList**>;

    HandedValues() : ClientEngine("server.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\n") {}

    void SetUp() override
    {
        ClientEngine::SetUp();
        for (const char* const sister : kSisters)
            Place(sister);
        TSAllowIncomingConnections();
    }

    // Makes a handle that the caller owns, so the tests put it into a NumberArray at once. For {1,
    // 2} the block has 12 bytes: the count 2 and then the two elements.
    static NumberList** NewArray(const std::vector<int32_t>& numbers)
    {
        auto* const array = reinterpret_cast<NumberList**>(DSNewHandle(sizeof(int32_t) * (1 + numbers.size())));
        (*array)->count = int32_t(numbers.size());
        std::ranges::copy(numbers, (*array)->items);
        return array;
    }
    // A null handle counts as an empty array. The tests rely on this for outputs that a call
    // didn't ask for, whose handle was never filled.
    static std::vector<int32_t> NumbersOf(OrNull<NumberList**> array)
    {
        return array ? std::vector<int32_t>((*array)->items, (*array)->items + (*array)->count) : std::vector<int32_t>();
    }

    // Runs a loaded caller eight times and checks its outputs after each run. The caller must have
    // the terminals of ByReferenceTerminal. The target is whatever its first terminal expects: a
    // reference for adjustsref.kq, or an OwnReference for adjustsown.kq.
    void ExpectGoodCalls(Gexon* caller, uint32_t target)
    {
        Set(caller, kTarget, target);
        // One amount on each side of 100, so that both results of the alarm occur.
        for (const int32_t amount : {7, 150}) {
            Set(caller, kAmount, amount);
            // For amount 150 the totals must be 150, 5, 5, 150. Two short calls in a row show
            // whether the first one left its element in the default list: the second would then
            // return two elements instead of {5}.
            for (const bool few : {false, true, true, false}) {  // a call that leaves the list out mustn't change the unit's own
                const int32_t used = few ? kOwnAmount : amount;
                Set(caller, kFew, few);
                RunToEnd(caller);
                EXPECT_EQ(Get(caller, kError), 0) << Lines();
                EXPECT_EQ(Get(caller, kTotal), used);
                const AutoDSHandle<LStrHandle> note(Get<LStrHandle>(caller, kNote));
                EXPECT_EQ(StdStringFromLStr(note), few ? "unset" : "mine");
                const NumberArray list(Get<NumberList**>(caller, kList));
                EXPECT_EQ(NumbersOf(list), std::vector<int32_t>{used});
                EXPECT_EQ(Get(caller, kPeak), 2 * used);
                EXPECT_EQ(Get(caller, kAlarm), used > 100 ? used : kOwnAlarm);
            }
        }
    }
};

}  // namespace

// The unit makes the calls and judges them itself, and the test reads its counters. Checking the
// number of calls made matters as well, because a unit that made no calls would also report no
// wrong results. The number must be 40 after each of the three runs, not a growing sum.
TEST_F(HandedValues, ReachOtherUnitsAndComeBack)
{
    Gexon* const unit = Load("adjusts.kq");
    Set(unit, kRounds, 40);
    for (int32_t run = 0; run < 3; run++) {
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kWrong), 0) << "some calls had wrong results, first call " << Get(unit, kFirst) << Lines();
        EXPECT_EQ(Get(unit, kMade), 40) << Lines();
    }
    RemoveUnit(unit);
}

// A call may give values for any of the terminals. The others have the unit's defaults, also after calls that gave values for them.
TEST_F(HandedValues, ReachUnitsFromOutsideCode)
{
    std::minstd_rand random(RandomSeed());
    const TDR list = TDRArray(1, GetiL());
    const uint32_t app = GetMyComputerJQContext()->GetImportedHandle();
    // Stops at the first failure, so that the log ends with the call that went wrong.
    for (int32_t call = 0; call < 150 && !HasFailure(); call++) {
        // The shift binds more strongly than the mask, so this gives an index from 0 to 3, which
        // fits the four variants.
        const char* const unit = kSisters[random() >> 8 & 3];
        const PathRef path(std::string("/c/") + unit, PathRef::kStringUnix);
        // One bit for each entry of the parameter list below. For example, 41 is 00101001 in
        // binary, so bits 0, 3 and 5 are set and the call gives amount, total and longer.
        const uint32_t given = random() >> 8 & 0xFF;
        const auto isGiven = [=](int32_t terminal) { return given >> terminal & 1; };
        int32_t amount = int32_t(random() % 200), total = kNotGiven, peak = kNotGiven, alarm = kNotGiven;
        // Zero to three elements that all have the value 3. The parentheses matter: braces would
        // make a list of two elements, the random number and 3.
        const std::vector<int32_t> numbers(random() % 4, 3);
        AutoDSHandle<LStrHandle> label(NewLStrFromStdString("mine")), note;
        NumberArray array(NewArray(numbers)), longer;
        // The position of an entry is its bit in the mask, and the checks below use the same
        // numbers. Strings and arrays are passed by the address of their handle, so that the
        // engine can store a new handle in an output that starts as null.
        const KQCallParam all[] = {{.isOutput = false, .name = "amount", .type = GetiL(), .data = &amount},
                                   {.isOutput = false, .name = "label", .type = GetStringTD(), .data = label.Slot()},
                                   {.isOutput = false, .name = "list", .type = list, .data = array.Slot()},
                                   {.isOutput = true, .name = "total", .type = GetiL(), .data = &total},
                                   {.isOutput = true, .name = "note", .type = GetStringTD(), .data = note.Slot()},
                                   {.isOutput = true, .name = "longer", .type = list, .data = longer.Slot()},
                                   {.isOutput = true, .name = "peak", .type = GetiL(), .data = &peak},
                                   {.isOutput = true, .name = "alarm", .type = GetiL(), .data = &alarm}};
        KQCallParams params;
        for (int32_t i = 0; i < int32_t(std::size(all)); i++)
            if (isGiven(i))
                params.push_back(all[i]);
        SCOPED_TRACE(std::string(unit) + ", given " + std::to_string(given) + ", call " + std::to_string(call));
        ASSERT_EQ(CallInstrumentInApp(app, &path, params), kNoErr) << Lines();
        // The expectations follow the unit's rule, with the default in place of whatever was left
        // out. With amount 7 and the list {3, 3}, the total is 9 and the longer list is {3, 3, 7}.
        const int32_t used = isGiven(0) ? amount : kOwnAmount;
        std::vector<int32_t> expected = isGiven(2) ? numbers : std::vector<int32_t>();
        // Must come before the amount is appended to the expected list, because the total counts
        // the elements that the unit received, not those that it returns.
        EXPECT_EQ(total, isGiven(3) ? used + int32_t(expected.size()) : kNotGiven);
        expected.push_back(used);
        // The note repeats the label if the call gave one, else it is the default text. If the
        // note wasn't asked for, its handle is still null and reads as an empty string.
        EXPECT_EQ(StdStringFromLStr(note), !isGiven(4) ? "" : isGiven(1) ? "mine" : "unset");
        EXPECT_EQ(NumbersOf(longer), isGiven(5) ? expected : std::vector<int32_t>());
        EXPECT_EQ(peak, isGiven(6) ? 2 * used : kNotGiven);
        EXPECT_EQ(alarm, !isGiven(7) ? kNotGiven : used > 100 ? used : kOwnAlarm);
        EXPECT_EQ(NumbersOf(array), numbers) << "the call has changed the caller's own array";
    }
    // Lets the engine go on until its table of references is empty, so that none is left over from
    // these calls when the test ends.
    RunUntil([] { return gKQRefJar.Size() == 0; });
}

// Drivers and hosts write into the record of the call, and mark the values that they give.
TEST_F(HandedValues, ReachUnitsByTheirRecord)
{
    for (const char* const sister : kSisters) {
        uint32_t ref = 0;
        KQParam* params = nullptr;
        TypeDesc pane = nullptr;
        char text[256] = "";
        ASSERT_EQ(OpenKQRefTypeDesc(0, (std::string("/c/") + sister).c_str(), nullptr, kKQRefPlain, &ref, &params, &pane, text), kNoErr) << text;
        // A size of 0 is the mark for a given terminal. The label and the list are not in this
        // loop, so the unit must use its defaults for them: the note is "unset" and the longer
        // list has just the amount.
        for (const AdjustTerminal given : {kOfRun, kTotalOfRun, kNoteOfRun, kLongerOfRun, kPeakOfRun, kAlarmOfRun})
            params[given].size = 0;
        // The small amount after 150 checks that the alarm goes back to -1 and doesn't keep the
        // 150 of the call before.
        for (const int32_t amount : {7, 150, 8}) {
            // Returns a reference into the record itself, so the same helper writes the input and
            // reads the outputs.
            const auto numberAt = [&](AdjustTerminal terminal) -> int32_t& { return *static_cast<int32_t*>(params[terminal].value); };
            numberAt(kOfRun) = amount;
            EXPECT_EQ(JQCallEx(ref, kCallPlain, nullptr, text), kNoErr) << text;
            EXPECT_EQ(numberAt(kTotalOfRun), amount) << sister;
            // The value points to the place in the record that holds the handle, hence the three
            // levels. The handle stays with the record, so it isn't put into an owning wrapper
            // here.
            EXPECT_EQ(NumbersOf(*static_cast<NumberList***>(params[kLongerOfRun].value)), std::vector<int32_t>{amount}) << sister;
            EXPECT_EQ(StdStringFromLStr(*static_cast<LStrHandle*>(params[kNoteOfRun].value)), "unset");
            EXPECT_EQ(numberAt(kPeakOfRun), 2 * amount);
            EXPECT_EQ(numberAt(kAlarmOfRun), amount > 100 ? amount : kOwnAlarm);
        }
        EXPECT_EQ(CloseKQRef(&ref), kNoErr);
    }
}

// Defaults can be set while another caller is in the unit. The next call must use them.
TEST_F(HandedValues, AreTheNewestDefaultsWhereACallLeavesThemOut)
{
    uint32_t ref = 0;
    KQParam* params = nullptr;
    TypeDesc pane = nullptr;
    char text[256] = "";
    ASSERT_EQ(OpenKQRefTypeDesc(0, "/c/adjust.kq", nullptr, kKQRefPlain, &ref, &params, &pane, text), kNoErr) << text;
    // Marks just the amount as given, so the list has to come from the defaults that are set
    // below.
    params[kOfRun].size = 0;
    DataSpace* const data = TargetKQ(ref)->m_execution.dataBlock;
    QElement otherCaller{};
    // The test itself plays the other caller: it holds the turnstile while the defaults change. It
    // must leave before the call further down, which has to enter the same unit, and the queue
    // element must exist until then.
    ASSERT_TRUE(Turnstile(data->Header()).TryEnter(&otherCaller));
    const NumberArray numbers(NewArray({1, 2}));
    Set(TargetKQ(ref), kListOfRun, numbers.Get());
    // Makes the present values of the data space the defaults, including the list that was set
    // just before. The call must therefore return {1, 2, 7}, while the old empty default would
    // give {7}.
    EXPECT_EQ(CodeSetAllDfltsMsg(data, true), kNoErr);
    EXPECT_TRUE(Turnstile(data->Header()).TryLeave(&otherCaller));

    *static_cast<int32_t*>(params[kOfRun].value) = 7;
    EXPECT_EQ(JQCallEx(ref, kCallPlain, nullptr, text), kNoErr) << text;
    EXPECT_EQ(NumbersOf(*static_cast<NumberList***>(params[kLongerOfRun].value)), (std::vector<int32_t>{1, 2, 7}));
    EXPECT_EQ(CloseKQRef(&ref), kNoErr);
}

// The references lead to units here and on another engine, or belong to the caller's own diagram.
TEST_F(HandedValues, ReachUnitsByReference)
{
    // Values for the first terminal of adjustsown.kq, which selects one of its own references
    // instead of taking one from outside.
    enum OwnReference : uint32_t { kToPlain, kToClones };
    Gexon* const withOwn = Load("adjustsown.kq");
    // Goes back to the first reference at the end, to show that calls through the other one
    // haven't disturbed it.
    for (const OwnReference own : {kToPlain, kToClones, kToPlain})
        ExpectGoodCalls(withOwn, own);
    RemoveUnit(withOwn);

    const uint32_t engine = Open(PortForCallers());
    for (const char* const sister : {"adjust.kq", "adjustclones.kq", "adjustpool.kq"}) {
        const std::string file = std::string("/c/") + sister;
        const PathRef path(file, PathRef::kStringUnix);
        uint32_t here = 0;
        ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefReserve}, &here), kNoErr);
        // The reference here has to be opened first, because opening the unit on the other engine
        // takes GetCPTM() from the local one.
        const uint32_t there = OpenUnit(engine, file.c_str(), TargetKQ(here)->GetCPTM());
        for (const uint32_t ref : {here, there}) {
            SCOPED_TRACE(file + (ref == here ? " here" : " there"));
            // Loads the caller afresh for each reference, so that nothing from the calls through
            // the previous one can influence the result.
            Gexon* const caller = Load("adjustsref.kq");
            ExpectGoodCalls(caller, ref);
            RemoveUnit(caller);
        }
        EXPECT_EQ(KQRefRelease(here), kNoErr);
        EXPECT_EQ(KQRefRelease(there), kNoErr);
    }
    EXPECT_EQ(JQAppRefRelease(engine), kNoErr);
}

// Viewers and hosts may set new defaults at any time. Each call must see either the old ones or the new ones, never a mixture.
TEST_F(HandedValues, AreWholeDefaultsWhileOthersMakeNewOnes)
{
    enum { kTargetOfCalls, kWrongOnes, kCalls };
    Place("honest.kq");
    Gexon* const caller = Load("omits.kq");
    uint32_t ref = 0;
    const PathRef path("/c/honest.kq", PathRef::kStringUnix);
    ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefReserve}, &ref), kNoErr);
    Set(caller, kTargetOfCalls, ref);
    ASSERT_EQ(ContextRunKQ(caller, 0, false, 0), kNoErr);
    int32_t made = 0;
    RunUntil([&] {
        // Alternates between 4000 and 40 elements, starting with 4000, and gives each element the
        // length as its value. A list of one length with elements of the other is then
        // recognizable as a mixture.
        const int32_t length = made++ % 2 ? 40 : 4000;
        const NumberArray numbers(NewArray(std::vector<int32_t>(size_t(length), length)));
        Set(TargetKQ(ref), 0, numbers.Get());
        EXPECT_EQ(CodeSetAllDfltsMsg(TargetKQ(ref)->m_execution.dataBlock, true), kNoErr);
        // Both limits must be passed, so that many new defaults and many calls fall into the same
        // period, whichever of the two is faster.
        return made > 1000 && Get(caller, kCalls) > 300;
    });
    EXPECT_EQ(Get(caller, kWrongOnes), 0);
    EXPECT_EQ(ContextDoResetKQ(caller), kNoErr);
    // The caller may still be active when the reset returns. It uses the reference and the unit
    // behind it, so both have to stay until it has ended.
    RunUntil([&] { return !IsActive(caller); });
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    RemoveUnit(caller);
}

// The unit that is called must be in place before its caller is loaded. The caller has to return 4
// in both runs, so the first run mustn't leave anything behind that changes the second. The next
// test expects the same number as the length when it gives no word.
TEST_F(HandedValues, AreDefaultsAlsoBehindTheLastConnector)
{
    Place("wide.kq");
    Gexon* const caller = Load("skims.kq");
    for (int32_t run = 0; run < 2; run++) {
        RunToEnd(caller);
        EXPECT_EQ(Get(caller, 0), 4);
    }
    RemoveUnit(caller);
}

// Outside code and clients call units by records of their own, which still have the values of the call before.
TEST_F(HandedValues, AreDefaultsAlsoIfOutsideCodeCalls)
{
    Gexon* const unit = Load("wide.kq");
    Set(unit, 129, 42);
    // Stores the 42 as a default. Both calls below must return it as the last value, although
    // neither passes it in.
    EXPECT_EQ(CodeSetAllDfltsMsg(unit->m_execution.dataBlock, true), kNoErr);
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPtr(unit, &ref, kKQRefTrusted | kKQRefReserve, nullptr, nullptr), kNoErr);
    AutoDSHandle<LStrHandle> word(NewLStrFromStdString("abc"));
    int32_t last = 0, length = 0;
    // The word has to stay the last entry, because the second call drops it by shortening the list
    // to two.
    KQCallParams params{{.isOutput = true, .name = "last", .type = GetiL(), .data = &last},
                        {.isOutput = true, .name = "length", .type = GetiL(), .data = &length},
                        {.isOutput = false, .name = "word", .type = GetStringTD(), .data = word.Slot()}};
    // The first call gives "abc" and gets the length 3. The second gives no word and must get 4,
    // the length of the default; another 3 would mean that the record still held the text of the
    // first call.
    for (const int32_t expected : {3, 4}) {
        EXPECT_EQ(CallReservedKQRefv(ref, params), kNoErr) << Lines();
        EXPECT_EQ(length, expected);
        EXPECT_EQ(last, 42);
        params.resize(2);  // without the text
    }
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
}

// An array of a fixed size has all its elements from the start, and so do its copies.
TEST_F(HandedValues, HaveArraysOfAFixedSize)
{
    enum { kSeats, kErrorOfCall, kFirstPlace, kSum };
    Place("seats.kq");
    const uint32_t engine = Open(PortForCallers());
    const PathRef path("/c/seats.kq", PathRef::kStringUnix);
    uint32_t here = 0;
    ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefReserve}, &here), kNoErr);
    const uint32_t there = OpenUnit(engine, "/c/seats.kq", TargetKQ(here)->GetCPTM());
    Gexon* const caller = Load("seatsref.kq");
    // One caller serves all four rounds and switches between the engines, so anything that it kept
    // from a call to one of them would show in a call to the other.
    for (const uint32_t ref : {here, there, here, there}) {
        SCOPED_TRACE(ref == here ? "here" : "there");
        Set(caller, kSeats, ref);
        RunToEnd(caller);
        EXPECT_EQ(Get(caller, kErrorOfCall), 0) << Lines();
        EXPECT_EQ(Get(caller, kFirstPlace), 1);
        EXPECT_EQ(Get(caller, kSum), 3);
    }
    RemoveUnit(caller);
    EXPECT_EQ(KQRefRelease(here), kNoErr);
    EXPECT_EQ(KQRefRelease(there), kNoErr);
    EXPECT_EQ(JQAppRefRelease(engine), kNoErr);
}

// Three programs call units of another engine at the same time, and are stopped at any time.
TEST_F(HandedValues, ReachOtherEnginesWhileTheirCallersAreStopped)
{
    const uint32_t engine = Open(PortForCallers());
    struct Caller {
        Gexon* program;
        uint32_t here = 0, there = 0;
        int32_t used = 0;  // 0: the results aren't known, because the call was stopped
    } callers[3];
    for (size_t i = 0; i < std::size(callers); i++) {
        const std::string file = std::string("/c/") + kSisters[i];
        const PathRef path(file, PathRef::kStringUnix);
        // Loads the same file under three names, because one program can't be run again while it
        // is still active. The braces also set the references and the expected amount to 0.
        callers[i] = {Load("adjustsref.kq", "caller" + std::to_string(i) + ".kq")};
        ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefReserve}, &callers[i].here), kNoErr);
        callers[i].there = OpenUnit(engine, file.c_str(), TargetKQ(callers[i].here)->GetCPTM());
        Set(callers[i].program, kTarget, callers[i].there);
    }
    // Compares the outputs with the last call's amount. It may be used only when the program isn't
    // active, and it does nothing if the amount is 0, as before the first call or after a stop.
    const auto check = [this](const Caller& caller) {
        if (!caller.used)
            return;
        EXPECT_EQ(Get(caller.program, kError), 0) << Lines();
        EXPECT_EQ(Get(caller.program, kTotal), caller.used);
        EXPECT_EQ(Get(caller.program, kPeak), 2 * caller.used);
        EXPECT_EQ(Get(caller.program, kAlarm), caller.used > 100 ? caller.used : kOwnAlarm);
    };
    RunSequences(5, [&](Sequence& sequence) {
        for (int32_t step = 0; step < 50; step++) {
            Caller& caller = sequence.OneOf(callers);
            if (!IsActive(caller.program)) {
                // The results of the previous run must be checked before the next lines replace
                // the expected amount and start the program again.
                check(caller);
                const bool few = sequence.OneIn(3);
                // Adding 1 keeps the amount above 0, which is reserved for unknown results. Short
                // calls expect the unit's default of 5.
                caller.used = few ? kOwnAmount : int32_t(1 + sequence.Below(200));
                Set(caller.program, kFew, few);
                Set(caller.program, kAmount, caller.used);
                sequence.Note(caller.program->m_identity.GetDelimitedName() + " calls with " + std::to_string(caller.used));
                ASSERT_EQ(ContextRunKQ(caller.program, 0, false, 0), kNoErr);
            } else if (sequence.OneIn(2)) {
                sequence.Note(caller.program->m_identity.GetDelimitedName() + " is stopped");
                EXPECT_EQ(ContextDoResetKQ(caller.program), kNoErr);
                // The stop can come before, during or after the call on the other engine, so the
                // outputs may be old or new and can't be compared.
                caller.used = 0;
            }
            // Advances the engine by one step between the actions, so that stops meet the calls at
            // varying stages.
            RunIdleStep(true);
        }
        for (const Caller& caller : callers) {
            RunUntil([&] { return !IsActive(caller.program); });
            check(caller);
        }
    });
    for (const Caller& caller : callers) {
        // The program goes first, then the references that it called through, and after the loop
        // the connection on which the remote ones depend.
        RemoveUnit(caller.program);
        EXPECT_EQ(KQRefRelease(caller.here), kNoErr);
        EXPECT_EQ(KQRefRelease(caller.there), kNoErr);
    }
    EXPECT_EQ(JQAppRefRelease(engine), kNoErr);
}

// The panel is read only after the run.
TEST_F(HandedValues, AreOnThePanelAfterwards)
{
    Gexon* const unit = Load("adjust.kq");
    // Here the unit runs as a program of its own, with an amount set on its panel instead of an
    // argument. Its list keeps the empty default, so the total equals the amount.
    for (const int32_t amount : {7, 150, 8}) {
        Set(unit, kOfRun, amount);
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kTotalOfRun), amount);
        EXPECT_EQ(Get(unit, kPeakOfRun), 2 * amount);
        EXPECT_EQ(Get(unit, kAlarmOfRun), amount > 100 ? amount : kOwnAlarm);
        const NumberArray longer(Get<NumberList**>(unit, kLongerOfRun)), list(Get<NumberList**>(unit, kListOfRun));
        EXPECT_EQ(NumbersOf(longer), std::vector<int32_t>{amount});
        EXPECT_EQ(NumbersOf(list), std::vector<int32_t>()) << "the program changed the panel's list instead of its own copy";
    }
    RemoveUnit(unit);
}

// When the unit's code reads an input from its panel, it gets the value that the caller gave, or else the default.
TEST_F(HandedValues, AreOnThePanelWhenTheCodeLooksThere)
{
    enum { kLevel, kWith, kWithout, kSubWith, kSubWithout };
    Place("panelled.kq");
    Place("panelledsub.kq");
    Gexon* const caller = Load("panelledby.kq");
    for (const int32_t level : {9, 12}) {
        Set(caller, kLevel, level);
        RunToEnd(caller);
        // For level 9 this is 9009 and for 12 it is 12012. The calls without a level must return 3
        // in both rounds, so the level of a neighbouring call mustn't reach them. The subroutine
        // variant has to give the same numbers.
        EXPECT_EQ(Get(caller, kWith), 1001 * level);
        EXPECT_EQ(Get(caller, kWithout), 3);
        EXPECT_EQ(Get(caller, kSubWith), 1001 * level);
        EXPECT_EQ(Get(caller, kSubWithout), 3);
    }
    RemoveUnit(caller);
}

// A call is skipped only if the subroutine is busy at that moment, which may not happen in any run.
TEST_F(HandedValues, AreDefaultsWhereACallIsSkipped)
{
    enum { kCalls, kSkipped, kWrongOnes };
    Place("ponders.kq");
    Gexon* const unit = Load("impatient.kq");
    Set(unit, kCalls, 8);
    // Repeats until a run has skipped a call, but at most 20 times. The outputs are checked in
    // each run, also where nothing was skipped. The test passes if no skip ever happens, since it
    // can't force one.
    for (int32_t run = 0, skipped = 0; run < 20 && !skipped; run++) {
        RunToEnd(unit);
        skipped = Get(unit, kSkipped);
        EXPECT_EQ(Get(unit, kWrongOnes), 0) << skipped << " calls were skipped, and some outputs aren't the defaults";
    }
    RemoveUnit(unit);
}

// Reentrant units call reentrant units, and some instances are made beforehand. Each place that calls must count only its own calls.
TEST_F(HandedValues, AreKeptApartByTheirInstances)
{
    enum { kCounts, kWrongOnes };
    Place("tally.kq");
    Place("nest.kq");
    // The same caller under two names, so that two separate programs call the same reentrant units
    // and their counts could get mixed up.
    Gexon* const callers[] = {Load("nests.kq"), Load("nests.kq", "nests2.kq")};
    for (int32_t run = 0; run < 6; run++) {
        // The comparison serves as the index: runs 2 and 5 use the second caller, the others the
        // first. Each caller thus runs again after the other one has been active.
        Gexon* const caller = callers[run % 3 == 2];
        RunToEnd(caller);
        const NumberArray counts(Get<NumberList**>(caller, kCounts));
        EXPECT_EQ(Get(caller, kWrongOnes), 0) << testing::PrintToString(NumbersOf(counts));
    }
    std::ranges::for_each(callers, RemoveUnit);
}

// The unit is loaded once and keeps its state between the runs. The count of runs must therefore
// go 1, 2, 3, while the count of first times stays 1 and the prepared value stays 42.
TEST_F(HandedValues, AreComputedOnceBeforeTheRun)
{
    enum { kKnown, kTimes, kFirsts };
    Gexon* const unit = Load("prepares.kq");
    for (int32_t run = 1; run <= 3; run++) {
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kKnown), 42);
        EXPECT_EQ(Get(unit, kTimes), run);
        EXPECT_EQ(Get(unit, kFirsts), 1);
    }
    RemoveUnit(unit);
}

// The unit's file says that its calls are suspended. Inputs that are set meanwhile hold for the call, and outputs that are set are its results.
TEST_F(HandedValues, AreThePanelsAfterACallHasWaited)
{
    // The two ways to end the wait: let the suspended call continue, or run the unit again from
    // its start. In both cases the caller must get the results of the waiting call.
    enum Way { kGoesOn, kBeginsAnew };
    // In the third case, amount 20 and list {1, 2} give the total 22, the peak 40 and the list {1,
    // 2, 20}. In the fourth, the peak that is set during the wait replaces the computed 14. The
    // cases after these two expect 7 and 14 again, so values set during one wait mustn't last into
    // the next call.
    const struct {
        Way way;
        std::vector<std::pair<int32_t, int32_t>> set;  // terminals of the unit
        std::vector<int32_t> list;                     // new value of the unit's list; empty: it isn't set
        int32_t total, peak;
    } cases[] = {
        {kGoesOn, {}, {}, 7, 14}, {kBeginsAnew, {}, {}, 7, 14}, {kBeginsAnew, {{kOfRun, 20}}, {1, 2}, 22, 40}, {kGoesOn, {{kPeakOfRun, 99}}, {}, 7, 99}, {kGoesOn, {}, {}, 7, 14},
    };
    Gexon *const unit = Load("adjustheld.kq"), *const caller = Load("adjustsref.kq");
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPtr(unit, &ref, kKQRefTrusted | kKQRefReserve, nullptr, nullptr), kNoErr);
    Set(caller, kTarget, ref);
    Set(caller, kAmount, 7);
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ASSERT_EQ(ContextRunKQ(caller, 0, false, 0), kNoErr);
        // Also ends if the caller finishes without a suspension, so that the checks below fail
        // instead of the test waiting forever.
        RunUntil([=] { return unit->m_execution.GetKQExecState() == kKQSuspended || !IsActive(caller); });
        for (const auto& [terminal, value] : c.set)
            Set(unit, terminal, value);
        std::vector<int32_t> expected = c.list;
        // Gets the amount back from the total: 22 minus two elements is 20, which the unit appends
        // to the list.
        expected.push_back(c.total - int32_t(c.list.size()));
        // The handle is null if the case has no list, and then the unit's list is left alone.
        if (const NumberArray list(c.list.empty() ? nullptr : NewArray(c.list)); list)
            Set(unit, kListOfRun, list.Get());
        if (c.way == kGoesOn)
            EXPECT_EQ(GetMyComputerJQContext()->ExecBehavior()->DoFreeRunCommand(&unit->m_execution, 0), kNoErr);
        else
            EXPECT_EQ(ContextRunKQ(unit, 1, false, 0), kNoErr);
        RunUntil([=] { return !IsActive(caller); });
        EXPECT_EQ(Get(caller, kTotal), c.total);
        EXPECT_EQ(Get(caller, kPeak), c.peak);
        const NumberArray list(Get<NumberList**>(caller, kList));
        EXPECT_EQ(NumbersOf(list), expected);
    }
    RemoveUnit(caller);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);  // this also removes the unit
}

// A unit passes its arguments on to other units, which change them in the memory of the first caller.
TEST_F(HandedValues, AreHandedOnBetweenUnits)
{
    enum { kRoundsOfChain, kWrongOnes };
    Place("passes.kq");
    Gexon* const unit = Load("chains.kq");
    for (int32_t run = 0; run < 3; run++) {
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kWrongOnes), 0) << Lines();
        // With this many rounds the unit can't finish by itself in the time it gets, so the reset
        // stops it in the middle of its work.
        Set(unit, kRoundsOfChain, INT32_MAX);
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        RunIdleStep(true);
        EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
        RunUntil([=] { return !IsActive(unit); });
        // Without a small number here, the full run at the start of the next round would
        // practically not end. That run also shows that the stop did no lasting damage.
        Set(unit, kRoundsOfChain, 20);
    }
    RemoveUnit(unit);
}

// The unit's file marks it as inlined: its callers contain its code.
TEST_F(HandedValues, AreComputedByTheCallerOfAnInlinedUnit)
{
    enum { kNumber, kResult };
    // Both units must be in place before folded.kq is loaded, since its code is built from what it
    // finds then. The results must be 10 and 42.
    Place("folds.kq");
    Place("limits.kq");
    Gexon* const unit = Load("folded.kq");
    for (const int32_t number : {5, 21}) {
        Set(unit, kNumber, number);
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kResult), 2 * number);
    }
    RemoveUnit(unit);
}

// The inlined code contains a call, and only the inlined unit names the unit that is called.
TEST_F(HandedValues, AreComputedByUnitsThatAnInlinedUnitCalls)
{
    enum { kNumber, kResult };
    Place("sum.kq");
    Place("thirds.kq");
    Gexon* const unit = Load("divides.kq");
    Set(unit, kNumber, 21);
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, kResult), 7) << Lines();
    RemoveUnit(unit);

    // The file is deleted only after the good unit has been removed, so that the next load has to
    // look for it again and can't find it.
    std::filesystem::remove(RootFolder() + "/c/thirds.kq");
    MgErr err = kNoErr;
    // A missing unit mustn't make the load itself fail: the caller is still returned, but marked
    // as bad, and can be asked for the reasons.
    Gexon* const lacking = LoadUnitAt("/c/divides.kq", GetMyComputerJQContext(), &err);
    ASSERT_TRUE(lacking) << err << Lines();
    EXPECT_TRUE(lacking->IsBad());
    std::vector<std::string> reasons;
    EXPECT_EQ(GetKQBrokenReasons(lacking, &reasons), kNoErr);
    // There must be exactly one reason, and it names divides.kq, the unit that was loaded,
    // although the call to thirds.kq stands in the code that it inlines.
    EXPECT_EQ(reasons, std::vector<std::string>{"divides.kq needs the unit thirds.kq, which was not found"});
    RemoveUnit(lacking);
}
