/*
 * Checks the routines that fill error clusters: the text they build from a source, a list entry,
 * an argument number, the chain of callers and appended information. The first tests cover single
 * rules with fixed texts. ErrorClusterSequence then makes random calls on a few clusters that are
 * used again and again, and compares each result with a text that Call::Expected puts together on
 * its own. Some of those calls are repeated with failing allocations, which may cost the text but
 * not the error code. Callers are found through the running clump of the current execution
 * context, so the tests that use it have to reset it.
 */
#include "services/errors/ErrorClusters.h"
#include "core/Guarded.h"
#include "exec/interfaces/IExecKQ.h"
#include "support/ClumpSpace.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/Places.h"
#include "support/RunningExec.h"
#include "support/Sequences.h"
#include "support/SilentObserver.h"
#include "support/Texts.h"

namespace {

// Owns its source, so the routines may replace the handle but must leave one that can be disposed
// of, or null.
struct Cluster : ErrorIOClust {
    Cluster() : ErrorIOClust{} {}
    ~Cluster() { DSDisposeHandle(source); }
    // Goes by the stored length rather than by a terminator. A fresh cluster has a null handle,
    // which reads as an empty text.
    std::string Source() const { return {LHStrBuf(source), LHStrBuf(source) + LHStrLen(source)}; }
};

// In these tests, the pointer to a unit is its name.
struct Units : IExecKQ {
    std::string QualifiedName(const Gexon* unit) override { return reinterpret_cast<const char*>(unit); }
};

struct Space : ClumpSpace<int, 1> {
    // Stores the name itself as the unit pointer, which Units::QualifiedName turns back into text.
    // The name has to outlive the Space.
    explicit Space(const char* name) { header.unit = reinterpret_cast<Gexon*>(const_cast<char*>(name)); }
};

}  // namespace

TEST(ErrorClusters, TakeTextsOfEveryKind)
{
    const LText handle("a handle");
    const struct {
        int32_t kind;
        const void* source;
        const char* text;
    } cases[] = {
        {kErrSourceCStr, "a text", "a text"},
        {kErrSourcePStr, "\x02" "ab", "ab"},
        {kErrSourceLStr, handle.h, "a handle"},
        {kErrSourceCStr, nullptr, ""},
        {7, "?", ""},
    };
    // One cluster serves all cases, so the last two also show that an older text is removed when
    // there is no new one.
    Cluster cluster;
    for (const auto& c : cases) {
        // The status 5 comes out as 1: what isn't zero is stored as 1.
        EXPECT_EQ(SetErrorIOClust(&cluster, 5, -3, ErrorSourceKind(c.kind), c.source, nullptr, 0), kNoErr);
        EXPECT_EQ(cluster.status, 1);
        EXPECT_EQ(cluster.code, -3);
        EXPECT_EQ(cluster.Source(), c.text);
    }
    DebugLines lines;
    // A missing cluster is no error for the caller; it only leaves a debug line.
    EXPECT_EQ(SetErrorIOClust(nullptr, 1, 1, kErrSourceCStr, "a", nullptr, 0), kNoErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{3, "NULL error cluster"}}));
}

TEST(ErrorClusters, SayWhoCalledWhom)
{
    const RunningExec exec;
    Units units;
    Component<IExecKQ>::Provide(&units);
    Space callee("Scale.kq"), caller("Main.kq");
    // The chain of callers starts at the running clump and goes on through entry.caller, so the
    // callee is named first.
    callee.header.entry.caller = &caller.clumps[0];
    GetCurrentECTX()->running = &callee.clumps[0];

    Cluster cluster;
    EXPECT_EQ(SetErrorIOClust(&cluster, 1, 7, kErrSourceCStr, "Open", &callee.header, 0), kNoErr);
    EXPECT_EQ(cluster.Source(), "Open:  Scale.kq->Main.kq");
    // Without a source, there is only the chain, with no separator in front.
    EXPECT_EQ(SetErrorIOClust(&cluster, 1, 7, ErrorSourceKind(0), nullptr, &callee.header, 0), kNoErr);
    EXPECT_EQ(cluster.Source(), "Scale.kq->Main.kq");

    // The context and the component outlive this test, while the spaces and units they point to
    // don't.
    GetCurrentECTX()->running = nullptr;
    Component<IExecKQ>::Provide(nullptr);
}

TEST(ErrorClusters, MarkWhatIsAppended)
{
    Cluster cluster;
    // Information that already contains a tag is only put on a new line. Without one, an <APPEND>
    // tag is added first.
    for (const auto& [info, text] : {std::pair("more", "a<APPEND>\nmore"), std::pair("<err> more", "a\n<err> more")}) {
        LText appended(info);
        EXPECT_EQ(SetErrorIOClustWithAppendInfo(&cluster, 1, 1, kErrSourceCStr, "a", appended.h, nullptr, 0), kNoErr);
        EXPECT_EQ(cluster.Source(), text);
    }
    int32_t params[16] = {};
    LText info("of a node");
    // Slot 7 of the parameters carries the handle as an integer. The routine takes the handle over
    // and clears the slot, so the LText must give it up first.
    params[7] = int32_t(reinterpret_cast<uintptr_t>(std::exchange(info.h, nullptr)));
    EXPECT_EQ(SetErrorIOClustForPropNode(&cluster, 1, 1, 1, params, nullptr, 0), kNoErr);
    EXPECT_EQ(cluster.Source(), "<APPEND>\nof a node");
    EXPECT_EQ(params[7], 0);

    // Finds the first tag in any case and counts positions from 1: in this text, the bracket of
    // <obj> is the third character. 0 means that there is no tag; brackets alone don't make one.
    EXPECT_EQ(FindErrorStringTag("x <obj> <ERR>"), 3);
    EXPECT_EQ(FindErrorStringTag("a > b < c"), 0);
    EXPECT_STREQ(GetErrorStringTag(9), "<OBJ>");
}

TEST(ErrorClusters, ObserversHearOfErrorsThatNobodyReads)
{
    const RunningExec exec;
    struct : SilentObserver {
        void ErrorIO(DSHeader*, int32_t code, int32_t extra) override { heard.emplace_back(code, extra); }
        std::vector<std::pair<int32_t, int32_t>> heard;
    } observer;
    ASSERT_EQ(ExecObserverDispatcher::GetInstance()->AttachObserver(&observer), kNoErr);
    DSHeader header{};
    Cluster cluster;
    cluster.code = 5;
    // While the cluster's status is 0, observers hear the code that was passed, 7. Once the status
    // is set, they hear the cluster's own code, 5. With false as the last argument, they hear
    // nothing.
    EXPECT_EQ(ErrorOutOccurred(&header, nullptr, &cluster, 7, 0, 1, true), 1);
    cluster.status = 1;
    EXPECT_EQ(ErrorOutOccurred(&header, nullptr, &cluster, 7, 0, 2, true), 1);
    EXPECT_EQ(ErrorOutOccurred(&header, nullptr, &cluster, 7, 0, 3, false), 1);
    EXPECT_EQ(observer.heard, (std::vector<std::pair<int32_t, int32_t>>{{7, 1}, {5, 2}}));
    // The observer is a local variable, so it must not stay attached.
    ASSERT_EQ(ExecObserverDispatcher::GetInstance()->DetachObserver(&observer), kNoErr);
}

namespace {

// Error clusters that are filled again and again by all the routines that programs use for that.
class ErrorClusterSequence : public testing::Test {
protected:
    ErrorClusterSequence()
    {
        // List texts are read from this file, both by the routines and by Expected. A copy left by
        // an earlier test is overwritten.
        std::filesystem::copy_file(ENGINE_TEXTS, RootFolder() + "/c/texts.rsc", std::filesystem::copy_options::overwrite_existing);
        const PathRef texts("/c/texts.rsc", PathRef::kStringUnix);
        EXPECT_EQ(ROpenResFileIntoList(&texts, 0), kNoErr);
        Component<IExecKQ>::Provide(&m_units);
        m_callee.header.entry.caller = &m_caller.clumps[0];
        GetCurrentECTX()->running = &m_callee.clumps[0];
    }
    ~ErrorClusterSequence() override
    {
        // Runs before the members are destroyed, so that nothing global still points to the spaces
        // or units.
        GetCurrentECTX()->running = nullptr;
        Component<IExecKQ>::Provide(nullptr);
    }

    void Run(Sequence& sequence)
    {
        Cluster clusters[3];
        // Stops at the first failure, as later steps build on the text that this one left behind.
        for (int step = 0; step < 100 && !HasFailure(); step++) {
            Cluster& cluster = sequence.OneOf(clusters);
            const Call call(sequence, &cluster);
            sequence.Note("cluster " + std::to_string(&cluster - clusters) + ": " + call.Description());
            // Read before the call, because the cluster's own source may be the input of the call
            // that replaces it.
            const std::string own = cluster.Source();
            if (sequence.OneIn(8)) {
                sequence.Note(" and each allocation fails once");
                ForEachFailingAllocation([&] {
                    // Without this, the code left by the previous attempt could hide that the
                    // current one stored nothing.
                    cluster.code = 0;
                    const MgErr err = Make(call, &cluster);  // memory only runs out during the call, not while its arguments are made
                    EXPECT_TRUE(!err || err == kMemErr) << err;
                    EXPECT_EQ(cluster.status, call.status != 0);
                    EXPECT_EQ(cluster.code, call.code) << "without memory the error code was lost";
                    return !err;
                });
                // The failed attempts may have changed the source, but Expected starts from the
                // text that was there before them.
                EXPECT_EQ(SetLStrHandleText(&cluster.source, own.data(), int32_t(own.size())), kNoErr);
            }
            EXPECT_EQ(Make(call, &cluster), kNoErr);
            EXPECT_EQ(cluster.status, call.status != 0);
            EXPECT_EQ(cluster.code, call.code);
            EXPECT_EQ(cluster.Source(), call.Expected(own));
        }
    }

private:
    // The order matters: Expected takes every routine from kWithInfo on as one that appends
    // information. kRoutines is only the number of routines to choose from.
    enum Routine : uint32_t { kSet, kFromList, kWithArgument, kWithArgumentAndSource, kWithInfo, kWithParams, kForPropertyNode, kRoutines };

    static std::string ListText(int32_t list)
    {
        std::string text;
        // A text that can't be read counts as empty.
        return RGetIndStringToStdString(gRsrcFiles[0], &text, list, 1) ? "" : text;
    }

    struct Call {
        // The members are drawn in the order of their declarations, so moving one changes which
        // calls a sequence makes. Codes run from -2 to 2 and arguments from -1 to 2, which covers
        // negative values and zero. The name is cut to 255 characters, the most that the length
        // byte of a Pascal string can hold.
        Call(Sequence& sequence, Cluster* cluster)
            : routine(Routine(sequence.Below(kRoutines))), status(int32_t(sequence.Below(3))), code(int32_t(sequence.Below(5)) - 2),
              kind(sequence.OneIn(10) ? 7 : sequence.OneIn(2) ? int32_t(kErrSourceLStr) : int32_t(kErrSourceCStr)), list(sequence.OneIn(3) ? 1 : sequence.OneIn(2) ? 3000 : 10008),
              argument(int32_t(sequence.Below(4)) - 1), isFirst(sequence.OneIn(2)), usesOwn(sequence.OneIn(5)), hasCallers(sequence.OneIn(2)), text(SomeText(sequence)),
              info(SomeText(sequence)), name(SomeText(sequence).substr(0, 255))
        {
        }
        static std::string SomeText(Sequence& sequence)
        {
            // Holds the awkward cases: no text, a tag in the middle, a tag in lower case, percent
            // signs that must not be taken for a format, and more characters than a length byte
            // can count.
            static const std::string kTexts[] = {"", "Open", "a <ERR> b", "<append>", "100% %P %s", std::string(300, 'x')};
            return kTexts[sequence.Below(6)];
        }
        std::string Description() const
        {
            return "routine " + std::to_string(routine) + ", status " + std::to_string(status) + ", code " + std::to_string(code) + ", kind " + std::to_string(kind) + ", list " +
                   std::to_string(list) + ", argument " + std::to_string(argument) + (isFirst ? ", list first" : "") + (usesOwn ? ", its own text" : "") +
                   (hasCallers ? ", with callers" : "") + ", \"" + text + "\", \"" + info + "\", \"" + name + "\"";
        }
        // Builds the text in a fixed order: the source or list text, then the argument, then the
        // callers, then the information. Own is the cluster's source before the call.
        std::string Expected(const std::string& own) const
        {
            // The kind only matters to kSet; there 7 stands for an unknown kind, which gives no
            // text.
            const std::string source = routine == kSet && kind == 7 ? "" : usesOwn && kind == kErrSourceLStr ? own : text;
            std::string whole = routine == kSet ? source : ListText(list);
            // Arguments up to 0 are left out here, but a property node leaves out only 0: for -1
            // it still appends " (arg -1)". Neither adds a number to an empty list text.
            const std::string numbered = whole.empty() || argument <= 0 ? "" : " (arg " + std::to_string(argument) + ")";
            // Without a source text, the name is dropped as well. Otherwise, with list text L,
            // name N, argument 2 and source T, the result is "L N (arg 2) T" if the list comes
            // first and "T L N (arg 2)" if not.
            if (routine == kWithArgument || (routine == kWithArgumentAndSource && text.empty()))
                whole += numbered;
            else if (routine == kWithArgumentAndSource)
                whole = isFirst ? whole + " " + name + numbered + " " + text : text + " " + whole + " " + name + numbered;
            else if (routine == kForPropertyNode && argument && !whole.empty())
                whole += " (arg " + std::to_string(argument) + ")";
            if (hasCallers)
                whole = WithCallers(whole);
            // Comes after the callers, so the chain is never part of the appended information.
            if (routine >= kWithInfo && !info.empty())
                whole += (FindErrorStringTag(info) ? "\n" : "<APPEND>\n") + info;
            return whole;
        }
        static std::string WithCallers(const std::string& source)
        {
            std::string none;
            (void)RGetIndStringToStdString(gRsrcFiles[0], &none, 10008, 2);
            // With callers, an empty source is replaced by the second entry of list 10008.
            return (source.empty() ? none : source) + ":  Scale.kq->Main.kq";
        }

        const Routine routine;
        const int32_t status, code, kind, list, argument;
        const bool isFirst, usesOwn, hasCallers;
        const std::string text, info, name;
    };

    MgErr Make(const Call& call, Cluster* cluster)
    {
        DSHeader* const header = call.hasCallers ? &m_callee.header : nullptr;
        // The texts are made while no allocation is refused. The hook is back in place before the
        // routine runs, as its allocations are the ones that should fail.
        const AllocRefuseProc refuse = std::exchange(gAllocRefuseProc, nullptr);
        const LText text(call.text);
        LText info(call.info);
        gAllocRefuseProc = refuse;
        int32_t params[16] = {};
        params[15] = call.argument;
        // With usesOwn, the routine gets the very handle that it is about to overwrite, so it must
        // not lose the text before it has been copied.
        const void* const source = call.kind == kErrSourceCStr ? static_cast<const void*>(call.text.c_str()) : call.usesOwn ? cluster->source : text.h;
        const auto withParams = [&](auto routine) {
            // The routine has to take the handle and clear the slot even if it fails for lack of
            // memory, since no one else would dispose of it.
            params[7] = int32_t(reinterpret_cast<uintptr_t>(std::exchange(info.h, nullptr)));
            const MgErr err = routine(cluster, call.status, call.code, call.list, params, header, 0);
            EXPECT_EQ(params[7], 0);
            return err;
        };
        switch (call.routine) {
        case kFromList: return Guarded<&SetErrorIOClustFromRsrc, kErrorCode>(cluster, call.status, call.code, call.list, header, 0);
        case kWithArgument: return Guarded<&SetErrorIOClustWithArg, kErrorCode>(cluster, call.status, call.code, call.list, call.argument, header, 0);
        case kWithArgumentAndSource:
            return Guarded<&SetErrorIOClustWithArgAndSrc, kErrorCode>(cluster, call.status, call.code, call.list, call.argument, text.h, header, call.isFirst, true, PText(call.name), 0);
        case kWithInfo: {
            // Here the handle is passed by address, and the routine must set it to null when it
            // takes it, also on failure. Otherwise the LText would still hold it.
            const MgErr err = Guarded<&SetErrorIOClustWithRsrcAndErrString, kErrorCode>(cluster, call.status, call.code, call.list, &info.h, header, 0);
            EXPECT_EQ(info.h, nullptr);
            return err;
        }
        case kWithParams: return withParams(Guarded<&SetErrorIOClustWithRsrcAndParamBlock, kErrorCode>);
        case kForPropertyNode: return withParams(Guarded<&SetErrorIOClustForPropNode, kErrorCode>);
        default: return Guarded<&SetErrorIOClust, kErrorCode>(cluster, call.status, call.code, ErrorSourceKind(call.kind), source, header, 0);
        }
    }

    // Declared first, so the execution context is there before the constructor's body uses it and
    // goes after the other members.
    const RunningExec m_exec;
    Units m_units;
    Space m_callee{"Scale.kq"}, m_caller{"Main.kq"};
};

TEST_F(ErrorClusterSequence, SaysWhatHappenedLast)
{
    RunSequences(30, [&](Sequence& sequence) { Run(sequence); });
}

}  // namespace
